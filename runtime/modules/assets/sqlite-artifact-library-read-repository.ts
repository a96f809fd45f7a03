/*
 * Answers read-only questions about artifact versions, their parents and the cards of a canvas.
 * Version queries reach over the peer sessions of the given one, whereas cards are found through
 * the canvas of the session itself.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { peerSessions } from '../asset-fabric/peer-sessions.js';
import type { ArtifactLibraryReadRepository, ArtifactParent, ArtifactVersionRow } from './library-repositories.js';
import { readLineage } from './read-lineage.js';

/**
 * The row as SQLite returns it, where a missing snapshot is null instead of an absent key.
 */
interface SelectedRow extends Omit<ArtifactVersionRow, 'itemJson'> {
  itemJson: string | null;
}

/**
 * Ends inside the WHERE clause, so that callers can append further conditions or an order. They
 * bind sessionId by name for the peer sessions.
 */
const selectVersions = `
  SELECT item_id AS itemId, family_id AS familyId, version_number AS versionNumber, vevavi_node_id AS vevaviNodeId,
    provider, created_at AS createdAt, item_json AS itemJson
  FROM artifact_versions WHERE session_id IN (${peerSessions})`;

export class SQLiteArtifactLibraryReadRepository implements ArtifactLibraryReadRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  sessionExists(sessionId: string): boolean {
    return this.#database.prepare('SELECT 1 FROM sessions WHERE id = ?').get(sessionId) !== undefined;
  }

  findFamilyId(sessionId: string, itemId: string): string | undefined {
    return this.#database
      .prepare<[object], string>(
        `SELECT family_id FROM artifact_versions WHERE item_id = @itemId AND session_id IN (${peerSessions})`,
      )
      .pluck()
      .get({ sessionId, itemId });
  }

  /**
   * Newest version first; equal version numbers are ordered by creation time.
   */
  listFamilyVersions(sessionId: string, familyId: string): ArtifactVersionRow[] {
    return this.#database
      .prepare<[object], SelectedRow>(
        `${selectVersions} AND family_id = @familyId ORDER BY version_number DESC, created_at DESC`,
      )
      .all({ sessionId, familyId })
      .map(versionRow);
  }

  /**
   * The row id settles what is equal in time and version, so the row with the higher id comes
   * first.
   */
  listSessionVersions(sessionId: string): ArtifactVersionRow[] {
    return this.#database
      .prepare<[object], SelectedRow>(`${selectVersions} ORDER BY created_at DESC, version_number DESC, rowid DESC`)
      .all({ sessionId })
      .map(versionRow);
  }

  listLineage(itemIds: readonly string[]): ArtifactParent[] {
    return readLineage(this.#database, itemIds);
  }

  /**
   * Leaves out trashed cards. An unknown session gives an empty list, not an error.
   */
  listActiveVevaviNodeData(sessionId: string): string[] {
    return this.#database
      .prepare<[string], string>(
        `SELECT node.data_json FROM sessions JOIN vevavi_nodes AS node ON node.vevavi_id = sessions.vevavi_id
         WHERE sessions.id = ? AND node.trashed_at IS NULL ORDER BY node.rowid`,
      )
      .pluck()
      .all(sessionId);
  }
}

/**
 * Drops the key when the snapshot is null, as the contract has it optional.
 */
function versionRow({ itemJson, ...row }: SelectedRow): ArtifactVersionRow {
  return itemJson === null ? row : { ...row, itemJson };
}
