import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { LatestReading } from '../../infrastructure/sqlite/latest-reading.js';
import { nodeItems } from './node-items.js';

/**
 * The items on the canvases. A page that opens one asks for the file of every card: reading all cards anew each time would
 * take minutes on a large canvas.
 */
export class VevaviItemIndex {
  readonly #database: SQLiteConnection;
  readonly #itemsByVevavi: LatestReading<Map<string, ReadonlyMap<string, ArtifactItem>>>;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#itemsByVevavi = new LatestReading(database, () => new Map());
  }

  /** Spares the reading for a canvas that somebody has just read with all its cards. */
  know(vevaviId: string, { nodes, trash }: Pick<ActiveVevavi, 'nodes' | 'trash'>): void {
    this.#itemsByVevavi.get().set(vevaviId, byId([...nodes, ...trash].flatMap(({ data }) => data.items ?? [])));
  }

  find(vevaviId: string, itemId: string): ArtifactItem | undefined {
    const itemsByVevavi = this.#itemsByVevavi.get();
    const items = itemsByVevavi.get(vevaviId) ?? this.#read(vevaviId);
    itemsByVevavi.set(vevaviId, items);
    return items.get(itemId);
  }

  #read(vevaviId: string): Map<string, ArtifactItem> {
    const nodes = this.#database
      .prepare<[string], string>(
        `SELECT data_json FROM vevavi_nodes WHERE vevavi_id = ?
         ORDER BY trashed_at IS NOT NULL, trashed_at DESC, rowid`,
      )
      .pluck();
    return byId(nodes.all(vevaviId).flatMap(nodeItems));
  }
}

/** An item can lie on several cards; the first counts. */
function byId(items: readonly ArtifactItem[]): Map<string, ArtifactItem> {
  return new Map(items.toReversed().map((item) => [item.id, item]));
}
