/*
 * Compares the database after the switch with an audit taken before it, and throws at the first
 * table that does not add up. Renamed and retired tables must satisfy source = migrated +
 * quarantined, transformed ones must keep the digest of their identity columns, and preserved ones
 * the digest of the table itself. The numbers come from live counts, the quarantine and the
 * results of other parts of the step, so all of these have to be finished first. What is returned
 * is the evidence gathered on the way.
 */
import type { SQLiteConnection } from '../../connection.js';
import type { MigrationFindings } from '../../migration-engine/step-types.js';
import { tableRowCount } from '../../migration-engine/table-facts.js';
import {
  workspaceSchemaV5Renames,
  workspaceSchemaV5TransformedTableIdentities,
} from '../../migration-engine/workspace-schema-v5-contract.js';
import type { WorkspaceSchemaV5SourceAudit } from '../../migration-engine/workspace-schema-v5-source-audit.js';
import {
  digestWorkspaceTable,
  digestWorkspaceTableIdentity,
  type WorkspaceTableDigest,
} from '../../migration-engine/workspace-table-digest.js';
import type { MovedDurableTasks } from './durable-tasks-v5.js';
import type { MovedObservations } from './provider-observations-v5.js';
import { quarantinedRowCount } from './workspace-migration-quarantine-v5.js';
import type { UnifiedMetadata } from './workspace-schema-v5-finish.js';

/** What the parts of the step say that they did. */
export interface SwitchedRows {
  providerObservations: MovedObservations;
  durableTasks: MovedDurableTasks;
  schemaMetadata: UnifiedMetadata;
}

/** Accounts for every row that there was before the step, or throws. The result is kept in the journal. */
export function proveNothingWasLost(
  database: SQLiteConnection,
  source: WorkspaceSchemaV5SourceAudit,
  switched: SwitchedRows,
): MigrationFindings {
  const { merged, created, quarantined } = switched.providerObservations;
  // Ten observations that gave 6 merged, 3 created and 1 quarantined pass. With 2 created the sum
  // is 9, and it throws before any table is compared.
  if (switched.providerObservations.source !== merged + created + quarantined) {
    const found = JSON.stringify(switched.providerObservations);
    throw new Error(`Workspace V5 Provider observation conservation check failed: ${found}`);
  }
  return {
    sourceSchemaDigest: source.schemaDigest,
    sourceApplicationTableCount: source.applicationTableCount,
    sourceRenameTableEvidence: source.renameSourceEvidence,
    sourceRetiredTableEvidence: source.retiredTableEvidence,
    renameSets: source.renameSourceEvidence.map((evidence) => renamed(database, evidence, switched)),
    retiredSets: source.retiredTableEvidence.map((evidence) => retired(database, evidence, switched)),
    transformedTables: source.transformedTableEvidence.map((evidence) => transformed(database, evidence)),
    preservedTables: source.preservedTableEvidence.map((evidence) => preserved(database, evidence)),
  };
}

function renamed(database: SQLiteConnection, { table, rowCount }: WorkspaceTableDigest, switched: SwitchedRows) {
  // The rename contract has to know each table in the rename evidence; a name it lacks fails here
  // on reading `target`.
  const targetTable = workspaceSchemaV5Renames.find(({ source }) => source === table)!.target;
  // Leases are the one renamed table with a quarantine count: 5 rows may end as 3 migrated and 2
  // quarantined. For the others the new table must hold exactly as many rows as the old one had.
  const isLeases = table === 'workflow_scheduler_v2_resource_leases';
  const counts = {
    source: rowCount,
    migrated: tableRowCount(database, targetTable),
    quarantined: isLeases ? switched.durableTasks.quarantinedLeases : 0,
  };
  assertAccountedFor(`Workspace V5 ${table}`, counts);
  return { sourceTable: table, targetTable, ...counts };
}

function retired(database: SQLiteConnection, { table, rowCount }: WorkspaceTableDigest, switched: SwitchedRows) {
  const { merged, created } = switched.providerObservations;
  const { provider, assetFabric } = switched.schemaMetadata;
  // Keyed by the retired table. One that is not listed counts as 0 migrated, so it passes only if
  // it was empty or all its rows lie in quarantine.
  const migratedRows: Readonly<Record<string, number>> = {
    // An index over other rows: it holds nothing of its own.
    memory_fts: rowCount,
    pi_ambrel_execution_observations: merged + created,
    provider_execution_journal_meta: provider.migrated,
    asset_fabric_schema_state: assetFabric.migrated,
  };
  // Quarantined rows are counted in the database and not taken from `switched`, so rows that were
  // reported as set aside but not stored make the sum fall short.
  const counts = {
    source: rowCount,
    migrated: migratedRows[table] ?? 0,
    quarantined: quarantinedRowCount(database, table),
  };
  assertAccountedFor(`Workspace V5 retired ${table}`, counts);
  return { sourceTable: table, ...counts, disposition: table === 'memory_fts' ? 'derived_index' : 'retired' };
}

/**
 * The sum has to be exact: a surplus of rows fails just as a loss does.
 */
function assertAccountedFor(name: string, counts: { source: number; migrated: number; quarantined: number }): void {
  if (counts.source === counts.migrated + counts.quarantined) return;
  throw new Error(`${name} conservation check failed: ${JSON.stringify(counts)}`);
}

/**
 * Other columns of these tables may change, so the comparison is confined to the identity columns.
 * The audit's digest must cover the same columns, or the two cannot match.
 */
function transformed(database: SQLiteConnection, source: WorkspaceTableDigest) {
  const { table } = source;
  const { identityColumns } = workspaceSchemaV5TransformedTableIdentities.find((entry) => entry.table === table)!;
  const target = digestWorkspaceTableIdentity(database, table, identityColumns);
  if (!isSame(source, target)) throw new Error(`Workspace V5 transformed table ${table} identity conservation failed`);
  return {
    table,
    identityColumns,
    rowCount: source.rowCount,
    sourceIdentityDigest: source.digest,
    targetIdentityDigest: target.digest,
  };
}

function preserved(database: SQLiteConnection, source: WorkspaceTableDigest) {
  const { table } = source;
  const target = digestWorkspaceTable(database, table);
  if (!isSame(source, target)) throw new Error(`Workspace V5 non-target table ${table} data changed`);
  return { table, rowCount: source.rowCount, sourceDigest: source.digest, targetDigest: target.digest };
}

/**
 * A target without a digest is never the same, not even for an empty source, since `undefined`
 * differs from a row count of 0. As a type guard it lets the callers read `target.digest`
 * afterwards.
 */
const isSame = (
  source: WorkspaceTableDigest,
  target: WorkspaceTableDigest | undefined,
): target is WorkspaceTableDigest => target?.rowCount === source.rowCount && target.digest === source.digest;
