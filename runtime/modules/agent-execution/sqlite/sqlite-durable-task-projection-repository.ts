/*
 * Finds the id of the tool call that holds a given pair of task and item, with pluck returning the
 * bare column value instead of a row, or undefined if there is none.
 */
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { DurableTaskProjectionRepository } from '../ports/durable-task-projection-repository.js';

export class SQLiteDurableTaskProjectionRepository implements DurableTaskProjectionRepository {
  readonly #identityOwner;

  constructor(database: SQLiteConnection) {
    this.#identityOwner = database
      .prepare<[string, string], string>(
        'SELECT id FROM agent_tool_calls WHERE durable_task_id = ? AND durable_task_item_id = ?',
      )
      .pluck();
  }

  findIdentityOwner(durableTaskId: string, itemId: string): string | undefined {
    return this.#identityOwner.get(durableTaskId, itemId);
  }
}
