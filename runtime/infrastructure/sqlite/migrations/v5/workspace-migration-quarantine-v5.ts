import { sha256Hex } from '../../../../../platform/sha256-hex.js';
import type { SQLiteConnection } from '../../connection.js';
import type { LeftOverColumns } from '../../migration-engine/rebuild-tables.js';
import { quotedName, tableExists } from '../../migration-engine/table-facts.js';
import { canonicalRowsInOrder } from '../../migration-engine/workspace-table-digest.js';

/** Quarantined rows name the step by it; the journal does so too. */
export const workspaceSchemaV5MigrationId = 'contract.agent-and-task-schema-v5';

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

export interface QuarantineEntries {
  migrationId?: string;
  sourceTable: string;
  reason: string;
  timestamp: string;
}

/** The rows as canonical texts. They are numbered on from those that the table has there already. */
export function quarantineRows(database: SQLiteConnection, entries: QuarantineEntries, rows: Iterable<string>): number {
  const insert = database.prepare(`
    INSERT INTO workspace_migration_quarantine
      (migration_id, source_table, row_ordinal, reason, payload_json, payload_hash, created_at)
    VALUES (?, ?, ?, ?, ?, ?, ?)`);
  const { migrationId = workspaceSchemaV5MigrationId, sourceTable, reason, timestamp } = entries;
  const first = quarantinedRowCount(database, sourceTable, migrationId);
  let count = 0;
  for (const row of rows) {
    insert.run(migrationId, sourceTable, first + count, reason, row, sha256Hex(row), timestamp);
    count += 1;
  }
  return count;
}

/** Gives how many rows there were; 0 for a table that does not exist. */
export function quarantineTable(
  database: SQLiteConnection,
  table: string,
  { reason, timestamp }: Omit<QuarantineEntries, 'sourceTable'>,
): number {
  if (!tableExists(database, table)) return 0;
  return quarantineRows(database, { sourceTable: table, reason, timestamp }, canonicalRowsInOrder(database, table));
}

/** Keeps the rows whole that lose a value because the new definition of their table has no place for it. */
export const quarantineLeftOver =
  (database: SQLiteConnection, timestamp: string) =>
  ({ table, earlierTable, columns }: LeftOverColumns): void => {
    const isFilled = columns.map((column) => `${quotedName(column)} IS NOT NULL`).join(' OR ');
    if (!database.prepare(`SELECT 1 FROM ${quotedName(earlierTable)} WHERE ${isFilled}`).get()) return;
    const entries = { sourceTable: table, reason: 'superseded_columns', timestamp };
    quarantineRows(database, entries, canonicalRowsInOrder(database, earlierTable));
  };

/** What this step has put there from one table. */
export function quarantinedRowCount(
  database: SQLiteConnection,
  sourceTable: string,
  migrationId = workspaceSchemaV5MigrationId,
): number {
  if (!tableExists(database, 'workspace_migration_quarantine')) return 0;
  return database
    .prepare<[string, string], number>(
      'SELECT count(*) FROM workspace_migration_quarantine WHERE migration_id = ? AND source_table = ?',
    )
    .pluck()
    .get(migrationId, sourceTable)!;
}
