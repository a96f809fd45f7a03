import type { SQLiteConnection } from '../connection.js';
import { readWorkspaceSchemaInventory } from './workspace-schema-inventory.js';
import {
  isPreservedByWorkspaceSchemaV5,
  workspaceSchemaV5Renames,
  workspaceSchemaV5RetiredTables,
  workspaceSchemaV5TransformedTableIdentities,
} from './workspace-schema-v5-contract.js';
import {
  digestWorkspaceTable,
  digestWorkspaceTableIdentity,
  type WorkspaceTableDigest,
} from './workspace-table-digest.js';

export interface WorkspaceSchemaV5SourceAudit {
  sourceSchemaVersion?: number;
  sourceMinimumReaderVersion?: number;
  schemaDigest: string;
  applicationTableCount: number;
  virtualTableCount: number;
  shadowTableCount: number;
  missingRenameSources: readonly string[];
  targetTablesAlreadyPresent: readonly string[];
  /**
   * In the evidence lists a table that does not exist has no entry, while an empty one has an
   * entry with rowCount 0.
   */
  renameSourceEvidence: readonly WorkspaceTableDigest[];
  retiredTableEvidence: readonly WorkspaceTableDigest[];
  transformedTableEvidence: readonly WorkspaceTableDigest[];
  preservedTableEvidence: readonly WorkspaceTableDigest[];
  sessionDeleteForeignKeys: readonly { table: string; column: string; onDelete: string }[];
  foreignKeyViolations: number;
  pageCount: number;
  pageSize: number;
  databaseBytes: number;
  /** The old tables stay until the new ones are proven, so the database may double. */
  estimatedRequiredBytes: number;
}

/**
 * The state before step 5, which the step compares its result with. Refuses nothing: what is missing or unexpected is
 * listed. Reads nearly the whole database.
 */
export function auditWorkspaceSchemaV5Source(database: SQLiteConnection): WorkspaceSchemaV5SourceAudit {
  const inventory = readWorkspaceSchemaInventory(database);
  // Views and shadow tables do not count as present, so a view that bears the name of a rename
  // source is still listed as missing.
  const present = new Set(
    inventory.objects.filter(({ type }) => type === 'table' || type === 'virtual').map(({ name }) => name),
  );
  const sources = workspaceSchemaV5Renames.map(({ source }) => source);
  const digests = (tables: readonly string[]) =>
    tables.map((table) => digestWorkspaceTable(database, table)).filter((digest) => digest !== undefined);
  // With 100 pages of 4096 bytes, databaseBytes is 409600 and estimatedRequiredBytes 819200.
  const pageCount = database.pragma('page_count', { simple: true }) as number;
  const pageSize = database.pragma('page_size', { simple: true }) as number;

  // Transformed tables are digested by their identity columns alone, the other groups by whole
  // rows. Preserved tables come from the inventory, so an ordinary table that the contract does
  // not know is held to be preserved. A foreign key over several columns gives one entry for each
  // column. The foreign key check also finds broken references while enforcement is off. The
  // freeze covers the outer object and not the lists in it.
  return Object.freeze({
    sourceSchemaVersion: inventory.schemaVersion,
    sourceMinimumReaderVersion: inventory.minimumReaderVersion,
    schemaDigest: inventory.schemaDigest,
    applicationTableCount: inventory.counts.table,
    virtualTableCount: inventory.counts.virtual,
    shadowTableCount: inventory.counts.shadow,
    missingRenameSources: sources.filter((table) => !present.has(table)),
    targetTablesAlreadyPresent: workspaceSchemaV5Renames
      .map(({ target }) => target)
      .filter((table) => present.has(table)),
    renameSourceEvidence: digests(sources),
    retiredTableEvidence: digests(workspaceSchemaV5RetiredTables),
    transformedTableEvidence: workspaceSchemaV5TransformedTableIdentities
      .map(({ table, identityColumns }) => digestWorkspaceTableIdentity(database, table, identityColumns))
      .filter((digest) => digest !== undefined),
    preservedTableEvidence: digests(
      inventory.objects
        .filter(({ type, name }) => type === 'table' && isPreservedByWorkspaceSchemaV5(name))
        .map(({ name }) => name),
    ),
    sessionDeleteForeignKeys: inventory.objects.flatMap(({ name, foreignKeys }) =>
      foreignKeys
        .filter(({ table }) => table === 'sessions')
        .map(({ from, onDelete }) => ({ table: name, column: from, onDelete })),
    ),
    foreignKeyViolations: (database.pragma('foreign_key_check') as unknown[]).length,
    pageCount,
    pageSize,
    databaseBytes: pageCount * pageSize,
    estimatedRequiredBytes: 2 * pageCount * pageSize,
  });
}
