import { existsSync, type Stats, statSync } from 'node:fs';
import { projectPackageVersion } from '../../../shared/compatibility/data-format-versions.js';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import { type ProjectAssetManifest, projectAssetManifestExists } from '../../project-folder/project-assets.js';
import { readFile } from '../../project-folder/project-files.js';
import {
  projectAssetManifestRelativePath,
  projectManifestRelativePath,
  projectStateDatabaseRelativePath,
} from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { ProjectManifestWithPackage } from '../../project-folder/project-state-reader.js';
import type { ProjectPackageReconciliationCandidate } from './project-package-projection.js';

/** Whether the folder has a package in the present form. One that cannot be read counts as none, and is written anew. */
export function hasPresentPackage(projectRoot: string): boolean {
  return readPresentManifest(projectRoot) !== undefined;
}

/** Whether the package that was written or taken over last is the one in the folder, whoever has changed its files since. */
export function hasLastPackage({
  projectId,
  projectRoot,
  projectedRevision,
  attemptedAt,
}: ProjectPackageReconciliationCandidate): boolean {
  const manifest = readPresentManifest(projectRoot);
  if (manifest?.id !== projectId || manifest.package.checkpointRevision !== projectedRevision) return false;
  // Others count their packages, too, and may have come as far.
  if (manifest.package.updatedAt !== attemptedAt) return false;
  return existsSync(resolveProjectPath(projectRoot, projectStateDatabaseRelativePath));
}

/**
 * Whether the folder has the package that was written last, with all its files. Only times and sizes are compared, as this
 * is asked of every project at the start. Other files `mayStand` there, too.
 */
export function hasWholePackage(
  candidate: ProjectPackageReconciliationCandidate,
  mayStand: (file: Stats) => boolean = () => false,
): boolean {
  return hasUntouchedPackage(candidate) && hasDeliveredFiles(candidate.projectRoot, mayStand);
}

/**
 * Whether the file was written elsewhere, and came a short time ago: whatever synchronises a folder keeps the time of
 * writing. The package that it belongs to may come next.
 */
export function hasJustArrived({ mtimeMs, ctimeMs }: Stats): boolean {
  return ctimeMs - mtimeMs > 1_000 && Date.now() - ctimeMs < 5 * 60_000;
}

/** Whether the folder has the package that was written last, whatever has become of the delivered files. */
export function hasUntouchedPackage(candidate: ProjectPackageReconciliationCandidate): boolean {
  const { projectRoot } = candidate;
  return hasLastPackage(candidate) && isUntouched(projectRoot, writtenMs(projectRoot));
}

/** The manifest is written last, so a file that is newer was changed by somebody else, or damaged. */
function writtenMs(projectRoot: string): number {
  const manifest = resolveProjectPath(projectRoot, projectManifestRelativePath);
  return statSync(manifest, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** Nothing for a package in another form, or one that cannot be read. */
export function readPresentManifest(projectRoot: string): ProjectManifestWithPackage | undefined {
  try {
    const manifest = projectAssetManifestExists(projectRoot) ? readPortableProjectManifest(projectRoot) : undefined;
    const isPresent = manifest?.schema === 'ambrel.project.v2' && manifest.package.version === projectPackageVersion;
    return isPresent ? manifest : undefined;
  } catch {
    return undefined;
  }
}

function isUntouched(projectRoot: string, sinceMs: number): boolean {
  return [projectStateDatabaseRelativePath, projectAssetManifestRelativePath].every((relativePath) => {
    const file = statSync(resolveProjectPath(projectRoot, relativePath), { throwIfNoEntry: false });
    return file !== undefined && file.mtimeMs <= sinceMs;
  });
}

/**
 * Whether the files have the size that the manifest names. A picture can be changed and keep its length, so the time
 * counts too.
 */
function hasDeliveredFiles(projectRoot: string, mayStand: (file: Stats) => boolean): boolean {
  const sinceMs = writtenMs(projectRoot);
  const path = resolveProjectPath(projectRoot, projectAssetManifestRelativePath);
  try {
    const { versions } = JSON.parse(readFile(path).toString()) as ProjectAssetManifest;
    return versions.every(({ replica, totalBytes }) => {
      const file = statSync(resolveProjectPath(projectRoot, replica.relativeLocator));
      return (file.size === totalBytes && file.mtimeMs <= sinceMs) || mayStand(file);
    });
  } catch {
    // A file is missing, or the list is damaged.
    return false;
  }
}
