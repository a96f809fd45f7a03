import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

interface WorkRows {
  /** Names the session in `session_id`. */
  table: string;
  /** Further tables, when the status stands there. */
  join?: string;
  /** The states of work that is still under way. */
  activeStatuses: readonly string[];
  /** What else holds for it. */
  condition?: string;
}

export function sessionsHaveWork(
  database: SQLiteConnection,
  sessionIds: readonly string[],
  { table, join = '', activeStatuses, condition = 'TRUE' }: WorkRows,
): boolean {
  if (sessionIds.length === 0 || !hasTable(database, table)) return false;
  const found = database
    .prepare(
      `SELECT 1 FROM ${table} ${join}
       WHERE session_id IN (SELECT value FROM json_each(?)) AND status IN (SELECT value FROM json_each(?))
         AND ${condition} LIMIT 1`,
    )
    .get(JSON.stringify(sessionIds), JSON.stringify(activeStatuses));
  return found !== undefined;
}

function hasTable(database: SQLiteConnection, name: string): boolean {
  return database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(name) !== undefined;
}
