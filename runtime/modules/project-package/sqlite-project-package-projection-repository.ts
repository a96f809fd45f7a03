/*
 * Keeps the books on the packages of each project: which ones this workspace knows, whose work its
 * state contains, and whether a new one is due. Part of this lies as JSON in the metadata table,
 * the rest as one outbox row per project with status and revisions. Writing a package runs from
 * begin through writeStateArtifacts to complete or fail. A package found in the folder is judged
 * by isUnknown and compare, then entered by adopt or noteSetAside. Both paths rest on #hasChanged,
 * which compares the time in the outbox row with a marker in metadata, so these two have to be
 * written together.
 */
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
  PackageStanding,
  ProjectPackageProjectionRepository,
  ProjectPackageReconciliationCandidate,
  ProjectPackageSource,
} from './project-package-projection.js';

/**
 * A list of package times, oldest first; its last entry stands in where no holdings are stored.
 */
const timesKey = (projectId: string) => `package_times:${projectId}`;
/**
 * For each workspace, the time of its latest package whose work is contained in the state here.
 */
const holdingsKey = (projectId: string) => `package_holdings:${projectId}`;
/** The last package of each other workspace that was set aside. */
const setAsideKey = (projectId: string) => `package_set_aside:${projectId}`;
/** The time of a package that is still to be written, although nobody has changed anything since the last one. */
const unchangedKey = (projectId: string) => `package_unchanged:${projectId}`;
/**
 * Older times drop out, and a package with such a time counts as unknown again.
 */
const mostTimes = 100;

/**
 * Workspace id to time. The times are compared as text, so they all need one format in which text
 * order is time order.
 */
type Holdings = NonNullable<ProjectPackageDescriptor['holds']>;

/** Whether a state has all that these name. It may have had a package that another one has replaced. */
function hasAllOf(
  { holds, follows = [] }: { holds: Holdings; follows?: readonly string[] },
  wanted: Holdings,
): boolean {
  // A workspace missing in `holds` counts as '', which is before any time. With holds {A: t5},
  // wanted {A: t3} is met, while {A: t3, B: t1} is met if `follows` lists t1. An empty `wanted` is
  // met by every state.
  return Object.entries(wanted).every(
    ([workspace, time]) => (holds[workspace] ?? '') >= time || follows.includes(time),
  );
}

