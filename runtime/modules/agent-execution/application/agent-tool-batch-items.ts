/*
 * Carries out a batch of tool calls in order and keeps two records in step: the rows of the batch
 * and the messages in the run's context. A batch is prepared first; then each item is started
 * under a claim token with a lease, renewed while the tool works, and completed or failed. Methods
 * that change something read, check and write within one unit of work, and a broken rule is thrown
 * as an error. Settling an item also adds its result to the context and closes the batch once
 * nothing is pending or running.
 */
import { sha256Hex } from '../../../../platform/sha256-hex.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import { normalizeAgentToolBatchError } from '../../../kernel/normalize-agent-tool-batch-error.js';
import type { ToolJson } from '../../../kernel/tool-json.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { agentToolBatchHash, canonicalToolBatchJson, type RawToolCall } from '../domain/agent-tool-batch-hash.js';
import {
  agentToolBatchJsonHash,
  assertDurableTaskCheckpointIdentity,
  type DurableAgentContext,
  type DurableAgentMessage,
  type DurableTaskToolOutcome,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
  toolResultMessage,
} from '../domain/durable-agent-context.js';
import type { AgentRunRepository } from '../ports/agent-run-repository.js';
import type {
  AgentToolBatchItemRow,
  AgentToolBatchItemStatus,
  AgentToolBatchRepository,
  AgentToolBatchStatus,
} from '../ports/agent-tool-batch-repository.js';

export interface AgentToolBatch {
  id: string;
  status: AgentToolBatchStatus;
  items: { toolCallId: string; status: AgentToolBatchItemStatus; outcome?: DurableTaskToolOutcome }[];
}

/** Who works on an item, until the lease runs out. */
export interface AgentToolBatchClaim {
  runId: string;
  toolCallId: string;
  claimToken: string;
}

/**
 * Both ends are allowed. The refusal in assertBatch spells the numbers out, so its text has to
 * change with them.
 */
const batchSizes = { minimum: 2, maximum: 12 };
/**
 * Milliseconds. The usual length applies when the caller names none.
 */
const leaseMs = { minimum: 1_000, usual: 30_000, maximum: 300_000 };

/**
 * The calls of one turn as they are carried out, one after the other. All of them are stored before the first begins, so
 * that a run that goes on after a crash knows which have their result and which were never made.
 */
export class AgentToolBatchItems {
  readonly #unitOfWork: UnitOfWork;
  readonly #runs: AgentRunRepository;
  readonly #batches: AgentToolBatchRepository;
  readonly #now: () => string;

  constructor(parts: {
    unitOfWork: UnitOfWork;
    runs: AgentRunRepository;
    toolBatches: AgentToolBatchRepository;
    now: () => string;
  }) {
    this.#unitOfWork = parts.unitOfWork;
    this.#runs = parts.runs;
    this.#batches = parts.toolBatches;
    this.#now = parts.now;
  }

  /** Gives the stored batch when the same calls come again, as after a restart. */
  prepareAgentToolBatch(runId: string, calls: readonly Required<RawToolCall>[]): AgentToolBatch {
    assertBatch(calls);
    const batchHash = agentToolBatchHash(calls);
    // The id follows from the run and the hash of the calls, so the same calls in the same run
    // find their stored batch without anyone having kept the id. The NUL character keeps the
    // joined parts apart.
    const id = `tool-batch-${sha256Hex(['ambrel.agent-tool-batch.id.v1', runId, batchHash].join('\0'))}`;
    return this.#unitOfWork.run(() => {
      if (this.#runs.getStatus(runId) !== 'running') refuse('Only a running Agent Run can begin an Agent Tool batch');
      const status = this.#batches.findStatus(id);
      // A running or completed batch is handed back as it stands. A failed one is not: it goes on
      // like a new batch, and its calls are then refused as repeats if the context still holds
      // them.
      if (status !== 'running' && status !== 'completed') {
        if (this.#batches.findActiveIdentity(runId)) refuse('A different active Agent Tool batch already exists');
        // Comes before the insert because it can refuse the batch; sharing a unit of work with the
        // insert ties the message and the rows together.
        this.#noteCalls(runId, calls);
        this.#batches.insert({ id, runId, batchHash, items: calls.map(toStoredItem), timestamp: this.#now() });
      }
      return this.#require(id);
    });
  }

  getActiveAgentToolBatch(runId: string): AgentToolBatch | undefined {
    const active = this.#batches.findActiveIdentity(runId);
    return active && this.getAgentToolBatch(active.id);
  }

