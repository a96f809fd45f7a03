import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { nodeItems } from './node-items.js';

/**
 * The items of the canvas that was asked for last. A page that opens asks for the file of every card; reading all cards
 * anew each time would take minutes on a large canvas.
 */
export class VevaviItemIndex {
  readonly #database: SQLiteConnection;
  #vevaviId?: string;
  #items = new Map<string, ArtifactItem>();
  /** How many rows the connection had changed when the items were read. It is the only one that writes. */
  #changes = -1;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  find(vevaviId: string, itemId: string): ArtifactItem | undefined {
    const changes = preparedStatement<[], number>(this.#database, 'SELECT total_changes()').pluck().get()!;
    if (vevaviId !== this.#vevaviId || changes !== this.#changes) {
      this.#items = this.#read(vevaviId);
      this.#vevaviId = vevaviId;
      // A rollback takes changes back without counting back.
      this.#changes = this.#database.inTransaction ? -1 : changes;
    }
    return this.#items.get(itemId);
  }

  #read(vevaviId: string): Map<string, ArtifactItem> {
    const items = new Map<string, ArtifactItem>();
    const nodes = this.#database
      .prepare<[string], string>('SELECT data_json FROM vevavi_nodes WHERE vevavi_id = ? ORDER BY rowid')
      .pluck();
    for (const item of nodes.all(vevaviId).flatMap(nodeItems)) {
      if (!items.has(item.id)) items.set(item.id, item);
    }
    return items;
  }
}
