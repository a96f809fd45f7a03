/*
 * Decides whether a database has really arrived at schema 5. The names in its schema inventory are
 * held against a list of objects that must exist and a list of those that must be gone, then
 * SQLite's own checks and counts of contradicting rows are added. Apart from the two assertions
 * that run first and throw by themselves, the results are gathered in one findings object before
 * it is judged, so a single error can report several faults at once. The same findings are
 * returned when they are sound.
 */
import { readWorkspaceSchemaCompatibility } from '../../../../../shared/compatibility/workspace-schema-version.js';
import type { SQLiteConnection } from '../../connection.js';
import type { MigrationFindings } from '../../migration-engine/step-types.js';
import { tableExists, tableRowCount } from '../../migration-engine/table-facts.js';
import { readWorkspaceSchemaInventory } from '../../migration-engine/workspace-schema-inventory.js';
import {
  workspaceSchemaV5Renames,
  workspaceSchemaV5RetainedAuditOwners,
  workspaceSchemaV5RetiredTables,
  workspaceSchemaV5Version,
} from '../../migration-engine/workspace-schema-v5-contract.js';
import { assertAssetFabricSchemaV5, assetFabricSchemaV5Tables } from './asset-fabric-schema-v5.js';
import { assertToolReceiptSchemaV5, toolReceiptSchemaV5Tables } from './tool-receipt-schema-v5.js';
import { workspaceSchemaV5IndexesAndTriggers } from './workspace-schema-v5-finish.js';
import { laggingConversations } from './workspace-schema-v5-repairs.js';

/**
 * Tables, indexes and triggers share this list, because they are looked up by name alone. A rename
 * is checked from both ends: its target must be here and its source must be gone.
 */
const targets = [
  ...workspaceSchemaV5Renames.map(({ target }) => target),
  'durable_task_attempts',
  'provider_executions',
  ...toolReceiptSchemaV5Tables,
  ...assetFabricSchemaV5Tables,
  ...workspaceSchemaV5IndexesAndTriggers,
];

/**
 * FTS5 keeps its index in these tables; they come and go with the virtual table memory_fts.
 */
const shadowTablesOfMemories = ['memory_fts_config', 'memory_fts_data', 'memory_fts_docsize', 'memory_fts_idx'];
const memoryObjects = ['memories', 'memory_fts', ...shadowTablesOfMemories];

const sources = [
  ...workspaceSchemaV5Renames.map(({ source }) => source),
  ...workspaceSchemaV5RetiredTables,
  ...shadowTablesOfMemories,
];

const retainedTables = new Set(workspaceSchemaV5RetainedAuditOwners.flatMap(({ tables }) => tables));

/** Whether the database has the shape of schema 5 and its rows agree with each other; throws with all that is wrong. */
export function verifyWorkspaceSchemaV5(database: SQLiteConnection): MigrationFindings {
  const { objects, schemaDigest } = readWorkspaceSchemaInventory(database);
  const present = new Set(objects.map(({ name }) => name));
  // These two throw at once with messages of their own, so what they reject never shows up in the
  // findings below.
  assertToolReceiptSchemaV5(database);
  assertAssetFabricSchemaV5(database);

  const missingTargets = targets.filter((name) => !present.has(name));
  // Once the memory tables have been made again, their six names are no leftovers. They are only
  // excused here, not demanded: a missing one is not reported by this list.
  const createdAgain = isMemorySearchInstalled(database) ? memoryObjects : [];
  const findings = {
    missingTargets,
    remainingSources: sources.filter((name) => present.has(name) && !createdAgain.includes(name)),
    foreignKeyViolations: (database.pragma('foreign_key_check') as unknown[]).length,
    integrity: database.pragma('integrity_check', { simple: true }),
    retainedOwnersWithSessionCascade: objects.flatMap(({ name, foreignKeys }) =>
      retainedTables.has(name)
        ? foreignKeys.filter(({ table, onDelete }) => table === 'sessions' && onDelete === 'CASCADE').map(() => name)
        : [],
    ),
    // Rows can only be counted where their tables are.
    ...(missingTargets.length ? nothingCounted : countDisagreements(database)),
  };
  // Integrity is the one finding whose good value is a text. The others are sound as 0 or an empty
  // list, so a finding added later is judged without further code, but must follow that form:
  // `true` or a text would fail the verification.
  const { integrity, ...faults } = findings;
  const isSound = integrity === 'ok' && Object.values(faults).every((found) => found === 0 || isEmptyList(found));
  if (!isSound) throw new Error(`Workspace Schema V5 verification failed: ${JSON.stringify(findings)}`);
  // Quarantined rows are reported but are no fault, which is why they join after the verdict.
  return Object.freeze({
    schemaVersion: workspaceSchemaV5Version,
    schemaDigest,
    ...findings,
    quarantineRows: tableRowCount(database, 'workspace_migration_quarantine'),
  });
}

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0;

/**
 * These zeros do not vouch for the rows. They stand in only when missingTargets has an entry, and
 * that entry fails the verification by itself.
 */
const nothingCounted = { invalidRunningTaskItems: 0, unattendedTasks: 0, conversationTimelineRevisionRegressions: 0 };

function countDisagreements(database: SQLiteConnection): typeof nothingCounted {
  // A count without GROUP BY yields exactly one row, even for an empty table, so the result is
  // never undefined.
  const count = (sql: string) => database.prepare<[], number>(sql).pluck().get()!;
  // IS NOT also compares NULL. A running item without an attempt gets NULL for attempt.status from
  // the LEFT JOIN, and NULL IS NOT 'running' is true, so it is counted; with <> the result would
  // be NULL and the item would slip through.
  return {
    // A running item without an attempt under the same lease could be taken twice.
    invalidRunningTaskItems: count(`
      SELECT count(*) FROM durable_task_items AS item
      LEFT JOIN durable_task_attempts AS attempt USING (task_id, item_id, attempt)
      WHERE item.status = 'running' AND (
        item.attempt < 1 OR attempt.status IS NOT 'running' OR attempt.fence_generation < 1
        OR attempt.lease_token IS NOT item.lease_token OR attempt.lease_owner IS NOT item.lease_owner
      )`),
    // Nobody would ever see these.
    unattendedTasks: count(`
      SELECT count(*) FROM durable_tasks AS task
      WHERE task.status = 'needs_attention' AND NOT EXISTS (
        SELECT 1 FROM attention_items AS item WHERE item.task_id = task.task_id AND item.status = 'open'
      )`),
    conversationTimelineRevisionRegressions: laggingConversations(database).length,
  };
}

/**
 * Step 5 retires the memory tables and step 9 creates them again. An upgrade that was interrupted after step 9 comes by
 * here once more, and the version is only recorded at its end.
 */
function isMemorySearchInstalled(database: SQLiteConnection): boolean {
  if (readWorkspaceSchemaCompatibility(database).schemaVersion >= 9) return true;
  // Preparing the query below would throw if the journal did not exist.
  if (!tableExists(database, 'migration_journal')) return false;
  // Has to equal the id under which the step is journalled, or an interrupted upgrade would fail
  // over its own memory tables.
  const memorySearchStep = '2026-09-03.workspace-hermes-memory-search-v9';
  return (
    database.prepare("SELECT 1 FROM migration_journal WHERE id = ? AND status = 'completed'").get(memorySearchStep) !==
    undefined
  );
}
