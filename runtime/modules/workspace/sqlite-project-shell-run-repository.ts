/*
 * Records shell runs as rows of `shell_runs`: `create` inserts a row as running, `finish` closes
 * it with its outcome, and `list` reads the rows of a session back. While a row is running,
 * `vevaviHasActiveTask` holds for the canvas of its session, so a run that is never finished keeps
 * that canvas from being moved.
 */
import type { ProjectShellRun } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import type { ProjectShellRunOutcome, ProjectShellRunStart } from './project-workspace.js';
import type { ProjectShellRunRepository } from './project-workspace-repositories.js';

/**
 * SQLite gives NULL for a run that has no exit code or end yet, where `list` leaves the fields
 * out.
 */
type StoredRun = Omit<ProjectShellRun, 'exitCode' | 'finishedAt'> & {
  exitCode: number | null;
  finishedAt: string | null;
};

export class SQLiteProjectShellRunRepository implements ProjectShellRunRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  create(run: ProjectShellRunStart & { startedAt: string }): void {
    insertRow(this.#database, 'shell_runs', {
      id: run.id,
      session_id: run.sessionId,
      project_id: run.projectId,
      command: run.command,
      cwd_id: run.cwdId,
      cwd_label: run.cwdLabel,
      access: run.access,
      status: 'running' satisfies ProjectShellRun['status'],
      output: '',
      started_at: run.startedAt,
    });
  }

  /**
   * Only a running row is changed, so the first outcome stands. False means that the id is unknown
   * or the run has ended already.
   */
  finish(
    runId: string,
    { status, exitCode, output, finishedAt }: ProjectShellRunOutcome & { finishedAt: string },
  ): boolean {
    return this.#sql.change(
      `UPDATE shell_runs SET status = ?, exit_code = ?, output = ?, finished_at = ?
       WHERE id = ? AND status = 'running'`,
      status,
      exitCode ?? null,
      output,
      finishedAt,
      runId,
    );
  }

  /**
   * Newest first: of runs A, B and C, started in that order, a limit of 2 gives C and B. For equal
   * start times the row number decides.
   */
  list(sessionId: string, limit: number): ProjectShellRun[] {
    // Compared with null, since an exit code of 0 must be kept.
    return this.#sql
      .rows<StoredRun>(
        `SELECT id, session_id AS sessionId, project_id AS projectId, command, cwd_id AS cwdId, cwd_label AS cwdLabel,
           access, status, exit_code AS exitCode, output, started_at AS startedAt, finished_at AS finishedAt
         FROM shell_runs WHERE session_id = ? ORDER BY started_at DESC, rowid DESC LIMIT ?`,
        sessionId,
        limit,
      )
      .map(({ exitCode, output, startedAt, finishedAt, ...run }) => ({
        ...run,
        ...(exitCode !== null && { exitCode }),
        output,
        startedAt,
        ...(finishedAt !== null && { finishedAt }),
      }));
  }
}
