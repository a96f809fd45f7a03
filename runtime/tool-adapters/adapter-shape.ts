import { exactRecord, oneOf, type ValueTest } from '../../shared/contracts/value-tests.js';
import { isRecord } from '../../shared/values/is-record.js';
import { stableToolId, type ToolJson } from '../kernel/tool-json.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { ToolCallIdentity } from '../tool-runtime/bound-tool.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter, ToolAdapterContext } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectExecution, ToolOutcome } from '../tool-runtime/tool-effects.js';

/** What the families of this folder share. Hashes and their domains are stored with tasks and receipts. */

const OPAQUE_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,239}$/;

export const isOpaqueId = (value: unknown): value is string =>
  typeof value === 'string' && OPAQUE_ID_PATTERN.test(value);

export const isFileAssetRef: ValueTest = exactRecord({
  assetId: isOpaqueId,
  versionId: isOpaqueId,
  shape: oneOf('file'),
});

export function objectInput(value: unknown, label: string): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw new Error(`${label} must be an object`);
}

/** Stands for an asset version in plans, which must not name the version itself. */
export function assetVersionHandle(sessionId: string, versionId: string): string {
  return `asset-version:${stableToolId('ambrel.asset-version-handle.v1', [sessionId, versionId])}`;
}

/** What every adapter says of itself. Its tools are there for each conversation, unless it says otherwise. */
export function adapterContract(contract: {
  id: string;
  version: string;
  capabilities: readonly string[];
  specVersion: number;
  /** How it works. Receipts keep the digest, and a call that was begun in another way is not taken up again. */
  tags?: readonly ToolJson[];
}): Pick<ToolAdapter, 'id' | 'version' | 'digest' | 'offers' | 'availability'> {
  const { id, version, capabilities, specVersion, tags = [] } = contract;
  const offers = capabilities.map((capability) => ({ capability, specVersions: [specVersion] }));
  return {
    id,
    version,
    digest: stableToolId('ambrel.tool-adapter-contract.v1', [id, version, ...capabilities, specVersion, ...tags]),
    offers,
    availability: (context) => ({ available: offersCapability(offers, context) && context.sessionId.trim() !== '' }),
  };
}

/** Answers `supports` of an effect handler: was the effect planned by this very adapter? */
export function servesExecution(
  { digest, offers }: Pick<ToolAdapter, 'digest' | 'offers'>,
  execution: ToolEffectExecution,
): boolean {
  return execution.adapterDigest === digest && offersCapability(offers, execution);
}

function offersCapability(
  offers: ToolAdapter['offers'],
  { capability, specVersion }: Pick<ToolAdapterContext, 'capability' | 'specVersion'>,
): boolean {
  return offers.some((offer) => offer.capability === capability && offer.specVersions.includes(specVersion));
}

/**
 * Completes the receipt of an effect that writes no record of its own: the receipt is what says that it has happened.
 */
export function completeReceipt(
  receipts: Pick<ToolReceiptSQLite, 'transition'>,
  execution: ToolEffectExecution,
  completion: { result: ToolOutcome; eventType: string; eventPayload?: ToolJson },
): ToolOutcome {
  const { receiptId, receiptRevision: expectedRevision, durableTaskId, itemId, attempt, leaseToken } = execution;
  const fence = { durableTaskId, itemId, attempt, leaseToken };
  receipts.transition({ receiptId, expectedRevision, fence, phase: 'completed', options: completion });
  return completion.result;
}

/** The id of a task, the same for the same call of the model, so that a repeated one finds it. */
export function toolCallDurableTaskId(
  family: string,
  label: string,
  { agentRunId, toolCallId, capability }: ToolCallIdentity & { capability?: string },
): string {
  if (!agentRunId.trim() || !toolCallId.trim()) throw new Error(`${label} identity cannot be empty`);
  const parts = [...(capability === undefined ? [] : [capability]), agentRunId, toolCallId];
  return stableToolId(`ambrel.workflow.${family}.run-id.v1`, parts);
}

export function singleItemDurableTaskSpec(task: {
  label: string;
  sessionId: string;
  capability: string;
  itemId: string;
  title: string;
  /** Normalised. */
  options: ToolJson;
  retry: { maxAttempts: number; backoffMs: number };
}): DurableTaskSpec {
  const { label, sessionId, capability, itemId, title, options, retry } = task;
  if (!sessionId.trim()) throw new Error(`${label} sessionId cannot be empty`);
  const input = { sessionId, options };
  return {
    schema: 'ambrel.durable-task.v1',
    summary: title,
    items: [{ id: itemId, title, capability, input, dependsOn: [], failurePolicy: 'fail_run', retry, weight: 1 }],
  };
}

export function decodeSingleItemInput<T extends ToolJson>(
  persisted: unknown,
  label: string,
  normalize: (options: unknown) => T,
): { sessionId: string; input: T } {
  const { sessionId, options } = objectInput(persisted, `${label} Durable Task input`);
  if (typeof sessionId !== 'string' || !sessionId.trim()) {
    throw new Error(`${label} Durable Task input is missing sessionId`);
  }
  return { sessionId, input: normalize(options) };
}
