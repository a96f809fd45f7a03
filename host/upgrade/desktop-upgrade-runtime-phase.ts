import type { RuntimeMigrationReport } from '../../shared/contracts/runtime-queries.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { finalizeDesktopStorageV5Migration } from '../data-root/desktop-storage-v5-migration.js';
import type { DesktopUpgradeState } from './desktop-upgrade-state.js';
import type { UpgradeProgress } from './upgrade-progress.js';

/** The part of the upgrade that the runtime does while it starts. Each operation gives the state as it then stands. */
export interface RuntimeUpgradePhase {
  beginRuntimeBootstrap(): DesktopUpgradeState;
  recordRuntimeMigration(report: RuntimeMigrationReport): DesktopUpgradeState;
  complete(): DesktopUpgradeState;
  /** A completed upgrade stays completed, whatever fails afterwards. */
  fail(reason: unknown): DesktopUpgradeState;
}

const step = 'bootstrap-workspace-runtime';

export function runtimeUpgradePhase(layout: DesktopStorageLayout, progress: UpgradeProgress): RuntimeUpgradePhase {
  return {
    beginRuntimeBootstrap() {
      const { status } = progress.state;
      if (status === 'completed') return progress.state;
      if (status === 'failed') throw new Error('Failed Desktop upgrade must be prepared again');
      return progress.begin(step, { cursor: { phase: 'runtime-bootstrap' } });
    },

    recordRuntimeMigration(report) {
      if (progress.state.status !== 'prepared') {
        throw new Error('Only a prepared Desktop upgrade can record Runtime migration');
      }
      if (progress.step(step).status !== 'running') throw new Error('Runtime bootstrap has not started');
      assertMigrationOfPlan(report, progress.state);
      const { planHash, sourceVersion, targetVersion, steps } = report;
      return progress.record(step, {
        migrationIds: steps.map(({ id }) => id),
        cursor: { phase: 'runtime-migration-verified' },
        verification: {
          workspacePlanHash: planHash,
          sourceVersion,
          targetVersion,
          stepCount: steps.length,
          recordedAt: progress.now(),
        },
      });
    },

    complete() {
      if (progress.state.status === 'failed') throw new Error('Failed Desktop upgrade cannot be completed');
      const { status, cursor, verification } = progress.step(step);
      if (status !== 'running' || cursor?.phase !== 'runtime-migration-verified') {
        throw new Error('Runtime migration evidence verification incomplete');
      }
      finalizeDesktopStorageV5Migration(layout);
      return progress.finish(step, {
        cursor: { phase: 'completed' },
        verification: { ...verification, runtimeBootstrapCompleted: true },
      });
    },

    fail(reason) {
      if (progress.state.status === 'completed') return progress.state;
      return progress.fail(step, reason, { cursor: { phase: 'failed' } });
    },
  };
}

/** The data are current: the runtime starts as it always does, and there is nothing to note. */
export function unchangedRuntimePhase(state: DesktopUpgradeState): RuntimeUpgradePhase {
  const unchanged = () => state;
  return {
    beginRuntimeBootstrap: unchanged,
    recordRuntimeMigration: unchanged,
    complete: unchanged,
    fail: unchanged,
  };
}

/** The runtime must have upgraded these data for this plan, not found another plan's work. */
function assertMigrationOfPlan(report: RuntimeMigrationReport, plan: DesktopUpgradeState): void {
  const target = plan.targetVersions.workspaceSchema;
  // A new database is made in the present schema.
  const earliestSource = plan.sourceVersions.workspaceSchema || target;
  const ids = report.steps.map(({ id }) => id);
  const matches =
    report.resource === 'workspace-db' &&
    report.sourceVersion >= earliestSource &&
    report.sourceVersion <= target &&
    report.targetVersion === target &&
    isSha256(report.planHash) &&
    report.steps.every(({ ordinal, verification }, index) => ordinal === index && verification.ok === true) &&
    ids.every((id) => id.trim() !== '') &&
    new Set(ids).size === ids.length;
  if (!matches) throw new Error('Runtime migration report does not match Desktop upgrade plan');

  for (const { id, result, verification } of report.steps) {
    // Done by an earlier start and verified by this one. Another build may have begun the upgrade and not finished it.
    if (result.details?.applied === false) continue;
    const { journalRunId, journalPlanHash } = verification.details ?? {};
    if (journalRunId !== plan.runId || journalPlanHash !== report.planHash) {
      throw new Error(`Runtime migration ${id} journal evidence mismatch`);
    }
  }
}
