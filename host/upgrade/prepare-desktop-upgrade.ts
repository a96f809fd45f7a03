import { mkdirSync } from 'node:fs';
import {
  type DesktopStorageLayout,
  prepareDesktopStorageLayout,
  reconcileDesktopStorageV5Scratch,
  verifyDesktopStorageLayout,
} from '../data-root/desktop-storage-layout.js';
import { desktopStorageLayoutVersion } from '../data-root/desktop-storage-markers.js';
import { finalizeDesktopStorageV5Migration } from '../data-root/desktop-storage-v5-migration.js';
import { asDesktopUpgradeError } from './desktop-upgrade-error.js';
import { type DesktopUpgradePlan, type DesktopUpgradeRequest, planDesktopUpgrade } from './desktop-upgrade-plan.js';
import {
  type RuntimeUpgradePhase,
  runtimeUpgradePhase,
  unchangedRuntimePhase,
} from './desktop-upgrade-runtime-phase.js';
import type { DesktopUpgradeState } from './desktop-upgrade-state.js';
import { UpgradeProgress } from './upgrade-progress.js';

export interface PrepareDesktopUpgradeOptions extends DesktopUpgradeRequest {
  onPhase?(phase: 'preparing' | 'backing_up' | 'migrating'): void;
}

export interface PreparedDesktopUpgrade extends RuntimeUpgradePhase {
  layout: DesktopStorageLayout;
  /** As it was prepared; the operations give the later ones. */
  state: DesktopUpgradeState;
}

/** Gets the local data ready for the runtime, once at every start. Every failure is a `DesktopUpgradeError`. */
export async function prepareDesktopUpgrade(options: PrepareDesktopUpgradeOptions): Promise<PreparedDesktopUpgrade> {
  options.onPhase?.('preparing');
  try {
    const plan = planDesktopUpgrade(options);
    return plan.state.status === 'completed' ? keepCurrentData(plan) : upgradeData(plan, options);
  } catch (reason) {
    throw asDesktopUpgradeError(reason);
  }
}

function keepCurrentData({ layout, state }: DesktopUpgradePlan): PreparedDesktopUpgrade {
  reconcileDesktopStorageV5Scratch(layout);
  finalizeDesktopStorageV5Migration(layout);
  return { layout, state, ...unchangedRuntimePhase(state) };
}

function upgradeData(plan: DesktopUpgradePlan, options: PrepareDesktopUpgradeOptions): PreparedDesktopUpgrade {
  const { layout } = plan;
  mkdirSync(layout.stateRoot, { recursive: true });
  const progress = new UpgradeProgress(layout, plan.state, options.now);
  options.onPhase?.('migrating');
  try {
    prepareStorage(plan, progress);
  } catch (reason) {
    progress.fail('prepare-storage-layout', reason);
    throw reason;
  }
  return { layout, state: progress.state, ...runtimeUpgradePhase(layout, progress) };
}

/** Installs the layout on a new data root, and checks the one that is there otherwise. */
function prepareStorage({ layout, storageVersion }: DesktopUpgradePlan, progress: UpgradeProgress): void {
  const step = 'prepare-storage-layout';
  const { applicationDataRoot, scratchRoot } = layout;
  const isInstalled = storageVersion === desktopStorageLayoutVersion;
  const wasPrepared = progress.step(step).status === 'completed'; // by an earlier attempt

  if (!wasPrepared) progress.begin(step);
  if (isInstalled) reconcileDesktopStorageV5Scratch(layout);
  else prepareDesktopStorageLayout(applicationDataRoot, scratchRoot);
  verifyDesktopStorageLayout(applicationDataRoot, scratchRoot);
  if (wasPrepared) return;

  const migrations = [isInstalled ? { verifiedCurrentLayout: true } : { installedCurrentBaseline: true }];
  progress.complete(step, {
    migrationIds: [],
    cursor: { completedMigrations: migrations.length },
    verification: { storageLayoutVersion: desktopStorageLayoutVersion, migrations },
  });
}
