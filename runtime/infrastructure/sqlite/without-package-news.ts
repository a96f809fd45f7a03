import type { SQLiteConnection } from './connection.js';
import { preparedStatement } from './prepared-statement.js';

/** Writes rows of a project without marking its package as outdated, if that was up to date. */
export function withoutPackageNews<T>(database: SQLiteConnection, projectId: string, write: () => T): T {
  const completed = preparedStatement<[string], { projectId: string; revision: number; updatedAt: string }>(
    database,
    `SELECT project_id AS projectId, pending_revision AS revision, updated_at AS updatedAt
     FROM project_package_outbox WHERE project_id = ? AND status = 'completed'`,
  ).get(projectId);
  const result = write();
  if (completed) {
    preparedStatement(
      database,
      `UPDATE project_package_outbox SET pending_revision = @revision, status = 'completed', updated_at = @updatedAt
       WHERE project_id = @projectId`,
    ).run(completed);
  }
  return result;
}
