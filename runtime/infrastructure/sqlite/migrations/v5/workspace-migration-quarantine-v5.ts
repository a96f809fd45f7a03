import type { SQLiteConnection } from '../../connection.js';

/** Rows that an upgrade understood but could not carry over, whole and with the reason. No upgrade empties it. */
export function installWorkspaceMigrationQuarantineV5(database: SQLiteConnection): void {
  database.exec(`
CREATE TABLE IF NOT EXISTS workspace_migration_quarantine (
  migration_id TEXT NOT NULL,
  source_table TEXT NOT NULL,
  row_ordinal INTEGER NOT NULL CHECK (row_ordinal >= 0),
  reason TEXT NOT NULL,
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
  payload_hash TEXT NOT NULL CHECK (length(payload_hash) = 64),
  created_at TEXT NOT NULL,
  PRIMARY KEY (migration_id, source_table, row_ordinal)
);

CREATE INDEX IF NOT EXISTS idx_workspace_migration_quarantine_source
  ON workspace_migration_quarantine (source_table, created_at);
`);
}

export function tableExists(database: SQLiteConnection, table: string): boolean {
  return (
    database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").pluck().get(table) !== undefined
  );
}

/** 0 for a table that does not exist. */
export function tableRowCount(database: SQLiteConnection, table: string): number {
  if (!tableExists(database, table)) return 0;
  const name = `"${table.replaceAll('"', '""')}"`;
  return database.prepare<[], number>(`SELECT count(*) FROM ${name}`).pluck().get()!;
}

/** Hidden and generated columns count too. Empty for a table that does not exist. */
export function tableColumns(database: SQLiteConnection, table: string): ReadonlySet<string> {
  return new Set(database.prepare<[string], string>('SELECT name FROM pragma_table_xinfo(?)').pluck().all(table));
}
