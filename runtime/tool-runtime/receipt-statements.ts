/*
 * Prepares the SQL that reads, creates and moves on rows of `tool_receipts`, and that looks up the
 * durable task item behind a receipt. A receipt starts as `prepared` with revision 0 and fence
 * generation 1. Resuming and updating write only while the stored revision equals the given one,
 * and raise it by one. A caller with a stale revision gets no error, just a statement that changed
 * no row, so the change count has to be looked at.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../infrastructure/sqlite/record-mappers.js';
import type { DurableTaskStepStatus } from '../modules/durable-task/durable-task-record.js';
import type { ToolReceipt } from './tool-receipt.js';

/** The lease of the item, as a receipt keeps it. */
export type ReceiptLease = Pick<ToolReceipt, 'leaseOwner' | 'leaseToken' | 'leaseExpiresAt'>;

/**
 * The property names have to match the aliases in the `item` query, since rows are typed here
 * without being checked.
 */
interface ItemRow extends ReceiptLease {
  status: DurableTaskStepStatus;
  attempt: number;
  resourceKeysJson: string;
  error: string | null;
  detail: string | null;
}

/**
 * With a receipt at revision 3 and fence generation 1, `resume` given revision 3 leaves 4 and 2,
 * and a writer still holding 3 then matches nothing. `resume` keeps the phase and clears the
 * error; `update` keeps the fence generation. In `update` a null result or error keeps the stored
 * one, except that `completed` clears the error even when one is passed.
 */
export function prepareReceiptStatements(database: SQLiteConnection) {
  return {
    get: database.prepare<[string], SQLiteRow>('SELECT * FROM tool_receipts WHERE id = ?'),
    // The lease columns are null unless the item runs.
    item: database.prepare<[string, string], ItemRow>(`
      SELECT status, attempt, lease_owner AS leaseOwner, lease_token AS leaseToken,
        lease_expires_at_ms AS leaseExpiresAt, resource_keys_json AS resourceKeysJson, error, detail
      FROM durable_task_items WHERE task_id = ? AND item_id = ?`),
    insert: database.prepare(`
      INSERT INTO tool_receipts (id, invocation_id, durable_task_id, item_id, session_id, attempt, capability,
        spec_version, adapter_id, adapter_version, adapter_digest, input_hash, manifest_json, manifest_hash,
        policy_version, approval_id, effect_key, phase, revision, fence_generation, lease_owner, lease_token,
        lease_expires_at_ms, created_at_ms, updated_at_ms)
      VALUES (@id, @invocationId, @durableTaskId, @itemId, @sessionId, @attempt, @capability, @specVersion, @adapterId,
        @adapterVersion, @adapterDigest, @inputHash, @manifestJson, @manifestHash, @policyVersion, @approvalId,
        @effectKey, 'prepared', 0, 1, @leaseOwner, @leaseToken, @leaseExpiresAt, @timestamp, @timestamp)`),
    resume: database.prepare(`
      UPDATE tool_receipts SET attempt = @attempt, fence_generation = fence_generation + 1, revision = revision + 1,
        lease_owner = @leaseOwner, lease_token = @leaseToken, lease_expires_at_ms = @leaseExpiresAt, error_json = NULL,
        updated_at_ms = @timestamp
      WHERE id = @id AND revision = @revision`),
    update: database.prepare(`
      UPDATE tool_receipts SET phase = @phase, revision = revision + 1, lease_owner = @leaseOwner,
        lease_token = @leaseToken, lease_expires_at_ms = @leaseExpiresAt,
        result_json = coalesce(@resultJson, result_json),
        error_json = CASE @phase WHEN 'completed' THEN NULL ELSE coalesce(@errorJson, error_json) END,
        updated_at_ms = @timestamp
      WHERE id = @id AND revision = @revision`),
    tool_vevavi_effects: database.prepare('SELECT 1 FROM tool_vevavi_effects WHERE receipt_id = ?'),
    tool_asset_effects: database.prepare('SELECT 1 FROM tool_asset_effects WHERE receipt_id = ?'),
  };
}
