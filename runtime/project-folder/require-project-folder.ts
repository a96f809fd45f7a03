import { readFileSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../shared/values/is-record.js';
import { DomainError } from '../kernel/domain-error.js';
import { writeJsonAtomic, writeTextAtomic } from './atomic-files.js';
import { isNonEmptyText } from './outside-values.js';
import { projectManifestRelativePath } from './project-package.js';
import { canonicalProjectRoot, resolveProjectPath } from './project-paths.js';

export interface ProjectFolderOwner {
  projectId: string;
  projectRoot: string;
}

/**
 * Called before anything is scanned or written in the folder of a project. Fails while it is away, as with a drive that
 * is not connected: whoever went on would make it anew, and in an empty folder all files of the project count as
 * deleted. Fails as well when somebody has put another project in its place.
 */
export function requireProjectFolder({ projectId, projectRoot }: ProjectFolderOwner): void {
  canonicalProjectRoot(projectRoot);
  if (holdsAnotherProject({ projectId, projectRoot })) {
    throw new DomainError('project_folder_unavailable', 'Another Project lies where the folder of this one was');
  }
}

/** A folder without a readable manifest belongs to nobody else. */
export function holdsAnotherProject({ projectId, projectRoot }: ProjectFolderOwner): boolean {
  const owners = readOwners(projectRoot);
  return owners.length > 0 && !owners.includes(projectId);
}

/**
 * A copy of a listed project gets an id of its own, which the folder learns with its next package. Called before the
 * workspace knows of the project, so that after a crash the folder counts as its own. Gives what takes it back.
 */
export function announceProjectOwner({ projectId, projectRoot }: ProjectFolderOwner): () => void {
  const path = resolveProjectPath(projectRoot, projectManifestRelativePath);
  const before = readFileSync(path, 'utf8');
  writeJsonAtomic(path, { ...JSON.parse(before), openedAs: projectId });
  return () => writeTextAtomic(path, before);
}

interface KnownOwners {
  stamp: string;
  owners: readonly string[];
}

/** Every read of a canvas asks, so a manifest is read again only after a change. */
const known = new Map<string, KnownOwners>();

function readOwners(projectRoot: string): readonly string[] {
  const path = join(projectRoot, projectManifestRelativePath);
  const status = statusOf(path);
  // Whoever made the folder may have put a pipe there, which would keep us waiting.
  if (!status?.isFile()) return [];
  const stamp = [status.dev, status.ino, status.size, status.mtimeMs].join(':');
  const before = known.get(path);
  if (before?.stamp === stamp) return before.owners;
  const owners = ownersIn(path);
  known.set(path, { stamp, owners });
  return owners;
}

function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    // What hides the manifest also keeps us from writing, and says why.
    return undefined;
  }
}

function ownersIn(path: string): readonly string[] {
  try {
    const manifest: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(manifest) && isNonEmptyText(manifest.id)
      ? [manifest.id, manifest.openedAs].filter(isNonEmptyText)
      : [];
  } catch {
    return [];
  }
}
