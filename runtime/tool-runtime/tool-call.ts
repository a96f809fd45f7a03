import type { ToolJson } from '../kernel/tool-json.js';
import { RetryableDurableTaskError, stepFailureOf } from '../modules/durable-task/durable-task-errors.js';
import type { DurableTaskExecutionContext } from '../modules/durable-task/durable-task-executor.js';
import { isRuntimeStopped } from '../modules/durable-task/runtime-stopped.js';
import type { ToolCatalog } from './catalog.js';
import type { ToolEffectBroker } from './effect-broker.js';
import { toolAnswer } from './persistable-tool-json.js';
import type { ToolReceiptSQLite, ToolReceiptTransition } from './receipt-sqlite.js';
import type { ToolAdapter, ToolAdapterContext, ToolInvocation, ToolInvocationControl } from './tool-adapter.js';
import { failureOfReceipt, ToolInterruptedError, toolFailureNote } from './tool-call-failure.js';
import type { ToolEffectExecution, ToolOutcome } from './tool-effects.js';
import { isTerminalToolReceiptPhase, type ToolReceipt, type ToolReceiptPhase } from './tool-receipt.js';

export interface ToolCallParts {
  catalog: ToolCatalog;
  receipts: ToolReceiptSQLite;
  effectBroker: ToolEffectBroker;
  requireApproval(effect: Omit<ToolEffectExecution, 'effectId'>): void;
  adapter: ToolAdapter;
  context: ToolAdapterContext;
  /** The attempt of the durable task. */
  execution: DurableTaskExecutionContext;
  receiptId: string;
  isRetryable: (error: unknown) => boolean;
}

/**
 * One attempt at a tool call whose receipt is prepared. The receipt has the last word: once it is complete, the call has
 * succeeded, whatever fails afterwards.
 */
export class ToolCall {
  readonly #parts: ToolCallParts;
  #hasBegunEffect = false;

  constructor(parts: ToolCallParts) {
    this.#parts = parts;
  }

  async run(): Promise<ToolJson> {
    const receipt = this.#receipt();
    if (receipt.phase === 'completed') return recordedOutput(this.#parts.catalog, receipt);
    if (isTerminalToolReceiptPhase(receipt.phase)) throw failureOfReceipt(receipt);
    try {
      return this.#complete(await this.#invoke(receipt));
    } catch (error) {
      const current = this.#receipt();
      if (current.phase === 'completed') return recordedOutput(this.#parts.catalog, current);
      throw this.#fail(error, current);
    }
  }

  async #invoke({ phase, capability, manifest }: ToolReceipt): Promise<ToolOutcome> {
    const { adapter, context, execution } = this.#parts;
    const { specVersion: _, ...call } = context;
    const invocation: ToolInvocation = { ...call, signal: execution.signal };
    const control = this.#control();
    if (phase === 'prepared' || phase === 'awaiting_approval') {
      this.#transition('running');
      return adapter.invoke(invocation, control);
    }
    // An earlier attempt has come this far.
    if (phase === 'running' && manifest.recovery !== 'manual') return adapter.invoke(invocation, control);
    if (phase !== 'running' && adapter.reconcile) return adapter.reconcile(invocation, control);
    throw new ToolInterruptedError(capability);
  }

  #control(): ToolInvocationControl {
    const { execution } = this.#parts;
    return {
      reportProgress: (percent, text) => execution.reportProgress(percent, text),
      checkpoint: async (phase, text) => {
        this.#transition(phase);
        await execution.reportProgress(0, text); // Progress never goes back, so this is the text alone.
      },
      executeEffect: (ordinal, request) => this.#executeEffect(ordinal, request),
    };
  }

