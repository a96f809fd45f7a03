import { legacyProjectPackageVersion } from '../../shared/compatibility/data-format-versions.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { projectStateSchemas } from './project-package.js';

/** What a checkpoint says of itself. */
export interface CheckpointStamp {
  schema: unknown;
  package_version: unknown;
  project_id: unknown;
  checkpoint_revision: unknown;
  updated_at: unknown;
}

export function readCheckpointStamp(database: SQLiteConnection): CheckpointStamp | undefined {
  return database.prepare<[], CheckpointStamp>('SELECT * FROM project_package_metadata').get();
}

/** A violation as SQLite reports it. */
export interface ForeignKeyViolation {
  table: string;
  parent: string;
  rowid: number | null;
  fkid: number;
}

/** A row without the one that it belongs to, if there is any. */
export function findUnexpectedProjectCheckpointForeignKeyViolation(
  database: SQLiteConnection,
): ForeignKeyViolation | undefined {
  const stamp = readCheckpointStamp(database);
  const isLegacy =
    stamp?.schema === projectStateSchemas[legacyProjectPackageVersion] &&
    Number(stamp.package_version) === legacyProjectPackageVersion;
  const check = database.prepare<[], ForeignKeyViolation>('PRAGMA foreign_key_check');
  for (const violation of check.iterate()) {
    // The first checkpoints kept the deliveries, but not the folders that these refer to.
    const isExpected =
      isLegacy && violation.table === 'project_artifact_deliveries' && violation.parent === 'project_folders';
    if (!isExpected) return violation;
  }
  return undefined;
}
