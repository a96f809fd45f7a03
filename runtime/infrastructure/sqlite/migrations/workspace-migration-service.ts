import type { MigrationReport } from '../../../../shared/compatibility/migration.js';
import {
  currentWorkspaceSchemaVersion,
  hasExistingWorkspaceSchema,
  observeWorkspaceSchema,
  readWorkspaceSchemaCompatibility,
  recordCurrentWorkspaceSchema,
} from '../../../../shared/compatibility/workspace-schema-version.js';
import { type SQLiteConnection, withImmediateTransaction } from '../connection.js';
import { MigrationPlanningService } from '../migration-engine/migration-planning-service.js';
import { SQLiteMigrationRunner } from '../migration-engine/migration-runner.js';
import {
  type MigrationExecutionHooks,
  type PreparedMigrationPlan,
  SynchronousMigrationExecutionService,
} from '../migration-engine/synchronous-migration-execution-service.js';
import { adoptNewWorkspaceSchema } from './adopt-new-workspace-schema.js';
import { failInterruptedShellRuns } from './fail-interrupted-shell-runs.js';
import { installNewWorkspace, installWorkspaceRules } from './install-new-workspace.js';
import { returnSessionsToProjects } from './return-sessions-to-projects.js';
import type { MigrationExecutionContext } from './workspace-migration-descriptor.js';
import { createWorkspaceMigrationRegistry } from './workspace-migration-registry.js';

export interface WorkspaceMigrationDependencies {
  database: SQLiteConnection;
  migrationRunner?: SQLiteMigrationRunner;
  planning?: MigrationPlanningService<MigrationExecutionContext>;
  execution?: SynchronousMigrationExecutionService;
  executionHooks?: MigrationExecutionHooks;
  /** Names the host's upgrade. An interrupted one goes on under the same id, which ties the journal rows together. */
  runId?: string;
  /** The versions between which the host expects the data to be. */
  sourceVersion?: number;
  targetVersion?: number;
  /** What `preflight` has found on the same data, which then need not be read again. */
  prepared?: WorkspaceMigrationPreflight;
}

export type WorkspaceMigrationPreflight = PreparedMigrationPlan<MigrationExecutionContext>;

/** Brings the workspace database to the present schema at every start, before anything else reads it. */
export class WorkspaceMigrationService {
  readonly #database: SQLiteConnection;
  readonly #runner: SQLiteMigrationRunner;
  readonly #planning: MigrationPlanningService<MigrationExecutionContext>;
  readonly #execution: SynchronousMigrationExecutionService;
  readonly #hooks: MigrationExecutionHooks | undefined;
  readonly #runId: string | undefined;
  readonly #sourceVersion: number | undefined;
  readonly #targetVersion: number;
  readonly #prepared: WorkspaceMigrationPreflight | undefined;
  #lastReport: MigrationReport | undefined;

  constructor(deps: WorkspaceMigrationDependencies) {
    assertValidWindow(deps);
    this.#database = deps.database;
    this.#runner = deps.migrationRunner ?? new SQLiteMigrationRunner(deps.database);
    this.#planning = deps.planning ?? new MigrationPlanningService(createWorkspaceMigrationRegistry());
    this.#execution = deps.execution ?? new SynchronousMigrationExecutionService();
    this.#hooks = deps.executionHooks;
    this.#runId = deps.runId;
    this.#sourceVersion = deps.sourceVersion;
    this.#targetVersion = deps.targetVersion ?? currentWorkspaceSchemaVersion;
    this.#prepared = deps.prepared;
  }

  /** Gives the recorded schema version. Not inside a transaction: some steps must switch foreign keys off first. */
  migrate(): string {
    const isNew = !hasExistingWorkspaceSchema(this.#database);
    const plan = this.#createPlan();
    const prepared = this.#prepared?.plan.hash === plan.hash ? this.#prepared : this.#prepare(plan);
    const { steps } = this.#execution.execute(prepared, this.#contextOf(plan), this.#hooks);
    if (steps.length) adoptNewWorkspaceSchema(this.#database);

    // One transaction: tables without a version record would pass for schema 1 at the next start, and be refused.
    withImmediateTransaction(this.#database, () => {
      if (isNew) installNewWorkspace(this.#database);
      else this.#runner.ensureJournalSchema();
      if (steps.length) returnSessionsToProjects(this.#database);
      const now = new Date().toISOString();
      installWorkspaceRules(this.#database, now);
      recordCurrentWorkspaceSchema(this.#database);
      failInterruptedShellRuns(this.#database, now);
    });

    const { sourceVersion, targetVersion, hash } = plan;
    this.#lastReport = Object.freeze({ sourceVersion, targetVersion, planHash: hash, steps });
    return String(readWorkspaceSchemaCompatibility(this.#database).schemaVersion);
  }

  /** Plans what `migrate` would do, and refuses data that it could not take. Writes nothing. */
  preflight(): WorkspaceMigrationPreflight {
    return this.#prepare(this.#createPlan());
  }

  lastReport(): MigrationReport | undefined {
    return this.#lastReport;
  }

  #createPlan(): WorkspaceUpgradePlan {
    const observedVersion = observeSchemaVersion(this.#database);
    if (observedVersion < (this.#sourceVersion ?? 1) || observedVersion > this.#targetVersion) {
      throw new Error('Current Workspace version is outside the declared migration plan');
    }
    return this.#planning.createPlan('workspace-db', observedVersion, this.#targetVersion);
  }

  #prepare(plan: WorkspaceUpgradePlan): WorkspaceMigrationPreflight {
    return this.#execution.preflight(plan, this.#contextOf(plan), this.#hooks);
  }

  #contextOf({ hash: planHash }: WorkspaceUpgradePlan): MigrationExecutionContext {
    const runId = this.#runId;
    return { database: this.#database, runner: this.#runner, ...(runId !== undefined && { runId }), planHash };
  }
}

type WorkspaceUpgradePlan = WorkspaceMigrationPreflight['plan'];

/** A new database counts as up to date, so that its plan has no steps. */
function observeSchemaVersion(database: SQLiteConnection): number {
  const observed = observeWorkspaceSchema(database);
  return hasExistingWorkspaceSchema(database) ? observed : currentWorkspaceSchemaVersion;
}

function assertValidWindow({ runId, sourceVersion, targetVersion }: WorkspaceMigrationDependencies): void {
  if (runId !== undefined && (!runId.trim() || runId.length > 128)) {
    throw new Error('Workspace migration runId is invalid');
  }
  for (const [label, version] of Object.entries({ sourceVersion, targetVersion })) {
    if (version !== undefined && (!Number.isSafeInteger(version) || version < 1)) {
      throw new Error(`Workspace migration ${label} is invalid`);
    }
  }
  if (targetVersion !== undefined && targetVersion !== currentWorkspaceSchemaVersion) {
    throw new Error('Workspace migration targetVersion must be the current Schema');
  }
  if (sourceVersion !== undefined && sourceVersion > (targetVersion ?? currentWorkspaceSchemaVersion)) {
    throw new Error('Workspace migration sourceVersion must not exceed targetVersion');
  }
}
