/*
 * Keeps one SQLite row for each combination of tool call, item, content, policy and requirement,
 * and moves it forward through its statuses. A row starts as pending; the rules make it passed,
 * failed or verifier_pending, and from there it goes through verifying to the model's verdict.
 * Each move is an update that names the status it expects, so a late or repeated call changes
 * nothing. Deliveries compute the row ids anew from their items and the gate, and so find only
 * rows made for exactly that content.
 */
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { canonicalizeProviderInput } from '../../kernel/canonicalize-provider-input.js';
import type {
  ArtifactDeliveryCheck,
  ArtifactVerificationRecord,
  ArtifactVerificationRequirement,
  MultimodalResult,
} from './artifact-verification.js';
import {
  type ArtifactVerificationPolicy,
  artifactVerificationPolicies,
  minimumImageScore,
} from './artifact-verification-policies.js';
import { readVerificationRow, type VerificationRow } from './verification-row.js';

/**
 * The gate carries this hash to the delivery, where it becomes part of each record id. It must be
 * made just as createCandidate makes its own, or no delivery would find its records.
 */
export function artifactVerificationRequirementHash(requirement: ArtifactVerificationRequirement): string {
  return sha256Hex(canonicalizeProviderInput(requirement));
}

/**
 * The three ids must name one chain, a call of that run in that session, or createCandidate
 * refuses it.
 */
export interface VerificationCandidate {
  sessionId: string;
  agentRunId: string;
  agentToolCallId: string;
  item: ArtifactItem;
  policy: ArtifactVerificationPolicy;
  requirement: ArtifactVerificationRequirement;
}

/**
 * Keeps what was found out about each generated file. A verdict is final and belongs to the exact content: nothing is
 * verified, or paid for, twice, and deliveries check here that their files are those that were verified.
 */
export class ArtifactVerificationLedger {
  readonly #database: SQLiteConnection;
  readonly #now: () => string;

  constructor({ database, now }: { database: SQLiteConnection; now: () => string }) {
    this.#database = database;
    this.#now = now;
  }

