/*
 * Ties the official skills and the music package to the commands that list, check and update them.
 * One `SkillPackageUpdates` stands behind manual updates, component updates and the automatic
 * ones, and tells pages through `notify` when it has changed something.
 */
import type { InstalledSkills } from '../commands/installed-skills.js';
import { installLatestMusicPackage } from '../components/install-music-package.js';
import { musicPackageStatus } from '../components/music-package-manager.js';
import {
  createRuntimeComponentUpdates,
  type RuntimeComponents,
  type RuntimeComponentUpdates,
} from '../components/runtime-component-updates.js';
import { musicPackageManifestUrl } from '../infrastructure/network/package-registry.js';
import { createFeaturedSkills } from '../skills/featured-skills.js';
import { listPiSkills } from '../skills/list-pi-skills.js';
import { SkillPackageUpdates } from '../skills/skill-package-updates.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

export interface InstalledParts {
  skills: InstalledSkills;
  componentUpdates: RuntimeComponentUpdates;
  /** Gives what ends it. */
  startSkillPackageAutoUpdate(): () => void;
}

/** What the application has installed besides itself: official skills and music. `notify` tells pages of a change. */
export function composeInstalledParts(
  { repoRoot, artifactRoot }: Pick<RuntimeLaunchArguments, 'repoRoot' | 'artifactRoot'>,
  { notify, updateCli }: Pick<RuntimeComponents, 'notify' | 'updateCli'>,
): InstalledParts {
  // Must stay a single instance, so that a manual and an automatic update know of each other's
  // state.
  const skillPackage = new SkillPackageUpdates({ artifactRoot, onUpdated: notify });
  return {
    skills: {
      // Lists for the folder the caller names, while the featured skills are tied to `repoRoot`.
      list: (cwd) => listPiSkills({ cwd, repoRoot, artifactRoot }),
      featured: createFeaturedSkills({ cwd: repoRoot, repoRoot, artifactRoot }),
      packageStatus: () => skillPackage.status(),
      checkPackage: () => skillPackage.check(),
      updatePackage: () => skillPackage.update(),
    },
    componentUpdates: createRuntimeComponentUpdates({
      notify,
      updateSkillPackage: () => skillPackage.update(),
      updateCli,
      musicPackageStatus: () => musicPackageStatus(artifactRoot),
      // The address of the manifest is worked out at each installation, not at the start.
      installMusicPackage: (onProgress) =>
        installLatestMusicPackage({ artifactRoot, manifestUrl: musicPackageManifestUrl(), onProgress }),
      // A failed check is only logged here.
      onCheckError: (component, reason) => console.warn(`[Component Update] ${component} check failed`, reason),
    }),
    // Starts nothing until called. The caller has to keep the returned function, as it is the way
    // to end the updates.
    startSkillPackageAutoUpdate: () =>
      skillPackage.startAutoUpdate((error) =>
        console.warn('[Component Update] automatic Skill Package update failed', error),
      ),
  };
}
