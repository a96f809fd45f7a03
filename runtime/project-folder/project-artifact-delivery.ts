import { randomUUID } from 'node:crypto';
import { constants, copyFileSync, lstatSync, mkdirSync, realpathSync, renameSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isNativePathInside, toPortableRelativePath } from '../../platform/native-path.js';
import type { MediaKind } from '../../shared/contracts/foundation.js';
import { artifactCategories, artifactCategory, artifactFileName } from './artifact-file-name.js';
import { removeTemporaryFile } from './atomic-files.js';
import { type FileContentIdentity, identifyFile } from './identify-file.js';
import { numberedNames } from './project-names.js';
import { canonicalProjectRoot } from './project-paths.js';

export interface ProjectArtifactDeliveryInput {
  projectRoot: string;
  /** The immutable file, outside the project folder. */
  sourcePath: string;
  /** Gives the readable name of the copy. */
  name: string;
  kind: MediaKind;
  contentHash: string;
  size: number;
  role?: 'source' | 'output';
}

export interface ProjectArtifactDeliveryResult {
  absolutePath: string;
  relativePath: string;
  /** A file with the same content was there already. */
  reused: boolean;
}

export const projectOutputDirectories: readonly string[] = artifactCategories.map((category) => `outputs/${category}`);
export const projectAssetDirectories: readonly string[] = artifactCategories.map((category) => `assets/${category}`);

/**
 * Puts a copy of an immutable file where the user finds it. Other programs work in this folder too, so nothing in it is
 * taken on trust, and a file with other content is never written over.
 */
export function deliverArtifactToProject(input: ProjectArtifactDeliveryInput): ProjectArtifactDeliveryResult {
  const expected = expectedIdentity(input);
  if (!isSameContent(identify(input.sourcePath), expected)) {
    throw new Error('Project Artifact source does not match the immutable version');
  }
  const { projectRoot, folder } = prepareDeliveryFolder(input);
  const { stem, extension } = artifactFileName(input.name, input.kind);
  for (const name of numberedNames(stem, extension)) {
    const target = join(folder, name);
    const reused = holdsContent(target, expected);
    if (!reused && lstatSync(target, { throwIfNoEntry: false })) continue;
    if (!reused) copyVerified(input.sourcePath, target, expected);
    return { ...locateDelivery(projectRoot, folder, target), reused };
  }
  throw new Error('Could not allocate a unique Project Artifact filename');
}

function expectedIdentity({ contentHash, size }: ProjectArtifactDeliveryInput): FileContentIdentity {
  if (!/^[0-9a-f]{64}$/.test(contentHash)) throw new Error('Project Artifact contentHash is invalid');
  if (!Number.isSafeInteger(size) || size < 1) throw new Error('Project Artifact size is invalid');
  return { contentHash, byteSize: size };
}

function identify(filePath: string): FileContentIdentity {
  const notRegular = 'Project Artifact source is not a regular file';
  const cutShort = 'Project Artifact changed while it was read';
  return identifyFile(filePath, { notRegular, cutShort }, { followLinks: false });
}

function isSameContent(left: FileContentIdentity, right: FileContentIdentity): boolean {
  return left.contentHash === right.contentHash && left.byteSize === right.byteSize;
}

function holdsContent(filePath: string, expected: FileContentIdentity): boolean {
  const status = lstatSync(filePath, { throwIfNoEntry: false });
  // The size first: it spares reading large files of the same name.
  return !!status?.isFile() && status.size === expected.byteSize && isSameContent(identify(filePath), expected);
}

function prepareDeliveryFolder(input: ProjectArtifactDeliveryInput): { projectRoot: string; folder: string } {
  const projectRoot = canonicalProjectRoot(input.projectRoot);
  const collection = join(projectRoot, input.role === 'source' ? 'assets' : 'outputs');
  const category = join(collection, artifactCategory(input.name, input.kind));
  ensurePlainFolder(collection);
  ensurePlainFolder(category);
  const folder = realpathSync.native(category);
  if (!isNativePathInside(projectRoot, folder, { allowRoot: false })) {
    throw new Error('Project asset directory escapes the working-directory boundary');
  }
  return { projectRoot, folder };
}

function ensurePlainFolder(path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })) mkdirSync(path);
  if (!lstatSync(path).isDirectory()) throw new Error('Project outputs path is not a trusted directory');
}

/** The copy takes its readable name only when its content is proven. */
function copyVerified(sourcePath: string, target: string, expected: FileContentIdentity): void {
  const temporaryPath = join(dirname(target), `.${basename(target)}.${randomUUID()}.tmp`);
  try {
    copyFileSync(sourcePath, temporaryPath, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    if (!isSameContent(identify(temporaryPath), expected)) {
      throw new Error('Project Artifact replica integrity check failed');
    }
    renameSync(temporaryPath, target);
  } catch (error) {
    removeTemporaryFile(temporaryPath);
    throw error;
  }
}

function locateDelivery(projectRoot: string, folder: string, target: string) {
  const absolutePath = realpathSync.native(target);
  if (dirname(absolutePath) !== folder) {
    throw new Error('Project Artifact target escapes the working-directory boundary');
  }
  return { absolutePath, relativePath: toPortableRelativePath(projectRoot, absolutePath) };
}
