/*
 * Reads the open attention items of kind 'durable_task_migration' along with the binding and the
 * spec of their task, and closes an item once it has been asked about in a message. The two
 * methods meet in the status column: `noteQuestion` sets it to resolved, and `listUnasked` no
 * longer returns that row.
 */
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { UnprovenTask, UnprovenTaskRepository } from '../ports/unproven-task-repository.js';

export class SQLiteUnprovenTaskRepository implements UnprovenTaskRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * These are inner joins, so an item is left out when its task has no binding or when the spec's
   * array holds no entry with the bound id. A task without a title is listed under its capability,
   * and one without an input gets the text 'null', which still parses as JSON.
   */
  listUnasked(): UnprovenTask[] {
    return this.#database
      .prepare<[], UnprovenTask>(
        `SELECT item.id AS attentionId, step_kind AS stepKind, agent_run_id AS agentRunId,
           binding.session_id AS sessionId, tool_call_id AS toolCallId, model_tool_name AS modelToolName,
           coalesce(task.value ->> '$.title', capability) AS title, coalesce(task.value -> '$.input', 'null') AS inputJson
         FROM attention_items item
         JOIN durable_task_bindings binding
           ON binding.task_id = item.task_id AND binding.item_id = item.detail_json ->> '$.itemId'
         JOIN durable_task_specs spec ON spec.task_id = binding.task_id
         JOIN json_each(spec_json, '$.items') task ON task.value ->> '$.id' = binding.item_id
         WHERE status = 'open' AND item.kind = 'durable_task_migration'
           AND binding.session_id IN (SELECT id FROM sessions)
         ORDER BY item.created_at, item.rowid`,
      )
      .all();
  }

  /**
   * The id alone is matched, not the status: a second call overwrites the message and the time,
   * and an unknown id changes nothing.
   */
  noteQuestion(attentionId: string, { messageId, timestamp }: { messageId: string; timestamp: string }): void {
    this.#database
      .prepare("UPDATE attention_items SET status = 'resolved', resolution_json = ?, resolved_at = ? WHERE id = ?")
      .run(JSON.stringify({ askedInMessage: messageId }), timestamp, attentionId);
  }
}
