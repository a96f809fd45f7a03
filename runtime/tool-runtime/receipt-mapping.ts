/*
 * Turns SQLite rows of receipts and their events into typed objects. Plain columns are taken by
 * cast, while phases and JSON columns are checked as they are read, so that a damaged one ends in
 * a ToolReceiptConflictError. Both readers parse stored text through `storedJson`, and the receipt
 * store also uses it for the resource keys of a lease.
 */
import { isRecord } from '../../shared/values/is-record.js';
import type { SQLiteRow } from '../infrastructure/sqlite/record-mappers.js';
import type { ToolJson } from '../kernel/tool-json.js';
import type { ToolManifest, ToolOutcome } from './tool-effects.js';
import {
  isToolReceiptPhase,
  type ToolEvent,
  type ToolReceipt,
  ToolReceiptConflictError,
  type ToolReceiptPhase,
} from './tool-receipt.js';

export function readToolReceipt(row: SQLiteRow): ToolReceipt {
  // A null column means that no error is stored. Text that parses to something other than a record
  // is left out of the receipt below, whereas text that does not parse throws.
  const error = row.error_json === null ? undefined : storedJson(row.error_json, 'Tool Receipt error');
  return {
    id: row.id as string,
    invocationId: row.invocation_id as string,
    durableTaskId: row.durable_task_id as string,
    itemId: row.item_id as string,
    sessionId: row.session_id as string,
    attempt: row.attempt as number,
    capability: row.capability as string,
    specVersion: row.spec_version as number,
    adapterId: row.adapter_id as string,
    adapterVersion: row.adapter_version as string,
    adapterDigest: row.adapter_digest as string,
    inputHash: row.input_hash as string,
    manifest: readManifest(row.manifest_json),
    manifestHash: row.manifest_hash as string,
    policyVersion: row.policy_version as string,
    ...(typeof row.approval_id === 'string' && { approvalId: row.approval_id }),
    effectKey: row.effect_key as string,
    phase: readPhase(row.phase),
    revision: row.revision as number,
    fenceGeneration: row.fence_generation as number,
    leaseOwner: row.lease_owner as string,
    leaseToken: row.lease_token as string,
    leaseExpiresAt: row.lease_expires_at_ms as number,
    ...(row.result_json !== null && { result: readResult(row.result_json) }),
    ...(isRecord(error) && { error }),
    createdAt: row.created_at_ms as number,
    updatedAt: row.updated_at_ms as number,
  };
}

export function readToolEvent(row: SQLiteRow): ToolEvent {
  return {
    receiptId: row.receipt_id as string,
    sequence: row.sequence as number,
    type: row.type as string,
    ...(row.payload_json !== null && { payload: storedJson(row.payload_json, 'Tool event payload') }),
    createdAt: row.created_at_ms as number,
  };
}

export function readPhase(phase: unknown): ToolReceiptPhase {
  if (isToolReceiptPhase(phase)) return phase;
  throw new ToolReceiptConflictError(`Unknown Tool Receipt phase: ${phase}`);
}

export function readManifest(text: unknown): ToolManifest {
  const manifest = storedJson(text, 'Tool Receipt manifest');
  if (isRecord(manifest)) return manifest as ToolManifest;
  throw new ToolReceiptConflictError('Tool Receipt manifest format is invalid');
}

/**
 * JSON has no undefined, so the test on `value` asks whether the member is there at all:
 * `{"value":null}` is a result, `{}` is not.
 */
function readResult(text: unknown): ToolOutcome {
  const result = storedJson(text, 'Tool Receipt result');
  if (isRecord(result) && result.value !== undefined) return result as ToolOutcome;
  throw new ToolReceiptConflictError('Tool Receipt result format is invalid');
}

/**
 * `JSON.parse` reads a null column as the text "null" and gives null without throwing. Callers
 * therefore test the column beforehand or the shape afterwards.
 */
export function storedJson(text: unknown, label: string): ToolJson {
  try {
    return JSON.parse(text as string) as ToolJson;
  } catch (cause) {
    throw new ToolReceiptConflictError(`${label} is corrupted`, { cause });
  }
}
