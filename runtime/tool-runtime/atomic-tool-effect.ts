import { canonicalToolJson, hashToolJson, type ToolJson, type ToolJsonObject } from '../kernel/tool-json.js';
import type {
  DurableTaskEffectBinding,
  DurableTaskFenceRepository,
} from '../modules/durable-task/durable-task-fence-repository.js';
import type { EffectToolCallWrites } from './effect-tool-call-writes.js';
import type { ExpectedEffectBinding, ToolEffectGuardService } from './tool-effect-guard-service.js';
import type { ReceiptApprovalRule, ToolEffectLedgerRepository } from './tool-effect-ledger-repository.js';
import type { ToolEffectExecution, ToolOutcome } from './tool-effects.js';

/**
 * How an effect happens exactly once. In one transaction, the effect
 *
 * 1. looks for its record. If there is one, it has happened: `assertStoredToolEffect`, and the outcome is that of
 *    `storedToolEffectOutcome`, whichever attempt asks;
 * 2. proves that it may happen: `requireRunningReceipt` of the guards, then `fenceToolEffect`, which comes again after
 *    every slow check;
 * 3. makes its change and writes its record, made by `createToolEffectRecord`;
 * 4. completes everything that waits for it: `settleToolEffect`.
 *
 * `subject` begins the messages: "Asset effect", for instance.
 */
export interface AtomicEffectParts {
  effectGuards: ToolEffectGuardService;
  ledger: ToolEffectLedgerRepository;
  fences: DurableTaskFenceRepository;
  toolCallWrites: EffectToolCallWrites;
}

/** The proof that an effect has happened. Written once. */
export interface StoredToolEffect {
  effectId: string;
  receiptId: string;
  effectOrdinal: number;
  effectKey: string;
  sessionId: string;
  capability: string;
  specVersion: number;
  adapterDigest: string;
  inputHash: string;
  manifestHash: string;
  /** Canonical, like the result. */
  requestJson: string;
  resultJson: string;
  resultHash: string;
  committedAtMs: number;
}

export function createToolEffectRecord(
  execution: ToolEffectExecution,
  effect: { requestJson: string; result: ToolJson; timestamp: number },
): StoredToolEffect {
  return {
    effectId: execution.effectId,
    ...frozenIdentity(execution),
    requestJson: effect.requestJson,
    resultJson: canonicalToolJson(effect.result),
    resultHash: resultHash(effect.result),
    committedAtMs: effect.timestamp,
  };
}

/** What every attempt of a call has in common. The order decides which difference is reported. */
function frozenIdentity(execution: ToolEffectExecution) {
  return {
    receiptId: execution.receiptId,
    effectOrdinal: execution.effect.ordinal,
    effectKey: execution.effectKey,
    sessionId: execution.sessionId,
    capability: execution.capability,
    specVersion: execution.specVersion,
    adapterDigest: execution.adapterDigest,
    inputHash: execution.inputHash,
    manifestHash: execution.manifestHash,
  };
}

function resultHash(result: ToolJson): string {
  return hashToolJson('ambrel.tool-effect-result.v1', result);
}

/** Is the record that of this call, and whole? */
export function assertStoredToolEffect(
  stored: StoredToolEffect & { algorithmVersion?: string },
  execution: ToolEffectExecution,
  expected: { subject: string; requestJson: string; algorithmVersion?: string },
): void {
  const identity = { ...frozenIdentity(execution), algorithmVersion: expected.algorithmVersion };
  const conflict = Object.entries(identity).find(([field, value]) => stored[field as keyof typeof identity] !== value);
  const field = conflict?.[0] ?? (stored.requestJson === expected.requestJson ? undefined : 'request');
  const effect = `${expected.subject} ${stored.effectId}`;
  if (field) throw new Error(`${effect} has a conflicting ${field}`);
  if (resultHash(JSON.parse(stored.resultJson)) !== stored.resultHash) throw new Error(`${effect} result is corrupted`);
}

