import {
  accessSync,
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  readFile,
  realpathSync,
  rmdirSync,
} from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { promisify } from 'node:util';
import { isApplicationData } from '../../platform/application-data.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { inFolder, openInPlace } from '../../platform/open-in-place.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { linkedSkillPlaces } from './linked-skills.js';
import { isSameProjectFile, type PersistedProjectFileIdentity, projectFileIdentity } from './project-file-identity.js';
import { isClosedToWriting } from './protected-paths.js';
import { type FilePlace, holdsContent, identityAt, replaceProjectFile } from './replace-project-file.js';
import { findObstacle } from './way-without-links.js';

const maxWriteBytes = 16 * 1024 * 1024;
const maxPathLength = 4096;

export interface ProjectWriteResult {
  /** The path from the root, with `/` between names. */
  path: string;
  byteSize: number;
  contentHash: string;
}

export interface ProjectWriteOptions {
  signal?: AbortSignal;
  /** The file as it was read. Any other one is left as it is. */
  expectedIdentity?: PersistedProjectFileIdentity;
  /**
   * True for a write that may have happened already: succeeds when the file holds the content, whoever put it there.
   */
  allowIdenticalReplay?: boolean;
  /** A time in epoch milliseconds. A file that has changed since then is left as it is. */
  unchangedSince?: number;
}

/** Whoever catches it may ask the user. */
export class ProjectExternalWriteApprovalRequired extends Error {
  override readonly name = 'ProjectExternalWriteApprovalRequired';
  readonly code = 'AMBREL_EXTERNAL_WRITE_APPROVAL_REQUIRED';
  readonly path: string;

  constructor(path: string) {
    super('External Project path is not authorized for writing');
    this.path = path;
  }
}

export interface ProjectWriteBoundaryOptions {
  projectRoot: string;
  allowProtectedPaths?: boolean;
  /** One of the application's own that agents may change, such as that of the user's skills. */
  isApplicationFolder?: boolean;
}

/** Changes files below one folder and nothing else. */
export class ProjectWriteBoundary {
  /** The real path of the folder. */
  readonly projectRoot: string;
  readonly #configuredRoot: string;
  readonly #allowProtectedPaths: boolean;
  readonly #isApplicationFolder: boolean;

  constructor({ projectRoot, allowProtectedPaths = false, isApplicationFolder = false }: ProjectWriteBoundaryOptions) {
    this.#configuredRoot = resolve(projectRoot);
    // What the user has allowed is a real path. Looked up again, it could lead elsewhere by now.
    this.projectRoot = allowProtectedPaths ? this.#configuredRoot : canonicalFolder(this.#configuredRoot);
    this.#allowProtectedPaths = allowProtectedPaths;
    this.#isApplicationFolder = isApplicationFolder;
  }

  /** The absolute path that would be written. Nothing needs to be there yet. */
  canonicalTarget(path: string): string {
    const target = this.#locate(path);
    if (target === this.projectRoot) throw new Error('Project write path escapes its boundary');
    return target;
  }

  /** The target's path from the root, with `/` between names. */
  relativeTarget(path: string): string {
    return relative(this.projectRoot, this.canonicalTarget(path)).replaceAll(sep, '/');
  }

  requireEditable(path: string): void {
    const target = this.#requireExisting(path);
    if (!lstatSync(target).isFile()) throw new Error('Project write target is not a regular file');
    accessSync(target, constants.R_OK | constants.W_OK);
  }

  /** The bytes of a file together with what tells later whether it is still the same. */
  async readForEdit(path: string): Promise<{ bytes: Buffer; identity: PersistedProjectFileIdentity }> {
    const descriptor = openInPlace(this.#requireExisting(path));
    try {
      const status = fstatSync(descriptor, { bigint: true });
      if (!status.isFile() || status.size > maxWriteBytes) {
        throw new Error(`Project edit file must be a regular file no larger than ${maxWriteBytes} bytes`);
      }
      const identity = projectFileIdentity(status);
      const bytes = await promisify(readFile)(descriptor);
      if (isSameProjectFile(projectFileIdentity(fstatSync(descriptor, { bigint: true })), identity)) {
        return { bytes, identity };
      }
      throw new Error('Project edit file changed while being read');
    } finally {
      closeSync(descriptor);
    }
  }

  /** Fails when no folder could be made there. Makes none: that is left to the write itself. */
  requireFolderPlace(path: string): void {
    this.#requireRoot();
    this.#requireWay(this.#locate(path), { mayBeMissing: true });
  }

  /** Makes missing folders too. The file has its old content or the new one, never a part of it. */
  async writeAtomic(path: string, content: string, options: ProjectWriteOptions = {}): Promise<ProjectWriteResult> {
    this.#requireRoot();
    const target = this.canonicalTarget(path);
    const bytes = Buffer.from(content);
    if (bytes.length > maxWriteBytes) {
      throw new Error(`Project write content exceeds the ${maxWriteBytes}-byte limit`);
    }
    options.signal?.throwIfAborted();
    this.#requireWay(target, { mayBeMissing: true });

    const newFolders: string[] = [];
    try {
      const folder = await this.#makeFolder(dirname(target), newFolders);
      await inFolder(folder, (at) => this.#replace({ at, name: basename(target) }, bytes, { ...options, target }));
      this.#requireWay(target);
    } catch (error) {
      for (const folder of newFolders.reverse()) await removeEmptyFolder(folder);
      throw error;
    }
    return { path: this.relativeTarget(path), byteSize: bytes.length, contentHash: sha256Hex(bytes) };
  }

  async #replace(place: FilePlace, content: Buffer, options: ProjectWriteOptions & { target: string }): Promise<void> {
    const {
      signal,
      expectedIdentity,
      allowIdenticalReplay,
      unchangedSince = Number.POSITIVE_INFINITY,
      target,
    } = options;
    const before = identityAt(place);
    if (allowIdenticalReplay && before && holdsContent(place, before, content)) return;
    if (expectedIdentity && !isSameProjectFile(before, expectedIdentity)) {
      throw new Error('Project edit file changed after reading; overwrite was rejected');
    }
    if (before && Number(before.ctimeNs) / 1e6 >= unchangedSince) {
      throw new Error('Project write target changed before commit; overwrite was rejected');
    }
    const confirm = () => {
      signal?.throwIfAborted();
      this.#requireWay(dirname(target));
    };
    await replaceProjectFile(place, { content, before, confirm });
  }

  /** The real path of the folder. Notes what it makes, which may be only a part when it fails. */
  async #makeFolder(path: string, made: string[]): Promise<string> {
    const missing: string[] = [];
    let existing = path;
    while (!lstatSync(existing, { throwIfNoEntry: false })) {
      missing.push(basename(existing));
      existing = dirname(existing);
    }
    let folder = this.#requireWay(existing)!;
    for (const name of missing.reverse()) {
      await inFolder(folder, (at) => makeFolderUnlessThere(at(name)) && made.push(join(folder, name)));
      folder = join(folder, name);
    }
    return folder;
  }

