import type {
  MigrationDescriptor,
  MigrationEstimate,
  MigrationVerification,
} from '../../../../shared/compatibility/migration.js';
import type { SQLiteConnection } from '../connection.js';
import { MigrationJournal } from '../migration-engine/migration-journal.js';
import type { SQLiteMigrationRunner } from '../migration-engine/migration-runner.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';

/** What the steps of one start work on. */
export interface MigrationExecutionContext {
  database: SQLiteConnection;
  runner: SQLiteMigrationRunner;
  runId?: string;
  planHash: string;
}

export type WorkspaceMigrationDescriptor = MigrationDescriptor<MigrationExecutionContext>;

export type WorkspaceMigrationEstimate = Omit<MigrationEstimate, 'requiresExclusiveAccess' | 'warnings'> & {
  warnings?: readonly string[];
};

/** One schema version further. */
export interface WorkspaceMigrationStep {
  id: string;
  /** The step's name in messages. */
  title: string;
  from: number;
  checksum: string;
  introducedIn: string;
  kind: 'schema' | 'backfill' | 'data';
  ownerModule: string;
  startupBudget: 'blocking-short' | 'blocking-with-progress';
  isCopySwitch?: boolean;
  /** Others refer to these tables, so that foreign keys are off meanwhile. */
  rebuildsTables?: boolean;
  /** Changes nothing, and refuses data that the step cannot take. Earlier steps may still have to run. */
  estimate(database: SQLiteConnection): WorkspaceMigrationEstimate;
  apply(database: SQLiteConnection): MigrationFindings;
  /** Throws unless the step is in force, also after all later ones. */
  verify(database: SQLiteConnection): MigrationFindings;
}

export function describeWorkspaceMigration(step: WorkspaceMigrationStep): WorkspaceMigrationDescriptor {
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
function runStep(step: WorkspaceMigrationStep, context: MigrationExecutionContext): boolean {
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
function verifyStep(step: WorkspaceMigrationStep, database: SQLiteConnection): MigrationVerification {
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
