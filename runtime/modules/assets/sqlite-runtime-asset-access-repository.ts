/*
 * Finds the stored version or the canvas card behind an asset. Versions come straight from the
 * database and only for peer sessions, while cards come from an index that reads a canvas as a
 * whole. Callers that need several answers to agree wrap their reads in one transaction.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { type SQLiteConnection, withSQLiteTransaction } from '../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import { peerSessions } from '../asset-fabric/peer-sessions.js';
import type { RuntimeAssetAccessRepository } from './library-repositories.js';
import { VevaviItemIndex } from './vevavi-item-index.js';

interface LocalVersionRow {
  family_id: string;
  version_number: number;
  provider: string;
  content_hash: string | null;
  item_json: string | null;
}

export class SQLiteRuntimeAssetAccessRepository implements RuntimeAssetAccessRepository {
  readonly #database: SQLiteConnection;
  readonly #vevaviItems: VevaviItemIndex;

  /**
   * Passing an index in shares its readings with the other users of that index; the default starts
   * with an empty one.
   */
  constructor(database: SQLiteConnection, vevaviItems = new VevaviItemIndex(database)) {
    this.#database = database;
    this.#vevaviItems = vevaviItems;
  }

  /**
   * An item that exists outside the peer sessions gives undefined, the same as an unknown one.
   */
  findLocalAssetVersion(
    sessionId: string,
    itemId: string,
  ): ReturnType<RuntimeAssetAccessRepository['findLocalAssetVersion']> {
    const row = this.#database
      .prepare<[object], LocalVersionRow>(
        `SELECT family_id, version_number, provider, content_hash, item_json FROM artifact_versions
         WHERE item_id = @itemId AND session_id IN (${peerSessions})`,
      )
      .get({ sessionId, itemId });
    return (
      row && {
        familyId: row.family_id,
        version: row.version_number,
        provider: row.provider,
        ...optionalText('contentHash', row.content_hash),
        ...optionalText('itemJson', row.item_json),
      }
    );
  }

  /**
   * A deferred transaction takes no lock until its first statement; from the first read on, all
   * reads in the callback see the same state of the database.
   */
  readTogether<T>(read: () => T): T {
    return withSQLiteTransaction(this.#database, read, { mode: 'deferred' });
  }

  /**
   * Cards in the trash are found too, but a card outside it wins when both hold the item.
   */
  findVevaviItem(vevaviId: string, itemId: string): ArtifactItem | undefined {
    return this.#vevaviItems.find(vevaviId, itemId);
  }
}
