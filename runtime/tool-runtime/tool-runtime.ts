/*
 * Turns an item of a durable task into a tool call. `resourceKeys` and `execute` each decode the
 * stored input and plan the call anew, so an adapter has to plan the same keys for the same input.
 * Execution then asks the policy, journals a receipt and runs a `ToolCall`, in that order. The
 * receipt, found by run and item, links the steps: it fixes the adapter of a call that has begun
 * and holds the output of one that has completed.
 */
import { hashToolJson, stableToolId } from '../kernel/tool-json.js';
import type {
  DurableTaskExecutionContext,
  DurableTaskExecutor,
} from '../modules/durable-task/durable-task-executor.js';
import { normalizeResourceKeys } from '../modules/durable-task/durable-task-record.js';
import type { DecodedToolTaskInput } from './bound-tool.js';
import type { ToolPolicy } from './capability-package.js';
import { routeKey, type ToolCatalog } from './catalog.js';
import type { ToolEffectBroker } from './effect-broker.js';
import type { ToolReceiptSQLite } from './receipt-sqlite.js';
import type { ToolAdapter, ToolAdapterContext } from './tool-adapter.js';
import { recordedOutput, ToolCall, type ToolCallParts } from './tool-call.js';
import { failureToGoOn } from './tool-call-failure.js';
import type { ToolManifest } from './tool-effects.js';
import { type ToolReceipt, toolReceiptId } from './tool-receipt.js';

export interface ToolRuntimeParts {
  catalog: ToolCatalog;
  receipts: ToolReceiptSQLite;
  policy: ToolPolicy;
  effectBroker: ToolEffectBroker;
  /** Asked before each effect of a call whose plan names `user.approval`. Throws unless the user has allowed this input. */
  requireApproval: ToolCallParts['requireApproval'];
}

/** Carries out items of durable tasks as tool calls: planned, judged, journalled, and then done. */
export class ToolRuntime {
  readonly #parts: ToolRuntimeParts;

  constructor(parts: ToolRuntimeParts) {
    this.#parts = parts;
  }

  createDurableTaskExecutor(
    capability: string,
    decodeTaskInput: (persisted: unknown) => DecodedToolTaskInput,
    isRetryable: (error: unknown) => boolean,
  ): Required<Omit<DurableTaskExecutor, 'isRetryable'>> {
    const plan = (runId: string, itemId: string, input: unknown) =>
      this.#plan(capability, toolReceiptId(runId, itemId), decodeTaskInput(input));
    return {
      resourceKeys: ({ runId, item, input }) => plan(runId, item.id, input).manifest.resourceKeys,
      execute: async (context) =>
        this.#execute(plan(context.runId, context.item.id, context.input), context, isRetryable),
      // Gives undefined without a receipt and also for one in another phase than `completed`, so
      // that a call broken off halfway does not pass for an answered one.
      recordedOutput: ({ runId, item }) => {
        const receipt = this.#parts.receipts.get(toolReceiptId(runId, item.id));
        return receipt?.phase === 'completed' ? recordedOutput(this.#parts.catalog, receipt) : undefined;
      },
    };
  }

  /** Closes the receipt of an item that has ended. Does nothing when there is none. */
  reconcileDurableTaskTerminal(durableTaskId: string, itemId: string): void {
    this.#parts.receipts.reconcileDurableTaskTerminal(durableTaskId, itemId);
  }

  #plan(capability: string, receiptId: string, task: DecodedToolTaskInput): PlannedToolCall {
    const begun = this.#parts.receipts.get(receiptId);
    try {
      return { receiptId, ...this.#planCall(capability, task, begun) };
    } catch (error) {
      // Without a receipt the error goes out as it is. With one, an earlier attempt has already
      // prepared this call, so the error is converted in the light of that receipt.
      throw begun ? failureToGoOn(error, begun) : error;
    }
  }

  #planCall(
    capability: string,
    task: DecodedToolTaskInput,
    begun: ToolReceipt | undefined,
  ): Omit<PlannedToolCall, 'receiptId'> {
    const { catalog } = this.#parts;
    const { specVersion } = catalog.getDefinition(capability).spec;
    const input = catalog.normalizeInput(capability, task.input);
    const context: ToolAdapterContext = { ...task, capability, specVersion, input };
    // A call that has begun stays with the adapter of its receipt, down to version and digest,
    // even if the catalog would now choose another. Otherwise one adapter could finish what a
    // different one had planned.
    const adapter = begun
      ? catalog.requireAdapter({
          id: begun.adapterId,
          version: begun.adapterVersion,
          digest: begun.adapterDigest,
          capability,
          specVersion,
        })
      : catalog.resolveAdapter(capability, context);
    const manifest = adapter.plan(context);
    // An adapter may plan only effect types that its envelope declares. With an envelope of `a`, a
    // plan of `a` and `b` is refused because of `b`, before the policy or the receipt comes into
    // play.
    const stray = manifest.effects.find(({ type }) => !adapter.effectEnvelope.includes(type));
    if (stray) throw new Error(`Tool Adapter ${routeKey(adapter)} may not plan the effect ${stray.type}`);
    // As the scheduler leases them, because the receipt compares.
    const resourceKeys = normalizeResourceKeys(manifest.resourceKeys);
    return { adapter, context, manifest: { ...manifest, resourceKeys } };
  }

  #execute(
    { receiptId, adapter, context, manifest }: PlannedToolCall,
    execution: DurableTaskExecutionContext,
    isRetryable: (error: unknown) => boolean,
  ) {
    const { catalog, receipts, policy, effectBroker, requireApproval } = this.#parts;
    const { capability, specVersion, sessionId, input } = context;
    const { id, version, digest } = adapter;
    const { spec } = catalog.getDefinition(capability, specVersion);
    // Asked on every attempt, also for a call that has a receipt already. A refusal throws before
    // `prepare`, so the refused attempt journals nothing here.
    const decision = policy.evaluate({ spec, adapter: { id, version, digest }, manifest });
    if (decision.decision === 'deny') throw new Error(decision.reason ?? `The policy refuses Tool ${capability}`);
    // The order of the fields matters, because `Object.values` below makes the effect key from run
    // and then item. Attempt and lease token stay out of it, so a second attempt at the same item
    // gets the same key.
    const identity = { durableTaskId: execution.runId, itemId: execution.item.id };
    // Comes before `run`, so that the call is in the journal before any of its effects can start.
    receipts.prepare({
      ...identity,
      attempt: execution.attempt,
      leaseToken: execution.lease.token,
      sessionId,
      capability,
      specVersion,
      adapterId: id,
      adapterVersion: version,
      adapterDigest: digest,
      inputHash: hashToolJson('ambrel.tool-input.v1', input),
      manifest,
      manifestHash: hashToolJson('ambrel.tool-manifest.v1', manifest),
      policyVersion: decision.policyVersion,
      effectKey: stableToolId('ambrel.tool-effect-key.v1', Object.values(identity)),
    });
    return new ToolCall({
      catalog,
      receipts,
      effectBroker,
      requireApproval,
      adapter,
      context,
      execution,
      receiptId,
      isRetryable,
    }).run();
  }
}

interface PlannedToolCall {
  receiptId: string;
  adapter: ToolAdapter;
  context: ToolAdapterContext;
  manifest: ToolManifest;
}
