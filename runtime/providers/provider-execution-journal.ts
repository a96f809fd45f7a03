import { randomUUID } from 'node:crypto';
import { type SQLiteConnection, withSQLiteTransaction } from '../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../infrastructure/sqlite/prepared-statement.js';
import { canonicalizeProviderInput } from '../kernel/canonicalize-provider-input.js';
import {
  allowedTransitions,
  checkAttempt,
  type ProviderExecution,
  type ProviderExecutionAction,
  type ProviderExecutionPhase,
  providerExecutionAction,
  providerIdempotencyKey,
  providerInputHash,
  requireText,
  terminalPhases,
} from './provider-execution.js';
import {
  explicitlyRecoverableAttentionCodes,
  isMissed,
  neverArrived,
  openPhases,
  outOfReach,
  ProviderExecutionQueries,
  passedOn,
} from './provider-execution-queries.js';
import { recoverOrders } from './recover-orders.js';
import { orderAccountKeyPrefix, signedInAccountKey } from './signed-in-account.js';

export interface PreparedExecutionInput {
  sessionId: string;
  runId: string;
  agentToolCallId: string;
  attempt: number;
  provider: string;
  capability: string;
  /** Any JSON value. */
  input: unknown;
  id?: string;
  targetNodeId?: string;
  fallback?: unknown;
  /** An order for the same that may still arrive at the provider. This one takes its key, so that only one of them counts. */
  inPlaceOf?: string;
}

/** What a phase move writes besides the phase. A member that is there without a value clears its column. */
export interface ProviderExecutionChanges {
  externalExecutionId?: string;
  remoteStatus?: string;
  result?: unknown;
  errorCode?: string;
  errorMessage?: string;
  /** When the submission started. Like the next three it is never cleared. */
  submitStartedAt?: string;
  submittedAt?: string;
  lastPolledAt?: string;
  errorFingerprint?: string;
  clearLease?: boolean;
}

export interface InterruptedExecutions {
  submissionUnknownIds: string[];
  releasedLeaseCount: number;
}

const longestLeaseMs = 24 * 60 * 60 * 1_000;
const neededColumns = [
  'id',
  'session_id',
  'run_id',
  'agent_tool_call_id',
  'attempt',
  'idempotency_key',
  'phase',
  'target_node_id',
  'fallback_json',
  'error_fingerprint',
];
const noError = { errorCode: undefined, errorMessage: undefined };

/**
 * Remembers each order of paid work from before it is sent until its result is delivered, so that a crash neither loses nor
 * repeats one. An executor claims a lease first; every move needs that lease and the phase that the executor has read.
 */
export class ProviderExecutionJournal extends ProviderExecutionQueries {
  readonly #database: SQLiteConnection;
  readonly #clock: () => string;
  readonly #createId: () => string;

  constructor(deps: { database: SQLiteConnection; now?: () => string; idFactory?: () => string }) {
    super(deps.database);
    this.#database = deps.database;
    this.#clock = deps.now ?? (() => new Date().toISOString());
    this.#createId = deps.idFactory ?? randomUUID;
    const columns = this.#database.pragma('table_xinfo(provider_executions)') as { name: string }[];
    const missing = neededColumns.filter((needed) => !columns.some(({ name }) => name === needed));
    if (missing.length > 0) {
      throw new Error(`Provider Execution requires completed Workspace Schema V5 migrations: ${missing.join(', ')}`);
    }
  }

