import { randomUUID } from 'node:crypto';
import { isRecord } from '../../../shared/values/is-record.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import type { AgentToolBatchItems } from '../../modules/agent-execution/application/agent-tool-batch-items.js';
import {
  canonicalToolBatchJson,
  type RawToolCall,
} from '../../modules/agent-execution/domain/agent-tool-batch-hash.js';
import {
  type ModelVisibleToolOutcomeError,
  readRawToolCalls,
  sequenceVevaviToolBatch,
  toolBatchFailure,
  UnsafeParallelVevaviToolBatchError,
} from './agent-tool-turn.js';

/** What a call may do: run, run in its turn, or take the result that it had before a restart. */
export type GateAdmission =
  | { batched: false }
  | { batched: true; ordinal: number; replayed: false }
  | { batched: true; ordinal: number; replayed: true; output: ToolJson };

export interface AdmittedToolCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
  signal?: AbortSignal;
}

type Completion = { ok: true } | { ok: false; error: Error };

interface CapturedCall {
  call: RawToolCall;
  claimToken: string;
  /** The first outcome stays, and everybody who waits for it gets it. */
  completed: Promise<Completion>;
  complete(completion: Completion): void;
  heartbeat?: NodeJS.Timeout;
}

interface CapturedBatch {
  calls: readonly CapturedCall[];
  /** Once it is stored. */
  id?: string;
}

const leaseDurationMs = 30_000;
const heartbeatMs = 8_000;

/**
 * Lets the calls of one turn act in their order, however a model pipeline starts them. They are stored before the first
 * of them begins; what had its result before a restart is not done again. One for each run.
 */
export class OrderedAgentToolBatchGate {
  readonly #store: AgentToolBatchItems;
  readonly #runId: string;
  readonly #isEnabled: boolean;
  #batch: CapturedBatch | undefined;

  constructor(parts: { store: AgentToolBatchItems; runId: string; orderedVevaviBatchEnabled?: boolean }) {
    this.#store = parts.store;
    this.#runId = parts.runId;
    this.#isEnabled = parts.orderedVevaviBatchEnabled ?? true;
  }

