import { lstatSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { numberedNames } from '../../platform/file-names.js';
import { isNativePathInside, toPortableRelativePath } from '../../platform/native-path.js';
import { inFolder } from '../../platform/open-in-place.js';
import type { MediaKind } from '../../shared/contracts/foundation.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import { artifactCategories, outputCategory, safeFileName } from './artifact-file-name.js';
import { copyContentAside } from './copy-content.js';
import { flushFile } from './flush-file.js';
import { makeFolder } from './flush-names.js';
import { type FileContentIdentity, readFileIdentity } from './identify-file.js';
import { placeNewFile } from './place-file.js';
import { canonicalProjectRoot } from './project-paths.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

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
 * taken on trust, and a file with other content is never written over. Large files hold nobody up.
 */
export async function deliverArtifactToProject(
  input: ProjectArtifactDeliveryInput,
): Promise<ProjectArtifactDeliveryResult> {
  const expected = expectedIdentity(input);
  if (!isSameContent(await inspectRegularFile(input.sourcePath), expected)) {
    throw new Error('Project Artifact source does not match the immutable version');
  }
  const place = ensureDeliveryDirectory(input);
  // The same content may be on its way there already. Then it is found when that is done.
  const copyName = `.${expected.contentHash}.tmp`;
  const copyPath = join(place.folder, copyName);
  while (copiesUnderWay.has(copyPath)) await copiesUnderWay.get(copyPath);
  const delivery = inFolder(place.folder, (at) => deliver(input, expected, place, { at, copyPath: at(copyName) }));
  copiesUnderWay.set(
    copyPath,
    delivery.catch(() => {}),
  );
  try {
    return await delivery;
  } finally {
    copiesUnderWay.delete(copyPath);
  }
}

const copiesUnderWay = new Map<string, Promise<unknown>>();

async function deliver(
  { sourcePath, name, kind }: ProjectArtifactDeliveryInput,
  expected: FileContentIdentity,
  { projectRoot, folder }: DeliveryFolder,
  { at, copyPath }: { at(name: string): string; copyPath: string },
): Promise<ProjectArtifactDeliveryResult> {
  const { stem, extension } = safeFileName(name, kind);
  try {
    let isCopied = false;
    for (const fileName of numberedNames(stem, extension)) {
      const target = at(fileName);
      if (!lstatSync(target, { throwIfNoEntry: false })) {
        if (!isCopied) await copyAside(sourcePath, copyPath, expected);
        isCopied = true;
        if (placeNewFile(copyPath, target)) return { ...locateDelivery(projectRoot, folder, target), reused: false };
      }
      if (await matchesExpectedFile(target, expected))
        return { ...locateDelivery(projectRoot, folder, target), reused: true };
    }
  } finally {
    removeTemporaryFile(copyPath);
  }
  throw new Error('Could not allocate a unique Project Artifact filename');
}

function expectedIdentity({ contentHash, size }: ProjectArtifactDeliveryInput): FileContentIdentity {
  if (!isSha256(contentHash)) throw new Error('Project Artifact contentHash is invalid');
  if (!Number.isSafeInteger(size) || size < 1) throw new Error('Project Artifact size is invalid');
  return { contentHash, byteSize: size };
}

function inspectRegularFile(filePath: string): Promise<FileContentIdentity> {
  const notRegular = 'Project Artifact source is not a regular file';
  const cutShort = 'Project Artifact changed while it was read';
  return readFileIdentity(filePath, { notRegular, cutShort });
}

function isSameContent(left: FileContentIdentity, right: FileContentIdentity): boolean {
  return left.contentHash === right.contentHash && left.byteSize === right.byteSize;
}

async function matchesExpectedFile(filePath: string, expected: FileContentIdentity): Promise<boolean> {
  const status = lstatSync(filePath, { throwIfNoEntry: false });
  // The size first: it spares reading large files of the same name.
  return (
    !!status?.isFile() &&
    status.size === expected.byteSize &&
    isSameContent(await inspectRegularFile(filePath), expected)
  );
}

interface DeliveryFolder {
  projectRoot: string;
  folder: string;
}

function ensureDeliveryDirectory(input: ProjectArtifactDeliveryInput): DeliveryFolder {
  const projectRoot = canonicalProjectRoot(input.projectRoot);
  const collection = join(projectRoot, input.role === 'source' ? 'assets' : 'outputs');
  const category = join(collection, outputCategory(input.name, input.kind));
  ensurePlainDirectory(collection);
  ensurePlainDirectory(category);
  const folder = realpathSync.native(category);
  if (!isNativePathInside(projectRoot, folder, { allowRoot: false })) {
    throw new Error('Project asset directory escapes the working-directory boundary');
  }
  return { projectRoot, folder };
}

function ensurePlainDirectory(path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })) makeFolder(path);
  if (!lstatSync(path).isDirectory()) throw new Error('Project outputs path is not a trusted directory');
}

/** Copies under a name that nobody looks for, and that the next try finds if this process ends meanwhile. */
async function copyAside(sourcePath: string, copyPath: string, expected: FileContentIdentity): Promise<void> {
  removeTemporaryFile(copyPath);
  await copyContentAside(sourcePath, copyPath);
  await flushFile(copyPath);
  // That of a large file is known; what is small is read once more.
  if (!isSameContent(await inspectRegularFile(copyPath), expected)) {
    throw new Error('Project Artifact replica integrity check failed');
  }
}

function locateDelivery(projectRoot: string, folder: string, target: string) {
  const absolutePath = realpathSync.native(target);
  if (dirname(absolutePath) !== folder) {
    throw new Error('Project Artifact target escapes the working-directory boundary');
  }
  return { absolutePath, relativePath: toPortableRelativePath(projectRoot, absolutePath) };
}
