/*
 * Brings the local data to what the runtime needs, in a fixed order: finish an interrupted
 * restore, plan, back up the workspace, prepare the storage layout, and hand over the operations
 * for the start of the runtime. A plan that is already completed skips the backup and the
 * migrations. Otherwise one `UpgradeProgress` goes through both steps and keeps their record, from
 * which a later start goes on. A failure in one of these steps is recorded before it is thrown;
 * one during planning is only thrown.
 */
import { mkdirSync } from 'node:fs';
import {
  completeDesktopStorageV5,
  type DesktopStorageLayout,
  prepareDesktopStorageLayout,
  resolveDesktopStorageLayout,
  verifyDesktopStorageLayout,
} from '../data-root/desktop-storage-layout.js';
import { desktopStorageLayoutVersion } from '../data-root/desktop-storage-markers.js';
import { finalizeDesktopStorageV5Migration } from '../data-root/desktop-storage-v5-migration.js';
import type { JsonRecord } from '../data-root/state-file-values.js';
import { asDesktopUpgradeError, DesktopUpgradeError } from './desktop-upgrade-error.js';
import { type DesktopUpgradePlan, type DesktopUpgradeRequest, planDesktopUpgrade } from './desktop-upgrade-plan.js';
import {
  type RuntimeUpgradePhase,
  runtimeUpgradePhase,
  unchangedRuntimePhase,
} from './desktop-upgrade-runtime-phase.js';
import type { DesktopUpgradeState } from './desktop-upgrade-state.js';
import { recoverInterruptedRestore } from './restore-workspace-backup.js';
import { UpgradeProgress } from './upgrade-progress.js';
import { runInUpgradeThread } from './upgrade-thread.js';
import { ensurePreUpgradeBackup, isBackupThere, isUntouchedBy, verifyRecordedBackup } from './workspace-backup.js';

export interface PrepareDesktopUpgradeOptions extends DesktopUpgradeRequest {
  /**
   * `backing_up` comes only when the backup step has work to do, and a completed plan reports
   * `preparing` alone.
   */
  onPhase?(phase: 'preparing' | 'backing_up' | 'migrating'): void;
}

/**
 * Joins the prepared data with the operations by which the caller reports how the start of the
 * runtime went.
 */
export interface PreparedDesktopUpgrade extends RuntimeUpgradePhase {
  layout: DesktopStorageLayout;
  /** The state as it was prepared; the operations give the later ones. */
  state: DesktopUpgradeState;
}

/** Gets the local data ready for the runtime, once at every start. Every failure is a `DesktopUpgradeError`. */
export async function prepareDesktopUpgrade(options: PrepareDesktopUpgradeOptions): Promise<PreparedDesktopUpgrade> {
  options.onPhase?.('preparing');
  try {
    // Planning reads the versions of the data, so a database that a killed restore had set aside
    // must be back in its place by then.
    recoverInterruptedRestore(resolveDesktopStorageLayout(options.applicationDataRoot, options.scratchRoot));
    const plan = await planDesktopUpgrade(options);
    // The `await` keeps a rejection inside this `try`; without it, the error would reach the
    // caller unconverted.
    return plan.state.status === 'completed' ? keepCurrentData(plan) : await upgradeData(plan, options);
  } catch (reason) {
    throw asDesktopUpgradeError(reason);
  }
}

/**
 * Only for a completed plan. It creates no `UpgradeProgress`, so the stored record stays as it is.
 */
function keepCurrentData({ layout, state }: DesktopUpgradePlan): PreparedDesktopUpgrade {
  completeDesktopStorageV5(layout);
  finalizeDesktopStorageV5Migration(layout);
  return { layout, state, ...unchangedRuntimePhase(state) };
}

async function upgradeData(
  plan: DesktopUpgradePlan,
  { now, onPhase }: PrepareDesktopUpgradeOptions,
): Promise<PreparedDesktopUpgrade> {
  const { layout } = plan;
  // A new data root has no state folder yet, and the upgrade record is kept there.
  mkdirSync(layout.stateRoot, { recursive: true });
  const progress = new UpgradeProgress(layout, plan.state, now);
  try {
    await backUpWorkspace(plan, progress, () => onPhase?.('backing_up'));
  } catch (cause) {
    // An error that already carries a code keeps it; any other becomes `backup_failed`, with the
    // first error as its cause.
    const reason =
      cause instanceof DesktopUpgradeError
        ? cause
        : new DesktopUpgradeError('backup_failed', 'Unable to create verified Desktop upgrade backup', { cause });
    progress.fail('backup-workspace', reason);
    throw reason;
  }
  onPhase?.('migrating');
  try {
    await prepareStorage(plan, progress);
  } catch (reason) {
    // The reason goes on as it is, since `prepareDesktopUpgrade` converts it on the way out.
    progress.fail('prepare-storage-layout', reason);
    throw reason;
  }
  return { layout, state: progress.state, ...runtimeUpgradePhase(layout, progress) };
}

