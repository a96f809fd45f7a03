/*
 * Lists the steps that lead a workspace database from schema 1 to 11, each with its fixed
 * identity, an estimate and the functions that apply and verify it. describeWorkspaceMigration
 * wraps each of them, derives the target version from the starting one and feeds the estimate into
 * the preflight. Most estimates go through two helpers, one for work that grows with the rows and
 * one for brief schema changes. Step 5 has its own, because it must also recognize a start that
 * was stopped after the step had been committed.
 */
import { sha256Hex } from '../../../../platform/sha256-hex.js';
import { MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';
import type { currentWorkspaceSchemaVersion } from '../../../../shared/compatibility/workspace-schema-version.js';
import type { SQLiteConnection } from '../connection.js';
import { MigrationJournal } from '../migration-engine/migration-journal.js';
import { tableRowCount } from '../migration-engine/table-facts.js';
import { workspaceSchemaV5MigrationId } from './v5/workspace-migration-quarantine-v5.js';
import { migrateWorkspaceSchemaV5 } from './v5/workspace-schema-v5.js';
import { preflightWorkspaceSchemaV5 } from './v5/workspace-schema-v5-preflight.js';
import { verifyWorkspaceSchemaV5 } from './v5/workspace-schema-v5-verification.js';
import {
  inspectWorkspaceAggregateContinuityV6,
  repairWorkspaceAggregateContinuityV6,
  verifyWorkspaceAggregateContinuityV6,
} from './workspace-aggregate-continuity-v6.js';
import {
  inspectWorkspaceConversationNoiseV7,
  retireWorkspaceConversationNoiseV7,
  verifyWorkspaceConversationNoiseV7,
} from './workspace-conversation-noise-v7.js';
import {
  migrateWorkspaceConversationTimelineV4,
  verifyWorkspaceConversationTimelineV4,
} from './workspace-conversation-timeline-v4.js';
import { migrateWorkspaceFoundationV3, verifyWorkspaceFoundationV3 } from './workspace-foundation-v3.js';
import {
  applyWorkspaceHermesMemorySearchV9,
  verifyWorkspaceHermesMemorySearchV9,
} from './workspace-hermes-memory-search-v9.js';
import {
  applyWorkspaceMessageReferencesV11,
  verifyWorkspaceMessageReferencesV11,
} from './workspace-message-references-v11.js';
import {
  describeWorkspaceMigration,
  type MigrationExecutionContext,
  type WorkspaceMigrationDescriptor,
  type WorkspaceMigrationEstimate,
} from './workspace-migration-descriptor.js';
import {
  applyWorkspaceProviderExecutionIdentityV8,
  inspectWorkspaceProviderExecutionIdentityV8,
  verifyWorkspaceProviderExecutionIdentityV8,
} from './workspace-provider-execution-identity-v8.js';
import { migrateWorkspaceSchemaV2, verifyWorkspaceSchemaV2 } from './workspace-schema-v2.js';
import {
  applyWorkspaceSessionThinkingV10,
  verifyWorkspaceSessionThinkingV10,
} from './workspace-session-thinking-v10.js';

/**
 * The way of a workspace database from schema 1 to the present one. Never change an id or a checksum: the journals of
 * existing databases and the host's upgrade records hold them, and every plan hash is made of them.
 */
export function createWorkspaceMigrationRegistry(): MigrationRegistry<MigrationExecutionContext> {
  // The type fixes the number of steps: it grows a tuple until one leading element plus the steps
  // has the length of the version, so version 11 takes exactly ten. It does not compare their from
  // values, so a step in the wrong place still compiles.
  const steps: StepsUpTo<typeof currentWorkspaceSchemaVersion> = [
    workspaceSchemaV2MigrationDescriptor,
    workspaceFoundationV3MigrationDescriptor,
    workspaceConversationTimelineV4MigrationDescriptor,
    workspaceSchemaV5MigrationDescriptor,
    workspaceAggregateContinuityV6MigrationDescriptor,
    workspaceConversationNoiseV7MigrationDescriptor,
    workspaceProviderExecutionIdentityV8MigrationDescriptor,
    workspaceHermesMemorySearchV9MigrationDescriptor,
    workspaceSessionThinkingV10MigrationDescriptor,
    workspaceMessageReferencesV11MigrationDescriptor,
  ];
  return new MigrationRegistry(steps);
}

/** One step for each version after the first: the compiler asks whoever raises the version for the next one. */
type StepsUpTo<Version, Steps extends WorkspaceMigrationDescriptor[] = []> = [
  unknown,
  ...Steps,
]['length'] extends Version
  ? Steps
  : StepsUpTo<Version, [...Steps, WorkspaceMigrationDescriptor]>;

/**
 * Hash of a fixed label, as with the other steps, and not of the SQL, so editing a step's code
 * leaves its checksum as it was. It is a constant of its own because both the descriptor and the
 * estimate of step 5 need it, and it must stand above the descriptor, which reads it while the
 * module loads.
 */
const checksumV5 = sha256Hex('ambrel.workspace-schema.v5.copy-switch.audit-retention.v7');

/**
 * With rebuildsTables the descriptor hands the step to runWithForeignKeysDisabled instead of the
 * ordinary run. Besides this step, only step 5 sets it.
 */
const workspaceSchemaV2MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-08-29.workspace-schema-v2',
  title: 'Workspace Schema V2',
  from: 1,
  checksum: sha256Hex('ambrel.workspace-schema.v2.canonical-owners'),
  introducedIn: '0.1.0',
  kind: 'schema',
  ownerModule: 'workspace',
  startupBudget: 'blocking-with-progress',
  rebuildsTables: true,
  // At 20 rows per millisecond, 30,000 records give 1,500 ms. 1,000 records would give 50 ms and
  // are raised to the minimum of 100.
  estimate: (database) => estimateRows(database, { rows: workspaceRecordCount(database), rowsPerMs: 20 }),
  apply: migrateWorkspaceSchemaV2,
  verify: verifyWorkspaceSchemaV2,
});

