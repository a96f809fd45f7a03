import { sha256Hex } from '../../../../../platform/sha256-hex.js';
import { type SQLiteConnection, withImmediateTransaction } from '../../connection.js';
import type { MigrationJournalDescriptor } from '../../migration-engine/migration-runner.js';
import type { MigrateStep, MigrationFindings } from '../../migration-engine/step-types.js';
import { rebuildArtifactAndCapabilityFacts } from './artifact-and-capability-facts-v5.js';
import { installAssetFabricSchemaV5 } from './asset-fabric-schema-v5.js';
import { createCoreTargets, rebuildAgentDependents, rebuildProjectDelivery } from './core-targets-v5.js';
import { installDurableTaskSchemaV5 } from './durable-task-schema-v5.js';
import { rebuildProviderExecutionSchemaV5 } from './provider-observations-v5.js';
import { installToolReceiptSchemaV5 } from './tool-receipt-schema-v5.js';
import { installWorkspaceMigrationQuarantineV5 } from './workspace-migration-quarantine-v5.js';
import {
  dropVersion4State,
  installWorkspaceSchemaV5Indexes,
  unifySchemaMetadata,
} from './workspace-schema-v5-finish.js';
import { assertWorkspaceSchemaV5Source } from './workspace-schema-v5-preflight.js';
import { verifyWorkspaceSchemaV5 } from './workspace-schema-v5-verification.js';

export const workspaceSchemaV5MigrationId = 'contract.agent-and-task-schema-v5';
export const workspaceSchemaV5MigrationJournalDescriptor: MigrationJournalDescriptor = Object.freeze({
  checksum: sha256Hex('ambrel.workspace-schema.v5.copy-switch.audit-retention.v7'),
  introducedIn: '0.1.0',
  kind: 'schema',
});

/** Takes a workspace from schema 4 to 5 in one transaction with its journal row. */
export const migrateWorkspaceSchemaV5: MigrateStep = (database, runner, evidence) =>
  runner.runWithForeignKeysDisabled({
    id: workspaceSchemaV5MigrationId,
    migrate: () => applyWorkspaceSchemaV5(database),
    descriptor: workspaceSchemaV5MigrationJournalDescriptor,
    evidence,
  });

/**
 * Runs, workflow steps and folders become agent runs, tool calls and folder bindings, and whatever refers to them is
 * rebuilt. A new database takes this way too, right after its baseline schema, so that both end alike.
 */
export function applyWorkspaceSchemaV5(database: SQLiteConnection): MigrationFindings {
  return withImmediateTransaction(database, () => {
    assertWorkspaceSchemaV5Source(database);
    dropProjectPackageTriggers(database);
    installWorkspaceMigrationQuarantineV5(database);
    createCoreTargets(database);
    rebuildProjectDelivery(database);
    rebuildAgentDependents(database);
    rebuildArtifactAndCapabilityFacts(database);
    rebuildProviderExecutionSchemaV5(database);
    installDurableTaskSchemaV5(database);
    installToolReceiptSchemaV5(database);
    unifySchemaMetadata(database);
    dropVersion4State(database);
    installAssetFabricSchemaV5(database, new Date().toISOString());
    installWorkspaceSchemaV5Indexes(database);
    return verifyWorkspaceSchemaV5(database);
  });
}

/** They name tables that are about to go. Every start installs them again after its upgrades. */
function dropProjectPackageTriggers(database: SQLiteConnection): void {
  const triggers = database
    .prepare<[], string>(
      "SELECT name FROM sqlite_schema WHERE type = 'trigger' AND name LIKE 'trg_project_package_v1_%'",
    )
    .pluck()
    .all();
  for (const trigger of triggers) database.exec(`DROP TRIGGER "${trigger.replaceAll('"', '""')}";`);
}
