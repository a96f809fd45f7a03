import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { MigrationDescriptor } from '../../../../shared/compatibility/migration.js';
import { MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';
import type { SQLiteConnection } from '../connection.js';
import type { SQLiteMigrationRunner } from '../migration-engine/migration-runner.js';
import { workspaceSchemaV5MigrationId, workspaceSchemaV5MigrationJournalDescriptor } from './v5/workspace-schema-v5.js';

/** What the steps of one start work on. */
export interface MigrationExecutionContext {
  database: SQLiteConnection;
  runner: SQLiteMigrationRunner;
  runId?: string;
  planHash: string;
}

export type WorkspaceMigrationDescriptor = MigrationDescriptor<MigrationExecutionContext>;

type UpgradeStep = Pick<
  WorkspaceMigrationDescriptor,
  'id' | 'from' | 'checksum' | 'introducedIn' | 'ownerModule' | 'startupBudget'
>;

/**
 * Never change an id or a checksum: the journals of existing databases and the host's upgrade records hold them, and
 * every plan hash is made of them.
 */
const upgradeSteps: readonly UpgradeStep[] = [
  {
    id: '2026-08-29.workspace-schema-v2',
    from: 1,
    checksum: sha256Hex('ambrel.workspace-schema.v2.canonical-owners'),
    introducedIn: '0.1.0',
    ownerModule: 'workspace',
    startupBudget: 'blocking-with-progress',
  },
  {
    id: '2026-08-30.workspace-foundation-v3',
    from: 2,
    checksum: sha256Hex('ambrel.workspace-foundation.v3.expand.v1'),
    introducedIn: '0.1.0',
    ownerModule: 'app-migration',
    startupBudget: 'blocking-with-progress',
  },
  {
    id: '2026-08-30.workspace-conversation-timeline-v4',
    from: 3,
    checksum: sha256Hex('ambrel.workspace-conversation-timeline.v4.expand.v1'),
    introducedIn: '0.1.0',
    ownerModule: 'conversation',
    startupBudget: 'blocking-with-progress',
  },
  {
    id: workspaceSchemaV5MigrationId,
    from: 4,
    checksum: workspaceSchemaV5MigrationJournalDescriptor.checksum,
    introducedIn: workspaceSchemaV5MigrationJournalDescriptor.introducedIn,
    ownerModule: 'app-migration',
    startupBudget: 'blocking-with-progress',
  },
  {
    id: '2026-09-02.workspace-aggregate-continuity-v6',
    from: 5,
    checksum: sha256Hex('ambrel.workspace-aggregate-continuity.v6.backfill.v1'),
    introducedIn: '0.1.0',
    ownerModule: 'app-migration',
    startupBudget: 'blocking-with-progress',
  },
  {
    id: '2026-09-02.workspace-conversation-noise-v7',
    from: 6,
    checksum: sha256Hex('ambrel.workspace-conversation-noise.v7.retire.v1'),
    introducedIn: '0.1.0',
    ownerModule: 'conversation',
    startupBudget: 'blocking-short',
  },
  {
    id: '2026-09-02.workspace-provider-execution-identity-v8',
    from: 7,
    checksum: sha256Hex('ambrel.workspace-provider-execution-identity.v8.drop-active-input-uniqueness.v1'),
    introducedIn: '0.1.1-beta.3',
    ownerModule: 'capability-security',
    startupBudget: 'blocking-short',
  },
  {
    id: '2026-09-03.workspace-hermes-memory-search-v9',
    from: 8,
    checksum: sha256Hex('ambrel.workspace-hermes-memory-search.v9.empty-compatible-mirror.v1'),
    introducedIn: '0.1.2',
    ownerModule: 'agent-execution',
    startupBudget: 'blocking-short',
  },
  {
    id: '2026-09-03.workspace-session-thinking-v10',
    from: 9,
    checksum: sha256Hex('ambrel.workspace-session-thinking.v10.optional-level.v1'),
    introducedIn: '0.1.2',
    ownerModule: 'conversation',
    startupBudget: 'blocking-short',
  },
  {
    id: '2026-09-10.workspace-message-references-v11',
    from: 10,
    checksum: sha256Hex('ambrel.workspace-message-references.v11.optional-json-array.v1'),
    introducedIn: '0.1.11',
    ownerModule: 'conversation',
    startupBudget: 'blocking-short',
  },
];

/** The way of a workspace database from schema 1 to the present one. */
export function createWorkspaceMigrationRegistry(): MigrationRegistry<MigrationExecutionContext> {
  return new MigrationRegistry(upgradeSteps.map(describeStep));
}

function describeStep(step: UpgradeStep): WorkspaceMigrationDescriptor {
  // Until the steps can carry old data over, a plan with any of them stops in its preflight: before the first write.
  const refuse = (): never => {
    throw new Error(
      `This version cannot upgrade workspace data of schema ${step.from} yet. The data was left as it is: ` +
        'open it with the version that wrote it, or start this one with another data folder',
    );
  };
  return {
    ...step,
    to: step.from + 1,
    resource: 'workspace-db',
    mode: step.id === workspaceSchemaV5MigrationId ? 'copy-switch' : 'transactional',
    backup: 'database',
    preflight: refuse,
    execute: refuse,
    verify: refuse,
  };
}
