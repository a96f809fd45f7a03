/*
 * Writes the records of a project package into the SQLite tables, either as new rows or over the
 * state that already stands here. For a replacement, forgetRecords has to run first: it deletes
 * what the package does not bring and hands back a second repository on the same database, whose
 * insert meets the rows that were left. The table keptRows decides whether such a row is updated
 * in place or replaced. Runs under way on this machine, and the cards they work on, are spared
 * along this path. The list methods read the state here, such as ids in use and files at hand.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withoutTriggers } from '../../infrastructure/sqlite/without-triggers.js';
import { parseArtifactItemSnapshot } from '../../project-folder/asset-file-guards.js';
import { portableSelections } from '../../project-folder/portable-selections.js';
import type { PortableIdentities } from './portable-identities.js';
import type {
  KnownFiles,
  PortableIdentityKind,
  PortableProjectRestoreRepository,
  RestoredRow,
  RestoredTable,
} from './portable-project-restore.js';
import type { CardPlace } from './remove-left-files.js';

/** The table in which ids of each kind stand, and where they are remembered besides. */
const places: Readonly<Record<PortableIdentityKind, { table: string; key?: string; besides?: string }>> = {
  project: { table: 'projects' },
  vevavi: { table: 'canvases', besides: eventsOf('VevaviDocument') },
  node: { table: 'vevavi_nodes' },
  revision: { table: 'node_revisions' },
  session: { table: 'sessions', besides: eventsOf('ConversationTimeline') },
  message: { table: 'messages' },
  run: { table: 'agent_runs' },
  artifact: { table: 'artifact_versions', key: 'item_id' },
};

/**
 * A function declaration, so that `places` above can call it while the module loads. The name goes
 * into the SQL as it is, so pass literals.
 */
function eventsOf(aggregate: string): string {
  return `SELECT aggregate_id FROM domain_event_outbox WHERE aggregate_type = '${aggregate}'`;
}

interface KeptRow {
  /**
   * The column for ON CONFLICT, so it needs a unique index or primary key. It is left out of the
   * update.
   */
  key: string;
  /** Columns whose value stays as it is here. */
  own?: readonly string[];
  /** Columns that count how often pages have to read again. */
  counter?: string;
  /** When the package knows better than this machine. */
  isNewer?: string;
}

/**
 * Has to start with the bare column name, because the rule for agent_runs puts `NOT agent_runs.`
 * before it. An OR added at its end would fall outside that NOT.
 */
const isUnderWay = "status IN ('queued', 'running', 'waiting_approval')";

/** Rows on which others hang. A newer state of the project changes them in place, and replaces all others. */
const keptRows: { readonly [table in RestoredTable]?: KeptRow } = {
  projects: { key: 'id', own: ['created_at'] },
  canvases: { key: 'id', own: ['created_at'], counter: 'document_revision' },
  vevavi_views: { key: 'vevavi_id', own: ['viewport_x', 'viewport_y', 'viewport_zoom'] },
  vevavi_nodes: { key: 'id' },
  sessions: { key: 'id', own: ['status'], counter: 'timeline_revision' },
  messages: { key: 'id' },
  // Only the machine on which it runs goes on with a run; the others know how far it was when its package was written.
  agent_runs: { key: 'id', isNewer: `excluded.updated_at > agent_runs.updated_at AND NOT agent_runs.${isUnderWay}` },
  artifact_versions: { key: 'item_id' },
};

/** The triggers that mark the package of a project as outdated, for the tables that get thousands of rows. */
const marksOfRows = [
  'vevavi_nodes_insert',
  'node_revisions_insert',
  'artifact_versions_insert',
  'messages_insert',
  'asset_fabric_catalog_entries_insert',
  'asset_fabric_catalog_entries_update',
].map((change) => `trg_project_package_v1_${change}`);

/** Runs outlive their conversation, and still belong to the project. */
const ownerConditions: { readonly [kind in PortableIdentityKind]?: string } = { run: 'owner_project_id = ?' };

/**
 * Cards of runs under way, and cards that tool calls of these runs name, over all projects. The
 * NULL checks matter: with a NULL in this list, `NOT id IN (...)` is NULL for each card not
 * listed, and forgetRecords would delete none of them.
 */
const cardsAtWork = `
  SELECT node_id FROM agent_runs WHERE ${isUnderWay} AND node_id IS NOT NULL
  UNION SELECT vevavi_node_id FROM agent_tool_calls
  WHERE vevavi_node_id IS NOT NULL AND run_id IN (SELECT id FROM agent_runs WHERE ${isUnderWay})`;

