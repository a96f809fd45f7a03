/*
 * Speaks for durable tasks when conversations are to be deleted: a queued or running task holds
 * the deletion up, and its records are kept.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { defineSessionRetentionPolicy, type WorkspaceSessionRetentionParticipant } from './session-retention.js';
import { sessionsHaveWork } from './sessions-have-work.js';

export class SQLiteDurableTaskSessionRetentionParticipant implements WorkspaceSessionRetentionParticipant {
  readonly owner = 'durable-task';
  readonly policy = defineSessionRetentionPolicy({
    owner: 'durable-task',
    targetRetainedAuditFacts: ['durable-task.task', 'durable-task.attempt', 'durable-task.binding'],
    ownerDeletedDerivedFacts: [],
  });
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * The binding knows the session but the task has the status, hence the join. A task in
   * `needs_attention` does not count, even if one of its items is still pending.
   */
  hasActiveWork(sessionIds: readonly string[]): boolean {
    return sessionsHaveWork(this.#database, sessionIds, {
      table: 'durable_task_bindings',
      join: 'JOIN durable_tasks USING (task_id)',
      activeStatuses: ['queued', 'running'],
    });
  }

  prepareForDeletion(): void {}
}
