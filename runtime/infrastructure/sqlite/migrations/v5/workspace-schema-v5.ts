/*
 * Rebuilds a schema 4 database as schema 5, by two ways that share the same switch. An existing
 * workspace is checked, its damaged rows are set aside and the rest is audited; after the switch
 * the audit serves to prove that rows were conserved, and the verification has the last word. A
 * new database takes only the check, the switch and the verification, inside one transaction.
 * Within the switch the order is fixed: quarantine and repairs first, then the rebuilds, then the
 * removal of version 4 state, and the indexes last.
 */
import { type SQLiteConnection, withImmediateTransaction } from '../../connection.js';
import type { MigrationFindings } from '../../migration-engine/step-types.js';
import { quotedName, tableRowCount } from '../../migration-engine/table-facts.js';
import { auditWorkspaceSchemaV5Source } from '../../migration-engine/workspace-schema-v5-source-audit.js';
import { rebuildArtifactAndCapabilityFacts } from './artifact-and-capability-facts-v5.js';
import { installAssetFabricSchemaV5 } from './asset-fabric-schema-v5.js';
import { createCoreTargets, rebuildAgentDependents, rebuildProjectDelivery } from './core-targets-v5.js';
import { quarantineDamagedRows, setDamagedRowsAside } from './damaged-rows-v5.js';
import { migrateDurableTasks } from './durable-tasks-v5.js';
import { rebuildEarlyAssetCatalog } from './early-asset-catalog-v5.js';
import { materializeLegacyVisibleRunUpdates } from './legacy-run-updates-v5.js';
import { migrateProviderObservations, rebuildProviderExecutionSchemaV5 } from './provider-observations-v5.js';
import { rebuildToolReceiptSchemaV5 } from './tool-receipts-v5.js';
import { installWorkspaceMigrationQuarantineV5, quarantineTable } from './workspace-migration-quarantine-v5.js';
import { proveNothingWasLost } from './workspace-schema-v5-conservation.js';
import {
  dropVersion4State,
  installWorkspaceSchemaV5Indexes,
  unifySchemaMetadata,
} from './workspace-schema-v5-finish.js';
import { assertUntouchedSchema4 } from './workspace-schema-v5-preflight.js';
import {
  failSupersededNodeRuns,
  reconcileConversationTimelineRevisions,
  retireObsoleteProjectSyncMessages,
} from './workspace-schema-v5-repairs.js';
import { verifyWorkspaceSchemaV5 } from './workspace-schema-v5-verification.js';

/**
 * Takes a workspace from schema 4 to 5; foreign keys must be off. Reads nearly the whole database before and after, to
 * prove that no row was lost.
 */
export function migrateWorkspaceSchemaV5(database: SQLiteConnection): MigrationFindings {
  // Comes before any other step, so a database that it rejects is not changed by them.
  assertUntouchedSchema4(database);
  // Precedes the audit, so that the audit describes the rows without the damaged ones.
  const damagedRows = setDamagedRowsAside(database);
  const source = auditWorkspaceSchemaV5Source(database);
  // Must be counted before the switch, which creates items of its own. Counted later, these would
  // already be included and then be added a second time.
  const attentionItems = tableRowCount(database, 'attention_items');
  const switched = switchToSchemaV5(database);
  // Has to wait for the switch, which installs the quarantine.
  quarantineDamagedRows(database, damagedRows, new Date().toISOString());
  // The fields are evaluated from top to bottom, and a failed proof, count or verification throws
  // instead of returning findings. This function opens no transaction itself, unlike
  // applyWorkspaceSchemaV5.
  return {
    damagedRows: damagedRows.length,
    ...proveNothingWasLost(database, source, switched),
    ...switched,
    attentionItems: countAttentionItems(database, attentionItems, switched.durableTasks.attentionItems),
    ...verifyWorkspaceSchemaV5(database),
  };
}

/**
 * Upgrades a new database right after its baseline schema, so that it ends like an upgraded one. Without rows there is
 * nothing to prove, and the start need not wait for it.
 */