/**
 * Holds one placeholder for the project id, so each statement that uses it has to bind the id at
 * that place.
 */
const libraryOfProject = "SELECT id FROM asset_fabric_scopes WHERE kind = 'project' AND name = 'Project ' || ?";

/** Nobody counts so far. */
const numberOfLeftVersions = 1_000_000_000;

export class SQLitePortableProjectRestoreRepository implements PortableProjectRestoreRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;
  /**
   * False for a project whose rows are all new here, true once forgetRecords has left rows that
   * the package brings again.
   */
  readonly #isInPlace: boolean;

  constructor(database: SQLiteConnection, { isInPlace = false } = {}) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
    this.#isInPlace = isInPlace;
  }

  /**
   * Returns those of the given ids that a project to be written may not use. With
   * `replacedProjectId`, rows of that project do not count, since its own ids are to be written
   * again; outbox events and records of sessions are then not asked either.
   */
  listTakenIds(
    kind: PortableIdentityKind,
    ids: readonly string[],
    { replacedProjectId }: { replacedProjectId?: string } = {},
  ): ReadonlySet<string> {
    if (ids.length === 0) return new Set();
    const { table, key = 'id', besides } = places[kind];
    const wanted = JSON.stringify(ids);
    if (replacedProjectId !== undefined) {
      // A row whose owner is NULL makes the condition NULL; coalesce turns that into 0, and NOT 0
      // counts the id as taken. Without it, NOT NULL would drop the row and the id would look
      // free.
      const taken = `SELECT ${key} FROM ${table} WHERE NOT coalesce(${ownerConditions[kind] ?? portableSelections[table]!}, 0)`;
      return new Set(
        this.#sql.values(`SELECT value FROM json_each(?) WHERE value IN (${taken})`, wanted, replacedProjectId),
      );
    }
    const taken = [`SELECT ${key} FROM ${table}`, besides, ...(kind === 'session' ? this.#recordsOfSessions() : [])];
    // Duplicates and NULLs among the selected ids do no harm here: for an id without a match, IN
    // gives false or NULL, and WHERE drops both.
    const union = taken.filter((select) => select !== undefined).join(' UNION ALL ');
    return new Set(this.#sql.values(`SELECT value FROM json_each(?) WHERE value IN (${union})`, wanted));
  }

  listBusySessions(projectId: string): string[] {
    return this.#sql.values(
      `SELECT DISTINCT session_id FROM agent_runs WHERE ${portableSelections.agent_runs} AND ${isUnderWay}`,
      projectId,
    );
  }

  /**
   * A card in the trash is listed at its trash path, others at folder plus file name. Joining text
   * with NULL gives NULL in SQL, so a card without a file, or on a canvas without a folder, drops
   * out by the last condition. A card without a current revision stays, with a null hash.
   */
  listCardPlaces(projectId: string): CardPlace[] {
    return this.#sql.rows(
      `SELECT node.id AS nodeId, content_hash AS contentHash,
              CASE WHEN trashed_at IS NULL THEN directory_path || '/' || file_path ELSE trash_path END AS path
       FROM vevavi_nodes AS node JOIN canvases ON canvases.id = vevavi_id
       LEFT JOIN node_revisions AS revision ON revision.id = current_revision_id
       WHERE project_id = ? AND path IS NOT NULL`,
      projectId,
    );
  }

  /**
   * Delivered files are grouped by digest, because the same content may have been delivered to
   * several paths. Artifacts go by item id.
   */
  listKnownFiles(projectId: string): KnownFiles {
    const delivered = this.#sql.rows<{ path: string; digest: string; versionId: string }>(
      `SELECT relative_path AS path, content_hash AS digest, version_id AS versionId
       FROM project_artifact_deliveries WHERE project_id = ? AND status = 'completed'`,
      projectId,
    );
    const artifacts = this.#sql.rows<{ id: string; item: string | null }>(
      `SELECT item_id AS id, item_json AS item FROM artifact_versions WHERE ${portableSelections.artifact_versions}`,
      projectId,
    );
    return {
      delivered: listsByKey(delivered.map(({ digest, ...file }) => [digest, file])),
      artifacts: new Map(artifacts.flatMap(({ id, item }) => knownFile(id, item))),
    };
  }

  /**
   * Rows that the package brings again stay, so that what hangs on them survives until insert
   * updates them. Go on with the returned repository: this one may still insert plainly and would
   * fail on the rows that are left.
   */
  forgetRecords(projectId: string, brought: PortableIdentities): PortableProjectRestoreRepository {
    const forget = (table: string, condition: string, ...values: string[]) =>
      this.#sql.change(
        `DELETE FROM ${table} WHERE ${portableSelections[table]} AND ${condition}`,
        projectId,
        ...values,
      );
    // With an empty list NOT IN is true for each row, so a package without canvases removes all
    // canvases that the selection covers.
    const isGone = (key = 'id') => `${key} NOT IN (SELECT value FROM json_each(?))`;
    const idsOf = (kind: keyof PortableIdentities) => JSON.stringify([...brought[kind].values()]);
    // A card that stands for work under way is in no package. With it stay the relations that say what the work is about.
    const isAtWork = (column: string) => `${column} IN (${cardsAtWork})`;
    // None of these tables has an entry in keptRows, so no row has to wait here for an update in
    // place.
    for (const table of ['node_revisions', 'session_transcripts', 'memories', 'artifact_lineage'])
      forget(table, 'true');
    forget('vevavi_edges', `NOT (${isAtWork('source')} OR ${isAtWork('target')})`);
    // Has to come before the artifact versions are deleted, because the ids of the library
    // versions are read from their item_json. The json_valid check is there because `->>` raises
    // an error on malformed JSON.
    this.#passOver(
      this.#sql.values(
        `SELECT item_json ->> '$.assetRef.versionId' AS id FROM artifact_versions
         WHERE ${portableSelections.artifact_versions} AND json_valid(item_json) AND ${isGone('item_id')} AND id IS NOT NULL`,
        projectId,
        idsOf('artifact'),
      ),
      projectId,
    );
    forget('artifact_versions', isGone('item_id'), idsOf('artifact'));
    forget('sessions', isGone(), idsOf('session'));
    forget('vevavi_nodes', `${isGone()} AND NOT ${isAtWork('id')}`, idsOf('node'));
    forget('canvases', isGone(), idsOf('vevavi'));
    // Two canvases may have exchanged their folders.
    this.#sql.change('UPDATE canvases SET directory_path = NULL WHERE project_id = ?', projectId);
    // Deliveries with another status stay as they are.
    this.#sql.change(
      "DELETE FROM project_artifact_deliveries WHERE project_id = ? AND status = 'completed'",
      projectId,
    );
    // The package says anew what is in which collection, and where each file was found.
    this.#sql.change(`DELETE FROM asset_fabric_folders WHERE scope_id IN (${libraryOfProject})`, projectId);
    this.#sql.change(
      'DELETE FROM asset_fabric_ingests WHERE session_id IN (SELECT id FROM sessions WHERE project_id = ?)',
      projectId,
    );
    return new SQLitePortableProjectRestoreRepository(this.#database, { isInPlace: true });
  }

  /**
   * The library no longer lists these versions, as of files that were found here before their package came. They stay for
   * work that uses them, but leave their numbers to others: both machines may have counted on from the same version.
   */
  #passOver(versionIds: readonly string[], projectId: string): void {
    // The new number comes from the rowid and not from the old number: row 42 gets 1000000042,
    // also when this runs twice, and no two versions get the same one.
    this.takeFromLibrary(projectId, versionIds);
    this.#sql.change(
      `UPDATE asset_fabric_versions SET version_number = ${numberOfLeftVersions} + rowid
       WHERE id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(versionIds),
    );
  }

  /**
   * Marks the entries as removed and keeps their rows. The first value bound belongs to the
   * placeholder inside libraryOfProject.
   */
  takeFromLibrary(projectId: string, versionIds: readonly string[]): void {
    this.#sql.change(
      `UPDATE asset_fabric_catalog_entries SET removed_at = updated_at
       WHERE scope_id IN (${libraryOfProject}) AND pinned_version_id IN (SELECT value FROM json_each(?))`,
      projectId,
      JSON.stringify(versionIds),
    );
  }

  /**
   * While `write` runs, its rows do not each mark the package as outdated. Its result is passed
   * on.
   */
  markOnce<T>(write: () => T): T {
    return withoutTriggers(this.#database, marksOfRows, write);
  }

  insert(table: RestoredTable, row: RestoredRow): void {
    if (this.#isInPlace) this.#replace(table, row);
    else insertRow(this.#database, table, row);
  }

  /**
   * INSERT OR REPLACE deletes the old row first, which sets off ON DELETE actions of foreign keys.
   * Tables in keptRows therefore take the upsert, which leaves the row standing.
   */
  #replace(table: RestoredTable, row: RestoredRow): void {
    const kept = keptRows[table];
    const columns = Object.keys(row);
    const values = `INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`;
    if (!kept) {
      this.#sql.change(`INSERT OR REPLACE ${values}`, ...Object.values(row));
      return;
    }
    const { key, own = [], counter, isNewer = 'true' } = kept;
    // Own columns still get the package's value when the row is new. On conflict, a canvas row
    // with id, created_at and title yields `title = excluded.title, document_revision =
    // document_revision + 1`.
    const changes = columns
      .filter((column) => column !== key && !own.includes(column))
      .map((column) => `${column} = excluded.${column}`);
    // Has to be the last assignment: if the row brings the counter too, SQLite takes the rightmost
    // one, and so counts on from the value here.
    if (counter) changes.push(`${counter} = ${counter} + 1`);
    // Where the isNewer condition fails, the row here stays untouched and no error is raised.
    this.#sql.change(
      `INSERT ${values} ON CONFLICT (${key}) DO UPDATE SET ${changes.join(', ')} WHERE ${isNewer}`,
      ...Object.values(row),
    );
  }

  /**
   * Both links are written each time, so null clears one.
   */
  updateSessionAncestry(
    sessionId: string,
    { forkedFrom, openedFrom }: { forkedFrom: string | null; openedFrom: string | null },
  ) {
    this.#sql.change(
      'UPDATE sessions SET forked_from_session_id = ?, opened_from_session_id = ? WHERE id = ?',
      forkedFrom,
      openedFrom,
      sessionId,
    );
  }

  /**
   * If session a of the package is called b here, orders that name a move to b. Where a session a
   * exists here, the orders are its own and stay.
   */
  bringOrdersAlong(sessionIds: ReadonlyMap<unknown, string>): void {
    for (const [before, now] of sessionIds) {
      if (before === now) continue;
      this.#sql.change(
        `UPDATE provider_executions SET session_id = ?
         WHERE session_id = ? AND NOT EXISTS (SELECT 1 FROM sessions WHERE sessions.id = session_id)`,
        now,
        String(before),
      );
    }
  }

  /**
   * Without a file time the stored one stays; 0 counts as a time.
   */
  updateNodeProjection(
    nodeId: string,
    { kind, dataJson, fileMtimeMs }: { kind: string; dataJson: string; fileMtimeMs?: number },
  ) {
    this.#sql.change(
      'UPDATE vevavi_nodes SET kind = ?, data_json = ?, file_mtime_ms = coalesce(?, file_mtime_ms) WHERE id = ?',
      kind,
      dataJson,
      fileMtimeMs ?? null,
      nodeId,
    );
  }

  completeNodeRevisionImport(
    revisionId: string,
    {
      contentHash,
      byteSize,
      artifactItemId,
    }: Parameters<PortableProjectRestoreRepository['completeNodeRevisionImport']>[1],
  ): void {
    this.#sql.change(
      'UPDATE node_revisions SET content_hash = ?, byte_size = ?, artifact_item_id = ? WHERE id = ?',
      contentHash,
      byteSize,
      artifactItemId,
      revisionId,
    );
  }

  firstProjectFolderId(projectId: string): string | undefined {
    return this.#sql.value('SELECT id FROM project_folder_bindings WHERE project_id = ?', projectId);
  }

  /**
   * Runs, versions and receipts outlive their conversation, and a new one must not inherit them. Paid orders wait for
   * the conversation to come back.
   */
  #recordsOfSessions(): string[] {
    // The schema is read at each call, so a new table with a session_id column counts without a
    // change here. For agent_runs this yields `SELECT session_id FROM agent_runs`.
    return this.#sql
      .values(
        `SELECT name FROM sqlite_schema
         WHERE type = 'table' AND name <> 'provider_executions'
           AND EXISTS (SELECT 1 FROM pragma_table_info(sqlite_schema.name) WHERE name = 'session_id')`,
      )
      .map((table) => `SELECT session_id FROM ${table}`);
  }
}

/**
 * One pair or none, for flatMap: an item that is NULL, unreadable or without an assetRef is left
 * out.
 */
function knownFile(id: string, stored: string | null): [string, ArtifactItem][] {
  const item = stored === null ? undefined : parseArtifactItemSnapshot(stored);
  return item?.assetRef ? [[id, item]] : [];
}
