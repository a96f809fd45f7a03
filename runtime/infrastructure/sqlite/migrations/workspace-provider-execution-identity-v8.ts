import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { confirmStep } from './step-verification.js';

/** Whether the index is still there that refused a second live execution with the same input. */
export function inspectWorkspaceProviderExecutionIdentityV8(database: SQLiteConnection): boolean {
  return (
    database
      .prepare("SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = 'idx_provider_executions_active_input'")
      .get() !== undefined
  );
}

/** Lets a user ask for the same thing twice at a time, such as two variants of one picture. */
export function applyWorkspaceProviderExecutionIdentityV8(database: SQLiteConnection): MigrationFindings {
  const retiredActiveInputIndex = inspectWorkspaceProviderExecutionIdentityV8(database);
  database.exec('DROP INDEX IF EXISTS idx_provider_executions_active_input;');
  return Object.freeze({ retiredActiveInputIndex, ...verifyWorkspaceProviderExecutionIdentityV8(database) });
}

export function verifyWorkspaceProviderExecutionIdentityV8(database: SQLiteConnection): MigrationFindings {
  const activeInputIndexPresent = inspectWorkspaceProviderExecutionIdentityV8(database);
  return confirmStep(database, {
    title: 'Workspace Provider Execution Identity V8',
    findings: { schemaVersion: 8, activeInputIndexPresent },
    inForce: !activeInputIndexPresent,
  });
}