  /** Called after a damaged database was replaced, with its path. */
  recoverOrders(damagedDatabase: string): void {
    recoverOrders(this.#database, damagedDatabase);
  }

  nextAction(id: string): ProviderExecutionAction {
    return providerExecutionAction(this.requireRecord(id));
  }

  /** The row of this attempt, whatever has become of it; a new one when there is none. */
  createPreparedExecution(order: PreparedExecutionInput): ProviderExecution {
    for (const name of ['sessionId', 'runId', 'agentToolCallId', 'provider', 'capability'] as const) {
      requireText(order[name], name);
    }
    checkAttempt(order.attempt);
    const input = canonicalizeProviderInput(order.input);
    const inputHash = providerInputHash(order.input);
    const intent = { ...order, inputHash, idempotencyKey: providerIdempotencyKey({ ...order, inputHash }) };
    const known = this.getByStepAttempt(order.agentToolCallId, order.attempt);
    if (known) return sameIntent(known, intent);
    const id = order.id ?? this.#createId();
    requireText(id, 'execution id');
    const now = this.#now();
    try {
      this.#atomically(() => {
        preparedStatement(
          this.#database,
          `INSERT INTO provider_executions (
             id, session_id, run_id, agent_tool_call_id, attempt, provider, capability, input_json, input_hash,
             idempotency_key, phase, target_node_id, fallback_json, created_at, updated_at
           ) VALUES (
             @id, @sessionId, @runId, @agentToolCallId, @attempt, @provider, @capability, @input, @inputHash,
             @idempotencyKey, 'prepared', @targetNodeId, @fallback, @now, @now
           )`,
        ).run({
          ...intent,
          idempotencyKey: this.#takeKey(order.inPlaceOf) ?? intent.idempotencyKey,
          id,
          input,
          targetNodeId: order.targetNodeId || null,
          fallback: order.fallback === undefined ? null : canonicalizeProviderInput(order.fallback),
          now,
        });
        preparedStatement(
          this.#database,
          `INSERT INTO metadata (key, value)
           SELECT '${orderAccountKeyPrefix}' || @id, value FROM metadata WHERE key = '${signedInAccountKey}'`,
        ).run({ id });
      });
    } catch (error) {
      const winner = this.getByStepAttempt(order.agentToolCallId, order.attempt);
      if (winner) return sameIntent(winner, intent);
      throw error;
    }
    return this.requireRecord(id);
  }

  /** `undefined` when nothing is left to do, or while another executor is at work. */
  claimLease(id: string, owner: string, ttlMs: number): ProviderExecution | undefined {
    const lease = this.#leaseOf(id, owner, ttlMs);
    return this.#atomically(() => {
      if (terminalPhases.has(this.requireRecord(id).phase)) return undefined;
      const isClaimed = this.#change(
        `lease_owner = @owner, lease_expires_at = @expiresAt, updated_at = @now
         WHERE id = @id AND (
           lease_owner IS NULL OR lease_owner = @owner OR lease_expires_at IS NULL OR lease_expires_at <= @now
         )`,
        lease,
      );
      return isClaimed ? this.requireRecord(id) : undefined;
    });
  }

  renewLease(id: string, owner: string, ttlMs: number): ProviderExecution {
    const isRenewed = this.#change(
      `lease_expires_at = @expiresAt, updated_at = @now
       WHERE id = @id AND lease_owner = @owner AND lease_expires_at > @now AND phase IN (${openPhases})`,
      this.#leaseOf(id, owner, ttlMs),
    );
    if (!isRenewed) throw new Error('Provider execution lease has expired and cannot be renewed');
    return this.requireRecord(id);
  }

  releaseLease(id: string, owner: string): boolean {
    return this.#change(
      'lease_owner = NULL, lease_expires_at = NULL, updated_at = @now WHERE id = @id AND lease_owner = @owner',
      { id, owner, now: this.#now() },
    );
  }

  assertLiveLease(id: string, owner: string): ProviderExecution {
    const record = this.requireRecord(id);
    const { leaseOwner, leaseExpiresAt = '', phase } = record;
    if (leaseOwner === owner && leaseExpiresAt > this.#now() && !terminalPhases.has(phase)) return record;
    throw new Error('Provider execution lease has expired');
  }

  /** Begins the submission: from now on the order may have reached the provider. */
  beginSubmission(id: string, owner: string): ProviderExecution {
    if (this.requireRecord(id).externalExecutionId) {
      throw new Error(
        'An execution with a known external executionId cannot be submitted again; only query/reconcile is allowed',
      );
    }
    return this.transition(id, owner, 'submitting', { ...noError, submitStartedAt: this.#now() });
  }

  markSubmissionUnknown(id: string, owner: string, message = 'External submission outcome is unknown') {
    return this.transition(id, owner, 'submission_unknown', {
      errorCode: 'submission_unknown',
      errorMessage: message,
      clearLease: true,
    });
  }

  recordSubmitted(id: string, owner: string, externalExecutionId: string): ProviderExecution {
    return this.#bind(id, owner, { externalExecutionId, remoteStatus: 'submitted' });
  }

  /** Records a result that the user asks for by its id: nothing is ordered. */
  recordKnownExecution(id: string, owner: string, externalExecutionId: string): ProviderExecution {
    const { phase, externalExecutionId: known } = this.requireRecord(id);
    if (phase !== 'prepared' || known) {
      throw new Error('Only an unsubmitted Provider execution can bind an explicit remote ID');
    }
    return this.#bind(id, owner, { externalExecutionId, remoteStatus: 'recovery_requested' });
  }

  /** The provider has said that nothing was ordered with its key, so it may be sent, with the same key. */
  prepareAgain(id: string, owner: string): ProviderExecution {
    return this.transition(id, owner, 'prepared', { ...noError, remoteStatus: undefined });
  }

  /** Notes whether the provider can be asked at the moment. False when that was known. */
  noteReach(id: string, isInReach: boolean): boolean {
    return this.#change(
      `remote_status = iif(@isInReach, NULL, '${outOfReach}'), updated_at = @now
       WHERE id = @id AND phase IN ('submitting', 'submitted', 'polling')
         AND (remote_status IS '${outOfReach}') = @isInReach`,
      { id, isInReach: Number(isInReach), now: this.#now() },
    );
  }

  /** Marks an order that ends because it never arrived. Whoever orders it again takes over its key. */
  markNeverArrived(id: string, owner: string, message: string): ProviderExecution {
    return this.markFailed({ id, owner, code: neverArrived, message });
  }

  /** The provider says once more that the order never came. */
  confirmMissed(id: string): void {
    this.#change(`updated_at = @now WHERE id = @id AND ${isMissed}`, { id, now: this.#now() });
  }

  /** Makes an order fetchable that has come after the provider had missed it. False when it was ordered again since. */
  recordLateArrival(id: string, externalExecutionId: string): boolean {
    requireText(externalExecutionId, 'external executionId');
    return this.#change(
      `phase = 'needs_attention', error_code = 'provider_query_failed', error_message = @message,
       external_execution_id = @externalExecutionId, submitted_at = @now, updated_at = @now
       WHERE id = @id AND ${isMissed}`,
      { id, externalExecutionId, message: 'The order has arrived late; its result can be fetched', now: this.#now() },
    );
  }

  reconcileUnknownSubmission(id: string, owner: string, externalExecutionId: string): ProviderExecution {
    if (this.requireRecord(id).phase !== 'submission_unknown') {
      throw new Error('Only submission_unknown executions can reconcile an external executionId');
    }
    return this.#bind(id, owner, { externalExecutionId, remoteStatus: 'reconciled' });
  }

  resumeAttentionForQuery(id: string, owner: string): ProviderExecution {
    const { phase, externalExecutionId, errorCode } = this.requireRecord(id);
    const isRecoverable = explicitlyRecoverableAttentionCodes.has(errorCode);
    if (phase !== 'needs_attention' || !externalExecutionId || !isRecoverable) {
      throw new Error('Provider execution cannot be recovered from its current phase using an explicit status');
    }
    return this.transition(id, owner, 'submitted', { ...noError, remoteStatus: 'recovery_requested' });
  }

  recordPolling({
    id,
    owner,
    remoteStatus = 'running',
    result,
  }: {
    id: string;
    owner: string;
    remoteStatus?: string;
    result?: unknown;
  }): ProviderExecution {
    if (!this.requireRecord(id).externalExecutionId) {
      throw new Error('Provider cannot be queried without an external executionId');
    }
    return this.transition(id, owner, 'polling', { remoteStatus, result, lastPolledAt: this.#now() });
  }

  recordRemoteSucceeded(id: string, owner: string, result: unknown): ProviderExecution {
    if (!this.requireRecord(id).externalExecutionId) {
      throw new Error('Remote success cannot be recorded without an external executionId');
    }
    const changes = { remoteStatus: 'succeeded', result, lastPolledAt: this.#now() };
    return this.transition(id, owner, 'remote_succeeded', changes);
  }

  beginStaging(id: string, owner: string): ProviderExecution {
    return this.transition(id, owner, 'staging');
  }

  markStaged(id: string, owner: string, result?: unknown): ProviderExecution {
    return this.transition(id, owner, 'staged', { result });
  }

  beginFinalizing(id: string, owner: string): ProviderExecution {
    return this.transition(id, owner, 'finalizing');
  }

  markCommitted(id: string, owner: string, result: unknown): ProviderExecution {
    return this.transition(id, owner, 'committed', { result, clearLease: true });
  }

  /** Marks an outcome that is final: another attempt is safe. */
  markFailed({
    id,
    owner,
    code,
    message,
    errorFingerprint,
    reasons,
  }: {
    id: string;
    owner: string;
    code: string;
    message: string;
    errorFingerprint?: string;
    /** The reasons in the provider's own words. They become the result. */
    reasons?: readonly string[];
  }): ProviderExecution {
    requireText(code, 'error code');
    requireText(message, 'error message');
    const changes = {
      errorCode: code,
      errorMessage: message,
      errorFingerprint,
      clearLease: true,
      ...(reasons && { result: { reasons } }),
    };
    return this.transition(id, owner, 'failed', changes);
  }

  markCancelled(id: string, owner: string, message = 'Provider execution was cancelled'): ProviderExecution {
    const changes = { errorCode: 'cancelled', errorMessage: message, clearLease: true };
    return this.transition(id, owner, 'cancelled', changes);
  }

  /** Ends an order because the user would rather order again than wait for it, unless somebody is at work on it. */
  giveUp(id: string): void {
    const owner = 'user';
    if (this.claimLease(id, owner, 60_000)) this.markCancelled(id, owner, 'The user has given up this result');
  }

  /** Marks work that exists, or may exist, at the provider, and could not be followed or delivered. */
  markNeedsAttention({
    id,
    owner,
    code,
    message,
    answer,
  }: {
    id: string;
    owner: string;
    code: string;
    message: string;
    /** What the provider says in place of the result. */
    answer?: string;
  }): ProviderExecution {
    requireText(code, 'attention code');
    requireText(message, 'attention message');
    const changes = {
      errorCode: code,
      errorMessage: message,
      clearLease: true,
      ...(answer !== undefined && { result: { answer } }),
    };
    return this.transition(id, owner, 'needs_attention', changes);
  }

  transition(
    id: string,
    owner: string,
    nextPhase: ProviderExecutionPhase,
    changes: ProviderExecutionChanges = {},
  ): ProviderExecution {
    requireText(owner, 'lease owner');
    const record = this.requireRecord(id);
    const { phase } = record;
    if (!(allowedTransitions[phase] as readonly string[]).includes(nextPhase)) {
      throw new Error(`Provider execution cannot transition from ${phase} to ${nextPhase}`);
    }
    const { clearLease = false, ...values } = changes;
    const next = { ...record, ...values };
    const isMoved = this.#change(
      `phase = @nextPhase, external_execution_id = @externalExecutionId, remote_status = @remoteStatus,
       result_json = @result, error_code = @errorCode, error_message = @errorMessage,
       submit_started_at = coalesce(@submitStartedAt, submit_started_at),
       submitted_at = coalesce(@submittedAt, submitted_at),
       last_polled_at = coalesce(@lastPolledAt, last_polled_at),
       error_fingerprint = coalesce(@errorFingerprint, error_fingerprint),
       lease_owner = iif(@clearLease, NULL, lease_owner), lease_expires_at = iif(@clearLease, NULL, lease_expires_at),
       updated_at = @now
       WHERE id = @id AND phase = @phase AND lease_owner = @owner AND lease_expires_at > @now`,
      {
        id,
        owner,
        phase,
        nextPhase,
        externalExecutionId: next.externalExecutionId || null,
        remoteStatus: next.remoteStatus || null,
        result: next.result === undefined ? null : JSON.stringify(next.result),
        errorCode: next.errorCode || null,
        errorMessage: next.errorMessage || null,
        submitStartedAt: values.submitStartedAt || null,
        submittedAt: values.submittedAt || null,
        lastPolledAt: values.lastPolledAt || null,
        errorFingerprint: values.errorFingerprint || null,
        clearLease: Number(clearLease),
        now: this.#now(),
      },
    );
    if (!isMoved) throw new Error('Provider execution lease expired or another executor changed the phase');
    // One that may still arrive hands its key on, which is worth something to its account alone.
    if (terminalPhases.has(nextPhase) && next.errorCode !== neverArrived) {
      preparedStatement(this.#database, `DELETE FROM metadata WHERE key = '${orderAccountKeyPrefix}' || ?`).run(id);
    }
    return this.requireRecord(id);
  }

  /**
   * Finds what a crash has left behind. An order that was under way is not sent again before the provider was asked for it.
   * At the start of the runtime, which has the workspace to itself, every lease is that of a dead process.
   */
  recoverInterruptedExecutions({ everyLeaseLapsed = false } = {}): InterruptedExecutions {
    return this.#atomically(() => {
      const now = this.#now();
      const lapsed = everyLeaseLapsed
        ? 'TRUE'
        : '(lease_owner IS NULL OR lease_expires_at IS NULL OR lease_expires_at <= @now)';
      this.#change(
        `phase = 'failed', error_code = 'provider_submission_failed', updated_at = @now
         WHERE phase = 'needs_attention' AND error_code = 'missing_media' AND external_execution_id IS NULL
           AND error_message LIKE '%fetch failed%'`,
        { now },
      );
      this.#change(
        `phase = 'needs_attention', error_code = 'damaged_record', error_message = @message, lease_owner = NULL,
         lease_expires_at = NULL, updated_at = @now
         WHERE phase IN (${openPhases}) AND phase <> 'needs_attention' AND NOT json_valid(input_json)`,
        { now, message: 'The record of this order is damaged; it is not ordered again' },
      );
      const submissionUnknownIds = preparedStatement<[object], { id: string }>(
        this.#database,
        `UPDATE provider_executions
         SET phase = 'submission_unknown', error_code = 'submission_unknown', error_message = @message,
             lease_owner = NULL, lease_expires_at = NULL, updated_at = @now
         WHERE phase = 'submitting' AND ${lapsed} RETURNING id`,
      )
        .all({
          now,
          message: 'The process stopped during external submission; automatic resubmission is prohibited',
        })
        .map(({ id }) => id);
      const { changes: releasedLeaseCount } = preparedStatement(
        this.#database,
        `UPDATE provider_executions SET lease_owner = NULL, lease_expires_at = NULL, updated_at = @now
         WHERE phase IN (${openPhases}) AND lease_owner IS NOT NULL AND ${lapsed}`,
      ).run({ now });
      return { submissionUnknownIds, releasedLeaseCount };
    });
  }

  #bind(id: string, owner: string, binding: { externalExecutionId: string; remoteStatus: string }): ProviderExecution {
    requireText(binding.externalExecutionId, 'external executionId');
    return this.transition(id, owner, 'submitted', { ...noError, ...binding, submittedAt: this.#now() });
  }

  /** The key of that order, which gets another one in its place. */
  #takeKey(id: string | undefined): string | undefined {
    if (id === undefined) return undefined;
    const { idempotencyKey, phase } = this.requireRecord(id);
    this.#change(
      `idempotency_key = idempotency_key || '${passedOn}' || id, phase = @phase, updated_at = @now WHERE id = @id`,
      { id, phase: phase === 'submission_unknown' ? 'failed' : phase, now: this.#now() },
    );
    return idempotencyKey;
  }

  /** Whether a row was changed. */
  #change(assignments: string, values: object): boolean {
    return preparedStatement(this.#database, `UPDATE provider_executions SET ${assignments}`).run(values).changes > 0;
  }

  #atomically<T>(operation: () => T): T {
    return withSQLiteTransaction(this.#database, operation, { nesting: 'savepoint' });
  }

  #leaseOf(id: string, owner: string, ttlMs: number) {
    requireText(owner, 'lease owner');
    if (!(ttlMs > 0 && ttlMs <= longestLeaseMs)) {
      throw new Error('Provider execution lease TTL must be between 1 ms and 24 h');
    }
    const now = this.#now();
    return { id, owner, now, expiresAt: new Date(Date.parse(now) + Math.ceil(ttlMs)).toISOString() };
  }

  #now(): string {
    const now = this.#clock();
    if (Number.isNaN(Date.parse(now))) throw new Error('Execution journal clock returned an invalid time');
    return now;
  }
}

/** An attempt stands for one order for good: with another input it would be another one. */
function sameIntent(
  record: ProviderExecution,
  intent: PreparedExecutionInput & { inputHash: string },
): ProviderExecution {
  const compared = ['sessionId', 'runId', 'provider', 'capability', 'inputHash'] as const;
  const fallbackOf = ({ fallback = {} }: { fallback?: unknown }) => canonicalizeProviderInput(fallback);
  const isSame =
    compared.every((name) => record[name] === intent[name]) &&
    (record.targetNodeId ?? '') === (intent.targetNodeId ?? '') &&
    fallbackOf(record) === fallbackOf(intent);
  if (isSame) return record;
  const { agentToolCallId, attempt } = intent;
  throw new Error(
    `Agent Tool Call ${agentToolCallId} attempt ${attempt} is already bound to a different Provider intent`,
  );
}
