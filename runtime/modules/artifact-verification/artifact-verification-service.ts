import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { artifactEvidence } from './artifact-evidence.js';
import {
  ArtifactVerificationError,
  type ArtifactVerificationGate,
  type ArtifactVerificationNotice,
  type ArtifactVerificationRecord,
  type ArtifactVerificationRequirement,
} from './artifact-verification.js';
import {
  type ArtifactVerificationLedger,
  artifactVerificationRequirementHash,
} from './artifact-verification-ledger.js';
import { artifactVerificationPolicy } from './artifact-verification-policies.js';
import { readArtifact } from './read-artifact.js';

export interface VerifyArtifactsInput {
  sessionId: string;
  agentRunId: string;
  agentToolCallId: string;
  /** All of one kind. */
  items: readonly ArtifactItem[];
  requirement: ArtifactVerificationRequirement;
  signal?: AbortSignal;
}

/**
 * Finds out whether generated files are what they say they are, before anybody gets them. A damaged one ends the batch with
 * an error. Whether an image shows what was asked for is left open: no model looks at images yet, and they are delivered as
 * unverified.
 */
export class ArtifactVerificationService {
  readonly #ledger: ArtifactVerificationLedger;

  constructor({ ledger }: { ledger: ArtifactVerificationLedger }) {
    this.#ledger = ledger;
  }

  /** Asked again for the same files, it gives the same answer without reading them. */
  async verifyArtifacts(input: VerifyArtifactsInput): Promise<ArtifactVerificationGate> {
    const { items, requirement, signal, ...owner } = input;
    const [first] = items;
    if (!first) throw new Error('No Artifacts are pending verification');
    const policy = artifactVerificationPolicy(first, requirement);
    if (items.some((item) => artifactVerificationPolicy(item, requirement).id !== policy.id)) {
      throw new Error('One verification batch must not mix Artifact policies');
    }
    if (policy.requiresBrowserRender) throw new Error('No controlled HTML browser rendering service is available');
    const candidates = items.map((item) => this.#ledger.createCandidate({ ...owner, item, policy, requirement }));
    const records: ArtifactVerificationRecord[] = [];
    for (const [index, { id }] of candidates.entries()) {
      signal?.throwIfAborted();
      records.push(await this.#verify(id, items[index]!));
    }
    return {
      policyId: policy.id,
      policyVersion: policy.version,
      requirementHash: artifactVerificationRequirementHash(requirement),
      verificationIds: records.map(({ id }) => id),
      status: records.every(({ status }) => status === 'passed') ? 'verified' : 'unverified',
      notices: records.filter(({ status }) => status !== 'passed').map(noticeOf),
    };
  }

  async #verify(id: string, item: ArtifactItem): Promise<ArtifactVerificationRecord> {
    let record = this.#ledger.require(id);
    if (record.status === 'pending') record = await this.#measure(id, item);
    if (record.status !== 'verifier_pending') return record;
    const message = 'No multimodal Verifier is available; the Artifact remains unverified';
    return this.#ledger.markNeedsReview(id, 'multimodal_unavailable', message);
  }

  async #measure(id: string, item: ArtifactItem): Promise<ArtifactVerificationRecord> {
    // A file that cannot be read proves nothing: the record stays open, and the next try reads it again.
    const bytes = readArtifact(item);
    try {
      return this.#ledger.recordDeterministic(id, await artifactEvidence(item, bytes), { passed: true });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      const failure = { passed: false, code: 'deterministic_failed', message } as const;
      const record = this.#ledger.recordDeterministic(id, { validator: 'ambrel.deterministic.v1' }, failure);
      throw new ArtifactVerificationError(record, message);
    }
  }
}

const noticeMessages: Readonly<Record<string, string>> = {
  external_multimodal_not_approved: 'External semantic verification was not run',
  multimodal_unavailable: 'Semantic verification service is unavailable',
  multimodal_fail: 'Semantic verification did not pass',
  multimodal_needs_review: 'Semantic verification needs manual review',
};

function noticeOf({ id, status, errorCode }: ArtifactVerificationRecord): ArtifactVerificationNotice {
  const code = errorCode ?? `verification_${status}`;
  return { verificationId: id, code, message: noticeMessages[code] ?? 'Semantic verification is incomplete' };
}
