import type { SQLiteConnection } from '../connection.js';
import { installProjectPackageOutboxTriggers } from './project-package-outbox.js';
import { applyWorkspaceSchemaV5 } from './v5/workspace-schema-v5.js';
import { applyWorkspaceHermesMemorySearchV9 } from './workspace-hermes-memory-search-v9.js';
import { installWorkspaceIdentityConstraints } from './workspace-identity-constraints.js';
import { applyWorkspaceProviderExecutionIdentityV8 } from './workspace-provider-execution-identity-v8.js';
import { installWorkspaceSchema } from './workspace-schema.js';

/** Steps 4, 6, 7, 10 and 11 are missing here: the baseline has their columns, and there are no rows to mend. */
export function installNewWorkspace(database: SQLiteConnection): void {
  installWorkspaceSchema(database);
  applyWorkspaceSchemaV5(database);
  applyWorkspaceProviderExecutionIdentityV8(database);
  applyWorkspaceHermesMemorySearchV9(database);
}

/** Indexes and triggers that every start makes sure of, because rebuilt tables lose them. */
export function installWorkspaceRules(database: SQLiteConnection, timestamp: string): void {
  installWorkspaceIdentityConstraints(database);
  installProjectPackageOutboxTriggers(database, timestamp);
}
