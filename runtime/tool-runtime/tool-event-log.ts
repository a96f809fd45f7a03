/*
 * Keeps the `tool_events` table through statements that are prepared once and then serve appends,
 * ordered reads and counts, each for one receipt. The database picks the sequence number itself,
 * so a caller hands in none and gets it back.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../infrastructure/sqlite/record-mappers.js';

/** What happened to each receipt, in order and only ever added to. Runs inside the caller's transaction. */
export class ToolEventLog {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  /** Gives the sequence number. */
  append(event: { receiptId: string; type: string; payloadJson: string | null; timestamp: number }): number {
    return this.#statements.append.get(event)!;
  }

  list(receiptId: string): SQLiteRow[] {
    return this.#statements.list.all(receiptId);
  }

  count(receiptId: string): number {
    return this.#statements.count.get(receiptId)!;
  }
}

function prepareStatements(database: SQLiteConnection) {
  // `max` without `GROUP BY` gives one row even for a receipt that has no events, so the first
  // event gets 0 + 1 = 1, and after 1, 2 and 3 comes 4.
  return {
    append: database
      .prepare<[object], number>(`
        INSERT INTO tool_events (receipt_id, sequence, type, payload_json, created_at_ms)
        SELECT @receiptId, coalesce(max(sequence), 0) + 1, @type, @payloadJson, @timestamp
        FROM tool_events WHERE receipt_id = @receiptId
        RETURNING sequence`)
      .pluck(),
    list: database.prepare<[string], SQLiteRow>('SELECT * FROM tool_events WHERE receipt_id = ? ORDER BY sequence'),
    count: database.prepare<[string], number>('SELECT count(*) FROM tool_events WHERE receipt_id = ?').pluck(),
  };
}
