import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { VevaviHistoryReadRepository } from '../ports/vevavi-history-repository.js';

/** The list of changes, without the states that they lead back to: each of those is as large as the canvas. */
export class SQLiteVevaviHistoryReadRepository implements VevaviHistoryReadRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /** The newest first. The usual limit takes in both stacks when they are full. */
  list(vevaviId: string, limit = 60): VevaviHistoryEntry[] {
    return this.#database
      .prepare<[string, number], SQLiteRow>(
        `SELECT id, direction, reason, created_at, node_count, edge_count FROM vevavi_revisions
         WHERE vevavi_id = ? ORDER BY rowid DESC LIMIT ?`,
      )
      .all(vevaviId, Math.min(Math.max(Math.floor(limit), 1), 100))
      .map((row) => ({
        id: String(row.id),
        direction: row.direction === 'redo' ? 'redo' : 'undo',
        reason: String(row.reason),
        createdAt: String(row.created_at),
        nodeCount: Number(row.node_count),
        edgeCount: Number(row.edge_count),
      }));
  }
}
