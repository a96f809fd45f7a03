/*
 * Rebuilds the asset tables that exist with their present definitions, translating one outdated
 * status on the way. Rows that the rebuild leaves over go to quarantine, and so do rows whose
 * references are broken afterwards. The second step has to follow the first, because rows left out
 * of the rebuild can be what others refer to.
 */
import type { SQLiteConnection } from '../../connection.js';
import { rebuildTables } from '../../migration-engine/rebuild-tables.js';
import { quotedName, tableExists } from '../../migration-engine/table-facts.js';
import { canonicalRow } from '../../migration-engine/workspace-table-digest.js';
import type { SQLiteRow } from '../../record-mappers.js';
import { assetFabricTables } from './asset-fabric-objects-v5.js';
import { assetFabricSchemaV5Tables } from './asset-fabric-schema-v5.js';
import { quarantineLeftOver, quarantineRows } from './workspace-migration-quarantine-v5.js';

/**
 * Gives asset catalogs of early releases their present tables. Those knew an integrity status that nothing understands any
 * more, and kept entries of conversations long after these were deleted.
 */
export function rebuildEarlyAssetCatalog(database: SQLiteConnection, timestamp: string): void {
  const present = assetFabricSchemaV5Tables.filter((table) => tableExists(database, table));
  if (!present.length) return;
  // `unverified_legacy` becomes `unverified`; any other status passes through as it is.
  const values = {
    asset_fabric_versions: {
      integrity_status: "CASE integrity_status WHEN 'unverified_legacy' THEN 'unverified' ELSE integrity_status END",
    },
  };
  rebuildTables(
    database,
    Object.fromEntries(present.map((table) => [table, values[table as keyof typeof values] ?? {}])),
    () => database.exec(assetFabricTables),
    { onLeftOver: quarantineLeftOver(database, timestamp) },
  );
  quarantineBrokenReferences(database, timestamp);
}

/** One row that goes can leave others behind without what they refer to. */
function quarantineBrokenReferences(database: SQLiteConnection, timestamp: string): void {
  // DISTINCT matters: a row with two broken references would otherwise come twice, and the second
  // time it would already be deleted.
  const broken = database.prepare<[], { table: string; rowid: number }>(
    `SELECT DISTINCT violation."table", violation.rowid AS rowid
     FROM pragma_table_list AS list, pragma_foreign_key_check(list.name) AS violation
     WHERE list.schema = 'main' AND list.name LIKE 'asset_fabric_%'`,
  );
  // Checks again after each round, since a deleted row may have been referred to by others. Every
  // round removes rows, so it ends.
  for (let rows = broken.all(); rows.length; rows = broken.all()) {
    for (const { table, rowid } of rows) {
      const name = quotedName(table);
      const row = database.prepare<[number], SQLiteRow>(`SELECT * FROM ${name} WHERE rowid = ?`).safeIntegers();
      const entries = { sourceTable: table, reason: 'broken_asset_reference', timestamp };
      // The copy is taken before the row is deleted.
      quarantineRows(database, entries, [canonicalRow(row.get(rowid)!)]);
      database.prepare(`DELETE FROM ${name} WHERE rowid = ?`).run(rowid);
    }
  }
}
