import { randomUUID } from 'node:crypto';
import { isRecord } from '../../../shared/values/is-record.js';
import { type SQLiteConnection, withImmediateTransaction } from '../../infrastructure/sqlite/connection.js';
import { readStoredJson } from '../../infrastructure/sqlite/damaged-values.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { FileIdentityCache } from '../../project-folder/file-identity-cache.js';
import { type EditedFile, listEditedFiles, writeProjectAssetManifest } from '../../project-folder/project-assets.js';
import { ProjectCheckpointWriter } from '../../project-folder/project-checkpoint-writer.js';
import type { ProjectPackageDescriptor } from '../../project-folder/project-package.js';
import type {
  ProjectPackageProjectionRepository,
  ProjectPackageReconciliationCandidate,
  ProjectPackageSource,
} from './project-package-projection.js';

const timesKey = (projectId: string) => `package_times:${projectId}`;
const holdingsKey = (projectId: string) => `package_holdings:${projectId}`;
/** The last package of each other workspace that was set aside. */
const setAsideKey = (projectId: string) => `package_set_aside:${projectId}`;
const mostTimes = 100;

type Holdings = NonNullable<ProjectPackageDescriptor['holds']>;

/** Whether a state has all that these name. It may have had a package that another one has replaced. */
function hasAllOf(
  { holds, follows = [] }: { holds: Holdings; follows?: readonly string[] },
  wanted: Holdings,
): boolean {
  return Object.entries(wanted).every(
    ([workspace, time]) => (holds[workspace] ?? '') >= time || follows.includes(time),
  );
}

function latestOf(one: Holdings, other: Holdings): Holdings {
  const newer = Object.entries(other).filter(([workspace, time]) => (one[workspace] ?? '') < time);
  return { ...one, ...Object.fromEntries(newer) };
}

export class SQLiteProjectPackageProjectionRepository implements ProjectPackageProjectionRepository {
  readonly #database: SQLiteConnection;
  readonly #identities: FileIdentityCache;
  readonly #checkpoints: ProjectCheckpointWriter;

  /** The cache spares reading every delivered file again for each package. */
  constructor(database: SQLiteConnection, identities: FileIdentityCache) {
    this.#database = database;
    this.#identities = identities;
    this.#checkpoints = new ProjectCheckpointWriter(database);
  }

