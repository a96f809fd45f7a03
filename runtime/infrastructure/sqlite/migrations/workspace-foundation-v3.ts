/*
 * Takes a workspace database from schema 2 to schema 3 by adding tables, columns, indexes and a
 * trigger, and then checks the result. The migration frees shared canvas folders first, because
 * the unique index that the install creates would be refused while two canvases of a project still
 * had the same one. One list of added columns drives both the install and the check, whereas the
 * lists of tables, indexes and triggers serve the check alone. Verification also has to hold on
 * databases that later steps have changed, so it asks the journal whether step 5 is done.
 */
import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns, tableExists } from '../migration-engine/table-facts.js';
import { confirmStep } from './step-verification.js';
import { workspaceSchemaV5MigrationId } from './v5/workspace-migration-quarantine-v5.js';
import { workspaceFoundationTables } from './workspace-foundation-tables.js';

/**
 * Creates nothing by itself: verification looks up each name in sqlite_schema. A table added here
 * also needs its CREATE statement in the SQL that the install runs, or the step is reported as
 * incomplete.
 */
export const workspaceFoundationV3Tables: readonly string[] = Object.freeze([
  'domain_event_outbox',
  'event_consumer_checkpoints',
  'agent_turns',
  'attention_items',
  'extension_installations',
  'extension_contributions',
  'provider_executions',
]);
export const workspaceFoundationV3Indexes: readonly string[] = Object.freeze([
  'idx_domain_event_outbox_pending',
  'idx_domain_event_outbox_aggregate',
  'idx_agent_turns_run_status',
  'idx_attention_items_active_owner',
  'idx_extension_installations_lifecycle',
  'idx_extension_contributions_type',
  'idx_canvases_project_directory_unique',
]);
export const workspaceFoundationV3Triggers: readonly string[] = Object.freeze([
  'trg_event_consumer_checkpoint_monotonic',
]);

/**
 * Table, column and definition, in the order in which they are added. SQLite adds a NOT NULL
 * column to an existing table only with a default that is not null, so such a column needs one
 * here.
 */
const addedColumns = [
  ['projects', 'lifecycle', "TEXT NOT NULL DEFAULT 'active' CHECK (lifecycle IN ('active', 'archived', 'deleting'))"],
  ['projects', 'revision', 'INTEGER NOT NULL DEFAULT 0 CHECK (revision >= 0)'],
  ['canvases', 'document_revision', 'INTEGER NOT NULL DEFAULT 0 CHECK (document_revision >= 0)'],
  // Journals of an earlier build lack these three; a new one is created with them.
  ['provider_executions', 'target_node_id', 'TEXT'],
  ['provider_executions', 'fallback_json', 'TEXT CHECK (fallback_json IS NULL OR json_valid(fallback_json))'],
  ['provider_executions', 'error_fingerprint', 'TEXT'],
  ['shell_runs', 'receipt_id', 'TEXT'],
  ['shell_runs', 'output_truncated', 'INTEGER NOT NULL DEFAULT 0 CHECK (output_truncated IN (0, 1))'],
  ['shell_runs', 'output_bytes', 'INTEGER NOT NULL DEFAULT 0 CHECK (output_bytes >= 0)'],
  ['agent_approval_session_grants', 'expires_at', 'TEXT'],
  ['agent_approval_session_grants', 'revoked_at', 'TEXT'],
] as const;

/**
 * Columns whose stored text must parse as JSON. Null is accepted in all of them; verification
 * counts the other rows that do not parse.
 */
const jsonColumns = [
  ['domain_event_outbox', 'payload_json'],
  ['agent_turns', 'usage_json'],
  ['agent_turns', 'error_json'],
  ['attention_items', 'detail_json'],
  ['attention_items', 'resolution_json'],
  ['extension_installations', 'manifest_json'],
  ['extension_installations', 'failure_json'],
  ['extension_contributions', 'declaration_json'],
  ['provider_executions', 'fallback_json'],
] as const;

