/*
 * Reads receipts for the code that carries out effects, marks them completed and appends their
 * events. Completion does not read first: a single UPDATE holds every condition, so nothing can
 * change between check and write. Completing a receipt and appending an event are separate calls,
 * so a caller that needs both or neither has to wrap them in a transaction.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../infrastructure/sqlite/record-mappers.js';
import { readManifest, readPhase } from './receipt-mapping.js';
import type {
  ReceiptCompletion,
  ToolEffectLedgerRepository,
  ToolEffectReceipt,
} from './tool-effect-ledger-repository.js';
import { ToolEventLog } from './tool-event-log.js';

export class SQLiteToolEffectLedgerRepository implements ToolEffectLedgerRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;
  readonly #events: ToolEventLog;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
    this.#events = new ToolEventLog(database);
  }

  /**
   * The casts are not checked at run time; just the phase and the manifest go through readers. A
   * null result or approval leaves its property out altogether.
   */
  getReceipt(receiptId: string): ToolEffectReceipt | undefined {
    const row = this.#statements.get.get(receiptId);
    if (!row) return undefined;
    return {
      id: row.id as string,
      phase: readPhase(row.phase),
      revision: row.revision as number,
      durableTaskId: row.durable_task_id as string,
      itemId: row.item_id as string,
      sessionId: row.session_id as string,
      attempt: row.attempt as number,
      leaseToken: row.lease_token as string,
      capability: row.capability as string,
      specVersion: row.spec_version as number,
      adapterDigest: row.adapter_digest as string,
      inputHash: row.input_hash as string,
      manifestHash: row.manifest_hash as string,
      effectKey: row.effect_key as string,
      manifest: readManifest(row.manifest_json),
      ...(typeof row.result_json === 'string' && { resultJson: row.result_json }),
      ...(typeof row.approval_id === 'string' && { approvalId: row.approval_id }),
    };
  }

  completeReceipt(completion: ReceiptCompletion): boolean {
    // The presence of `approvalIdMustBeNull` counts, not its value. Otherwise, an `approvalId` of
    // 'a1' gives the rule `same`, which accepts a receipt with no approval, and then stores 'a1',
    // or one that already has 'a1', but not 'a2'. Without an id the rule is `any`, and the stored
    // approval stays as it is.
    const approval =
      'approvalIdMustBeNull' in completion
        ? { rule: 'none', approvalId: null }
        : { rule: completion.approvalId === undefined ? 'any' : 'same', approvalId: completion.approvalId ?? null };
    // `approval` is spread last so that its null replaces an undefined id. False does not tell
    // which condition failed; completing the same receipt a second time also gives false, because
    // it is no longer `running`.
    return this.#statements.complete.run({ ...completion, ...approval }).changes === 1;
  }

  appendEvent(event: { receiptId: string; type: string; payloadJson: string; timestamp: number }): number {
    return this.#events.append(event);
  }
}

/**
 * A null `lease_token` matches no completion, since `=` with null is not true in SQL.
 */
function prepareStatements(database: SQLiteConnection) {
  return {
    get: database.prepare<[string], SQLiteRow>('SELECT * FROM tool_receipts WHERE id = ?'),
    complete: database.prepare(`
      UPDATE tool_receipts SET phase = 'completed', revision = revision + 1, result_json = @outcomeJson,
        error_json = NULL, approval_id = coalesce(approval_id, @approvalId), updated_at_ms = @timestamp
      WHERE id = @receiptId AND phase = 'running' AND revision = @expectedRevision AND attempt = @attempt
        AND lease_token = @leaseToken
        AND CASE @rule
          WHEN 'any' THEN 1
          WHEN 'none' THEN approval_id IS NULL
          ELSE approval_id IS NULL OR approval_id = @approvalId
        END`),
  };
}
