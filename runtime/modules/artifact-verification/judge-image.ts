import { sha256Hex } from '../../../platform/sha256-hex.js';
import { messageOf } from '../../../shared/values/message-of.js';
import {
  externalDataUsePolicyVersion,
  tovinGatewayDestination,
} from '../../infrastructure/network/ambrel-market-routing.js';
import type {
  ArtifactVerificationRecord,
  ExternalMultimodalApproval,
  MultimodalVerifier,
} from './artifact-verification.js';
import type { ArtifactVerificationLedger } from './artifact-verification-ledger.js';
import { createVisualInspectionPreview } from './visual-inspection-preview.js';

/**
 * Lets a model say whether an image shows what was asked for. The record is marked before the model is asked, and no failure
 * takes that back: the answer may have been paid for, so nobody asks a second time.
 */
export async function judgeImage(
  { id, requirement }: ArtifactVerificationRecord,
  image: Uint8Array,
  {
    ledger,
    verifier,
    approval,
    signal,
  }: {
    ledger: ArtifactVerificationLedger;
    verifier?: MultimodalVerifier;
    approval?: ExternalMultimodalApproval;
    signal?: AbortSignal;
  },
): Promise<ArtifactVerificationRecord> {
  if (!verifier) {
    const message = 'No multimodal Verifier is available; the Artifact remains unverified';
    return ledger.markNeedsReview(id, 'multimodal_unavailable', message);
  }
  // Read once: the catalog may name another model at any time, which the user has not allowed.
  const { provider, model } = verifier;
  if (!isApproved({ provider, model }, approval)) {
    const message =
      'The asset is not approved for the current external multimodal Verifier route; the Artifact remains unverified';
    return ledger.markNeedsReview(id, 'external_multimodal_not_approved', message);
  }
  ledger.beginMultimodal(id, provider, model);
  try {
    const preview = await createVisualInspectionPreview(image);
    signal?.throwIfAborted();
    const answer = await verifier.verifyImage({ model, requirement, preview }, signal);
    return ledger.recordMultimodal(id, { ...answer, previewHash: sha256Hex(preview), provider, model });
  } catch (error) {
    const message = messageOf(error, 'Multimodal verification failed');
    return ledger.markNeedsReview(id, 'multimodal_error', message);
  }
}

function isApproved(route: { provider: string; model: string }, approval?: ExternalMultimodalApproval): boolean {
  return (
    !!approval?.approvalId.trim() &&
    approval.provider === route.provider &&
    approval.model === route.model &&
    approval.destination === tovinGatewayDestination &&
    approval.policyVersion === externalDataUsePolicyVersion
  );
}