  /** Call it at the start. The model may have been paid for what it was asked, so nobody asks again. */
  recoverInterrupted(): void {
    // No id is given, so this reaches every row in verifying. Rows in pending or verifier_pending
    // keep their status and can still be continued, since beginMultimodal was not passed for them.
    this.#change(`status = 'needs_review', error_code = @code, error_message = @message`, 'verifying', {
      code: 'verifier_interrupted',
      message: 'Multimodal verification was interrupted by process exit and was not retried to avoid duplicate charges',
    });
  }

  get(id: string): ArtifactVerificationRecord | undefined {
    const row = this.#database
      .prepare<[string], VerificationRow>('SELECT * FROM artifact_verifications WHERE id = ?')
      .get(id);
    return row && readVerificationRow(row);
  }

  require(id: string): ArtifactVerificationRecord {
    const record = this.get(id);
    if (!record) throw new Error(`Artifact Verification ${id} does not exist`);
    return record;
  }

  /** The one that exists already, in whatever state it is, or a new one. */
  createCandidate(candidate: VerificationCandidate): ArtifactVerificationRecord {
    const { sessionId, agentRunId, agentToolCallId, item, policy, requirement } = candidate;
    // The join shows that the call, the run and the session belong together, not merely that each
    // of them exists.
    const owner = this.#database
      .prepare(
        `SELECT 1 FROM agent_tool_calls AS call JOIN agent_runs AS run ON run.id = call.run_id
         WHERE call.id = ? AND run.id = ? AND run.session_id = ?`,
      )
      .get(agentToolCallId, agentRunId, sessionId);
    if (!owner) throw new Error('Artifact Verification candidate does not belong to the current Agent Tool Call');
    const requirementJson = canonicalizeProviderInput(requirement);
    // Has the same three fields as a delivery gate, so verificationId gives the same id here and
    // in #matchingRecords.
    const identity = {
      policyId: policy.id,
      policyVersion: policy.version,
      requirementHash: sha256Hex(requirementJson),
    };
    const id = verificationId(agentToolCallId, item, identity);
    // On a repeat the insert does nothing: status, evidence and times of the existing row stay,
    // and the read at the end returns that row instead of a fresh one.
    this.#database
      .prepare(
        `INSERT INTO artifact_verifications
           (id, session_id, agent_run_id, agent_tool_call_id, item_id, item_kind, content_hash, policy_id, policy_version,
            requirement_hash, requirement_json, requires_multimodal, status, created_at, updated_at)
         VALUES (@id, @sessionId, @agentRunId, @agentToolCallId, @itemId, @itemKind, @contentHash, @policyId,
                 @policyVersion, @requirementHash, @requirementJson, @requiresMultimodal, 'pending', @now, @now)
         ON CONFLICT (id) DO NOTHING`,
      )
      .run({
        id,
        sessionId,
        agentRunId,
        agentToolCallId,
        itemId: item.id,
        itemKind: item.kind,
        contentHash: item.contentHash,
        policyId: identity.policyId,
        policyVersion: identity.policyVersion,
        requirementHash: identity.requirementHash,
        requirementJson,
        requiresMultimodal: Number(policy.requiresMultimodal),
        now: this.#now(),
      });
    return this.require(id);
  }

  /** What the rules say of the file. Without an effect once that is known. */
  recordDeterministic(
    id: string,
    evidence: Record<string, unknown>,
    result: { passed: true } | { passed: false; code: string; message: string },
  ): ArtifactVerificationRecord {
    // Taken from the stored row and not from the current policy, so a record is finished under the
    // terms it was created with.
    const soundStatus = this.require(id).requiresMultimodal ? 'verifier_pending' : 'passed';
    this.#change(
      'status = @status, deterministic_json = @evidence, error_code = @code, error_message = @message',
      'pending',
      {
        id,
        evidence: canonicalizeProviderInput(evidence),
        ...(result.passed
          ? { status: soundStatus, code: null, message: null }
          : { status: 'failed', code: result.code, message: result.message }),
      },
    );
    return this.require(id);
  }

  /** Call it before the model is asked. Fails when somebody else has asked it. */
  beginMultimodal(id: string, provider: string, model: string): ArtifactVerificationRecord {
    const values = { id, provider, model };
    // Check and claim are one statement: of two callers with the same id, only the first finds
    // verifier_pending and the other gets false. Provider and model are stored with the claim
    // because recordMultimodal compares its result with them.
    const hasBegun = this.#change(
      `status = 'verifying', verifier_provider = @provider, verifier_model = @model`,
      'verifier_pending',
      values,
    );
    if (!hasBegun) throw new Error(`Artifact Verification ${id} cannot start multimodal verification`);
    return this.require(id);
  }

  recordMultimodal(id: string, { usage, ...result }: MultimodalResult): ArtifactVerificationRecord {
    const { status, verifierProvider, verifierModel, policyId } = this.require(id);
    // Recording again on a passed record is harmless and returns it as it stands. Any other status
    // but verifying is an error, also failed and needs_review.
    if (status === 'passed') return this.require(id);
    if (status !== 'verifying') {
      throw new Error(`Artifact Verification cannot record a multimodal result from ${status}`);
    }
    // Only the model that was named when the check began may deliver its verdict.
    if (result.provider !== verifierProvider || result.model !== verifierModel) {
      throw new Error('Artifact Verification verifier identity does not match');
    }
    const minimumScore = policyId === artifactVerificationPolicies.image.id ? minimumImageScore : 1;
    // The score can only lower a pass. With the image minimum of 0.72, a pass at 0.70 becomes
    // needs_review and one at 0.72 stays a pass; a fail stays a fail at any score.
    const verdict = result.verdict === 'pass' && result.score < minimumScore ? 'needs_review' : result.verdict;
    const isPassed = verdict === 'pass';
    // The stored result keeps the verdict that the model gave, so a lowered pass still reads as
    // pass there while the status says needs_review. The error code follows the lowered verdict,
    // as in multimodal_needs_review, and the service looks up its notice by that code.
    this.#change(
      `status = @status, multimodal_json = @result, usage_json = @usage, error_code = @code, error_message = @message`,
      'verifying',
      {
        id,
        status: { pass: 'passed', fail: 'failed', needs_review: 'needs_review' }[verdict],
        result: canonicalizeProviderInput(result),
        usage: usage === undefined ? null : canonicalizeProviderInput(usage),
        code: isPassed ? null : `multimodal_${verdict}`,
        message: isPassed ? null : result.summary,
      },
    );
    return this.require(id);
  }

  /** Marks a file that is sound, but that nobody could look at. A final verdict stays. */
  markNeedsReview(id: string, code: string, message: string): ArtifactVerificationRecord {
    const assignments = `status = 'needs_review', error_code = @code, error_message = @message`;
    // The update takes one expected status at a time, so the open ones are tried in the order a
    // record passes through them. When none fits, the record is final and comes back unchanged; an
    // unknown id fails in the read below.
    for (const status of ['pending', 'verifier_pending', 'verifying']) {
      if (this.#change(assignments, status, { id, code, message })) break;
    }
    return this.require(id);
  }

  /** Every file has passed everything. Gives the verification of each item by its id. */
  assertDeliveryPassed(check: ArtifactDeliveryCheck): Map<string, string> {
    const records = this.#matchingRecords(check);
    // The gate comes from the caller and the statuses from the database, and both have to agree.
    if (check.gate.status !== 'verified' || records.some(({ status }) => status !== 'passed')) {
      throw new Error('Artifact has not passed the matching verification gate');
    }
    return idsByItem(records);
  }

  /** Every file is sound, whatever it may show. */
  assertDeliveryReady(check: ArtifactDeliveryCheck): Map<string, string> {
    const records = this.#matchingRecords(check);
    const open = records.filter(({ status }) => status !== 'passed');
    // The gate has to tell the exact truth: with three records of which one is needs_review it
    // must say unverified, and saying so when all have passed is refused as well.
    if (check.gate.status !== (open.length > 0 ? 'unverified' : 'verified')) {
      throw new Error('Artifact Verification Gate state does not match the persisted record');
    }
    // Evidence alone is not enough, because a file that failed the rules has some stored too; its
    // error code tells it apart. Records still in pending, verifier_pending or verifying do not
    // count as sound.
    const isSound = ({ status, deterministicEvidence, errorCode }: ArtifactVerificationRecord) =>
      (status === 'failed' || status === 'needs_review') &&
      deterministicEvidence !== undefined &&
      errorCode !== undefined &&
      errorCode !== 'deterministic_failed';
    if (!open.every(isSound)) throw new Error('Artifact has not passed deterministic integrity verification');
    return idsByItem(records);
  }

  /** Finds the records that match: since an id follows from all that it stands for, one that has it does. */
  #matchingRecords({ sessionId, agentToolCallId, items, gate }: ArtifactDeliveryCheck): ArtifactVerificationRecord[] {
    if (items.length !== gate.verificationIds.length) {
      throw new Error('Artifact delivery and Verification Receipt counts do not match');
    }
    // Each item uses up one id. As the counts are equal, no id is left over at the end, and the
    // same item listed twice fails the second time.
    const unmatched = new Set(gate.verificationIds);
    return items.map((item) => {
      const id = verificationId(agentToolCallId, item, gate);
      if (!unmatched.delete(id)) throw new Error(`Artifact ${item.id} lacks a matching Verification Receipt`);
      const record = this.get(id);
      // Also catches a record that does not exist, since undefined never equals the session id.
      if (record?.sessionId !== sessionId) {
        throw new Error(`Artifact ${item.id} lacks a matching verification record`);
      }
      return record;
    });
  }

  /** Changes the records in this status, or the one that is named. False when there was none. */
  #change(assignments: string, from: string, values: Record<string, string | null>): boolean {
    // Without an id, coalesce compares each row's id with itself, which holds for every row, so
    // the status alone selects. The assignments become part of the SQL text: pass only fixed text
    // there and bind values by name, as the callers here do.
    const { id = null } = values;
    const { changes } = this.#database
      .prepare(
        `UPDATE artifact_verifications SET ${assignments}, updated_at = @now
         WHERE status = @from AND id = coalesce(@id, id)`,
      )
      .run({ ...values, id, from, now: this.#now() });
    return changes > 0;
  }
}

function verificationId(
  agentToolCallId: string,
  { id, contentHash = '' }: ArtifactItem,
  { policyId, policyVersion, requirementHash }: { policyId: string; policyVersion: number; requirementHash: string },
): string {
  // The id is what ties a verdict to the content, so an item without a proper digest gets none.
  if (!isSha256(contentHash)) {
    throw new Error('Artifact Verification requires a valid SHA-256 digest');
  }
  // Order and content of these parts are fixed: after a change here, stored records would no
  // longer be found under their ids.
  const parts = [agentToolCallId, id, contentHash, policyId, String(policyVersion), requirementHash];
  // The NUL between the parts keeps their borders visible, so that "ab" and "c" do not hash like
  // "a" and "bc".
  return sha256Hex(['ambrel.artifact-verification.v1', ...parts].join('\0'));
}

/**
 * Should two records share an item id, the later one stays in the map.
 */
function idsByItem(records: readonly ArtifactVerificationRecord[]): Map<string, string> {
  return new Map(records.map(({ id, itemId }) => [itemId, id]));
}
