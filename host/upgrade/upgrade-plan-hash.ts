import { sha256Hex } from '../../platform/sha256-hex.js';
import type { UnhashedMigrationPlan } from '../../shared/compatibility/migration-registry.js';
import { desktopStorageLayoutVersion } from '../data-root/desktop-storage-markers.js';
import {
  createDesktopStorageMigrationRegistry,
  type DesktopStorageMigrationContext,
} from '../data-root/desktop-storage-migration-registry.js';
import type { DesktopUpgradeState, UpgradeVersionVector } from './desktop-upgrade-state.js';
import { desktopUpgradeStepIds } from './desktop-upgrade-steps.js';

/** Tells whether an interrupted plan is still the one that this build would make. */
export function upgradePlanHash(
  plan: Pick<DesktopUpgradeState, 'compatibilityManifestHash' | 'sourceVersions' | 'targetVersions'> & {
    storagePlanIdentity: string;
  },
): string {
  const versions = ({ workspaceSchema, storageLayout }: UpgradeVersionVector) => ({ workspaceSchema, storageLayout });
  // Field by field: the text is hashed, so its order is part of the format.
  const identity = {
    schema: 'ambrel.desktop-upgrade-plan.v1',
    compatibilityManifestHash: plan.compatibilityManifestHash,
    sourceVersions: versions(plan.sourceVersions),
    targetVersions: versions(plan.targetVersions),
    storagePlanIdentity: plan.storagePlanIdentity,
    steps: desktopUpgradeStepIds,
  };
  return sha256Hex(JSON.stringify(identity));
}

/** A new data root gets the present layout at once, so its plan is as empty as that of a current one. */
export function planStorageMigrations(sourceVersion: number): UnhashedMigrationPlan<DesktopStorageMigrationContext> {
  const from = sourceVersion || desktopStorageLayoutVersion;
  return createDesktopStorageMigrationRegistry().plan('storage-layout', from, desktopStorageLayoutVersion);
}
