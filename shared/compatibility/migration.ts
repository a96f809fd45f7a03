export const migrationResources = [
  'workspace-db',
  'storage-layout',
  'project-package',
  'transcript',
  'artifact-store',
] as const;
export const migrationModes = ['transactional', 'copy-switch', 'resumable-backfill'] as const;
export const migrationBackups = ['none', 'database', 'checkpoint-set'] as const;

export type MigrationResource = (typeof migrationResources)[number];
export type MigrationMode = (typeof migrationModes)[number];
export type MigrationBackup = (typeof migrationBackups)[number];
export type MigrationStartupBudget = 'blocking-short' | 'blocking-with-progress' | 'background';

export interface MigrationEstimate {
  requiredFreeBytes: number;
  estimatedDurationMs: number;
  affectedRecords?: number;
  requiresExclusiveAccess: boolean;
  warnings: readonly string[];
}

export interface MigrationResult {
  details?: Record<string, unknown>;
  cursor?: unknown;
}

export interface MigrationVerification {
  ok: boolean;
  details?: Record<string, unknown>;
}

/** One upgrade step, written by the module that owns the data. `C` is whatever its resource needs to work on. */
export interface MigrationDescriptor<C = unknown> {
  id: string;
  ownerModule: string;
  resource: MigrationResource;
  mode: MigrationMode;
  startupBudget: MigrationStartupBudget;
  backup: MigrationBackup;
  from: number;
  to: number;
  introducedIn: string;
  /** SHA-256 of a fixed tag of the step; journals and plan hashes recognise the step by it. */
  checksum: string;
  preflight(context: C): MigrationEstimate | Promise<MigrationEstimate>;
  execute(context: C): MigrationResult | void | Promise<MigrationResult> | Promise<void>;
  verify(context: C): MigrationVerification | Promise<MigrationVerification>;
}

export interface MigrationStepReport {
  id: string;
  ordinal: number;
  estimate: MigrationEstimate;
  result: MigrationResult;
  verification: MigrationVerification;
}

export interface MigrationReport {
  sourceVersion: number;
  targetVersion: number;
  planHash: string;
  steps: readonly MigrationStepReport[];
}

/** How long a step may hold up the start. A "background" step may not hold it up at all. */
export const migrationStartupBudgetPolicy: Readonly<
  Record<MigrationStartupBudget, Readonly<{ maxEstimatedDurationMs: number; requiresProgress: boolean }>>
> = Object.freeze({
  'blocking-short': Object.freeze({ maxEstimatedDurationMs: 2_000, requiresProgress: false }),
  'blocking-with-progress': Object.freeze({ maxEstimatedDurationMs: 120_000, requiresProgress: true }),
  background: Object.freeze({ maxEstimatedDurationMs: 0, requiresProgress: true }),
});

/** A step is malformed or collides with another one. Raised only while a registry is being built. */
export class InvalidMigrationDescriptorError extends Error {
  override readonly name = 'InvalidMigrationDescriptorError';
}

/** No chain of steps leads from the version at hand to the one wanted. */
export class MigrationPlanUnavailableError extends Error {
  override readonly name = 'MigrationPlanUnavailableError';
}
