import { existsSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { projectPackageVersion } from '../../shared/compatibility/data-format-versions.js';
import { isRecord } from '../../shared/values/is-record.js';
import { DomainError } from '../kernel/domain-error.js';
import { writeJsonAtomic, writeTextAtomic } from './atomic-files.js';
import { isNonEmptyText } from './outside-values.js';
import { readFile } from './project-files.js';
import {
  isProjectPackageDescriptor,
  type ProjectPackageDescriptor,
  projectManifestRelativePath,
} from './project-package.js';
import { canonicalProjectRoot, isFolderAway, resolveProjectPath } from './project-paths.js';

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
  if (isOfNewerVersion(projectRoot)) {
    throw new DomainError('project_folder_unreadable', 'A newer version of Ambrel has written this Project');
  }
}

/** Whether `requireProjectFolder` would fail: for passes over all projects, which leave such a one alone. */
export function isClosedFolder(folder: ProjectFolderOwner): boolean {
  const { projectRoot } = folder;
  return isFolderAway(projectRoot) || holdsAnotherProject(folder) || isOfNewerVersion(projectRoot);
}

/** What such a package says would be lost with one of ours. */
export function isOfNewerVersion(projectRoot: string): boolean {
  return readFacts(projectRoot)?.isNewer === true;
}

/** A folder without a readable manifest belongs to nobody else. */
export function holdsAnotherProject({ projectId, projectRoot }: ProjectFolderOwner): boolean {
  const { owners = [] } = readFacts(projectRoot) ?? {};
  return owners.length > 0 && !owners.includes(projectId);
}

/**
 * A copy of a listed project gets an id of its own, which the folder learns with its next package. Called before the
 * workspace knows of the project, so that after a crash the folder counts as its own. Gives what takes it back.
 */
export function announceProjectOwner({ projectId, projectRoot }: ProjectFolderOwner): () => void {
  const path = resolveProjectPath(projectRoot, projectManifestRelativePath);
  // Without a manifest the folder belongs to nobody else.
  if (!existsSync(path)) return () => {};
  const before = readFile(path).toString();
  writeJsonAtomic(path, { ...JSON.parse(before), openedAs: projectId });
  return () => writeTextAtomic(path, before);
}

interface ManifestFacts {
  owners: readonly string[];
  isNewer: boolean;
  package?: ProjectPackageDescriptor;
}

/** What the folder says of the package that the project has there. */
export function findProjectPackage({
  projectId,
  projectRoot,
}: ProjectFolderOwner): ProjectPackageDescriptor | undefined {
  const facts = readFacts(projectRoot);
  return facts?.owners[0] === projectId ? facts.package : undefined;
}

/** Every read of a canvas asks, so a manifest is read again only after a change. */
const known = new Map<string, { stamp: string; facts?: ManifestFacts }>();

/** Nothing for a folder without a readable manifest. */
function readFacts(projectRoot: string): ManifestFacts | undefined {
  const path = join(projectRoot, projectManifestRelativePath);
  const status = statusOf(path);
  // Whoever made the folder may have put a pipe there, which would keep us waiting.
  if (!status?.isFile()) return undefined;
  const stamp = [status.dev, status.ino, status.size, status.mtimeMs].join(':');
  const before = known.get(path);
  if (before?.stamp === stamp) return before.facts;
  const facts = factsIn(path);
  known.set(path, { stamp, facts });
  return facts;
}

function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    // What hides the manifest also keeps us from writing, and says why.
    return undefined;
  }
}

function factsIn(path: string): ManifestFacts | undefined {
  try {
    const manifest: unknown = JSON.parse(readFile(path).toString());
    if (!isRecord(manifest) || !isNonEmptyText(manifest.id)) return undefined;
    const schema = /^ambrel\.project\.v(\d+)$/.exec(String(manifest.schema))?.[1];
    const version = isRecord(manifest.package) ? Number(manifest.package.version) : 0;
    return {
      owners: [manifest.id, manifest.openedAs].filter(isNonEmptyText),
      ...(isProjectPackageDescriptor(manifest.package) && { package: manifest.package }),
      isNewer: Number(schema) > projectPackageVersion || version > projectPackageVersion,
    };
  } catch {
    return undefined;
  }
}
