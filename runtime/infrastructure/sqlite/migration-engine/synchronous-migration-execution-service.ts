/*
 * Runs the steps of a migration plan in order within the caller's own call, in two passes. The
 * preflight pass takes an estimate from each descriptor, checks it and freezes the answers into a
 * prepared plan. The execute pass takes that prepared plan and lets each descriptor write and then
 * verify before the next one begins. Both passes wrap a step in a StepProgress, which tells the
 * caller's hooks about its phases. An exception ends the pass at that step, and no transaction is
 * opened here.
 */
import {
  type MigrationDescriptor,
  type MigrationEstimate,
  type MigrationStepReport,
  migrationStartupBudgetPolicy,
} from '../../../../shared/compatibility/migration.js';
import type { MigrationPlan } from '../../../../shared/compatibility/migration-registry.js';

export interface MigrationProgress {
  planHash: string;
  stepId: string;
  ordinal: number;
  totalSteps: number;
  /**
   * A successful step goes through 'executing', 'verifying' and 'completed'. The preflight pass
   * sends no 'completed', so silence after 'preflight' means that the estimate was accepted.
   */
  phase: 'preflight' | 'executing' | 'verifying' | 'completed' | 'failed';
}

export interface MigrationExecutionHooks {
  /** May stop the run by throwing. */
  beforePhase?: (progress: MigrationProgress) => void;
  onProgress?: (progress: MigrationProgress) => void;
}

export interface PreparedMigrationStep<C = unknown> {
  readonly descriptor: MigrationDescriptor<C>;
  readonly ordinal: number;
  readonly estimate: MigrationEstimate;
}

export interface PreparedMigrationPlan<C = unknown> {
  readonly plan: MigrationPlan<C>;
  readonly steps: readonly PreparedMigrationStep<C>[];
  /** The largest of all steps, not their sum: each gives its space back. */
  readonly requiredFreeBytes: number;
  readonly requiresExclusiveAccess: boolean;
  readonly warnings: readonly string[];
}

export interface MigrationExecutionReport {
  readonly planHash: string;
  readonly steps: readonly MigrationStepReport[];
}

/**
 * Runs a plan while the application starts, so nothing may be left to finish later: descriptors that answer with a
 * promise are refused.
 */
export class SynchronousMigrationExecutionService {
  /** Asks every step for its estimate before any step writes; a plan that would hold up the start too long ends here. */
  preflight<C>(plan: MigrationPlan<C>, context: C, hooks: MigrationExecutionHooks = {}): PreparedMigrationPlan<C> {
    const totalSteps = plan.steps.length;
    const steps = plan.steps.map(({ descriptor, ordinal }) => {
      const progress = new StepProgress({ planHash: plan.hash, stepId: descriptor.id, ordinal, totalSteps }, hooks);
      // The phase is entered inside the guarded work, so a beforePhase hook that throws also leads
      // to a 'failed' report.
      return progress.during(() => {
        progress.enter('preflight');
        const estimate = synchronous(descriptor.preflight(context), `${descriptor.id} preflight`);
        // Validity comes before the budget: a duration of NaN is greater than no limit and would
        // slip through the comparison there.
        assertValidEstimate(descriptor.id, estimate);
        assertWithinBudget(descriptor, estimate);
        // Copied before freezing, so a descriptor that keeps its estimate object can neither
        // change the prepared one nor find its own frozen.
        const warnings = Object.freeze([...estimate.warnings]);
        return Object.freeze({ descriptor, ordinal, estimate: Object.freeze({ ...estimate, warnings }) });
      });
    });
    // Estimates of 10, 30 and 20 free bytes give 30. Warnings ['a', 'b'] and ['b', 'c'] give a, b,
    // c, in order of first appearance. A plan without steps gives 0, false and no warnings.
    return Object.freeze({
      plan,
      steps: Object.freeze(steps),
      requiredFreeBytes: steps.reduce((most, { estimate }) => Math.max(most, estimate.requiredFreeBytes), 0),
      requiresExclusiveAccess: steps.some(({ estimate }) => estimate.requiresExclusiveAccess),
      warnings: Object.freeze([...new Set(steps.flatMap(({ estimate }) => estimate.warnings))]),
    });
  }