  getAgentToolBatch(batchId: string): AgentToolBatch | undefined {
    const status = this.#batches.findStatus(batchId);
    if (!status) return undefined;
    // An item without an outcome gets no outcome member at all, since spreading false adds
    // nothing.
    const items = this.#batches.listItems(batchId).map(({ toolCallId, status, outcomeJson }) => ({
      toolCallId,
      status,
      ...(outcomeJson !== null && { outcome: JSON.parse(outcomeJson) as DurableTaskToolOutcome }),
    }));
    return { id: batchId, status, items };
  }

  /** Call it before the tool. It must be the call's turn, and nobody else may be at work on it. */
  startAgentToolBatchItem(
    call: AgentToolBatchClaim & { toolName: string; input: ToolJson; leaseDurationMs?: number },
  ): void {
    const { runId, toolCallId, toolName, claimToken, input, leaseDurationMs = leaseMs.usual } = call;
    if (!isClaimToken(claimToken)) refuse('Agent Tool batch claim is invalid');
    // Written as a negation so that NaN, for which both comparisons are false, is refused too.
    if (!(leaseDurationMs >= leaseMs.minimum && leaseDurationMs <= leaseMs.maximum)) {
      refuse('Agent Tool batch lease is invalid');
    }
    this.#unitOfWork.run(() => {
      const item = this.#requireItem(runId, toolCallId, toolName);
      // The stored text was made by the same function in toStoredItem, so comparing the two texts
      // compares the inputs.
      if (item.normalizedInputJson !== canonicalToolBatchJson(input)) {
        refuse('Agent Tool batch item is bound to a different input');
      }
      // Relies on listItems giving the items by ordinal: for ordinal 2 the slice holds items 0 and
      // 1, for ordinal 0 it is empty and the item may begin at once.
      const earlier = this.#batches.listItems(item.batchId).slice(0, item.ordinal);
      if (earlier.some(({ status }) => status !== 'succeeded')) refuse('Agent Tool batch item is not next in order');
      if (item.status !== 'pending' && item.status !== 'running') refuseSettled(item);
      // The holder may start its own item again, which gives it a new lease. Another token gets in
      // once the lease has lapsed.
      if (item.status === 'running' && item.claimToken !== claimToken && !this.#hasLapsed(item)) {
        refuse('Another executor already owns the Agent Tool batch item');
      }
      this.#claim(item, claimToken, leaseDurationMs);
    });
  }

  /** False once somebody else holds the item, or nobody. A lease that ran out while the computer slept is renewed. */
  renewAgentToolBatchItemClaim({
    runId,
    toolCallId,
    claimToken,
    leaseDurationMs = leaseMs.usual,
  }: AgentToolBatchClaim & { leaseDurationMs?: number }): boolean {
    return this.#unitOfWork.run(() => {
      const item = this.#batches.findItem(runId, toolCallId);
      // A missing item also gives false rather than an error. The expiry is not looked at, because
      // the token stays on the item until somebody else claims it.
      if (item?.status !== 'running' || item.claimToken !== claimToken) return false;
      this.#claim(item, claimToken, leaseDurationMs);
      return true;
    });
  }

  completeAgentToolBatchItem(call: AgentToolBatchClaim & { toolName: string; output: ToolJson }): void {
    const outcome: DurableTaskToolOutcome = { type: 'json', value: call.output };
    this.#unitOfWork.run(() => {
      const item = this.#requireItem(call.runId, call.toolCallId, call.toolName);
      // Stands before the checks of status and claim, so an executor that repeats its report is
      // not refused for an item it has settled already.
      if (isSettledAs(item, 'succeeded', outcome)) return;
      // A pending item stops here as well: a result needs a claim taken by
      // startAgentToolBatchItem.
      if (item.status !== 'running') refuseSettled(item);
      if (item.claimToken !== call.claimToken || this.#hasLapsed(item)) {
        refuse('Agent Tool batch item claim has expired or belongs to another executor');
      }
      // The item is settled before the batch is closed, because #closeWhenSettled reads the
      // statuses again from the repository.
      this.#settle(item, 'succeeded', outcome);
      this.#noteResults(call.runId, [{ ...item, outcome }]);
      this.#closeWhenSettled(item.batchId);
    });
  }

  /** The calls behind it are never made. */
  failAgentToolBatchItem(call: AgentToolBatchClaim & { toolName: string; error: string }): void {
    // Normalized before the comparison below, so the same raw error matches the stored outcome
    // when it is reported again.
    const outcome: DurableTaskToolOutcome = { type: 'error-text', value: normalizeAgentToolBatchError(call.error) };
    this.#unitOfWork.run(() => {
      const item = this.#requireItem(call.runId, call.toolCallId, call.toolName);
      if (isSettledAs(item, 'failed', outcome)) return;
      if (item.status !== 'pending' && item.status !== 'running') refuseSettled(item);
      // Unlike completion, a failure does not depend on the lease: the holder may report it late
      // as long as nobody has taken over, and a pending item can fail without a claim.
      if (item.status === 'running' && item.claimToken !== call.claimToken) {
        refuse('Another executor already owns the Agent Tool batch item');
      }
      this.#settle(item, 'failed', outcome);
      const value = `Not executed because the preceding call ${item.toolName} failed in the same Tool batch`;
      const unmade: DurableTaskToolOutcome = { type: 'error-text', value };
      // If the first of three calls fails, these are the items with ordinals 1 and 2. Items that
      // are settled already keep their outcome.
      const later = this.#batches
        .listItems(item.batchId)
        .filter(({ ordinal, status }) => ordinal > item.ordinal && (status === 'pending' || status === 'running'));
      for (const other of later) this.#settle(other, 'cancelled', unmade);
      // The cancelled calls are told to the run too. Left without a result they would count as
      // unfinished, and #noteCalls would refuse the next batch.
      this.#noteResults(call.runId, [{ ...item, outcome }, ...later.map((other) => ({ ...other, outcome: unmade }))]);
      this.#closeWhenSettled(item.batchId);
    });
  }

  #require(batchId: string): AgentToolBatch {
    return this.getAgentToolBatch(batchId) ?? refuse('Agent Tool batch does not exist');
  }

  /**
   * The run and the call id are enough to find the item; the tool name is a cross-check against a
   * caller that mixes up calls.
   */
  #requireItem(runId: string, toolCallId: string, toolName: string): AgentToolBatchItemRow {
    const item = this.#batches.findItem(runId, toolCallId) ?? refuse('Agent Tool batch item does not exist');
    if (item.toolName !== toolName) refuse('Agent Tool batch item is bound to a different name');
    return item;
  }

  #hasLapsed({ leaseExpiresAtMs }: AgentToolBatchItemRow): boolean {
    // The moment of expiry itself counts as lapsed: a lease of 30,000 ms taken at time 0 is gone
    // at 30,000. Without an expiry the item counts as lapsed as well.
    return (leaseExpiresAtMs ?? 0) <= Date.parse(this.#now());
  }

  #claim({ batchId, ordinal }: AgentToolBatchItemRow, claimToken: string, leaseDurationMs: number): void {
    // The clock is read once, so the expiry lies exactly one lease after the stored timestamp.
    const timestamp = this.#now();
    const leaseExpiresAtMs = Date.parse(timestamp) + leaseDurationMs;
    this.#batches.claimItem({ batchId, ordinal, claimToken, leaseExpiresAtMs, timestamp });
  }

  #settle(
    { batchId, ordinal }: AgentToolBatchItemRow,
    status: AgentToolBatchItemStatus,
    outcome: DurableTaskToolOutcome,
  ): void {
    // isSettledAs compares this text as it is, so both places must make it with the same function.
    const outcomeJson = canonicalizeProviderInput(outcome);
    this.#batches.settleItem({
      batchId,
      ordinal,
      status,
      outcomeJson,
      outcomeHash: agentToolBatchJsonHash('ambrel.agent-tool-batch.outcome.v1', outcomeJson),
      error: outcome.type === 'json' ? null : outcome.value,
      timestamp: this.#now(),
    });
  }

  #closeWhenSettled(batchId: string): void {
    const statuses = this.#batches.listItems(batchId).map(({ status }) => status);
    // One item still open keeps the batch running.
    if (statuses.some((status) => status === 'pending' || status === 'running')) return;
    // One failed or cancelled item is enough to fail the batch: succeeded, failed, cancelled ends
    // as failed.
    const hasSucceeded = statuses.every((status) => status === 'succeeded');
    this.#batches.settleBatch(batchId, hasSucceeded ? 'completed' : 'failed', this.#now());
  }

  /** Notes the calls as one message, the way in which the model has made them. */
  #noteCalls(runId: string, calls: readonly Required<RawToolCall>[]): void {
    const content = calls.map(({ toolCallId, toolName, normalizedInput: input }) => ({
      type: 'tool-call' as const,
      toolCallId,
      toolName,
      input,
    }));
    this.#append(runId, (context) => {
      // The scan gives the calls known so far and those still without a result. Both are checked
      // before the message is built into the context.
      const { calls: known, unresolved } = scanCheckpointToolMessages(context.messages);
      if (unresolved.length > 0) refuse('An Agent Tool batch cannot begin while another Tool Call is unfinished');
      if (calls.some(({ toolCallId }) => known.has(toolCallId)))
        refuse('Agent Tool batch repeats an earlier Tool Call');
      return [{ role: 'assistant', content }];
    });
  }

  /** Leaves out what the run knows already: durable tasks tell it of their outcomes themselves. */
  #noteResults(
    runId: string,
    settled: readonly { toolCallId: string; toolName: string; outcome: DurableTaskToolOutcome }[],
  ): void {
    this.#append(runId, (context) => {
      // Read from the context as it stands now, so a result that is there already is neither
      // doubled nor replaced.
      const { results } = scanCheckpointToolMessages(context.messages);
      return settled
        .filter(({ toolCallId }) => !results.has(toolCallId))
        .map(({ outcome, ...call }) => toolResultMessage(call, outcome));
    });
  }

  /**
   * Reads the whole context and writes it back, so it has to run inside the caller's unit of work.
   * Other members of the context are carried over, and nothing is written when there is no message
   * to add.
   */
  #append(runId: string, next: (context: DurableAgentContext) => DurableAgentMessage[]): void {
    const contextJson = this.#runs.getContext(runId);
    const context = contextJson === null ? { messages: [] } : parseDurableAgentContext(contextJson);
    const messages = next(context);
    if (messages.length === 0) return;
    const nextContext = { ...context, messages: [...context.messages, ...messages] };
    this.#runs.replaceContext(runId, JSON.stringify(nextContext), this.#now());
  }
}

