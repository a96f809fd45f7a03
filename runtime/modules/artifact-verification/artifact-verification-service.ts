import { fstatSync, readFileSync } from 'node:fs';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Size } from '../../../shared/contracts/foundation.js';
import { messageOf } from '../../../shared/values/message-of.js';
import { withOpenFile } from '../../project-folder/identify-file.js';
import { openRuntimeFileNoFollow } from '../../project-folder/open-runtime-file.js';
import { artifactEvidence } from './artifact-evidence.js';
import {
  ArtifactVerificationError,
  type ArtifactVerificationGate,
  type ArtifactVerificationNotice,
  type ArtifactVerificationRecord,
  type ArtifactVerificationRequirement,
  type ExternalMultimodalApproval,
  type HtmlArtifactRenderer,
  type MultimodalVerifier,
} from './artifact-verification.js';
import {
  type ArtifactVerificationLedger,
  artifactVerificationRequirementHash,
} from './artifact-verification-ledger.js';
import { type ArtifactVerificationPolicy, artifactVerificationPolicy } from './artifact-verification-policies.js';
import { HtmlRenderEvidenceError, htmlRenderEvidence } from './html-render-evidence.js';
import { judgeImage } from './judge-image.js';

export interface VerifyArtifactsInput {
  sessionId: string;
  agentRunId: string;
  agentToolCallId: string;
  /** All of one kind. */
  items: readonly ArtifactItem[];
  requirement: ArtifactVerificationRequirement;
  /** What the user has allowed. Without it, no model gets to see images. */
  externalMultimodalApproval?: ExternalMultimodalApproval;
  signal?: AbortSignal;
}

/** The reviewers who look at what rules alone cannot judge. */
export interface ArtifactReviewers {
  /** Shows pages; without it, none can be published. */
  htmlRenderer?: HtmlArtifactRenderer;
  /** Looks at images; without it, they are delivered as unverified. */
  multimodalVerifier?: MultimodalVerifier;
}

export interface PageMeasure extends Size {
  /** Where the last words or pictures end. */
  contentHeight: number;
}

/**
 * Finds out whether generated files are what they say they are, before anybody gets them. A damaged one ends the batch with
 * an error. An image that nobody could look at, or that does not show what was asked for, is delivered as unverified.
 */
export class ArtifactVerificationService {
  readonly #ledger: ArtifactVerificationLedger;
  readonly #reviewers: ArtifactReviewers;

  constructor({ ledger, ...reviewers }: { ledger: ArtifactVerificationLedger } & ArtifactReviewers) {
    this.#ledger = ledger;
    this.#reviewers = reviewers;
  }

  /** Asked again for the same files, it gives the same answer without reading them. */
  async verifyArtifacts(input: VerifyArtifactsInput): Promise<ArtifactVerificationGate> {
    const { sessionId, agentRunId, agentToolCallId, items, requirement, signal } = input;
    const [first] = items;
    if (!first) throw new Error('No Artifacts are pending verification');
    const policy = artifactVerificationPolicy(first, requirement);
    if (items.some((item) => artifactVerificationPolicy(item, requirement).id !== policy.id)) {
      throw new Error('One verification batch must not mix Artifact policies');
    }
    const candidates = items.map((item) =>
      this.#ledger.createCandidate({ sessionId, agentRunId, agentToolCallId, item, policy, requirement }),
    );
    const records: ArtifactVerificationRecord[] = [];
    for (const [index, { id }] of candidates.entries()) {
      signal?.throwIfAborted();
      records.push(await this.#verify(id, items[index]!, policy, input));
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

  /**
   * Tells how large a page is where its card shows it, for an agent that cannot see it. Nothing where no browser could show
   * it: that keeps nobody from putting it on the canvas.
   */
  async measurePage(html: Uint8Array, signal?: AbortSignal): Promise<PageMeasure | undefined> {
    const contentHash = sha256Hex(html);
    const page = { verificationId: contentHash, contentHash, html, asOnCard: true } as const;
    try {
      const seen = await this.#reviewers.htmlRenderer?.renderHtml(page, signal);
      return seen && { width: seen.pageWidth, height: seen.pageHeight, contentHeight: seen.contentHeight };
    } catch (error) {
      signal?.throwIfAborted();
      console.warn('[Agent Runtime] A page could not be measured', error);
      return undefined;
    }
  }

  async #verify(
    id: string,
    item: ArtifactItem,
    policy: ArtifactVerificationPolicy,
    { externalMultimodalApproval: approval, signal }: VerifyArtifactsInput,
  ): Promise<ArtifactVerificationRecord> {
    let record = this.#ledger.require(id);
    if (record.status !== 'pending' && record.status !== 'verifier_pending') return record;
    // A file that cannot be read proves nothing: the record stays open, and the next try reads it again.
    const bytes = readArtifact(item);
    if (record.status === 'pending') record = await this.#measure({ id, item, policy, bytes, signal });
    if (record.status !== 'verifier_pending') return record;
    const { multimodalVerifier: verifier } = this.#reviewers;
    return judgeImage(record, bytes, { ledger: this.#ledger, verifier, approval, signal });
  }

  async #measure({
    id,
    item,
    policy,
    bytes,
    signal,
  }: {
    id: string;
    item: ArtifactItem;
    policy: ArtifactVerificationPolicy;
    bytes: Buffer;
    signal?: AbortSignal;
  }): Promise<ArtifactVerificationRecord> {
    try {
      const evidence = await artifactEvidence(item, bytes);
      if (policy.requiresBrowserRender) {
        const { htmlRenderer } = this.#reviewers;
        if (!htmlRenderer) throw new Error('No controlled HTML browser rendering service is available');
        const page = { verificationId: id, contentHash: item.contentHash!, html: bytes };
        evidence.browserRender = await htmlRenderEvidence(await htmlRenderer.renderHtml(page, signal));
      }
      return this.#ledger.recordDeterministic(id, evidence, { passed: true });
    } catch (error) {
      // A browser that could not show the page today may show it tomorrow.
      if (policy.requiresBrowserRender && !(error instanceof HtmlRenderEvidenceError)) throw error;
      const message = messageOf(error);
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

const maxBytes = 50 * 1024 ** 2;

/** The bytes of the item, proven to be those that it stands for. */
function readArtifact({ localPath, size, contentHash }: ArtifactItem): Buffer {
  if (!localPath) throw new Error('Artifact lacks a Runtime file locator');
  const bytes = withOpenFile(openRuntimeFileNoFollow(localPath, 'Artifact'), (descriptor) => {
    const status = fstatSync(descriptor);
    if (!status.isFile() || status.size > maxBytes) {
      throw new Error('Artifact must be a regular file no larger than 50 MB');
    }
    return readFileSync(descriptor);
  });
  if (sha256Hex(bytes) !== contentHash) {
    throw new Error('Artifact content hash does not match the candidate record');
  }
  if (size !== undefined && bytes.length !== size) {
    throw new Error('Artifact file size does not match the candidate record');
  }
  return bytes;
}
