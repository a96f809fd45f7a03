import { lstatSync, statSync } from 'node:fs';
import Database from 'better-sqlite3';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { mapNodeRevision } from '../infrastructure/sqlite/map-node-revision.js';
import { optionalText } from '../infrastructure/sqlite/optional-text.js';
import {
  type PortableProjectManifest,
  type PortableVevaviManifest,
  readPortableVevaviManifest,
} from './portable-manifests.js';
import {
  findUnexpectedProjectCheckpointForeignKeyViolation,
  readCheckpointStamp,
} from './project-checkpoint-integrity.js';
import { projectStateDatabaseRelativePath, projectStateSchemas } from './project-package.js';
import { resolveProjectPath } from './project-paths.js';
import { verifyProjectState, withoutOrphans } from './verify-project-state.js';

/** A row by column name. */
export type CheckpointRow = Record<string, string | number | null>;

export interface PortableProjectState {
  vevavies: CheckpointRow[];
  /** Groups too, which the manifests of canvases leave out. */
  nodes: CheckpointRow[];
  sessions: CheckpointRow[];
  messages: CheckpointRow[];
  transcripts: CheckpointRow[];
  runs: CheckpointRow[];
  artifactVersions: CheckpointRow[];
  artifactLineage: CheckpointRow[];
  /** What the agent has learned in the project. */
  memories: CheckpointRow[];
}

export type ProjectManifestWithPackage = Extract<PortableProjectManifest, { schema: 'ambrel.project.v2' }>;

export interface ProjectStateReading {
  /** The manifests of the canvases, when the caller has read them. */
  vevavies?: readonly Pick<PortableVevaviManifest, 'nodes'>[];
  /**
   * True for a folder that was copied while the application worked in it, or after it was killed: its files may be of
   * several moments. A checkpoint of another revision is taken, what belongs to missing canvases and cards is left out,
   * and transcripts are taken as they are.
   */
  mayBeOfSeveralMoments?: boolean;
  /** Hears, for such a folder, of each transcript that cannot be read and is left out. Without it, one refuses them all. */
  onDamagedTranscript?: ((transcript: CheckpointRow) => void) | undefined;
}

/** The conversations of a project folder, proven to be whole and to belong to the manifest. One bad row refuses them all. */
export function readPortableProjectState(
  projectRoot: string,
  manifest: ProjectManifestWithPackage,
  { vevavies, mayBeOfSeveralMoments = false, onDamagedTranscript }: ProjectStateReading = {},
): PortableProjectState {
  const path = resolveProjectPath(projectRoot, projectStateDatabaseRelativePath);
  const database = mayBeOfSeveralMoments ? openBestCheckpoint(path, manifest) : openForeignDatabase(path);
  try {
    assertCheckpointOf(manifest, database, mayBeOfSeveralMoments);
    const manifests =
      vevavies ?? manifest.canvases.map(({ directory }) => readPortableVevaviManifest(projectRoot, directory));
    const owners = {
      projectId: manifest.id,
      vevaviIds: new Set<unknown>(manifest.canvases.map(({ id }) => id)),
      nodeIds: new Set<unknown>(manifests.flatMap(({ nodes }) => nodes.map(({ id }) => id))),
    };
    const state = readState(database);
    return mayBeOfSeveralMoments
      ? verifyProjectState(withoutOrphans(state, owners), projectRoot, owners, {
          transcriptsMayDiffer: true,
          onDamagedTranscript,
        })
      : verifyProjectState(state, projectRoot, owners);
  } finally {
    database.close();
  }
}

/** Opens the checkpoint that fits best: while a package is written, its last one stands beside the new one. */
function openBestCheckpoint(path: string, { package: { checkpointRevision } }: ProjectManifestWithPackage) {
  const previousPath = `${path}.previous`;
  const isPreviousBetter = revisionOf(path) !== checkpointRevision && revisionOf(previousPath) === checkpointRevision;
  return openForeignDatabase(isPreviousBetter ? previousPath : path);
}

/** The time of the package to which a checkpoint belongs. */
export function readCheckpointTime(path: string): unknown {
  const database = openForeignDatabase(path);
  try {
    return readCheckpointStamp(database)?.updated_at;
  } finally {
    database.close();
  }
}