/** Copies the workspace before anything changes the data. A later attempt relies on the backup of the first. */
async function backUpWorkspace(
  { layout, workspaceSchema }: DesktopUpgradePlan,
  progress: UpgradeProgress,
  onStart: () => void,
): Promise<void> {
  const step = 'backup-workspace';
  const { state } = progress;
  // Somebody may have moved the backup of a failed attempt away.
  const isUnchanged = workspaceSchema === state.sourceVersions.workspaceSchema && isUntouchedBy(state.runId, layout);
  // If the plan began at schema 6 and the backup is gone, a database still at 6 and untouched by
  // this run is copied again. At schema 8 the recorded path is kept, and its verification fails.
  const isToBeMadeAgain = isUnchanged && !isBackupThere(layout, state);
  const recorded = isToBeMadeAgain ? undefined : state.backupRelativePath;
  if (recorded !== undefined) await verifyRecordedBackup(layout, recorded);
  // A step that is done or skipped ends here, but only after a recorded backup has been verified.
  if (progress.step(step).status !== 'pending' && !isToBeMadeAgain) return;
  onStart();
  progress.begin(step);
  const backupRelativePath = recorded ?? (await ensurePreUpgradeBackup(layout, progress.state));
  if (backupRelativePath === undefined) {
    throw new Error('Desktop upgrade did not produce the required database backup');
  }
  // The path is recorded first, so a completed step has its backup named in the state.
  progress.recordBackup(backupRelativePath);
  progress.complete(step, {
    cursor: { phase: 'backup-verified' },
    verification: { created: true, backupRelativePath },
  });
}

/** Installs the layout on a new data root, upgrades an earlier one, and checks the present one. */
async function prepareStorage(plan: DesktopUpgradePlan, progress: UpgradeProgress): Promise<void> {
  const step = 'prepare-storage-layout';
  const { applicationDataRoot, scratchRoot } = plan.layout;
  const wasPrepared = progress.step(step).status === 'completed'; // by an earlier attempt

  // Beginning a completed step again would replace the result of the earlier attempt.
  if (!wasPrepared) progress.begin(step);
  const migrations = await bringStorageUpToDate(plan, (done) =>
    progress.record(step, { cursor: { completedMigrations: done.length }, verification: { migrations: done } }),
  );
  // Runs even when the step was completed before, as the folders may have changed between two
  // starts.
  verifyDesktopStorageLayout(applicationDataRoot, scratchRoot);
  if (wasPrepared) return;

  progress.complete(step, {
    cursor: { completedMigrations: migrations.length },
    verification: { storageLayoutVersion: desktopStorageLayoutVersion, migrations },
  });
}

/** Gives what the record of the upgrade keeps of it. */
async function bringStorageUpToDate(
  { layout, storageVersion, storageMigrationIds }: DesktopUpgradePlan,
  onMigrated: (done: readonly JsonRecord[]) => void,
): Promise<readonly JsonRecord[]> {
  const { applicationDataRoot, scratchRoot } = layout;
  if (storageVersion === desktopStorageLayoutVersion) {
    completeDesktopStorageV5(layout);
    return [{ verifiedCurrentLayout: true }];
  }
  // Neither the current version nor a migration to run: this is a new data root.
  if (!storageMigrationIds.length) {
    prepareDesktopStorageLayout(applicationDataRoot, scratchRoot);
    return [{ installedCurrentBaseline: true }];
  }
  const done: JsonRecord[] = [];
  // One at a time and in order, as each migration starts from the layout that the one before it
  // leaves.
  for (const id of storageMigrationIds) {
    done.push(await runInUpgradeThread('runStorageMigration', id, { applicationDataRoot, scratchRoot }));
    // Hands over the whole list so far. From layout 2 it is called with one entry, then with two,
    // so a failure in the second leaves the first on record.
    onMigrated(done);
  }
  return done;
}
