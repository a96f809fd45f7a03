import type { SQLiteConnection } from '../../connection.js';
import { tableExists, tableRowCount } from '../../migration-engine/table-facts.js';
import {
  workspaceSchemaV5Renames,
  workspaceSchemaV5RetiredTables,
} from '../../migration-engine/workspace-schema-v5-contract.js';
import { countDamagedRows } from './damaged-rows-v5.js';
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
 * Refuses a database that step 5 cannot take over, before anything is changed: one of an unknown schema. Steps 2 to 4
 * may still have to run: their tables and columns need not be there.
 */
export function preflightWorkspaceSchemaV5(database: SQLiteConnection): WorkspaceSchemaV5Preflight {
  assertUntouchedSchema4(database);
  const damagedRows = countDamagedRows(database);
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
    warnings: [
      ...(attention ? [`${attention} Provider observations will enter migration quarantine`] : []),
      ...(damagedRows ? [`${damagedRows} damaged rows will be set aside`] : []),
    ],
  });
}

/** Looks at tables alone: single damaged rows are set aside. */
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

function estimateObservations(database: SQLiteConnection): WorkspaceSchemaV5Preflight['providerObservations'] {
  const estimate = { source: 0, resolvable: 0, attention: 0 };
  for (const { outcome } of settledObservations(database)) {
    estimate.source += 1;
    estimate[outcome.kind === 'quarantine' ? 'attention' : 'resolvable'] += 1;
  }
  return estimate;
}