  #requireExisting(path: string): string {
    this.#requireRoot();
    return this.#requireWay(this.canonicalTarget(path))!;
  }

  /** The folder may have been moved, or replaced by a link, since the boundary was drawn. */
  #requireRoot(): void {
    const status = lstatSync(this.projectRoot, { throwIfNoEntry: false });
    if (!status) throw new Error('Project write root does not exist');
    if (!status.isDirectory()) throw new Error('Project write root is not a regular directory');
    if (realpathSync.native(this.projectRoot) !== this.projectRoot) {
      throw new Error('Project write root identity changed');
    }
    if (this.#isProtected(this.projectRoot)) throw new Error('Project write root is a sensitive Host path');
  }

  #locate(path: string): string {
    if (!path || path.length > maxPathLength || path.includes('\0')) {
      throw new Error('Project write path is invalid or too long');
    }
    const wanted = resolve(this.projectRoot, path);
    const root = [this.#configuredRoot, this.projectRoot].find((named) => isNativePathInside(named, wanted));
    if (root === undefined) {
      // Nobody should be asked for what is refused afterwards.
      refuseApplicationData(wanted);
      throw new ProjectExternalWriteApprovalRequired(wanted);
    }
    const inside = relative(root, wanted);
    this.#refuseProtected(inside);
    return join(this.projectRoot, inside);
  }

  /** The real path, reached without a link; nothing when something is missing that may be. */
  #requireWay(target: string, { mayBeMissing = false } = {}): string | undefined {
    const obstacle = findObstacle(this.projectRoot, target);
    switch (obstacle?.kind) {
      case 'link':
        throw new Error('Project write path must not traverse a symbolic link');
      case 'file instead of folder':
        throw new Error('Project write path parent is not a directory');
      case 'missing':
        if (mayBeMissing && (obstacle.cause as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw new Error('Project write path does not exist', { cause: obstacle.cause });
    }
    const real = realpathSync.native(target);
    if (!isNativePathInside(this.projectRoot, real)) throw new Error('Project write path escapes its boundary');
    // A drive may know a folder by several names; this is the one that counts.
    this.#refuseProtected(relative(this.projectRoot, real));
    return real;
  }

  #refuseProtected(inside: string): void {
    const path = join(this.projectRoot, inside);
    if (this.#isProtected(inside) || this.#isLinkedSkill(path)) {
      throw new Error('Agent cannot directly write to protected Project directories');
    }
    if (!this.#isApplicationFolder) refuseApplicationData(path);
  }

  #isLinkedSkill(path: string): boolean {
    if (this.#allowProtectedPaths || this.#isApplicationFolder) return false;
    return linkedSkillPlaces(this.projectRoot).some((place) => isNativePathInside(place, path));
  }

  #isProtected(path: string): boolean {
    return !this.#allowProtectedPaths && isClosedToWriting(path.split(sep));
  }
}

/** A project can lie around the application's data, and the user can allow places by mistake. */
function refuseApplicationData(path: string): void {
  if (isApplicationData(path)) throw new Error('Agent cannot write to the data of the application itself');
}

function canonicalFolder(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    // It may still be made.
    return path;
  }
}

function makeFolderUnlessThere(path: string): boolean {
  try {
    mkdirSync(path, 0o700);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}

/** One that somebody has put something into meanwhile stays. */
async function removeEmptyFolder(path: string): Promise<void> {
  try {
    await inFolder(dirname(path), (at) => rmdirSync(at(basename(path))));
  } catch {
    // Nothing is lost by an empty folder, and the failure that led here is the one to hear of.
  }
}