  async #executeEffect(ordinal: number, request: ToolJson): Promise<ToolOutcome> {
    const { effectBroker, requireApproval, execution } = this.#parts;
    const { input: _, ...context } = this.#parts.context;
    const receipt = this.#receipt();
    const effect = receipt.manifest.effects.find((candidate) => candidate.ordinal === ordinal);
    if (!effect) throw new Error(`Tool ${context.capability} has not planned an effect ${ordinal}`);
    const planned: Omit<ToolEffectExecution, 'effectId'> = {
      ...context,
      ...this.#fence(),
      adapterDigest: receipt.adapterDigest,
      effect,
      request,
      inputHash: receipt.inputHash,
      manifestHash: receipt.manifestHash,
      effectKey: receipt.effectKey,
      receiptId: receipt.id,
      receiptRevision: receipt.revision,
      signal: execution.signal,
      ...(execution.onOutput && { onOutput: execution.onOutput }),
    };
    if (receipt.manifest.requiredGates.includes('user.approval')) requireApproval(planned);
    this.#hasBegunEffect = true;
    return effectBroker.execute(planned);
  }

  #complete(outcome: ToolOutcome): ToolJson {
    const { catalog, context } = this.#parts;
    const value = toolAnswer(outcome.value);
    const isDone = this.#receipt().phase === 'completed';
    const output = isDone
      ? outputOfDone(catalog, { ...context, value })
      : catalog.normalizeOutput(context.capability, value, context.specVersion);
    // The receipt keeps a copy that is cleaned of paths and credentials.
    if (!isDone) this.#transition('completed', { result: { value } });
    return output;
  }

  /** Notes the failure and gives what to throw. */
  #fail(error: unknown, receipt: ToolReceipt): unknown {
    const { attempt, item, signal } = this.#parts.execution;
    if (isRuntimeStopped(signal.reason)) return error;
    const failure = this.#judge(error, receipt);
    const goesOn = failure instanceof RetryableDurableTaskError && attempt < (item.retry?.maxAttempts ?? 1);
    try {
      this.#transition(goesOn ? 'running' : endOf(failure, signal), { error: toolFailureNote(failure, goesOn) });
    } catch {
      // The lease is lost, the database locked, or the receipt past the phase that takes a note. Whatever stays open is
      // closed when the item has ended, and the failure that counts is thrown next.
    }
    return failure;
  }

  /** What a failure means for the call. */
  #judge(error: unknown, { manifest, capability }: ToolReceipt): unknown {
    const mayPass = this.#parts.isRetryable(error) || this.#parts.adapter.isRetryable?.(error) === true;
    if (!mayPass) return error;
    if (manifest.recovery !== 'manual') {
      return new RetryableDurableTaskError(stepFailureOf(error).error, { cause: error });
    }
    // A locked database, for instance, says nothing about what the effect has done.
    return this.#hasBegunEffect ? new ToolInterruptedError(capability, { cause: error }) : error;
  }

  #transition(phase: ToolReceiptPhase, options?: ToolReceiptTransition['options']): void {
    const { id, revision } = this.#receipt();
    this.#parts.receipts.transition({
      receiptId: id,
      expectedRevision: revision,
      fence: this.#fence(),
      phase,
      options,
    });
  }

  #fence() {
    const { runId, item, attempt, lease } = this.#parts.execution;
    return { durableTaskId: runId, itemId: item.id, attempt, leaseToken: lease.token };
  }

  /** Read anew each time, because effects write to it too. */
  #receipt(): ToolReceipt {
    return this.#parts.receipts.get(this.#parts.receiptId)!;
  }
}

function endOf(error: unknown, signal: AbortSignal): ToolReceiptPhase {
  if (error instanceof ToolInterruptedError) return 'needs_attention';
  const isAbort = signal.aborted || (error instanceof Error && error.name === 'AbortError');
  return isAbort ? 'cancelled' : 'failed';
}

/** The output of a call that has succeeded, when nobody has any more what the tool has answered. */
export function recordedOutput(catalog: ToolCatalog, { id, capability, specVersion, result }: ToolReceipt): ToolJson {
  if (!result) throw new Error(`Tool Receipt ${id} has no result`);
  return outputOfDone(catalog, { capability, specVersion, value: result.value });
}

function outputOfDone(
  catalog: ToolCatalog,
  { capability, specVersion, value }: { capability: string; specVersion: number; value: ToolJson },
): ToolJson {
  try {
    return catalog.normalizeOutput(capability, value, specVersion);
  } catch {
    // The effect has happened. To call it a failure now would have the model repeat it.
    return value;
  }
}
