import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import type { HtmlRenderResult } from '../../../shared/contracts/runtime-messages.js';
import type { ImageVerdict } from './image-verdict.js';

/** What a generated file has to be. Stored as it is, further members included. */
export interface ArtifactVerificationRequirement {
  /** The capability of the tool, such as `image.transform`. */
  capability: string;
  provider: string;
  /** What the user asked for. */
  goal: string;
  criteria?: readonly string[];
  sourceItemIds?: readonly string[];
  [member: string]: unknown;
}

/** `passed`, `failed` and `needs_review` are final. */
export type ArtifactVerificationStatus =
  | 'pending'
  /** The file is sound; whether it shows what was asked for is still open. */
  | 'verifier_pending'
  | 'verifying'
  | 'passed'
  | 'failed'
  | 'needs_review';

export interface ArtifactVerificationRecord {
  id: string;
  sessionId: string;
  agentRunId: string;
  agentToolCallId: string;
  itemId: string;
  itemKind: MediaKind;
  contentHash: string;
  policyId: string;
  policyVersion: number;
  requirementHash: string;
  requirement: ArtifactVerificationRequirement;
  requiresMultimodal: boolean;
  status: ArtifactVerificationStatus;
  /** What was measured on the file. */
  deterministicEvidence?: Record<string, unknown>;
  multimodalEvidence?: Record<string, unknown>;
  verifierProvider?: string;
  verifierModel?: string;
  usage?: unknown;
  errorCode?: string;
  errorMessage?: string;
  createdAt: string;
  updatedAt: string;
}

/** What a vision model made of an image. */
export interface MultimodalResult extends ImageVerdict {
  /** The digest of the image that the model saw. */
  previewHash: string;
  provider: string;
  model: string;
  usage?: unknown;
}

export interface ImageQuestion {
  /** The one that the user has allowed. */
  model: string;
  requirement: ArtifactVerificationRequirement;
  /** A JPEG. */
  preview: Uint8Array;
}

export interface ImageAnswer extends ImageVerdict {
  usage?: unknown;
}

/** Asks a vision model outside of this machine. Each question costs the user something. */
export interface MultimodalVerifier {
  readonly provider: string;
  /** The one that it would ask now. */
  readonly model: string;
  verifyImage(question: ImageQuestion, signal?: AbortSignal): Promise<ImageAnswer>;
}

/** The user's word that the images of a tool call may be shown to a model. */
export interface ExternalMultimodalApproval {
  approvalId: string;
  provider: string;
  model: string;
  destination: string;
  policyVersion: string;
}

/** Shows a page in a real browser that can reach nothing else. */
export interface HtmlArtifactRenderer {
  renderHtml(
    page: { verificationId: string; contentHash: string; html: Uint8Array; asOnCard?: true },
    signal?: AbortSignal,
  ): Promise<HtmlRenderResult>;
}

export interface ArtifactVerificationNotice {
  verificationId: string;
  code: string;
  message: string;
}

/** The outcome for the files of one tool call, which their delivery shows. */
export interface ArtifactVerificationGate {
  policyId: string;
  policyVersion: number;
  requirementHash: string;
  /** One id for each file, in their order. */
  verificationIds: string[];
  status: 'verified' | 'unverified';
  /** Why some of them are unverified. */
  notices: ArtifactVerificationNotice[];
}

export interface ArtifactDeliveryCheck {
  sessionId: string;
  agentToolCallId: string;
  items: readonly ArtifactItem[];
  gate: ArtifactVerificationGate;
}

/** The file itself is damaged or no such thing. The name is stored with the failure and compared later on. */
export class ArtifactVerificationError extends Error {
  override name = 'ArtifactVerificationError';
  readonly status: ArtifactVerificationStatus;
  readonly verificationId: string;

  constructor({ id, status, errorMessage }: ArtifactVerificationRecord, message = errorMessage) {
    super(message ?? `Artifact verification did not pass: ${status}`);
    this.status = status;
    this.verificationId = id;
  }
}