export function applyWorkspaceSchemaV5(database: SQLiteConnection): MigrationFindings {
  return withImmediateTransaction(database, () => {
    assertUntouchedSchema4(database);
    switchToSchemaV5(database);
    // Runs inside the transaction, so a failed verification throws before the work is committed.
    return verifyWorkspaceSchemaV5(database);
  });
}

/**
 * Runs, workflow steps and folders become agent runs, tool calls and folder bindings, and whatever refers to them is
 * rebuilt.
 */
function switchToSchemaV5(database: SQLiteConnection) {
  // One time for the whole switch, so the steps that receive it do not differ by milliseconds.
  const timestamp = new Date().toISOString();
  // SQLite can refuse to rename a table while a trigger refers to one that is missing, so these go
  // before any table does.
  dropProjectPackageTriggers(database);
  // The two calls below need the quarantine to exist.
  installWorkspaceMigrationQuarantineV5(database);
  quarantineTable(database, 'memories', { reason: 'retired_memory_state', timestamp });
  quarantineTable(database, 'workflow_step_edges', { reason: 'retired_workflow_plan_edge', timestamp });
  // The repairs come before the rebuilds, so that these start from repaired rows. Conversation
  // revisions matter to the end: the verification fails if a single conversation still lags.
  const obsoleteProjectSyncMessages = retireObsoleteProjectSyncMessages(database);
  const conversationTimelineRevisions = reconcileConversationTimelineRevisions(database);
  const legacyVisibleRunUpdates = materializeLegacyVisibleRunUpdates(database);
  const supersededNodeRuns = failSupersededNodeRuns(database);

  createCoreTargets(database);
  rebuildProjectDelivery(database);
  rebuildAgentDependents(database);
  rebuildArtifactAndCapabilityFacts(database, timestamp);
  rebuildProviderExecutionSchemaV5(database);
  const providerObservations = migrateProviderObservations(database, timestamp);
  // The number of attention items it reports is needed by migrateWorkspaceSchemaV5, which has to
  // account for each item added.
  const durableTasks = migrateDurableTasks(database, timestamp);
  const toolReceipts = rebuildToolReceiptSchemaV5(database);
  const schemaMetadata = unifySchemaMetadata(database, timestamp);

  // Only now, after the rebuilds above. An old table that stayed behind would appear in the
  // verification as a remaining source.
  dropVersion4State(database);
  rebuildEarlyAssetCatalog(database, timestamp);
  installAssetFabricSchemaV5(database, timestamp);
  installWorkspaceSchemaV5Indexes(database);
  return {
    obsoleteProjectSyncMessages,
    conversationTimelineRevisions,
    legacyVisibleRunUpdates,
    supersededNodeRuns,
    providerObservations,
    durableTasks,
    toolReceipts,
    schemaMetadata,
  };
}

/** Drops triggers that name tables which are about to go. Every start installs them again after its upgrades. */
export function dropProjectPackageTriggers(database: SQLiteConnection): void {
  // Reads all names before the first drop, so that no query on sqlite_schema is still open while
  // the schema changes.
  const triggers = database
    .prepare<[], string>(
      "SELECT name FROM sqlite_schema WHERE type = 'trigger' AND name LIKE 'trg_project_package_v1_%'",
    )
    .pluck()
    .all();
  // A name cannot be bound as a parameter, so it is quoted into the statement.
  for (const trigger of triggers) database.exec(`DROP TRIGGER ${quotedName(trigger)};`);
}

function countAttentionItems(database: SQLiteConnection, source: number, created: number) {
  const counts = { source, created, target: tableRowCount(database, 'attention_items') };
  // Fails in both directions. With 5 items before and 2 created there must be 7: 6 would mean a
  // loss, 8 an item that no step reported.
  if (counts.target !== source + created) {
    throw new Error(`Workspace V5 attention item conservation check failed: ${JSON.stringify(counts)}`);
  }
  return counts;
}