/** Adds what is missing, and may run again at any time. */
export function installWorkspaceFoundationV3Schema(database: SQLiteConnection): void {
  database.exec(workspaceFoundationTables);
  // ADD COLUMN has no IF NOT EXISTS in SQLite, so the present columns are read first. That is what
  // lets a second run pass over columns that are already there.
  for (const [table, column, definition] of addedColumns) {
    if (tableExists(database, table) && !tableColumns(database, table).has(column)) {
      database.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition};`);
    }
  }
  // Canvases without a folder stay outside this index, so a project may have any number of them.
  database.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS idx_canvases_project_directory_unique
      ON canvases (project_id, directory_path) WHERE directory_path IS NOT NULL;
  `);
  // Each call sets the size anew for all rows, not just when the column has been added. In a UTF-8
  // database an output of "né" counts as 3 bytes, though it has 2 characters.
  if (tableColumns(database, 'shell_runs').has('output_bytes')) {
    // As a BLOB, because the length of a text counts characters.
    database.exec('UPDATE shell_runs SET output_bytes = length(CAST(output AS BLOB));');
  }
}

/**
 * Gives each canvas a folder of its own: of those with one folder, the canvas that was worked in last keeps it. The
 * others get new ones when they are opened.
 */
function separateVevaviDirectories(database: SQLiteConnection): void {
  // The row values compare updated_at first and rowid only on a tie. With canvases 1, 2 and 3 on
  // one folder, updated at 10, 20 and 20, canvas 3 keeps it and the other two are set to null. The
  // winner is never cleared, so the order in which rows are visited does not matter.
  database.exec(`
    UPDATE canvases SET directory_path = NULL
    WHERE EXISTS (
      SELECT 1 FROM canvases AS later
      WHERE later.project_id = canvases.project_id AND later.directory_path = canvases.directory_path
        AND (later.updated_at, later.rowid) > (canvases.updated_at, canvases.rowid)
    )`);
}

export function migrateWorkspaceFoundationV3(database: SQLiteConnection): MigrationFindings {
  separateVevaviDirectories(database);
  installWorkspaceFoundationV3Schema(database);
  return verifyWorkspaceFoundationV3(database);
}

export function verifyWorkspaceFoundationV3(database: SQLiteConnection): MigrationFindings {
  // An interrupted upgrade comes by here again after step 5, which has dropped the extension tables for good.
  const extensionsAreRetired = isStepCompleted(database, workspaceSchemaV5MigrationId);
  // Once step 5 is completed, extension_installations and idx_extension_contributions_type may be
  // absent, while domain_event_outbox is still required.
  const isRetired = (name: string) => extensionsAreRetired && /^(idx_)?extension_/.test(name);
  const find = database.prepare('SELECT 1 FROM sqlite_schema WHERE type = ? AND name = ?');
  const missing = (type: 'table' | 'index' | 'trigger', names: readonly string[]) =>
    names.filter((name) => !find.get(type, name) && !isRetired(name));

  // The two counts are the expected numbers, also after the extension tables are gone; the missing
  // lists tell the real state. No added column belongs to an extension table, so missingColumns
  // needs no exemption.
  const findings = {
    schemaVersion: 3,
    tables: workspaceFoundationV3Tables.length,
    indexes: workspaceFoundationV3Indexes.length,
    missingTables: missing('table', workspaceFoundationV3Tables),
    missingIndexes: missing('index', workspaceFoundationV3Indexes),
    missingTriggers: missing('trigger', workspaceFoundationV3Triggers),
    missingColumns: addedColumns
      .filter(([table, column]) => !tableColumns(database, table).has(column))
      .map(([table, column]) => `${table}.${column}`),
    invalidJsonRows: jsonColumns.reduce((sum, [table, column]) => sum + invalidJsonRows(database, table, column), 0),
  };
  const { missingTables, missingIndexes, missingTriggers, missingColumns } = findings;
  const isComplete = ![missingTables, missingIndexes, missingTriggers, missingColumns].some((names) => names.length);
  return confirmStep(database, {
    title: 'Workspace Foundation V3',
    findings,
    inForce: isComplete && findings.invalidJsonRows === 0,
  });
}

function isStepCompleted(database: SQLiteConnection, id: string): boolean {
  // A query on a table that does not exist fails as soon as it is prepared, so a database without
  // a journal is answered here.
  if (!tableExists(database, 'migration_journal')) return false;
  return Boolean(database.prepare("SELECT 1 FROM migration_journal WHERE id = ? AND status = 'completed'").get(id));
}

function invalidJsonRows(database: SQLiteConnection, table: string, column: string): number {
  // Without its column the query below could not be prepared. This also covers the JSON columns of
  // the extension tables that step 5 drops.
  if (!tableColumns(database, table).has(column)) return 0;
  return database
    .prepare(`SELECT count(*) FROM ${table} WHERE ${column} IS NOT NULL AND NOT json_valid(${column})`)
    .pluck()
    .get() as number;
}
