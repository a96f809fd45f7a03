import type { MigrationDescriptor, MigrationVerification } from '../../../../shared/compatibility/migration.js';
import { MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';
import type { SQLiteConnection } from '../connection.js';
import { MigrationJournal } from '../migration-engine/migration-journal.js';
import type { SQLiteMigrationRunner } from '../migration-engine/migration-runner.js';
import { type WorkspaceUpgradeStep, workspaceUpgradeSteps } from './workspace-upgrade-steps.js';

/** What the steps of one start work on. */
export interface MigrationExecutionContext {
  database: SQLiteConnection;
  runner: SQLiteMigrationRunner;
  runId?: string;
  planHash: string;
}

export type WorkspaceMigrationDescriptor = MigrationDescriptor<MigrationExecutionContext>;

/** The way of a workspace database from schema 1 to the present one. */
export function createWorkspaceMigrationRegistry(): MigrationRegistry<MigrationExecutionContext> {
  return new MigrationRegistry(workspaceUpgradeSteps.map(describeStep));
}

function describeStep(step: WorkspaceUpgradeStep): WorkspaceMigrationDescriptor {
  const { id, from, checksum, introducedIn, ownerModule, startupBudget } = step;
  return {
    id,
    from,
    to: from + 1,
    checksum,
    introducedIn,
    ownerModule,
    startupBudget,
    resource: 'workspace-db',
    mode: step.isCopySwitch ? 'copy-switch' : 'transactional',
    backup: 'database',
    preflight: ({ database }) => ({ requiresExclusiveAccess: true, warnings: [], ...step.estimate(database) }),
    execute: (context) => ({ details: { applied: runStep(step, context) } }),
    verify: ({ database }) => verifyStep(step, database),
  };
}

/** True: it ran now; false: an earlier start had completed it. */
function runStep(step: WorkspaceUpgradeStep, context: MigrationExecutionContext): boolean {
  const { database, runner, runId, planHash } = context;
  const { id, checksum, introducedIn, kind } = step;
  const migration = {
    id,
    migrate: () => step.apply(database),
    descriptor: { checksum, introducedIn, kind },
    ...(runId !== undefined && { evidence: { runId, planHash } }),
  };
  return step.rebuildsTables ? runner.runWithForeignKeysDisabled(migration) : runner.run(migration);
}

/** The host compares run id and plan hash with its own record of the upgrade. */
function verifyStep(step: WorkspaceUpgradeStep, database: SQLiteConnection): MigrationVerification {
  const entry = new MigrationJournal(database).find(step.id);
  if (entry?.status !== 'completed') throw new Error(`${step.title} migration journal is incomplete`);
  if (entry.checksum !== step.checksum) throw new Error(`${step.title} migration checksum does not match`);
  return {
    ok: true,
    details: {
      ...step.verify(database),
      journalVerification: JSON.parse(entry.verificationJson || '{}') as unknown,
      journalRunId: entry.runId,
      journalPlanHash: entry.planHash,
    },
  };
}
