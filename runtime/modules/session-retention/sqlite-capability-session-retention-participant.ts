/*
 * Speaks for shell runs, approvals and grants when conversations are to be deleted. Only a running
 * shell command holds the deletion up, and the records named as retained are left untouched.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { defineSessionRetentionPolicy, type WorkspaceSessionRetentionParticipant } from './session-retention.js';
import { sessionsHaveWork } from './sessions-have-work.js';

export class SQLiteCapabilitySessionRetentionParticipant implements WorkspaceSessionRetentionParticipant {
  readonly owner = 'capability-security';
  readonly policy = defineSessionRetentionPolicy({
    owner: 'capability-security',
    targetRetainedAuditFacts: [
      'capability-security.approval-decision',
      'capability-security.provider-execution',
      'capability-security.tool-receipt',
      'capability-security.tool-effect',
      'capability-security.shell-run',
    ],
    ownerDeletedDerivedFacts: ['capability-security.session-grant'],
  });
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * Looks at `shell_runs` alone: a command with the status `completed` does not count, and neither
   * does an approval or a grant.
   */
  hasActiveWork(sessionIds: readonly string[]): boolean {
    return sessionsHaveWork(this.#database, sessionIds, { table: 'shell_runs', activeStatuses: ['running'] });
  }

  /** The grants of a session go with its row, by the schema's cascade. */
  prepareForDeletion(): void {}
}
