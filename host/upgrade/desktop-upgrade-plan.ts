/*
 * Compares the versions found on disk with those the running build writes, and gives a plan that
 * is finished already, resumed or new. The state file links one start with the next: a completed
 * state of the same build can end the work at once, while an incomplete one is taken up again only
 * if the data and the plan hash still fit it. Any other state gives way to a new plan from what is
 * observed now. Migrations are only chosen and measured here, and the resulting state exists in
 * memory alone.
 */
import { randomUUID } from 'node:crypto';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { hasWorkspaceData } from '../../platform/workspace-database.js';
import type { AppCompatibilityManifest } from '../../shared/compatibility/app-compatibility.js';
import { type DesktopStorageLayout, resolveDesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { desktopStorageLayoutVersion } from '../data-root/desktop-storage-markers.js';
import { isWorkspaceEmptied } from './damaged-workspace.js';
import {
  assertSupportedLayout,
  assertWorkspaceDataReadable,
  compatibilityManifest,
  type InstalledBuild,
} from './data-compatibility.js';
import { DesktopUpgradeError } from './desktop-upgrade-error.js';
import {
  type DesktopUpgradeState,
  desktopUpgradeStateSchema,
  type LegacyDesktopUpgradeState,
  readState,
  type UpgradeVersionVector,
} from './desktop-upgrade-state.js';
import { pendingUpgradeSteps, resumeUpgradeSteps } from './desktop-upgrade-steps.js';
import { filesystemFreeBytes, workspaceDatabaseBytes, workspaceUpgradeRequiredBytes } from './upgrade-disk-space.js';
import { planStorageMigrations, upgradePlanHash } from './upgrade-plan-hash.js';
import { runInUpgradeThread } from './upgrade-thread.js';

export interface DesktopUpgradeRequest extends InstalledBuild {
  applicationDataRoot: string;
  scratchRoot?: string;
  /** ISO-8601 in UTC; the system's clock unless given. */
  now?(): string;
}

export interface DesktopUpgradePlan {
  layout: DesktopStorageLayout;
  /** Completed: this build is done with these data, and nothing is left to do. Prepared: not yet written. */
  state: DesktopUpgradeState;
  /** What the storage still has to go through; for a new data root, nothing. */
  storageMigrationIds: readonly string[];
  /**
   * The version found on disk now; in a resumed plan it may be higher than the one in
   * sourceVersions.
   */
  storageVersion: number;
  /** What the database has now, after earlier attempts. */
  workspaceSchema: number;
}

type PreviousState = DesktopUpgradeState | LegacyDesktopUpgradeState | undefined;
type PlanTarget = Pick<
  DesktopUpgradeState,
  'targetAppVersion' | 'targetBuildNumber' | 'compatibilityManifestHash' | 'targetVersions'
>;
type SpaceEstimate = DesktopUpgradeState['estimate'];

/** Decides what this start has to do with the data. What is refused here stays as it was. */
export async function planDesktopUpgrade(request: DesktopUpgradeRequest): Promise<DesktopUpgradePlan> {
  const manifest = compatibilityManifest(request);
  const layout = resolveDesktopStorageLayout(request.applicationDataRoot, request.scratchRoot);
  // Before the state file: a newer build's may be unreadable, but it is "too new" that tells the user what to do.
  const observed: UpgradeVersionVector = {
    storageLayout: assertSupportedLayout(layout, manifest),
    workspaceSchema: assertWorkspaceDataReadable(layout, manifest),
  };
  const previous = readState(layout);
  // Schema 0 is also what a new data root shows. Only a file that still stands there without
  // tables, after a completed upgrade, counts as lost data; a deleted one goes through.
  if (observed.workspaceSchema === 0 && isWorkspaceEmptied(layout)) {
    throw new DesktopUpgradeError('data_unavailable', 'The Workspace database is empty');
  }
  const target = planTarget(manifest);
  const plan = (state: DesktopUpgradeState, storageMigrationIds: readonly string[] = []) => ({
    layout,
    state,
    storageMigrationIds,
    storageVersion: observed.storageLayout,
    workspaceSchema: observed.workspaceSchema,
  });

  // The state of another version, build number or manifest is not continued. If 1.2.0 left an
  // incomplete plan and 1.3.0 starts, the new plan takes the versions found now as its source.
  const own = isStateOf(target, previous) ? previous : undefined;
  if (own?.status === 'completed' && isCurrent(observed, target.targetVersions)) return plan(own);

  // A completed state that gets this far no longer fits the data, as when an older database was
  // put back. It is not resumed, and a new plan begins.
  const interrupted = own?.status === 'completed' ? undefined : own;
  if (interrupted) assertUnchanged(interrupted, observed);
  // A resumed plan keeps the source it began with, even if some steps are done. Begun at layout 3
  // and now at 4, it must still be hashed from 3, or the comparison below would fail.
  const sourceVersions = interrupted?.sourceVersions ?? observed;
  const storagePlan = planStorageMigrations(sourceVersions.storageLayout);
  const planHash = upgradePlanHash({
    ...target,
    sourceVersions,
    storagePlanIdentity: storagePlan.canonicalIdentity,
  });
  // The hash is worked out anew from the build's own steps, so a difference means that the noted
  // plan or the steps behind it have changed.
  if (interrupted && interrupted.planHash !== planHash) {
    throw new DesktopUpgradeError('data_unavailable', 'Incomplete Desktop upgrade plan integrity check failed');
  }

  // An interrupted plan may have been through the first ones.
  const storageMigrationIds = storagePlan.steps
    .filter(({ descriptor }) => descriptor.from >= observed.storageLayout)
    .map(({ descriptor }) => descriptor.id);
  // Only the steps still ahead are measured: at layout 4, a step from 3 is left out and one from 4
  // stays. Too little room throws here, before a state is made.
  const estimate = await estimateSpace(layout, { observed, target: target.targetVersions, storageMigrationIds });
  if (interrupted) return plan(resume(interrupted, observed, estimate), storageMigrationIds);
  const startedAt = request.now?.() ?? new Date().toISOString();
  const isDataChanged =
    observed.workspaceSchema < target.targetVersions.workspaceSchema || storageMigrationIds.length > 0;
  // A new data root has schema 0 and so counts as changed, but there is nothing in it to back up.
  const backupRequired = isDataChanged && hasWorkspaceData(layout.databasePath);
  return plan(
    begin({ ...target, sourceVersions, planHash, estimate, startedAt }, previous, {
      backupRequired,
      storageMigrationIds,
    }),
    storageMigrationIds,
  );
}

/**
 * The hash covers the whole manifest, so even a changed readable range makes an earlier state
 * foreign. It also depends on the order of the keys, which has to stay the same from one start to
 * the next.
 */
function planTarget(manifest: AppCompatibilityManifest): PlanTarget {
  return {
    targetAppVersion: manifest.appVersion,
    targetBuildNumber: manifest.buildNumber,
    compatibilityManifestHash: sha256Hex(JSON.stringify(manifest)),
    targetVersions: {
      workspaceSchema: manifest.workspace.writable,
      storageLayout: manifest.storageLayout.writable,
    },
  };
}

/**
 * The schema is compared first: it rules out a missing state and one in another format, whose
 * remaining fields need not exist.
 */
function isStateOf(target: PlanTarget, state: PreviousState): state is DesktopUpgradeState {
  return (
    state?.schema === desktopUpgradeStateSchema &&
    state.storageLayoutVersion === desktopStorageLayoutVersion &&
    state.targetAppVersion === target.targetAppVersion &&
    state.targetBuildNumber === target.targetBuildNumber &&
    state.compatibilityManifestHash === target.compatibilityManifestHash &&
    state.targetVersions.workspaceSchema === target.targetVersions.workspaceSchema &&
    state.targetVersions.storageLayout === target.targetVersions.storageLayout
  );
}

/** Somebody may have put an older database back, or deleted it. The runtime makes a new one by itself. */
function isCurrent(observed: UpgradeVersionVector, target: UpgradeVersionVector): boolean {
  return (
    observed.storageLayout === target.storageLayout &&
    (observed.workspaceSchema === target.workspaceSchema || observed.workspaceSchema === 0)
  );
}

function assertUnchanged(
  { sourceVersions, targetVersions }: DesktopUpgradeState,
  observed: UpgradeVersionVector,
): void {
  // Both ends belong to the range. On the way from schema 10 to 12, the versions 10, 11 and 12 are
  // accepted; 9 means that an older database was put in place since.
  const isOnTheWay = (['workspaceSchema', 'storageLayout'] as const).every(
    (data) => observed[data] >= sourceVersions[data] && observed[data] <= targetVersions[data],
  );
  if (isOnTheWay) return;
  throw new DesktopUpgradeError(
    'data_unavailable',
    'Local data versions do not match the incomplete Desktop upgrade plan',
  );
}

async function estimateSpace(
  layout: DesktopStorageLayout,
  {
    observed,
    target,
    storageMigrationIds,
  }: {
    observed: UpgradeVersionVector;
    target: UpgradeVersionVector;
    storageMigrationIds: readonly string[];
  },
): Promise<SpaceEstimate> {
  const { applicationDataRoot, scratchRoot } = layout;
  let requiredForStorage = 0;
  for (const id of storageMigrationIds) {
    const estimate = await runInUpgradeThread('estimateStorageMigration', id, { applicationDataRoot, scratchRoot });
    // The largest need counts and not the sum, so steps that need 300 MB and 500 MB ask for 500
    // MB. This holds as long as no two steps need their room at the same time.
    requiredForStorage = Math.max(requiredForStorage, estimate.requiredFreeBytes);
  }
  // There are three cases: an upgrade of the database has its own estimate, a change of the
  // storage alone needs room for a copy of the database, and with neither the length of 0 is
  // itself the result.
  const isDatabaseUpgraded = observed.workspaceSchema < target.workspaceSchema;
  const requiredForDatabase = isDatabaseUpgraded
    ? workspaceUpgradeRequiredBytes(layout)
    : // A backup is made before the storage changes too.
      storageMigrationIds.length && workspaceDatabaseBytes(layout);
  const requiredFreeBytes = requiredForDatabase + requiredForStorage;
  const availableFreeBytes = filesystemFreeBytes(layout.stateRoot);
  // Written as a negated comparison so that NaN is refused too; a plain "less than" would let it
  // pass.
  if (!(availableFreeBytes >= requiredFreeBytes)) {
    throw new DesktopUpgradeError('backup_failed', 'Insufficient disk space for a safe Desktop data upgrade');
  }
  return { requiredFreeBytes, availableFreeBytes };
}

function begin(
  plan: PlanTarget & Pick<DesktopUpgradeState, 'sourceVersions' | 'planHash' | 'estimate' | 'startedAt'>,
  previous: PreviousState,
  work: { backupRequired: boolean; storageMigrationIds: readonly string[] },
): DesktopUpgradeState {
  // Attempts are counted per app version: after attempt 2 of the same version comes 3, and another
  // version begins at 1. The previous version is noted only from a completed state, since an
  // incomplete one never took over the data fully.
  const { sourceVersions, targetVersions, startedAt } = plan;
  return {
    schema: desktopUpgradeStateSchema,
    runId: randomUUID(),
    storageLayoutVersion: desktopStorageLayoutVersion,
    status: 'prepared',
    ...plan,
    ...(previous?.status === 'completed' && { previousAppVersion: previous.targetAppVersion }),
    attempt: previous?.targetAppVersion === plan.targetAppVersion ? previous.attempt + 1 : 1,
    steps: pendingUpgradeSteps(startedAt, { ...work, sourceVersions, targetVersions }),
  };
}

/** Goes on with the same plan, under the same id, as the runtime's journal refers to it. */
function resume(
  { failureCode: _, completedAt: __, ...plan }: DesktopUpgradeState,
  observed: UpgradeVersionVector,
  estimate: SpaceEstimate,
): DesktopUpgradeState {
  // The noted steps are adjusted to whether the storage has reached its target by now. The old
  // failure code and completion time are dropped above, so that the prepared state does not carry
  // the outcome of the last attempt.
  const storageIsCurrent = observed.storageLayout === plan.targetVersions.storageLayout;
  return {
    ...plan,
    status: 'prepared',
    estimate,
    attempt: plan.attempt + 1,
    steps: resumeUpgradeSteps(plan.steps, storageIsCurrent),
  };
}