  /** Call it right after the preflight, on the same state. What earlier steps did stays done when a later one fails. */
  execute<C>(
    prepared: PreparedMigrationPlan<C>,
    context: C,
    hooks: MigrationExecutionHooks = {},
  ): MigrationExecutionReport {
    const planHash = prepared.plan.hash;
    const totalSteps = prepared.steps.length;
    const steps = prepared.steps.map(({ descriptor, ordinal, estimate }) => {
      const progress = new StepProgress({ planHash, stepId: descriptor.id, ordinal, totalSteps }, hooks);
      return progress.during(() => {
        progress.enter('executing');
        const result = synchronous(descriptor.execute(context), `${descriptor.id} execute`);
        progress.enter('verifying');
        const verification = synchronous(descriptor.verify(context), `${descriptor.id} verify`);
        // Only a literal true passes, so a missing answer fails as well. The step has already
        // written by now, and nothing here takes that back.
        if (verification?.ok !== true) throw new Error(`Migration ${descriptor.id} verification failed`);
        progress.report('completed');
        return Object.freeze({
          id: descriptor.id,
          ordinal,
          estimate,
          result: Object.freeze({ ...result }),
          verification: Object.freeze({ ...verification }),
        });
      });
    });
    return Object.freeze({ planHash, steps: Object.freeze(steps) });
  }
}

/** Tells the hooks where one step stands. */
class StepProgress {
  readonly #step: Omit<MigrationProgress, 'phase'>;
  readonly #hooks: MigrationExecutionHooks;

  constructor(step: Omit<MigrationProgress, 'phase'>, hooks: MigrationExecutionHooks) {
    this.#step = step;
    this.#hooks = hooks;
  }

  /**
   * The hook that may refuse goes first, so a refused phase is never announced as entered. Each
   * call gets its own object, and a hook that changes it does not affect later reports.
   */
  enter(phase: 'preflight' | 'executing' | 'verifying'): void {
    this.#hooks.beforePhase?.({ ...this.#step, phase });
    this.report(phase);
  }

  report(phase: MigrationProgress['phase']): void {
    this.#hooks.onProgress?.({ ...this.#step, phase });
  }

  /**
   * Rethrowing the same error is what stops the loop over the steps. The work has to be
   * synchronous, since a promise rejected later would bypass this catch.
   */
  during<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      this.report('failed');
      throw error;
    }
  }
}

function assertValidEstimate(id: string, estimate: MigrationEstimate | undefined): void {
  // 0 passes; -1, 1.5, NaN and 2 ** 53 do not.
  const isCount = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0;
  const isValid =
    estimate &&
    isCount(estimate.requiredFreeBytes) &&
    isCount(estimate.estimatedDurationMs) &&
    (estimate.affectedRecords === undefined || isCount(estimate.affectedRecords)) &&
    typeof estimate.requiresExclusiveAccess === 'boolean' &&
    Array.isArray(estimate.warnings) &&
    estimate.warnings.every((warning) => typeof warning === 'string');
  if (!isValid) throw new Error(`Migration ${id} preflight estimate is invalid`);
}

function assertWithinBudget<C>({ id, startupBudget }: MigrationDescriptor<C>, estimate: MigrationEstimate): void {
  // Refused whatever the estimate says, so even a duration of 0 does not let such a step run here.
  if (startupBudget === 'background') {
    throw new Error(`Migration ${id} must run as a Durable Task and cannot block startup`);
  }
  // The limit itself is still allowed: with a limit of 1000, an estimate of 1000 passes and 1001
  // throws.
  if (estimate.estimatedDurationMs > migrationStartupBudgetPolicy[startupBudget].maxEstimatedDurationMs) {
    throw new Error(
      `Migration ${id} estimated duration ${estimate.estimatedDurationMs}ms exceeds the ${startupBudget} budget`,
    );
  }
}

/**
 * Looks for a then method instead of the Promise class, so promise-like objects are refused too.
 * Null and undefined pass through, and the callers' own checks on estimates and verifications
 * reject them.
 */
function synchronous<T>(answer: T | Promise<T>, label: string): T {
  if (typeof (answer as { then?: unknown } | null | undefined)?.then === 'function') {
    throw new Error(`${label} cannot return a Promise from the synchronous Migration Executor`);
  }
  return answer as T;
}