function revisionOf(path: string): number | undefined {
  try {
    const database = openForeignDatabase(path);
    try {
      return Number(readCheckpointStamp(database)?.checkpoint_revision);
    } finally {
      database.close();
    }
  } catch {
    return undefined;
  }
}

/**
 * What the checkpoint says of canvases, in the form of their manifests and by their ids, where these are damaged or of
 * another moment. Still to be proven.
 */
export function vevaviManifestsInCheckpoint(
  projectRoot: string,
  manifest: ProjectManifestWithPackage,
  /** Whether the checkpoint may be of another moment than the manifest of the project. */
  { mayBeOfSeveralMoments = false } = {},
): ReadonlyMap<string, unknown> {
  const path = resolveProjectPath(projectRoot, projectStateDatabaseRelativePath);
  const database = mayBeOfSeveralMoments ? openBestCheckpoint(path, manifest) : openForeignDatabase(path);
  try {
    assertCheckpointOf(manifest, database, mayBeOfSeveralMoments);
    // Two workspaces may have counted as far.
    const isOfThisMoment = readCheckpointStamp(database)?.updated_at === manifest.package.updatedAt;
    if (!(isOfThisMoment || mayBeOfSeveralMoments)) throw new Error('Project checkpoint is of another moment');
    const known = new Set(readTable(database, 'canvases').map(({ id }) => id));
    return new Map(
      manifest.canvases
        .filter(({ id }) => known.has(id))
        .map(({ id, title, updatedAt }) => [
          id,
          { ...optionalText('updatedAt', updatedAt), ...manifestOf(database, id), projectId: manifest.id, title },
        ]),
    );
  } finally {
    database.close();
  }
}

function manifestOf(database: SQLiteConnection, id: string) {
  const select = (sql: string, owner: unknown) => database.prepare<[unknown], CheckpointRow>(sql).all(owner);
  const nodes = select(
    `SELECT *, iif(json_valid(data_json), data_json ->> '$.title', NULL) AS title FROM vevavi_nodes
     WHERE vevavi_id = ? AND kind NOT IN ('group', 'operation')`,
    id,
  );
  const ids = new Set(nodes.map((row) => row.id));
  // Where work has a card of its own, its sources are connected straight to its results.
  const edges = select(
    `WITH RECURSIVE
       own AS (SELECT rowid AS place, source, target FROM vevavi_edges WHERE vevavi_id = ?),
       work AS (SELECT id FROM vevavi_nodes WHERE kind = 'operation'),
       relation AS (
         SELECT place, source, target FROM own
         UNION SELECT relation.place, relation.source, own.target FROM relation JOIN own ON own.source = relation.target
         WHERE relation.target IN work
       )
     SELECT source, target FROM relation WHERE source <> target GROUP BY source, target ORDER BY min(place)`,
    id,
  );
  const [view] = select('SELECT * FROM vevavi_views WHERE vevavi_id = ?', id);
  return {
    schema: 'ambrel.vevavi.v2',
    id,
    view: {
      background: view?.background,
      viewport: { x: view?.viewport_x, y: view?.viewport_y, zoom: view?.viewport_zoom },
    },
    nodes: nodes.map((row) => ({
      id: row.id,
      title: String(row.title ?? ''),
      frame: { x: row.x, y: row.y, width: row.width ?? 0, height: row.height ?? 0 },
      ...optionalText('path', row.file_path),
      ...optionalText('trashPath', row.trash_path),
      ...optionalText('trashedAt', row.trashed_at),
      ...optionalText('currentRevisionId', row.current_revision_id),
      revisions: select('SELECT * FROM node_revisions WHERE node_id = ?', row.id).map(mapNodeRevision),
    })),
    edges: edges
      .filter(({ source, target }) => ids.has(source!) && ids.has(target!))
      .map(({ source, target }) => ({ id: `${source}:${target}`, source, target })),
  };
}

const maximumCheckpointBytes = 2 * 1024 ** 3;