const workspaceFoundationV3MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-08-30.workspace-foundation-v3',
  title: 'Workspace Foundation V3',
  from: 2,
  checksum: sha256Hex('ambrel.workspace-foundation.v3.expand.v1'),
  introducedIn: '0.1.0',
  kind: 'schema',
  ownerModule: 'app-migration',
  startupBudget: 'blocking-with-progress',
  // The rate is higher than for step 2, so the same 30,000 records count as 600 ms.
  estimate: (database) => estimateRows(database, { rows: workspaceRecordCount(database), rowsPerMs: 50 }),
  apply: migrateWorkspaceFoundationV3,
  verify: verifyWorkspaceFoundationV3,
});

const workspaceConversationTimelineV4MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-08-30.workspace-conversation-timeline-v4',
  title: 'Workspace Conversation Timeline V4',
  from: 3,
  checksum: sha256Hex('ambrel.workspace-conversation-timeline.v4.expand.v1'),
  introducedIn: '0.1.0',
  kind: 'schema',
  ownerModule: 'conversation',
  startupBudget: 'blocking-with-progress',
  // Sessions alone are the measure here. Up to 10,000 of them stay at the minimum of 100 ms.
  estimate: (database) => estimateRows(database, { rows: tableRowCount(database, 'sessions'), rowsPerMs: 100 }),
  apply: migrateWorkspaceConversationTimelineV4,
  verify: verifyWorkspaceConversationTimelineV4,
});

/**
 * The id comes from a shared constant because the verification of step 3 and the estimate below
 * both look for this step in the journal. isCopySwitch sets the descriptor's mode to copy-switch,
 * and rebuildsTables independently turns foreign keys off; neither flag implies the other.
 */
const workspaceSchemaV5MigrationDescriptor = describeWorkspaceMigration({
  id: workspaceSchemaV5MigrationId,
  title: 'Workspace Schema V5',
  from: 4,
  checksum: checksumV5,
  introducedIn: '0.1.0',
  kind: 'schema',
  ownerModule: 'app-migration',
  startupBudget: 'blocking-with-progress',
  isCopySwitch: true,
  rebuildsTables: true,
  estimate: estimateWorkspaceSchemaV5,
  apply: migrateWorkspaceSchemaV5,
  verify: verifyWorkspaceSchemaV5,
});

