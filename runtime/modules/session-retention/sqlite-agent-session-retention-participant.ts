/*
 * Speaks for agent runs when conversations are to be deleted: open runs hold the deletion up,
 * finished ones are kept, and inputs go.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { canBeContinued } from './can-be-continued.js';
import { defineSessionRetentionPolicy, type WorkspaceSessionRetentionParticipant } from './session-retention.js';
import { sessionsHaveWork } from './sessions-have-work.js';

export class SQLiteAgentSessionRetentionParticipant implements WorkspaceSessionRetentionParticipant {
  readonly owner = 'agent-execution';
  readonly policy = defineSessionRetentionPolicy({
    owner: 'agent-execution',
    targetRetainedAuditFacts: ['agent-execution.run', 'agent-execution.activity'],
    ownerDeletedDerivedFacts: ['agent-execution.input'],
  });
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * `canBeContinued` names `agent_runs` in full, so the table must be queried without an alias.
   */
  hasActiveWork(sessionIds: readonly string[]): boolean {
    return sessionsHaveWork(this.#database, sessionIds, {
      table: 'agent_runs',
      activeStatuses: ['queued', 'running', 'waiting_approval'],
      condition: canBeContinued,
    });
  }

  /**
   * Goes by the session of the input itself, not of its run. An empty list becomes `[]` and
   * matches no row.
   */
  prepareForDeletion(sessionIds: readonly string[]): void {
    this.#database
      .prepare('DELETE FROM agent_inputs WHERE session_id IN (SELECT value FROM json_each(?))')
      .run(JSON.stringify(sessionIds));
  }
}
