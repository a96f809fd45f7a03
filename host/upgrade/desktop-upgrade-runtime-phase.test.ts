/*
 * Takes a prepared upgrade through the start of the runtime and pins which reports and which
 * orders of calls are accepted. The tests prepare a fresh data root, and reports that should match
 * are built from the resulting plan, so they carry its run id. Begin must come before record, and
 * record before complete. A refused report leaves no checkpoint behind, so completion is refused
 * as well.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import type { MigrationStepReport } from '../../shared/compatibility/migration.js';
import type { RuntimeMigrationReport } from '../../shared/contracts/runtime-queries.js';
import { DesktopUpgradeError } from './desktop-upgrade-error.js';
import type { PreparedDesktopUpgrade } from './prepare-desktop-upgrade.js';
import { dataRoot, emptyReport, prepare, startRuntime } from './testing/data-root.js';

/** The runtime's report for the plan, with two upgrade steps. */
function reportFor({ state }: PreparedDesktopUpgrade): RuntimeMigrationReport {
  // Both values are compared for each step that was applied in this run: the run id with the
  // plan's, the hash with the report's own planHash.
  const details = { journalRunId: state.runId, journalPlanHash: emptyReport.planHash };
  const estimate = { requiredFreeBytes: 0, estimatedDurationMs: 1, requiresExclusiveAccess: true, warnings: [] };
  const step = (id: string, ordinal: number): MigrationStepReport => ({
    id,
    ordinal,
    estimate,
    result: {},
    verification: { ok: true, details },
  });
  // The ordinals must equal the positions in the list, 0 and 1 here, and the ids must differ.
  return { ...emptyReport, steps: [step('first', 0), step('second', 1)] };
}

describe('the start of the runtime', () => {
  it('completes the upgrade with the evidence of its own migration', async () => {
    const upgrade = await prepare(dataRoot());
    // Sets the step to running. Without that, recording the report would throw.
    upgrade.beginRuntimeBootstrap();
    upgrade.recordRuntimeMigration(reportFor(upgrade));
    const { status, completedAt, steps } = upgrade.complete();
    // Index 3 is the runtime step, the last of the fixed four. Its stepCount was noted when the
    // report was recorded, and completion spreads that verification before adding
    // runtimeBootstrapCompleted, so both appear together.
    expect({ status, completedAt, step: steps[3] }).toMatchObject({
      status: 'completed',
      completedAt: expect.any(String),
      step: {
        status: 'completed',
        migrationIds: ['first', 'second'],
        cursor: { phase: 'completed' },
        verification: { stepCount: 2, runtimeBootstrapCompleted: true },
      },
    });
    // A completed upgrade returns its state as it is, so a later error leaves no failure in the
    // record.
    expect(upgrade.fail(new Error('later')).status).toBe('completed');
  });

  it('goes on where another build was interrupted', async () => {
    const upgrade = await prepare(dataRoot());
    const { steps, ...report } = reportFor(upgrade);
    // With applied set to false the journal comparison is skipped for this step, so the foreign
    // run id does no harm. The second step is still compared with the plan.
    const done = {
      result: { details: { applied: false } },
      verification: { ok: true, details: { journalRunId: 'of the other build' } },
    };
    upgrade.beginRuntimeBootstrap();
    upgrade.recordRuntimeMigration({ ...report, steps: [{ ...steps[0]!, ...done }, steps[1]!] });
    expect(upgrade.complete().status).toBe('completed');
  });

  // Each row spoils one thing, either in the report or in its second step. With ordinal 2 at index
  // 1 the positions no longer agree; with the id 'first' twice, two steps give only one distinct
  // id. The last row passes those general checks and fails at the journal comparison, which is why
  // two messages are allowed below.
  it.each<[string, Partial<RuntimeMigrationReport>, Partial<MigrationStepReport>?]>([
    ['another target', { targetVersion: 10 }],
    ['an earlier source than the plan’s', { sourceVersion: 10 }],
    ['no plan hash', { planHash: 'plan' }],
    ['a step left out', {}, { ordinal: 2 }],
    ['a step twice', {}, { id: 'first' }],
    ['a failed step', {}, { verification: { ok: false } }],
    ['a step of another plan', {}, { verification: { ok: true, details: { journalRunId: 'other' } } }],
  ])('does not pass with a report of %s', async (_, change, secondStep) => {
    const upgrade = await prepare(dataRoot());
    const { steps, ...report } = reportFor(upgrade);
    upgrade.beginRuntimeBootstrap();
    const damaged = { ...report, ...change, steps: [steps[0]!, { ...steps[1]!, ...secondStep }] };
    expect(() => upgrade.recordRuntimeMigration(damaged)).toThrow(
      /^Runtime migration (report does not match Desktop upgrade plan|second journal evidence mismatch)$/,
    );
    // The refused report was not recorded, so the cursor is still at 'runtime-bootstrap' and
    // completion finds no verified migration.
    expect(() => upgrade.complete()).toThrow('Runtime migration evidence verification incomplete');
  });

  it('keeps to its order, and ends with a failure', async () => {
    const upgrade = await prepare(dataRoot());
    // The step is still pending here, and a report is taken only while it is running.
    expect(() => upgrade.recordRuntimeMigration(emptyReport)).toThrow('Runtime bootstrap has not started');
    expect(() => upgrade.complete()).toThrow('Runtime migration evidence verification incomplete');
    upgrade.beginRuntimeBootstrap();
    const failure = new DesktopUpgradeError('runtime_start_failed', 'Agent Runtime failed to start');
    expect(upgrade.fail(failure)).toMatchObject({ status: 'failed', failureCode: 'runtime_start_failed' });
    // A failed upgrade cannot be begun again in place; it has to go through preparation, which
    // resumes or replans the steps.
    expect(() => startRuntime(upgrade)).toThrow('Failed Desktop upgrade must be prepared again');
  });

  it('still says what failed, and offers the backup, when the disk takes no note of it', async () => {
    // Data of an older schema make a backup necessary, so there is a path to offer after the
    // failure.
    const upgrade = await prepare(dataRoot({ schema: 10 }));
    upgrade.beginRuntimeBootstrap();
    const path = join(upgrade.layout.stateRoot, 'desktop-upgrade-state.json');
    rmSync(path);
    mkdirSync(path); // nothing can be written in its place
    // Keeps the expected message out of the test output and counts it.
    const log = vi.spyOn(console, 'error').mockReturnValue();
    const failure = new DesktopUpgradeError('migration_failed', 'database or disk is full');
    // The returned state carries the failure although the write did not succeed, so the caller can
    // still show the code and the backup.
    expect(upgrade.fail(failure)).toMatchObject({
      failureCode: 'migration_failed',
      backupRelativePath: expect.any(String),
    });
    expect(log).toHaveBeenCalledOnce();
  });
});
