import type { SQLiteConnection } from '../../connection.js';
import { refuseRowsOfEarlierSchemas } from './refuse-earlier-data-v5.js';

/**
 * Gives a table its schema 5 definition; its indexes and triggers go with the old one. `definition` is what stands
 * between the brackets. Columns keep the order in which older databases have them, so that their rows can follow.
 */
export function replaceTable(database: SQLiteConnection, table: string, definition: string): void {
  refuseRowsOfEarlierSchemas(database, [table]);
  database.exec(`DROP TABLE ${table}; CREATE TABLE ${table} (${definition}\n);`);
}