  getSource(projectId: string): ProjectPackageSource | undefined {
    const project = this.#database
      .prepare<[string], Omit<ProjectPackageSource, 'canvases'>>(
        `SELECT projects.id, name, canonical_path AS projectRoot
         FROM projects JOIN project_folder_bindings ON project_id = projects.id WHERE projects.id = ?`,
      )
      .get(projectId);
    return project && { ...project, canvases: this.#canvases(projectId) };
  }

  prepare(projectId: string): void {
    void this.#checkpoints.prepare(projectId);
  }

  workspaceId(): string {
    const key = 'workspace_id';
    this.#database.prepare('INSERT OR IGNORE INTO metadata (key, value) VALUES (?, ?)').run(key, randomUUID());
    return this.#metadata(key)!;
  }

  isUnknown(projectId: string, { checkpointRevision, updatedAt, writtenBy = '' }: ProjectPackageDescriptor): boolean {
    if (this.#readRecord(setAsideKey(projectId))[writtenBy] === updatedAt) return false;
    const times = this.listKnownTimes(projectId);
    if (times.length > 0) return !times.includes(updatedAt);
    const [candidate] = this.listReconciliationCandidates(projectId);
    const projected = candidate?.projectedRevision ?? 0;
    // Before times were noted, a crash could leave the next one unknown.
    return projected > 0 && checkpointRevision > projected + 1;
  }

  compare(projectId: string, found: ProjectPackageDescriptor): 'older' | 'newer' | 'apart' {
    const ours = { holds: this.#holdings(projectId), follows: this.listKnownTimes(projectId) };
    const own = this.workspaceId();
    const theirs = { ...found, holds: found.holds ?? { [found.writtenBy ?? '']: found.updatedAt } };
    if (hasAllOf(ours, theirs.holds)) return 'older';
    // After an older database was put back, the folder has all that this one says.
    const isPutBack = (theirs.holds[own] ?? '') > (ours.holds[own] ?? '');
    const hasChanged = this.listReconciliationCandidates(projectId)[0]?.projectionPending === true;
    return hasAllOf(theirs, ours.holds) && (isPutBack || !hasChanged) ? 'newer' : 'apart';
  }

  noteSetAside(projectId: string, { writtenBy = '', updatedAt }: ProjectPackageDescriptor): boolean {
    const before = this.#readRecord(setAsideKey(projectId));
    this.#write(setAsideKey(projectId), { ...before, [writtenBy]: updatedAt });
    return before[writtenBy] === undefined;
  }

  adopt(
    projectId: string,
    { checkpointRevision, updatedAt, follows = [], writtenBy = '', holds }: ProjectPackageDescriptor,
    { isComplete = false }: { isComplete?: boolean } = {},
  ): void {
    this.#writeKnownTimes(projectId, [...this.listKnownTimes(projectId), ...follows, updatedAt]);
    const { [writtenBy]: _, ...others } = this.#readRecord(setAsideKey(projectId));
    this.#write(setAsideKey(projectId), others);
    this.#database
      .prepare(
        `INSERT INTO project_package_outbox (project_id, pending_revision, projected_revision, status, updated_at)
         VALUES (@projectId, @revision + 1, @revision, 'pending', @updatedAt)
         ON CONFLICT (project_id) DO UPDATE SET
           pending_revision = max(pending_revision, @revision + 1), projected_revision = max(projected_revision, @revision)`,
      )
      .run({ projectId, revision: checkpointRevision, updatedAt });
    const holdings = latestOf(this.#holdings(projectId), holds ?? { [writtenBy]: updatedAt });
    if (isComplete) this.complete(projectId, checkpointRevision, { updatedAt, holds: holdings });
    else this.#write(holdingsKey(projectId), holdings);
  }

  holdingsAt(projectId: string, timestamp: string): Holdings {
    const holdings = this.#holdings(projectId);
    const hasChanged = this.listReconciliationCandidates(projectId)[0]?.projectionPending !== false;
    return hasChanged || Object.keys(holdings).length === 0
      ? { ...holdings, [this.workspaceId()]: timestamp }
      : holdings;
  }

  /** Packages of earlier builds did not say it. */
  #holdings(projectId: string): Holdings {
    const stored = this.#readRecord(holdingsKey(projectId));
    const last = this.listKnownTimes(projectId).at(-1);
    return Object.keys(stored).length > 0 || last === undefined ? stored : { [this.workspaceId()]: last };
  }

  listKnownTimes(projectId: string): string[] {
    return this.#readList(timesKey(projectId)).map(String);
  }

  #writeKnownTimes(projectId: string, times: readonly string[]): void {
    this.#write(timesKey(projectId), [...new Set(times.toReversed())].toReversed().slice(-mostTimes));
  }

  #readList(key: string): unknown[] {
    const list = readStoredJson(this.#metadata(key), { table: 'metadata', column: 'value', id: key });
    return Array.isArray(list) ? list : [];
  }

  #readRecord(key: string): Holdings {
    const record = readStoredJson(this.#metadata(key), { table: 'metadata', column: 'value', id: key });
    return isRecord(record) ? (record as Holdings) : {};
  }

  #write(key: string, value: unknown): void {
    this.#database
      .prepare('INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value')
      .run(key, JSON.stringify(value));
  }

  #metadata(key: string): string | undefined {
    return preparedStatement<[string], string>(this.#database, 'SELECT value FROM metadata WHERE key = ?')
      .pluck()
      .get(key);
  }

  /** Each statement would wait for the disk if it had a transaction of its own. */
  begin(projectId: string, timestamp: string): number {
    return withImmediateTransaction(this.#database, () => {
      this.#writeKnownTimes(projectId, [...this.listKnownTimes(projectId), timestamp]);
      return this.#database
        .prepare<[string, string], number>(
          `INSERT INTO project_package_outbox (project_id, pending_revision, status, attempts, updated_at)
           VALUES (?, 1, 'projecting', 1, ?)
           ON CONFLICT (project_id) DO UPDATE
           SET status = 'projecting', attempts = attempts + 1, error = NULL, updated_at = excluded.updated_at
           RETURNING pending_revision`,
        )
        .pluck()
        .get(projectId, timestamp)!;
    });
  }

