import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';

/** What a generated file has to be. Stored as it is, further members included. */
export interface ArtifactVerificationRequirement {
  /** Of the tool, such as `image.transform`. */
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
export interface MultimodalResult {
  verdict: 'pass' | 'fail' | 'needs_review';
  /** From 0 to 1. */
  score: number;
  summary: string;
  checks: { criterion: string; passed: boolean; evidence: string }[];
  issues: string[];
  /** Of the image that it saw. */
  previewHash: string;
  provider: string;
  model: string;
  usage?: unknown;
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
  /** One for each file, in their order. */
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
