/*
 * Installs the catalog of reusable media and checks that a database has it in full. Installation
 * creates what is absent, adds the later catalog columns, notes version and time in `metadata`,
 * and ends with the same check that other code can call alone. The check only reads: it gathers
 * what is missing or outdated and throws one error that names it all. Installation can be
 * repeated, but the `metadata` and `sessions` tables must be there beforehand.
 */
import type { SQLiteConnection } from '../../connection.js';
import { tableColumns } from '../../migration-engine/table-facts.js';
import { assetFabricIndexes, assetFabricTables, assetFabricTriggers } from './asset-fabric-objects-v5.js';

/**
 * The check goes by this list and not by the SQL, so a table added to `assetFabricTables` must be
 * added here too, or its absence goes unnoticed.
 */
export const assetFabricSchemaV5Tables: readonly string[] = Object.freeze([
  'asset_fabric_tenants',
  'asset_fabric_scopes',
  'asset_fabric_scope_grants',
  'asset_fabric_objects',
  'asset_fabric_versions',
  'asset_fabric_version_entries',
  'asset_fabric_replicas',
  'asset_fabric_catalog_entries',
  'asset_fabric_session_refs',
  'asset_fabric_folders',
  'asset_fabric_folder_members',
  'asset_fabric_ingests',
  'asset_fabric_collect_effects',
  'asset_fabric_member_access',
  'asset_fabric_version_gates',
]);

/** Columns that the first catalogs lacked. */
const laterCatalogColumns = {
  favorite: 'INTEGER NOT NULL DEFAULT 0 CHECK (favorite IN (0, 1))',
  last_used_at: 'TEXT',
  removed_at: 'TEXT',
};

/** Tables whose rows belong to a conversation and must go with it. */
const sessionOwnedTables = [
  'asset_fabric_scope_grants',
  'asset_fabric_session_refs',
  'asset_fabric_ingests',
  'asset_fabric_collect_effects',
];

/** The catalog of reusable media. `installedAt` is kept from the first installation. */
export function installAssetFabricSchemaV5(database: SQLiteConnection, installedAt: string): void {
  // Tables that exist already are left exactly as they are, whatever their columns, which is why
  // the catalog is topped up below and the whole is checked at the end.
  database.exec(assetFabricTables);
  database.exec(assetFabricIndexes);
  database.exec(assetFabricTriggers);
  // Read after the tables are created: on a new database the three columns are already there and
  // the loop adds nothing.
  const present = tableColumns(database, 'asset_fabric_catalog_entries');
  for (const [column, definition] of Object.entries(laterCatalogColumns)) {
    // SQLite has no IF NOT EXISTS for ADD COLUMN and fails on a duplicate name, so a second run
    // depends on this test.
    if (!present.has(column)) {
      // SQLite accepts a NOT NULL column on a table with rows only with a default that is not
      // null; earlier entries thus read `favorite` as 0 and the other two as NULL.
      database.exec(`ALTER TABLE asset_fabric_catalog_entries ADD COLUMN ${column} ${definition}`);
    }
  }
  // The version is overwritten on each run, unlike the time of installation below.
  database.exec(`
    INSERT INTO metadata (key, value) VALUES ('asset_fabric.schema_version', '1')
    ON CONFLICT (key) DO UPDATE SET value = excluded.value
  `);
  database
    .prepare("INSERT INTO metadata (key, value) VALUES ('asset_fabric.installed_at', ?) ON CONFLICT (key) DO NOTHING")
    .run(installedAt);
  // Catches what the steps above cannot mend in a table that was there before: the old integrity
  // status and missing foreign keys to `sessions`.
  assertAssetFabricSchemaV5(database);
}

/** The store of the catalog calls this first, and refuses a database that step 5 has not reached. */
export function assertAssetFabricSchemaV5(database: SQLiteConnection): void {
  const catalog = tableColumns(database, 'asset_fabric_catalog_entries');
  // A table without columns counts as missing. Problems can overlap: without the catalog table,
  // its name is listed and its three later columns as well.
  const missing = [
    ...assetFabricSchemaV5Tables.filter((table) => !tableColumns(database, table).size),
    ...Object.keys(laterCatalogColumns)
      .filter((column) => !catalog.has(column))
      .map((column) => `asset_fabric_catalog_entries.${column}`),
    ...(allowsUnverifiedLegacyVersions(database) ? ['asset_fabric_versions.canonical_integrity'] : []),
    ...sessionOwnedTables
      .filter((table) => !referencesSessions(database, table))
      .map((table) => `${table}.session_id_fk`),
  ];
  if (missing.length) {
    throw new Error(`Asset Fabric requires a completed Workspace Schema V5: ${missing.join(', ')}`);
  }
}

/** Early tables knew an integrity status that nothing understands any more. */
function allowsUnverifiedLegacyVersions(database: SQLiteConnection): boolean {
  const definition = database
    .prepare<[], string>("SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = 'asset_fabric_versions'")
    .pluck()
    .get();
  // The current status 'unverified' does not match the longer word. With no such table the result
  // is false, as the list of tables reports that case already.
  return definition?.includes('unverified_legacy') ?? false;
}

/**
 * "from" and "table" are quoted because they are SQL keywords. Only the reference itself is
 * tested, not its ON DELETE action.
 */
function referencesSessions(database: SQLiteConnection, table: string): boolean {
  return (
    database
      .prepare(`SELECT 1 FROM pragma_foreign_key_list(?) WHERE "from" = 'session_id' AND "table" = 'sessions'`)
      .get(table) !== undefined
  );
}