const workspaceAggregateContinuityV6MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-09-02.workspace-aggregate-continuity-v6',
  title: 'Workspace Aggregate Continuity V6',
  from: 5,
  checksum: sha256Hex('ambrel.workspace-aggregate-continuity.v6.backfill.v1'),
  introducedIn: '0.1.0',
  kind: 'backfill',
  ownerModule: 'app-migration',
  startupBudget: 'blocking-with-progress',
  estimate(database) {
    const { laggingVevaviHeads, laggingSessionHeads } = inspectWorkspaceAggregateContinuityV6(database);
    const rows = laggingVevaviHeads + laggingSessionHeads;
    // A rate of 0.5 means two milliseconds for each lagging head, so 300 of them give 600 ms. With
    // none, the warning is left out, but the minimum of 100 ms remains.
    return {
      ...estimateRows(database, { rows, rowsPerMs: 0.5 }),
      warnings: rows ? [`${rows} aggregate revision heads must be aligned with the historical Outbox`] : [],
    };
  },
  apply: repairWorkspaceAggregateContinuityV6,
  verify: verifyWorkspaceAggregateContinuityV6,
});

const workspaceConversationNoiseV7MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-09-02.workspace-conversation-noise-v7',
  title: 'Workspace Conversation Noise V7',
  from: 6,
  checksum: sha256Hex('ambrel.workspace-conversation-noise.v7.retire.v1'),
  introducedIn: '0.1.0',
  kind: 'data',
  ownerModule: 'conversation',
  // The busiest users have one notice for each file that was ever delivered to them.
  startupBudget: 'blocking-with-progress',
  estimate(database) {
    const rows = inspectWorkspaceConversationNoiseV7(database);
    // The minimum is lowered to 50 ms, which holds up to 1,000 rows; 4,000 rows give 200 ms.
    return {
      ...estimateRows(database, { rows, rowsPerMs: 20, leastMs: 50 }),
      warnings: rows ? [`${rows} historical template-session noise records will be removed`] : [],
    };
  },
  apply: retireWorkspaceConversationNoiseV7,
  verify: verifyWorkspaceConversationNoiseV7,
});

const workspaceProviderExecutionIdentityV8MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-09-02.workspace-provider-execution-identity-v8',
  title: 'Workspace Provider Execution Identity V8',
  from: 7,
  checksum: sha256Hex('ambrel.workspace-provider-execution-identity.v8.drop-active-input-uniqueness.v1'),
  introducedIn: '0.1.1-beta.3',
  kind: 'schema',
  ownerModule: 'capability-security',
  startupBudget: 'blocking-short',
  // The affected records serve as a flag here: 1 if the inspection finds something to do,
  // otherwise 0.
  estimate: (database) => moment(inspectWorkspaceProviderExecutionIdentityV8(database) ? 1 : 0),
  apply: applyWorkspaceProviderExecutionIdentityV8,
  verify: verifyWorkspaceProviderExecutionIdentityV8,
});

const workspaceHermesMemorySearchV9MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-09-03.workspace-hermes-memory-search-v9',
  title: 'Workspace Hermes Memory Search V9',
  from: 8,
  checksum: sha256Hex('ambrel.workspace-hermes-memory-search.v9.empty-compatible-mirror.v1'),
  introducedIn: '0.1.2',
  kind: 'schema',
  ownerModule: 'agent-execution',
  startupBudget: 'blocking-short',
  // A fixed 1, as the new tables start empty and there are no rows to count.
  estimate: () => moment(1),
  apply: applyWorkspaceHermesMemorySearchV9,
  verify: verifyWorkspaceHermesMemorySearchV9,
});

const workspaceSessionThinkingV10MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-09-03.workspace-session-thinking-v10',
  title: 'Workspace Session Thinking V10',
  from: 9,
  checksum: sha256Hex('ambrel.workspace-session-thinking.v10.optional-level.v1'),
  introducedIn: '0.1.2',
  kind: 'schema',
  ownerModule: 'conversation',
  startupBudget: 'blocking-short',
  estimate: (database) => moment(tableRowCount(database, 'sessions')),
  apply: applyWorkspaceSessionThinkingV10,
  verify: verifyWorkspaceSessionThinkingV10,
});