/** The file may come from anybody, so nothing that its schema names is run. */
function openForeignDatabase(path: string): SQLiteConnection {
  const status = lstatSync(path, { throwIfNoEntry: false });
  // SQLite would wait for somebody who writes to a pipe, and it would read what stands beside the file, too.
  const isPlain = ['-journal', '-wal', '-shm'].every((ending) => !lstatSync(path + ending, { throwIfNoEntry: false }));
  if (status && !(isPlain && status.isFile() && status.size <= maximumCheckpointBytes)) {
    throw new Error('Project checkpoint SQLite is not an importable regular file');
  }
  const database = new Database(path, { readonly: true });
  try {
    database.pragma('trusted_schema = OFF');
    database.pragma('ignore_check_constraints = ON');
    if (database.prepare(foreignCode).get()) throw new Error('Project checkpoint SQLite has an unknown form');
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** What would be worked out while the file is checked or read. Our checkpoints are plain tables. */
const foreignCode = `
  SELECT 1 FROM sqlite_schema AS entry WHERE sql IS NOT NULL AND (
    type <> 'table' OR rootpage = 0 OR EXISTS (SELECT 1 FROM pragma_table_xinfo(entry.name) WHERE hidden <> 0))`;

function assertCheckpointOf(
  manifest: ProjectManifestWithPackage,
  database: SQLiteConnection,
  mayHaveOtherRevision: boolean,
): void {
  if (database.pragma('integrity_check', { simple: true }) !== 'ok') {
    throw new Error('Project checkpoint SQLite is corrupted');
  }
  const { version, checkpointRevision } = manifest.package;
  const stamp = readCheckpointStamp(database);
  const isExpected =
    stamp?.schema === projectStateSchemas[version] &&
    Number(stamp.package_version) === version &&
    stamp.project_id === manifest.id &&
    (mayHaveOtherRevision || Number(stamp.checkpoint_revision) === checkpointRevision);
  if (!isExpected) throw new Error('Project checkpoint identity or revision does not match the manifest');
  if (findUnexpectedProjectCheckpointForeignKeyViolation(database)) {
    throw new Error('Project checkpoint SQLite foreign-key validation failed');
  }
}

/** The most bytes of all records that are read. The history of a project may be much larger, and stays in its file. */
const maximumRecordBytes = 512 * 1024 ** 2;

function readState(database: SQLiteConnection): PortableProjectState {
  // To count takes about as long as to read, so small files are not asked.
  const isLarge = statSync(database.name).size > maximumRecordBytes;
  if (isLarge && countRecordBytes(database) > maximumRecordBytes) {
    throw new Error('Project checkpoint is too large to be imported');
  }
  return {
    vevavies: readTable(database, 'canvases'),
    nodes: readTable(database, 'vevavi_nodes'),
    sessions: readTable(database, 'sessions'),
    messages: readTable(database, 'messages'),
    transcripts: readTable(database, 'session_transcripts'),
    runs: portableAgentRuns(database),
    artifactVersions: readTable(database, 'artifact_versions'),
    artifactLineage: readTable(database, 'artifact_lineage'),
    memories: readTable(database, 'memories'),
  };
}

const checkpointTables = [
  'canvases',
  'vevavi_nodes',
  'sessions',
  'messages',
  'session_transcripts',
  'agent_runs',
  'operation_runs',
  'artifact_versions',
  'artifact_lineage',
  'memories',
] as const;
type CheckpointTable = (typeof checkpointTables)[number];

function countRecordBytes(database: SQLiteConnection): number {
  return database
    .prepare<[string], number>(
      'SELECT total(pgsize) FROM dbstat WHERE aggregate = TRUE AND name IN (SELECT value FROM json_each(?))',
    )
    .pluck()
    .get(JSON.stringify(checkpointTables))!;
}

function readTable(database: SQLiteConnection, table: CheckpointTable): CheckpointRow[] {
  return tableExists(database, table) ? database.prepare<[], CheckpointRow>(`SELECT * FROM ${table}`).all() : [];
}

function tableExists(database: SQLiteConnection, table: CheckpointTable): boolean {
  return database.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(table) !== undefined;
}

function portableAgentRuns(database: SQLiteConnection): CheckpointRow[] {
  const isCurrent = tableExists(database, 'agent_runs');
  const isLegacy = tableExists(database, 'operation_runs');
  if (isCurrent && isLegacy) {
    throw new Error(
      'Project checkpoint contains both current and legacy Agent Run tables; authority cannot be inferred safely',
    );
  }
  if (isCurrent) return readTable(database, 'agent_runs');
  if (!isLegacy) throw new Error('Project checkpoint is missing an Agent Run table');
  return readTable(database, 'operation_runs').map((run) => ({ ...run, kernel: run.runtime_kind ?? null }));
}
