/*
 * Keeps fragments of canvases as rows of one SQLite table and reads them back by canvas or by id.
 * Insert turns the field names into column names, and the aliases in the shared column list turn
 * them back; the fragment itself stays JSON text both ways.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import type { VevaviFragmentRecord, VevaviFragmentRepository } from './vevavi-fragment-catalog-service.js';

const columns = `id, vevavi_id AS vevaviId, title, fragment_json AS fragmentJson, created_at AS createdAt,
  updated_at AS updatedAt`;

export class SQLiteVevaviFragmentRepository implements VevaviFragmentRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * What remains in named goes in under its own name, so a field added to the record needs a
   * column called the same.
   */
  insert({ vevaviId, fragmentJson, createdAt, updatedAt, ...named }: VevaviFragmentRecord): void {
    insertRow(this.#database, 'vevavi_fragments', {
      ...named,
      vevavi_id: vevaviId,
      fragment_json: fragmentJson,
      created_at: createdAt,
      updated_at: updatedAt,
    });
  }

  /**
   * Among equal times the higher rowid comes first, which keeps the order stable.
   */
  list(vevaviId: string, limit: number): VevaviFragmentRecord[] {
    return this.#database
      .prepare<[string, number], VevaviFragmentRecord>(
        `SELECT ${columns} FROM vevavi_fragments WHERE vevavi_id = ? ORDER BY updated_at DESC, rowid DESC LIMIT ?`,
      )
      .all(vevaviId, limit);
  }

  find(fragmentId: string): VevaviFragmentRecord | undefined {
    return this.#database
      .prepare<[string], VevaviFragmentRecord>(`SELECT ${columns} FROM vevavi_fragments WHERE id = ?`)
      .get(fragmentId);
  }
}