const workspaceMessageReferencesV11MigrationDescriptor = describeWorkspaceMigration({
  id: '2026-09-10.workspace-message-references-v11',
  title: 'Workspace Message References V11',
  from: 10,
  checksum: sha256Hex('ambrel.workspace-message-references.v11.optional-json-array.v1'),
  introducedIn: '0.1.11',
  kind: 'schema',
  ownerModule: 'conversation',
  startupBudget: 'blocking-short',
  // The number of messages is reported as affected but does not enter the duration: 50,000
  // messages still give 10 ms.
  estimate: (database) => moment(tableRowCount(database, 'messages')),
  apply: applyWorkspaceMessageReferencesV11,
  verify: verifyWorkspaceMessageReferencesV11,
});

/**
 * A rough measure of the size of a workspace for the estimates of steps 2, 3 and 5, not a count of
 * the rows that these steps change. Tables outside this list do not add to it.
 */
function workspaceRecordCount(database: SQLiteConnection): number {
  const tables = ['projects', 'canvases', 'sessions', 'vevavi_nodes', 'messages'];
  return tables.reduce((sum, table) => sum + tableRowCount(database, table), 0);
}

function databaseBytes(database: SQLiteConnection): number {
  const pragma = (name: string) => database.pragma(name, { simple: true }) as number;
  return pragma('page_count') * pragma('page_size');
}

function estimateRows(
  database: SQLiteConnection,
  { rows, rowsPerMs, leastMs = 100 }: { rows: number; rowsPerMs: number; leastMs?: number },
): WorkspaceMigrationEstimate {
  // The free space asked for is the size of the whole database, even when no rows are affected.
  // The duration is rounded up before it is compared with the minimum: 2,001 rows at 20 per
  // millisecond are 100.05, which becomes 101.
  return {
    requiredFreeBytes: databaseBytes(database),
    estimatedDurationMs: Math.max(leastMs, Math.ceil(rows / rowsPerMs)),
    affectedRecords: rows,
  };
}

/** The estimate for steps that change the schema alone. */
const moment = (affectedRecords: number): WorkspaceMigrationEstimate => ({
  requiredFreeBytes: 0,
  estimatedDurationMs: 10,
  affectedRecords,
});

function estimateWorkspaceSchemaV5(database: SQLiteConnection): WorkspaceMigrationEstimate {
  // An earlier start has committed the step and was stopped before it recorded the version.
  const entry = new MigrationJournal(database).find(workspaceSchemaV5MigrationId);
  // Returning early keeps the preflight from running on a database that already has the new
  // tables. Any other journal status, or no entry at all, goes on to the full preflight.
  if (entry?.status === 'completed') {
    // An entry with another checksum was written by a different definition of this step, so its
    // completion proves nothing about this one and the start is refused.
    if (entry.checksum !== checksumV5) throw new Error('Workspace Schema V5 migration checksum does not match');
    // Called only because it throws when the step is not in force; its findings are dropped.
    verifyWorkspaceSchemaV5(database);
    // Nothing is left to copy, so no rows are counted: the duration is the minimum of 100 ms and
    // the space asked for is the single size of the database.
    return {
      ...estimateRows(database, { rows: 0, rowsPerMs: 20 }),
      warnings: ['Workspace Schema V5 is committed; verification and version records will be recovered'],
    };
  }
  const { missingRenameSources, affectedRows, warnings } = preflightWorkspaceSchemaV5(database);
  // The affected rows from the preflight are added to the general record count. For example, 4,000
  // and 6,000 make 10,000 rows and 500 ms; below 5,000 rows the minimum of 250 ms applies.
  const estimate = estimateRows(database, {
    rows: affectedRows + workspaceRecordCount(database),
    rowsPerMs: 20,
    leastMs: 250,
  });
  // Missing optional tables are reported by name as a warning and do not stop the upgrade here.
  const uninitialized = missingRenameSources.length
    ? [`Uninitialized optional V4 tables: ${missingRenameSources.join(', ')}`]
    : [];
  // The doubled size must stand after the spread, or the single size from the estimate would
  // replace it. A database of 40 MB therefore asks for 80 MB of free space.
  return {
    ...estimate,
    // The earlier tables stay until the new ones are proven.
    requiredFreeBytes: 2 * estimate.requiredFreeBytes,
    warnings: [...uninitialized, ...warnings],
  };
}