/**
 * Takes the later time for each workspace, so merging does not lose ground: {A: t2} and {A: t1, B:
 * t3} give {A: t2, B: t3}.
 */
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

  /**
   * A project without a folder binding yields undefined because of the inner join.
   */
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

  /**
   * The first call settles the id; later ones offer a new UUID that OR IGNORE drops. Hence the
   * value is read back and not taken from randomUUID.
   */
  workspaceId(): string {
    const key = 'workspace_id';
    this.#database.prepare('INSERT OR IGNORE INTO metadata (key, value) VALUES (?, ?)').run(key, randomUUID());
    return this.#metadata(key)!;
  }

  /**
   * A package without a writer is entered under '', which counts as somebody else too.
   */
  hasWorkOfOthers(projectId: string): boolean {
    return Object.keys(this.#holdings(projectId)).some((workspaceId) => workspaceId !== this.workspaceId());
  }

  /**
   * A package that was set aside is no longer unknown, as long as its writer has not put another
   * time in its place. After that the noted times decide, and the revisions only where no time is
   * noted.
   */
  isUnknown(projectId: string, { checkpointRevision, updatedAt, writtenBy = '' }: ProjectPackageDescriptor): boolean {
    if (this.#readRecord(setAsideKey(projectId))[writtenBy] === updatedAt) return false;
    const times = this.listKnownTimes(projectId);
    if (times.length > 0) return !times.includes(updatedAt);
    const [candidate] = this.listReconciliationCandidates(projectId);
    // With projected revision 4, a package of revision 5 passes as known and one of revision 6 is
    // unknown. With 0 there is nothing to compare, and the answer is false.
    const projected = candidate?.projectedRevision ?? 0;
    // Before times were noted, a crash could leave the next one unknown.
    return projected > 0 && checkpointRevision > projected + 1;
  }

  /**
   * Tells how the found package stands to the state here, by whose work each contains. If we hold
   * {A: t1} and it holds {A: t1, B: t2}, it is newer; with a change made here since our last
   * package, the two are apart.
   */
  compare(projectId: string, found: ProjectPackageDescriptor): PackageStanding {
    const ours = { holds: this.#holdings(projectId), follows: this.listKnownTimes(projectId) };
    const own = this.workspaceId();
    // A package that does not say what it holds is taken to hold just its own writer's work.
    const theirs = { ...found, holds: found.holds ?? { [found.writtenBy ?? '']: found.updatedAt } };
    const hasAllOfOurs = hasAllOf(theirs, ours.holds) && !this.#hasChanged(projectId);
    // Has to be asked first, because hasAllOfOurs is true for equal states as well.
    if (hasAllOf(ours, theirs.holds)) return hasAllOfOurs ? 'same' : 'older';
    // After an older database was put back, the folder has all that this one says.
    const isPutBack = (theirs.holds[own] ?? '') > (ours.holds[own] ?? '');
    // In the put-back case #hasChanged does not count. If this workspace is A and holds {A: t1}
    // while the folder says {A: t3}, the result is newer, even with a change pending here.
    return hasAllOfOurs || (isPutBack && hasAllOf(theirs, ours.holds)) ? 'newer' : 'apart';
  }

  /**
   * True just for the first package set aside from this writer. Later ones replace the time and
   * return false, until adopt removes the entry.
   */
  noteSetAside(projectId: string, { writtenBy = '', updatedAt }: ProjectPackageDescriptor): boolean {
    const before = this.#readRecord(setAsideKey(projectId));
    this.#write(setAsideKey(projectId), { ...before, [writtenBy]: updatedAt });
    return before[writtenBy] === undefined;
  }

  /**
   * Enters a package as known and its work as contained here. `isComplete` means that the state
   * here equals the package, so none is due. `isUnchanged` means that one is still due, though
   * nobody has changed anything here.
   */
  adopt(
    projectId: string,
    { checkpointRevision, updatedAt, follows = [], writtenBy = '', holds }: ProjectPackageDescriptor,
    { isComplete = false, isUnchanged = false }: { isComplete?: boolean; isUnchanged?: boolean } = {},
  ): void {
    // One that says nothing of its makers is still somebody's.
    const isSigned = Object.keys(holds ?? {}).length > 0;
    const holdings = latestOf(this.#holdings(projectId), isSigned ? holds! : { [writtenBy]: updatedAt });
    // The package's own time goes last, behind those it follows, because #holdings may take the
    // last one as the newest.
    this.#writeKnownTimes(projectId, [...this.listKnownTimes(projectId), ...follows, updatedAt]);
    const { [writtenBy]: _, ...others } = this.#readRecord(setAsideKey(projectId));
    this.#write(setAsideKey(projectId), others);
    // Revision 7 in the package makes 7 projected and at least 8 pending, so our next package
    // counts on from it. The max keeps higher numbers that are already here.
    this.#database
      .prepare(
        `INSERT INTO project_package_outbox (project_id, pending_revision, projected_revision, status, updated_at)
         VALUES (@projectId, @revision + 1, @revision, 'pending', @updatedAt)
         ON CONFLICT (project_id) DO UPDATE SET
           pending_revision = max(pending_revision, @revision + 1), projected_revision = max(projected_revision, @revision)`,
      )
      .run({ projectId, revision: checkpointRevision, updatedAt });
    // complete stores the holdings itself, together with the status.
    if (isComplete) this.complete(projectId, checkpointRevision, { updatedAt, holds: holdings });
    else this.#write(holdingsKey(projectId), holdings);
    if (!isUnchanged || isComplete) return;
    // Each change from now on writes another time there.
    const setTime = 'UPDATE project_package_outbox SET updated_at = ? WHERE project_id = ?';
    // The time in the row and the marker have to be the same text; #hasChanged takes any
    // difference for a change.
    this.#database.prepare(setTime).run(updatedAt, projectId);
    this.#write(unchangedKey(projectId), updatedAt);
  }

  /**
   * The outbox row is left alone, so isUnknown falls back on its revisions afterwards.
   */
  forget(projectId: string): void {
    for (const keyOf of [timesKey, holdingsKey, setAsideKey, unchangedKey]) this.#remove(keyOf(projectId));
  }

  /** Whether somebody has changed the project here since its last package. */
  #hasChanged(projectId: string): boolean {
    // A project without a folder has no candidate; the empty default then leads to false.
    const [{ projectionPending, attemptedAt } = {}] = this.listReconciliationCandidates(projectId);
    // The marker is stored as JSON, so the time is put into the same form before comparing.
    // Without a marker, a pending package counts as a change.
    return projectionPending === true && JSON.stringify(attemptedAt) !== this.#metadata(unchangedKey(projectId));
  }

  /**
   * What a package written at this time may claim to hold. If nobody has changed anything, our own
   * entry gets no new time; otherwise each rewriting would look newer to the other machines. With
   * a change, {B: t1} becomes {B: t1, A: t5} for workspace A at t5.
   */
  holdingsAt(projectId: string, timestamp: string): Holdings {
    const holdings = this.#holdings(projectId);
    return this.#hasChanged(projectId) || Object.keys(holdings).length === 0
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
    // Reversing twice keeps the last of equal times: [a, b, a] becomes [b, a]. The cut then drops
    // the oldest.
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

  /**
   * Stores JSON, unlike workspaceId, which writes its value as plain text and reads it without
   * parsing.
   */
  #write(key: string, value: unknown): void {
    this.#database
      .prepare('INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value')
      .run(key, JSON.stringify(value));
  }

  #remove(key: string): void {
    this.#database.prepare('DELETE FROM metadata WHERE key = ?').run(key);
  }

  #metadata(key: string): string | undefined {
    return preparedStatement<[string], string>(this.#database, 'SELECT value FROM metadata WHERE key = ?')
      .pluck()
      .get(key);
  }

  /** Each statement would wait for the disk if it had a transaction of its own. */
  begin(projectId: string, timestamp: string): number {
    return withImmediateTransaction(this.#database, () => {
      // Noted before any file is written, so that our own package is known even if the process
      // ends before complete.
      this.#writeKnownTimes(projectId, [...this.listKnownTimes(projectId), timestamp]);
      // If the writing fails, the next package of a colleague must not count as one beside changes made here.
      if (!this.#hasChanged(projectId)) this.#write(unchangedKey(projectId), timestamp);
      // Has to follow the check above, since it overwrites the time that #hasChanged reads.
      // Started at t5 without a change, the row and the marker both say t5, and the project counts
      // as unchanged although its status is projecting. A project's first package gets revision 1.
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
      // Stands after the spread, so that the cache is used whatever the input contains.
      identity: (filePath) => this.#identities.identity(filePath),
    });
    // Comes last, to keep the identities that were worked out while writing the manifest.
    this.#identities.save();
  }

  complete(
    projectId: string,
    revision: number,
    { updatedAt, holds }: Pick<ProjectPackageDescriptor, 'updatedAt' | 'holds'>,
  ): void {
    // Status, holdings and marker change together. Once the status is completed, #hasChanged is
    // false without a marker.
    withImmediateTransaction(this.#database, () => {
      this.#write(holdingsKey(projectId), holds);
      this.#remove(unchangedKey(projectId));
      this.#database
        .prepare(
          `UPDATE project_package_outbox
           SET projected_revision = ?, status = 'completed', error = NULL, updated_at = ? WHERE project_id = ?`,
        )
        .run(revision, updatedAt, projectId);
    });
  }

  fail(projectId: string, error: string, timestamp: string): void {
    const [candidate] = this.listReconciliationCandidates(projectId);
    // Asked before the update, which changes status and time. If nothing had changed, the old time
    // stays in the row and becomes the marker; the time of the failure would look like a change
    // made here.
    const unchangedSince = this.#hasChanged(projectId) ? undefined : candidate?.attemptedAt;
    if (unchangedSince) this.#write(unchangedKey(projectId), unchangedSince);
    this.#database
      .prepare(`UPDATE project_package_outbox SET status = 'failed', error = ?, updated_at = ? WHERE project_id = ?`)
      .run(error, unchangedSince ?? timestamp, projectId);
  }

  /**
   * Without an id it lists each project that has a folder, the one with the oldest time first. A
   * project without an outbox row has revision 0 and counts as not pending, since comparing its
   * NULL status gives NULL, which coalesce turns into 0.
   */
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

  /**
   * The rowid settles the order of canvases created at the same time.
   */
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