/** The outcome of an effect that has happened. Its receipt must say the same. */
export function storedToolEffectOutcome(
  ledger: ToolEffectLedgerRepository,
  stored: StoredToolEffect,
  /** Null: the receipt must carry no approval. */
  expected: { subject: string; approvalId?: string | null },
): ToolOutcome {
  const outcome: ToolOutcome = { value: JSON.parse(stored.resultJson) };
  const receipt = ledger.getReceipt(stored.receiptId);
  const isSame =
    receipt?.phase === 'completed' &&
    receipt.resultJson !== undefined &&
    canonicalToolJson(JSON.parse(receipt.resultJson)) === canonicalToolJson(outcome) &&
    (expected.approvalId === undefined || (receipt.approvalId ?? null) === expected.approvalId);
  if (isSame) return outcome;
  throw new Error(`${expected.subject} ${stored.effectId} is missing an atomic completed Receipt`);
}

/** Proves that the attempt still owns its item and all that it needs, for an agent run that still goes on. */
export function fenceToolEffect(
  { effectGuards }: Pick<AtomicEffectParts, 'effectGuards'>,
  fence: {
    execution: ToolEffectExecution;
    resourceKeys: readonly string[];
    timestamp: number;
    binding: ExpectedEffectBinding;
    /** What the failures say. Without `activeTask` the task itself is not looked at. */
    messages: { itemLease: string; activeTask?: string; resourceLeases: string; binding: string };
  },
): DurableTaskEffectBinding & { projectedAgentToolCallId: string } {
  const { execution, messages } = fence;
  effectGuards.assertItemLease({ ...fence, message: messages.itemLease });
  if (messages.activeTask !== undefined) effectGuards.assertActiveTask(execution.durableTaskId, messages.activeTask);
  effectGuards.assertResourceLeases({ ...fence, message: messages.resourceLeases });
  return effectGuards.requireBinding(execution, fence.binding, messages.binding);
}

/** Completes the receipt, the item, the task and the agent tool call with the result, and frees the resources. */
export function settleToolEffect(
  { ledger, fences, toolCallWrites }: AtomicEffectParts,
  effect: {
    subject: string;
    execution: ToolEffectExecution;
    binding: DurableTaskEffectBinding;
    agentToolCallId: string;
    resourceKeys: readonly string[];
    result: ToolJson;
    timestamp: number;
    itemDetail: string;
    toolCallDetail: string;
    eventPayload: ToolJsonObject;
    approval?: ReceiptApprovalRule;
    finishTask(durableTaskId: string, timestamp: number): void;
  },
): ToolOutcome {
  const { subject, execution, binding, result, timestamp } = effect;
  const { receiptId, durableTaskId, itemId, attempt, leaseToken } = execution;
  const fence = { durableTaskId, itemId, attempt, leaseToken };
  const outcome: ToolOutcome = { value: result };
  const outputJson = canonicalToolJson(result);
  const requireDone = (isDone: boolean, what: string) => {
    if (!isDone) throw new Error(`${subject} ${what} atomic completion failed`);
  };

  const receipt = { receiptId, expectedRevision: execution.receiptRevision, attempt, leaseToken };
  const outcomeJson = canonicalToolJson(outcome);
  requireDone(ledger.completeReceipt({ ...receipt, outcomeJson, timestamp, ...effect.approval }), 'Receipt');
  const payloadJson = canonicalToolJson(effect.eventPayload);
  ledger.appendEvent({ receiptId, type: 'runtime.completed', payloadJson, timestamp });

  const item = { ...fence, outputJson, detail: effect.itemDetail, timestamp };
  requireDone(fences.completeItem(item), 'Durable Task Item');
  for (const resourceKey of effect.resourceKeys) fences.releaseResourceLease(resourceKey, fence);
  effect.finishTask(durableTaskId, timestamp);

  const isShown = toolCallWrites.completeDurableTaskEffectProjection({
    stepId: effect.agentToolCallId,
    agentRunId: binding.agentRunId,
    durableTaskId,
    itemId,
    sessionId: execution.sessionId,
    toolCallId: binding.toolCallId,
    capability: execution.capability,
    kind: binding.stepKind,
    outputJson,
    detail: effect.toolCallDetail,
    attempt,
    timestamp: new Date(timestamp).toISOString(),
  });
  requireDone(isShown, 'Agent Tool Call projection');
  return outcome;
}