  listEditedFiles({ id: projectId, projectRoot }: Pick<ProjectPackageSource, 'id' | 'projectRoot'>): EditedFile[] {
    const identity = (filePath: string) => this.#identities.identity(filePath);
    return listEditedFiles({ source: this.#database, projectId, projectRoot, identity });
  }

  writeStateArtifacts(input: Parameters<ProjectPackageProjectionRepository['writeStateArtifacts']>[0]): void {
    this.#checkpoints.write(input);
    writeProjectAssetManifest({
      source: this.#database,
      ...input,
      identity: (filePath) => this.#identities.identity(filePath),
    });
    this.#identities.save();
  }

  complete(
    projectId: string,
    revision: number,
    { updatedAt, holds }: Pick<ProjectPackageDescriptor, 'updatedAt' | 'holds'>,
  ): void {
    withImmediateTransaction(this.#database, () => {
      this.#write(holdingsKey(projectId), holds);
      this.#database
        .prepare(
          `UPDATE project_package_outbox
           SET projected_revision = ?, status = 'completed', error = NULL, updated_at = ? WHERE project_id = ?`,
        )
        .run(revision, updatedAt, projectId);
    });
  }

  fail(projectId: string, error: string, timestamp: string): void {
    this.#database
      .prepare(`UPDATE project_package_outbox SET status = 'failed', error = ?, updated_at = ? WHERE project_id = ?`)
      .run(error, timestamp, projectId);
  }

  listReconciliationCandidates(projectId?: string): ProjectPackageReconciliationCandidate[] {
    // The start asks for each project by itself.
    return preparedStatement<
      string[],
      Omit<ProjectPackageReconciliationCandidate, 'projectionPending'> & { pending: number }
    >(
      this.#database,
      `SELECT projects.id AS projectId, canonical_path AS projectRoot, coalesce(status <> 'completed', 0) AS pending,
           coalesce(projected_revision, 0) AS projectedRevision, package.updated_at AS attemptedAt
         FROM projects JOIN project_folder_bindings AS folder ON folder.project_id = projects.id
         LEFT JOIN project_package_outbox AS package ON package.project_id = projects.id
         ${projectId === undefined ? '' : 'WHERE projects.id = ?'}
         ORDER BY coalesce(package.updated_at, projects.updated_at), projects.rowid`,
    )
      .all(...(projectId === undefined ? [] : [projectId]))
      .map(({ pending, ...project }) => ({ ...project, projectionPending: pending === 1 }));
  }

  #canvases(projectId: string): ProjectPackageSource['canvases'] {
    return this.#database
      .prepare<[string], Record<'id' | 'title' | 'directory' | 'archivedAt' | 'updatedAt', string>>(
        `SELECT id, title, directory_path AS directory, archived_at AS archivedAt, updated_at AS updatedAt
         FROM canvases WHERE project_id = ? ORDER BY created_at, rowid`,
      )
      .all(projectId)
      .map(({ id, title, directory, archivedAt, updatedAt }) => ({
        id,
        title,
        ...optionalText('directory', directory),
        ...optionalText('archivedAt', archivedAt),
        updatedAt,
      }));
  }
}
