import {
  bundledMediaRuntimeManifests,
  configureBundledMediaToolchain,
} from '../infrastructure/process/bundled-media-toolchain.js';
import {
  type BundledSkillRuntimes,
  configureBundledSkillRuntimes,
} from '../infrastructure/process/bundled-skill-runtimes.js';
import {
  preflightRuntimeBundles,
  type RuntimeBundleManifest,
} from '../infrastructure/process/runtime-bundle-manifest.js';
import { materializeWindowsSandboxHelper } from '../infrastructure/process/windows-sandbox-helper.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

/** What an installed application brings along, and a development build stages. */
export interface BundledPrograms {
  /** The programs for pictures, films and sounds. */
  mediaBundles?: readonly RuntimeBundleManifest[];
  /** Node.js and Python. */
  skillRuntimes?: BundledSkillRuntimes;
  windowsSandboxHelperPath?: string;
}

/** The application starts without them, says in its log what is missing, and does not offer what needs it. */
export function findBundledPrograms({
  repoRoot,
  artifactRoot,
  hostExecutablePath,
}: Pick<RuntimeLaunchArguments, 'repoRoot' | 'artifactRoot' | 'hostExecutablePath'>): BundledPrograms {
  return {
    mediaBundles: unlessMissing(() => {
      const root = configureBundledMediaToolchain({ repoRoot });
      return preflightRuntimeBundles({ manifests: bundledMediaRuntimeManifests({ root, hostExecutablePath }) });
    }),
    // After the media programs: whatever is found first on `PATH` was put there last.
    skillRuntimes: unlessMissing(() => configureBundledSkillRuntimes({ repoRoot })),
    windowsSandboxHelperPath: unlessMissing(() => materializeWindowsSandboxHelper({ repoRoot, artifactRoot })),
  };
}

/** Gives nothing, and logs why, when the program is not there. */
export function unlessMissing<T>(find: () => T): T | undefined {
  try {
    return find();
  } catch (error) {
    console.warn(`[Agent Runtime] ${error instanceof Error ? error.message : error}`);
    return undefined;
  }
}
