import type { SQLiteConnection } from './connection.js';
import { preparedStatement } from './prepared-statement.js';

/** Writes rows of a project without marking its package as outdated. Where it is, the time of the last change stays. */
export function withoutPackageNews<T>(database: SQLiteConnection, projectId: string, write: () => T): T {
  const before = preparedStatement<
    [string],
    { projectId: string; revision: number; status: string; updatedAt: string }
  >(
    database,
    `SELECT project_id AS projectId, pending_revision AS revision, status, updated_at AS updatedAt
     FROM project_package_outbox WHERE project_id = ?`,
  ).get(projectId);
  const result = write();
  if (before) {
    preparedStatement(
      database,
      `UPDATE project_package_outbox SET pending_revision = @revision, status = @status, updated_at = @updatedAt
       WHERE project_id = @projectId`,
    ).run(before);
  }
  return result;
}
