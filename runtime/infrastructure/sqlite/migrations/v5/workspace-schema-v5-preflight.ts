import type { SQLiteConnection } from '../../connection.js';
import { workspaceSchemaV5Renames } from '../../migration-engine/workspace-schema-v5-contract.js';
import {
  auditWorkspaceSchemaV5Source,
  type WorkspaceSchemaV5SourceAudit,
} from '../../migration-engine/workspace-schema-v5-source-audit.js';
import { refuseDataOfEarlierSchemas } from './refuse-earlier-data-v5.js';
import { tableExists } from './workspace-migration-quarantine-v5.js';

export interface WorkspaceSchemaV5Preflight extends WorkspaceSchemaV5SourceAudit {
  providerObservations: { source: number; resolvable: number; attention: number };
  warnings: readonly string[];
}

const coreSources = ['project_folders', 'operation_runs', 'workflow_steps'];

/** Refuses a database that step 5 cannot take over, before anything is changed. */
export function preflightWorkspaceSchemaV5(database: SQLiteConnection): WorkspaceSchemaV5Preflight {
  assertWorkspaceSchemaV5Source(database);
  return Object.freeze({
    ...auditWorkspaceSchemaV5Source(database),
    // There are none: data of earlier schemas was refused.
    providerObservations: { source: 0, resolvable: 0, attention: 0 },
    warnings: [],
  });
}

/** The refusals alone: a new database has nothing to audit. */
export function assertWorkspaceSchemaV5Source(database: SQLiteConnection): void {
  const missing = coreSources.filter((table) => !tableExists(database, table));
  if (missing.length) throw new Error(`Workspace V5 is missing core sources: ${missing.join(', ')}`);
  const targets = workspaceSchemaV5Renames.map(({ target }) => target).filter((table) => tableExists(database, table));
  if (targets.length) throw new Error(`Workspace V5 detected unknown targets: ${targets.join(', ')}`);
  refuseDataOfEarlierSchemas(database);
}
