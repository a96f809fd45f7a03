import type { VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { VevaviHistoryReadRepository } from '../ports/vevavi-history-repository.js';

type Counts = Pick<VevaviHistoryEntry, 'nodeCount' | 'edgeCount'>;

/** The list of changes, without the states that they lead back to: each of those is as large as the canvas. */
export class SQLiteVevaviHistoryReadRepository implements VevaviHistoryReadRepository {
  readonly #database: SQLiteConnection;
  /**
   * Counts by canvas and entry. They stand behind the state in a row, and SQLite goes through all of it to get there:
   * for a large canvas that is more work than the change itself, and the list is read with every change. Entries never
   * change.
   */
  readonly #counts = new Map<string, ReadonlyMap<string, Counts>>();

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /** The newest first. The usual limit takes in both stacks when they are full. */
  list(vevaviId: string, limit = 120): VevaviHistoryEntry[] {
    const known = this.#counts.get(vevaviId);
    const entries = this.#database
      .prepare<[string, number], SQLiteRow>(
        `SELECT id, direction, reason, created_at FROM vevavi_revisions
         WHERE vevavi_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      )
      .all(vevaviId, Math.min(Math.max(Math.floor(limit), 1), 120))
      .map((row): VevaviHistoryEntry => {
        const id = String(row.id);
        return {
          id,
          direction: row.direction === 'redo' ? 'redo' : 'undo',
          reason: String(row.reason),
          createdAt: String(row.created_at),
          ...(known?.get(id) ?? this.#readCounts(id)),
        };
      });
    const counts = entries.map(({ id, nodeCount, edgeCount }) => [id, { nodeCount, edgeCount }] as const);
    this.#counts.set(vevaviId, new Map(counts));
    return entries;
  }

  #readCounts(entryId: string): Counts {
    return this.#database
      .prepare<[string], Counts>(
        'SELECT node_count AS nodeCount, edge_count AS edgeCount FROM vevavi_revisions WHERE id = ?',
      )
      .get(entryId)!;
  }
}
