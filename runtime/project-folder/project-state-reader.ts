import Database from 'better-sqlite3';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { PortableProjectManifest } from './portable-manifests.js';
import {
  findUnexpectedProjectCheckpointForeignKeyViolation,
  readCheckpointStamp,
} from './project-checkpoint-integrity.js';
import { projectStateDatabaseRelativePath, projectStateSchemas } from './project-package.js';
import { resolveProjectPath } from './project-paths.js';
import { verifyProjectState } from './verify-project-state.js';

/** By column name. */
export type CheckpointRow = Record<string, string | number | null>;

export interface PortableProjectState {
  sessions: CheckpointRow[];
  messages: CheckpointRow[];
  transcripts: CheckpointRow[];
  runs: CheckpointRow[];
  artifactVersions: CheckpointRow[];
  artifactLineage: CheckpointRow[];
}

export type ProjectManifestWithPackage = Extract<PortableProjectManifest, { schema: 'ambrel.project.v2' }>;

/** The conversations of a project folder, proven to be whole and to belong to the manifest. One bad row refuses them all. */
export function readPortableProjectState(
  projectRoot: string,
  manifest: ProjectManifestWithPackage,
): PortableProjectState {
  const database = openForeignDatabase(resolveProjectPath(projectRoot, projectStateDatabaseRelativePath));
  try {
    assertCheckpointOf(manifest, database);
    return verifyProjectState(readState(database), projectRoot, manifest);
  } finally {
    database.close();
  }
}

/** The file may come from anybody, so nothing that its schema names is run. */
function openForeignDatabase(path: string): SQLiteConnection {
  const database = new Database(path, { readonly: true });
  database.pragma('trusted_schema = OFF');
  return database;
}

function assertCheckpointOf(manifest: ProjectManifestWithPackage, database: SQLiteConnection): void {
  if (database.pragma('integrity_check', { simple: true }) !== 'ok') {
    throw new Error('Project checkpoint SQLite is corrupted');
  }
  const { version, checkpointRevision } = manifest.package;
  const stamp = readCheckpointStamp(database);
  const isExpected =
    stamp?.schema === projectStateSchemas[version] &&
    Number(stamp.package_version) === version &&
    stamp.project_id === manifest.id &&
    Number(stamp.checkpoint_revision) === checkpointRevision;
  if (!isExpected) throw new Error('Project checkpoint identity or revision does not match the manifest');
  if (findUnexpectedProjectCheckpointForeignKeyViolation(database)) {
    throw new Error('Project checkpoint SQLite foreign-key validation failed');
  }
}

function readState(database: SQLiteConnection): PortableProjectState {
  return {
    sessions: readTable(database, 'sessions'),
    messages: readTable(database, 'messages'),
    transcripts: readTable(database, 'session_transcripts'),
    runs: readAgentRuns(database),
    artifactVersions: readTable(database, 'artifact_versions'),
    artifactLineage: readTable(database, 'artifact_lineage'),
  };
}

type CheckpointTable =
  | 'sessions'
  | 'messages'
  | 'session_transcripts'
  | 'agent_runs'
  | 'operation_runs'
  | 'artifact_versions'
  | 'artifact_lineage';

function readTable(database: SQLiteConnection, table: CheckpointTable): CheckpointRow[] {
  return hasTable(database, table) ? database.prepare<[], CheckpointRow>(`SELECT * FROM ${table}`).all() : [];
}

function hasTable(database: SQLiteConnection, table: CheckpointTable): boolean {
  return database.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(table) !== undefined;
}

function readAgentRuns(database: SQLiteConnection): CheckpointRow[] {
  const isCurrent = hasTable(database, 'agent_runs');
  const isLegacy = hasTable(database, 'operation_runs');
  if (isCurrent && isLegacy) {
    throw new Error(
      'Project checkpoint contains both current and legacy Agent Run tables; authority cannot be inferred safely',
    );
  }
  if (isCurrent) return readTable(database, 'agent_runs');
  if (!isLegacy) throw new Error('Project checkpoint is missing an Agent Run table');
  return readTable(database, 'operation_runs').map((run) => ({ ...run, kernel: run.runtime_kind ?? null }));
}