  /** Takes the response of the model before its tools run. A single call needs no order. */
  capture(content: unknown): void {
    const raw = readRawToolCalls(content);
    const calls = sequenceVevaviToolBatch(raw);
    if (!calls || !this.#isEnabled) {
      if (raw.length > 1) throw new UnsafeParallelVevaviToolBatchError(idsOf(raw));
      return;
    }
    const ids = idsOf(calls);
    if (this.#batch && !this.isSettled()) {
      const isSameTurn = JSON.stringify(ids) === JSON.stringify(idsOf(this.#batch.calls.map(({ call }) => call)));
      if (isSameTurn) return;
      throw new Error('Previous Tool batch is not finalized, so a new model batch cannot be accepted');
    }
    if (new Set(ids).size < ids.length) throw new Error('Tool batch toolCallId values must be unique');
    this.#batch = { calls: calls.map(captureCall) };
  }

  /** The input as the tool takes it. With that of the last call, the batch is stored. */
  async registerInput(toolCallId: string, toolName: string, input: unknown): Promise<void> {
    const captured = this.#find(toolCallId);
    if (!captured) return;
    const { call } = captured;
    if (call.toolName !== toolName) throw new Error('Tool batch name does not match the model call');
    if (!isRecord(input)) throw new Error('Tool batch normalized input must be a JSON object');
    const normalizedInput = canonicalToolBatchJson(input);
    if (call.normalizedInput !== undefined) {
      if (canonicalToolBatchJson(call.normalizedInput) === normalizedInput) return;
      throw new Error('Tool batch normalized input changed');
    }
    call.normalizedInput = JSON.parse(normalizedInput);
    const calls = this.#batch!.calls.map(({ call }) => call).filter(hasInput);
    if (calls.length < this.#batch!.calls.length) return;
    this.#batch!.id = this.#store.prepareAgentToolBatch(this.#runId, calls).id;
  }

  /** Waits until the call before it has succeeded. */
  async beforeExecute({ toolCallId, toolName, input, signal }: AdmittedToolCall): Promise<GateAdmission> {
    const captured = this.#find(toolCallId);
    if (!captured) return { batched: false };
    const { call, claimToken } = captured;
    const { ordinal, normalizedInput } = call;
    const batchId = this.#batch!.id;
    if (batchId === undefined || normalizedInput === undefined) {
      throw new Error('Tool batch was not fully persisted; execution cannot start');
    }
    if (call.toolName !== toolName || canonicalToolBatchJson(input) !== canonicalToolBatchJson(normalizedInput)) {
      throw new Error('Tool batch execution identity or input does not match');
    }
    const stored = this.#storedItem(batchId, toolCallId);
    if (stored?.status === 'succeeded') {
      if (stored.outcome?.type !== 'json') throw new Error('Completed Tool batch item is missing JSON output');
      captured.complete({ ok: true });
      return { batched: true, ordinal, replayed: true, output: stored.outcome.value };
    }
    const predecessor = this.#batch!.calls[ordinal - 1];
    if (predecessor && !(await completionOf(predecessor, signal)).ok) {
      const error = new Error(
        `Not executed because the preceding call ${predecessor.call.toolName} failed in the same Tool batch`,
      );
      captured.complete({ ok: false, error });
      throw error;
    }
    const claim = { runId: this.#runId, toolCallId, claimToken, leaseDurationMs };
    this.#store.startAgentToolBatchItem({ ...claim, toolName, input: normalizedInput });
    captured.heartbeat = setInterval(() => this.#renew(captured), heartbeatMs).unref();
    return { batched: true, ordinal, replayed: false };
  }

  complete(toolCallId: string, toolName: string, output: unknown): void {
    const captured = this.#find(toolCallId);
    if (!captured) return;
    const { claimToken } = captured;
    let completion: Completion = { ok: true };
    try {
      const json: ToolJson = JSON.parse(canonicalToolBatchJson(output));
      this.#store.completeAgentToolBatchItem({ runId: this.#runId, toolCallId, toolName, claimToken, output: json });
    } catch (error) {
      completion = { ok: false, error: toolBatchFailure(error) };
      throw error;
    } finally {
      this.#end(captured, completion);
    }
  }

  /** Gives the failure to report; nothing for a call outside the batch. */
  fail(toolCallId: string, toolName: string, error: unknown): ModelVisibleToolOutcomeError | undefined {
    const captured = this.#find(toolCallId);
    if (!captured) return undefined;
    const failure = toolBatchFailure(error);
    try {
      this.#storeFailure(captured, toolName, failure.message);
    } finally {
      this.#end(captured, { ok: false, error: failure });
    }
    return failure;
  }

  isSettled(): boolean {
    return !this.#batch || this.#store.getActiveAgentToolBatch(this.#runId) === undefined;
  }

  #find(toolCallId: string): CapturedCall | undefined {
    return this.#batch?.calls.find(({ call }) => call.toolCallId === toolCallId);
  }

  #storedItem(batchId: string, toolCallId: string) {
    return this.#store.getAgentToolBatch(batchId)?.items.find((item) => item.toolCallId === toolCallId);
  }

  #storeFailure({ call: { toolCallId }, claimToken }: CapturedCall, toolName: string, error: string): void {
    const batchId = this.#batch!.id;
    // Of a batch that was never stored there is nothing to settle, and the failure itself says why.
    if (batchId === undefined) return;
    try {
      this.#store.failAgentToolBatchItem({ runId: this.#runId, toolCallId, toolName, claimToken, error });
    } catch (refusal) {
      // It has ended already: with the call before it, or because the user has stopped the run.
      const status = this.#storedItem(batchId, toolCallId)?.status;
      if (status === undefined || status === 'pending' || status === 'running') throw refusal;
    }
  }

  #renew(captured: CapturedCall): void {
    const { call, claimToken } = captured;
    const claim = { runId: this.#runId, toolCallId: call.toolCallId, claimToken, leaseDurationMs };
    try {
      if (this.#store.renewAgentToolBatchItemClaim(claim)) return;
    } catch (error) {
      console.warn('[Agent Runtime] The claim of a Tool batch item could not be renewed', error);
    }
    // Somebody else may take the item over. The store then refuses what this one brings.
    clearInterval(captured.heartbeat);
  }

  #end(captured: CapturedCall, completion: Completion): void {
    clearInterval(captured.heartbeat);
    captured.complete(completion);
  }
}

function captureCall(call: RawToolCall): CapturedCall {
  let complete: CapturedCall['complete'] = () => {};
  const completed = new Promise<Completion>((resolve) => {
    complete = resolve;
  });
  return { call, claimToken: randomUUID(), completed, complete };
}

/** Fails with the reason of the signal, also when that has fired before. */
async function completionOf({ completed }: CapturedCall, signal?: AbortSignal): Promise<Completion> {
  if (!signal) return completed;
  signal.throwIfAborted();
  let stopListening = () => {};
  const aborted = new Promise<never>((_resolve, reject) => {
    const abort = () => {
      const { reason } = signal;
      reject(reason instanceof Error ? reason : new Error('Tool batch was cancelled'));
    };
    signal.addEventListener('abort', abort, { once: true });
    stopListening = () => signal.removeEventListener('abort', abort);
  });
  return Promise.race([completed, aborted]).finally(stopListening);
}

function hasInput(call: RawToolCall): call is Required<RawToolCall> {
  return call.normalizedInput !== undefined;
}

function idsOf(calls: readonly RawToolCall[]): string[] {
  return calls.map(({ toolCallId }) => toolCallId);
}