function assertBatch(calls: readonly Required<RawToolCall>[]): void {
  if (calls.length < batchSizes.minimum || calls.length > batchSizes.maximum) {
    refuse('An Agent Tool batch must contain between 2 and 12 calls');
  }
  // The calls must arrive sorted and counted from 0: ordinals 1, 0 are refused although no number
  // is missing.
  if (calls.some(({ ordinal }, index) => ordinal !== index)) refuse('Agent Tool batch ordinals must be contiguous');
  // A set drops duplicates, so the ids 'a', 'a' leave a size of 1 against 2 calls.
  if (new Set(calls.map(({ toolCallId }) => toolCallId)).size < calls.length) {
    refuse('Agent Tool batch toolCallId values must be unique');
  }
  for (const { toolCallId, toolName } of calls) assertDurableTaskCheckpointIdentity(toolCallId, toolName);
}

/**
 * The ordinal is left out: assertBatch has made sure that it equals the position in the list,
 * which is how the repository receives the items.
 */
function toStoredItem({ toolCallId, toolName, rawInput, normalizedInput }: Required<RawToolCall>) {
  const [rawInputJson, normalizedInputJson] = [rawInput, normalizedInput].map(canonicalToolBatchJson) as [
    string,
    string,
  ];
  // The hash is taken from the stored text, not from the value, so it can be computed again from
  // the row.
  const hash = (json: string) => agentToolBatchJsonHash('ambrel.agent-tool-batch.input.v1', json);
  return {
    toolCallId,
    toolName,
    rawInputJson,
    rawInputHash: hash(rawInputJson),
    normalizedInputJson,
    normalizedInputHash: hash(normalizedInputJson),
  };
}

function isClaimToken(token: string): boolean {
  // Between 1 and 256 characters, none of them white space.
  return /^\S{1,256}$/.test(token);
}

/**
 * Status and outcome must both agree; the same status with another outcome is a conflict, not a
 * repetition.
 */
function isSettledAs(
  item: AgentToolBatchItemRow,
  status: AgentToolBatchItemStatus,
  outcome: DurableTaskToolOutcome,
): boolean {
  return item.status === status && item.outcomeJson === canonicalizeProviderInput(outcome);
}

function refuseSettled({ status }: AgentToolBatchItemRow): never {
  refuse(`Agent Tool batch item is ${status} and cannot change`);
}

function refuse(problem: string): never {
  throw new Error(problem);
}
