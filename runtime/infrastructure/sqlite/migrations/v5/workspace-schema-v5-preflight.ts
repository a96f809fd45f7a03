import type { SQLiteConnection } from '../../connection.js';
import { quotedName, tableColumns, tableExists, tableRowCount } from '../../migration-engine/table-facts.js';
import {
  workspaceSchemaV5Renames,
  workspaceSchemaV5RetiredTables,
} from '../../migration-engine/workspace-schema-v5-contract.js';
import { hasLegacyScheduler, legacySchedulerTables } from './legacy-scheduler-tables-v5.js';
import { settledObservations } from './provider-observation-reader-v5.js';

export interface WorkspaceSchemaV5Preflight {
  /** Tables of schema 4 that a workspace only has when it needed them. */
  missingRenameSources: readonly string[];
  /** The rows that are to move or to go. */
  affectedRows: number;
  providerObservations: { source: number; resolvable: number; attention: number };
  warnings: readonly string[];
}

/**
 * Refuses a database that step 5 cannot take over, before anything is changed. Steps 2 to 4 may still have to run: their
 * tables and columns need not be there.
 */
export function preflightWorkspaceSchemaV5(database: SQLiteConnection): WorkspaceSchemaV5Preflight {
  assertWorkspaceSchemaV5Source(database);
  const sources = workspaceSchemaV5Renames.map(({ source }) => source);
  const providerObservations = estimateObservations(database);
  const { attention } = providerObservations;
  return Object.freeze({
    missingRenameSources: sources.filter((table) => !tableExists(database, table)),
    affectedRows: [...sources, ...workspaceSchemaV5RetiredTables].reduce(
      (sum, table) => sum + tableRowCount(database, table),
      0,
    ),
    providerObservations,
    warnings: attention ? [`${attention} Provider observations will enter migration quarantine`] : [],
  });
}

/** Gives the first fault, in the order in which earlier releases would have told of it. */
export function assertWorkspaceSchemaV5Source(database: SQLiteConnection): void {
  assertUntouchedSchema4(database);
  if (hasRepeatedValue(database, 'project_folders', 'project_id')) {
    refuse('Project has multiple folder bindings');
  }
  if (hasRepeatedValue(database, 'project_folders', 'path')) refuse('folder canonical paths conflict');
  if (tableRowCount(database, 'extension_installations') + tableRowCount(database, 'extension_contributions')) {
    refuse('Extension placeholder table is not empty; automatic deletion was rejected');
  }
  assertValidJson(database);
  assertKnownValues(database);
  assertTaskOwnership(database);
  if ((database.pragma('foreign_key_check') as unknown[]).length) refuse('source has foreign-key corruption');
}

/** All that there is to ask of a new database, which has no rows yet. */
export function assertUntouchedSchema4(database: SQLiteConnection): void {
  const missing = coreSources.filter((table) => !tableExists(database, table));
  if (missing.length) refuse(`is missing core sources: ${missing.join(', ')}`);
  const targets = workspaceSchemaV5Renames.map(({ target }) => target).filter((table) => tableExists(database, table));
  if (targets.length) refuse(`detected unknown targets: ${targets.join(', ')}`);
  if (!hasLegacyScheduler(database) && legacySchedulerTables.some((table) => tableExists(database, table))) {
    refuse('detected an incomplete legacy Scheduler V2 table set');
  }
}

const coreSources = ['project_folders', 'operation_runs', 'workflow_steps'];

function refuse(fault: string): never {
  throw new Error(`Workspace V5 ${fault}`);
}

function hasRepeatedValue(database: SQLiteConnection, table: string, column: string): boolean {
  return Boolean(database.prepare(`SELECT 1 FROM ${table} GROUP BY ${column} HAVING count(*) > 1`).get());
}

function assertValidJson(database: SQLiteConnection): void {
  const columns = database
    .prepare<[], { table: string; column: string }>(
      `SELECT owner.name AS "table", info.name AS "column"
       FROM sqlite_schema AS owner, pragma_table_xinfo(owner.name) AS info
       WHERE owner.type = 'table' AND owner.name NOT LIKE 'sqlite_%' AND info.name LIKE '%\\_json' ESCAPE '\\'
       ORDER BY owner.name, info.cid`,
    )
    .all();
  for (const { table, column } of columns) {
    const name = quotedName(column);
    const invalid = database.prepare(
      `SELECT 1 FROM ${quotedName(table)} WHERE ${name} IS NOT NULL AND NOT json_valid(${name})`,
    );
    if (invalid.get()) refuse(`source contains invalid JSON: ${table}.${column}`);
  }
}

const runStatuses = ['queued', 'running', 'waiting_approval', 'completed', 'failed', 'cancelled'];

const knownValues: readonly { table: string; column: string; values: readonly string[] }[] = [
  { table: 'operation_runs', column: 'runtime_kind', values: ['workflow', 'pi'] },
  { table: 'operation_runs', column: 'status', values: runStatuses },
  { table: 'workflow_steps', column: 'execution_owner', values: ['tool_loop', 'scheduler_v2'] },
  { table: 'workflow_steps', column: 'status', values: runStatuses },
  {
    table: 'workflow_scheduler_v2_runs',
    column: 'status',
    values: ['queued', 'running', 'completed', 'failed', 'cancelled'],
  },
  {
    table: 'workflow_scheduler_v2_steps',
    column: 'status',
    values: ['pending', 'running', 'retry_wait', 'completed', 'failed', 'skipped', 'cancelled'],
  },
  {
    table: 'pi_ambrel_execution_observations',
    column: 'phase',
    values: [
      'submitted',
      'polling',
      'remote_succeeded',
      'staging',
      'delivery_failed',
      'delivered',
      'terminal_failed',
      'needs_attention',
    ],
  },
];

function assertKnownValues(database: SQLiteConnection): void {
  for (const { table, column, values } of knownValues) {
    if (!tableColumns(database, table).has(column)) continue;
    const unknown = database
      .prepare<[string], unknown>(
        `SELECT ${column} FROM ${table}
         WHERE ${column} IS NOT NULL AND ${column} NOT IN (SELECT value FROM json_each(?)) LIMIT 1`,
      )
      .pluck()
      .get(JSON.stringify(values));
    if (unknown !== undefined) refuse(`${table}.${column} contains unknown value ${unknown}`);
  }
}

/** A tool call that a task should do must be the one that the task knows. */
function assertTaskOwnership(database: SQLiteConnection): void {
  const owned = "SELECT 1 FROM workflow_steps AS step WHERE step.execution_owner = 'scheduler_v2'";
  if (!hasLegacyScheduler(database)) {
    if (database.prepare(owned).get()) {
      refuse('contains scheduler-owned Tool Calls, but legacy Scheduler V2 is not initialized');
    }
    return;
  }
  const unbound = database.prepare(`${owned} AND NOT EXISTS (
    SELECT 1 FROM workflow_scheduler_v2_bindings AS binding
    WHERE binding.scheduler_run_id = step.scheduler_run_id AND binding.item_id = step.scheduler_item_id
      AND (binding.projected_step_id IS NULL OR binding.projected_step_id = step.id)
  )`);
  if (unbound.get()) refuse('contains a scheduler-owned Tool Call without a valid Durable Task binding');
}

function estimateObservations(database: SQLiteConnection): WorkspaceSchemaV5Preflight['providerObservations'] {
  const estimate = { source: 0, resolvable: 0, attention: 0 };
  for (const { outcome } of settledObservations(database)) {
    estimate.source += 1;
    estimate[outcome.kind === 'quarantine' ? 'attention' : 'resolvable'] += 1;
  }
  return estimate;
}
