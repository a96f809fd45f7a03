/*
 * Stores the tool calls of one turn as a batch with ordered items. A batch starts as 'running'
 * with 'pending' items; claimItem gives an item a token and a lease, settleItem records its
 * outcome, and settleBatch closes the batch. These three updates match by key alone and return
 * nothing, so a caller that depends on the current state reads it first.
 */
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type {
  AgentToolBatchItemRow,
  AgentToolBatchRepository,
  AgentToolBatchStatus,
  NewAgentToolBatch,
} from '../ports/agent-tool-batch-repository.js';

type Input<Operation extends keyof AgentToolBatchRepository> = Parameters<AgentToolBatchRepository[Operation]>[0];

export class SQLiteAgentToolBatchRepository implements AgentToolBatchRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  /**
   * Looks for status 'running', so a batch is no longer found here once settleBatch has given it
   * another status.
   */
  findActiveIdentity(runId: string): { id: string; batchHash: string } | undefined {
    return this.#statements.activeIdentity.get(runId);
  }

  findStatus(batchId: string): AgentToolBatchStatus | undefined {
    return this.#statements.status.get(batchId);
  }

  listItems(batchId: string): AgentToolBatchItemRow[] {
    return this.#statements.items.all(batchId);
  }

  /**
   * Finds the item by run and tool call, for a caller that does not know the batch.
   */
  findItem(runId: string, toolCallId: string): AgentToolBatchItemRow | undefined {
    return this.#statements.item.get(runId, toolCallId);
  }

  /**
   * The batch row goes in first because the items refer to it. These are several statements, so
   * batch and items are stored as a whole only within a transaction of the caller.
   */
  insert({ items, ...batch }: NewAgentToolBatch): void {
    this.#statements.insertBatch.run(batch);
    // The position in the list becomes the ordinal, starting at 0, and with the batch id it is the
    // key by which items are claimed and settled.
    for (const [ordinal, item] of items.entries()) {
      const { id: batchId, runId, timestamp } = batch;
      this.#statements.insertItem.run({ ...item, batchId, runId, ordinal, timestamp });
    }
  }

  /**
   * Sets token and lease whatever the item held before, so a later claim replaces an earlier one.
   */
  claimItem(item: Input<'claimItem'>): void {
    this.#statements.claimItem.run(item);
  }

  /**
   * Clears token and lease along with storing the outcome, so a settled item is held by no one.
   */
  settleItem(item: Input<'settleItem'>): void {
    this.#statements.settleItem.run(item);
  }

  settleBatch(batchId: string, status: AgentToolBatchStatus, timestamp: string): void {
    this.#statements.settleBatch.run({ batchId, status, timestamp });
  }
}

function prepareStatements(database: SQLiteConnection) {
  // Shared by both item queries, so they return the same row shape.
  const selectItems = `
    SELECT batch_id AS batchId, ordinal, tool_call_id AS toolCallId, tool_name AS toolName,
      normalized_input_json AS normalizedInputJson, status, outcome_json AS outcomeJson, claim_token AS claimToken,
      lease_expires_at_ms AS leaseExpiresAtMs
    FROM agent_tool_batch_items`;
  // insertBatch numbers the turns of a run while inserting. With turns 0 and 1 stored, max gives 1
  // and the new batch gets 2. For the first batch max is null, null + 1 stays null, and coalesce
  // gives 0; an aggregate without GROUP BY returns a row even then, so the insert still happens.
  return {
    activeIdentity: database.prepare<[string], { id: string; batchHash: string }>(
      "SELECT id, batch_hash AS batchHash FROM agent_tool_batches WHERE run_id = ? AND status = 'running'",
    ),
    status: database
      .prepare<[string], AgentToolBatchStatus>('SELECT status FROM agent_tool_batches WHERE id = ?')
      .pluck(),
    items: database.prepare<[string], AgentToolBatchItemRow>(`${selectItems} WHERE batch_id = ? ORDER BY ordinal`),
    item: database.prepare<[string, string], AgentToolBatchItemRow>(
      `${selectItems} WHERE run_id = ? AND tool_call_id = ?`,
    ),
    insertBatch: database.prepare(`
      INSERT INTO agent_tool_batches (id, run_id, turn_ordinal, batch_hash, status, created_at, updated_at)
      SELECT @id, @runId, coalesce(max(turn_ordinal) + 1, 0), @batchHash, 'running', @timestamp, @timestamp
      FROM agent_tool_batches WHERE run_id = @runId`),
    insertItem: database.prepare(`
      INSERT INTO agent_tool_batch_items (batch_id, run_id, ordinal, tool_call_id, tool_name, raw_input_json,
        raw_input_hash, normalized_input_json, normalized_input_hash, status, created_at, updated_at)
      VALUES (@batchId, @runId, @ordinal, @toolCallId, @toolName, @rawInputJson, @rawInputHash, @normalizedInputJson,
        @normalizedInputHash, 'pending', @timestamp, @timestamp)`),
    claimItem: database.prepare(`
      UPDATE agent_tool_batch_items SET status = 'running', claim_token = @claimToken,
        lease_expires_at_ms = @leaseExpiresAtMs, updated_at = @timestamp
      WHERE batch_id = @batchId AND ordinal = @ordinal`),
    settleItem: database.prepare(`
      UPDATE agent_tool_batch_items SET status = @status, outcome_json = @outcomeJson, outcome_hash = @outcomeHash,
        error = @error, claim_token = NULL, lease_expires_at_ms = NULL, updated_at = @timestamp
      WHERE batch_id = @batchId AND ordinal = @ordinal`),
    settleBatch: database.prepare(`
      UPDATE agent_tool_batches SET status = @status, revision = revision + 1, updated_at = @timestamp
      WHERE id = @batchId`),
  };
}
