import {
  closeSync,
  fstatSync,
  lstatSync,
  readdir,
  readFile,
  readFileSync,
  readSync,
  realpathSync,
  type Stats,
} from 'node:fs';
import { join, relative, resolve, sep } from 'node:path';
import { promisify } from 'node:util';
import { sniffImageType } from '../../packages/agent-loop/file-tools/image-type.js';
import { holdsText } from '../../platform/decode-text.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { inFolder, openInPlace } from '../../platform/open-in-place.js';
import { withOpenFile } from '../project-folder/identify-file.js';
import { isClosedToManagedReading } from './protected-paths.js';
import { findObstacle } from './way-without-links.js';

const maxReadBytes = 32 * 1024 * 1024;

/** A place that may be read with everything below it. */
export interface ProjectReadRoot {
  /** The path as the caller named it. */
  configured: string;
  /** The real path of the root. */
  canonical: string;
  /** The project of the run, or anything else: folders of skills, and what the user has allowed for once. */
  kind: 'project' | 'managed';
}

/** Whoever catches it may ask the user for exactly this path. */
export class ProjectExternalReadApprovalRequired extends Error {
  override readonly name = 'ProjectExternalReadApprovalRequired';
  readonly path: string;

  constructor(path: string) {
    super('External Project path is not authorized for reading');
    this.path = path;
  }
}

/**
 * The project comes first. Managed places that do not exist, or that are there already, are left out. `allowedPath` is the
 * real path that the user was asked for, and is not looked up: a link that took its place meanwhile would lead elsewhere.
 */
export function projectReadRoots(
  projectRoot: string,
  managedRoots: readonly string[] = [],
  allowedPath?: string,
): ProjectReadRoot[] {
  const configured = resolve(projectRoot);
  const roots: ProjectReadRoot[] = [{ configured, canonical: realPath(configured) ?? configured, kind: 'project' }];
  for (const root of managedRoots) {
    const canonical = realPath(resolve(root));
    if (canonical === undefined || roots.some((other) => other.canonical === canonical)) continue;
    roots.push({ configured: resolve(root), canonical, kind: 'managed' });
  }
  if (allowedPath !== undefined) roots.push({ configured: allowedPath, canonical: allowedPath, kind: 'managed' });
  return roots;
}

/**
 * Reads files below its roots and nothing else. Every call looks at the path anew, because files change while an agent
 * works.
 */
export class ProjectReadBoundary {
  readonly roots: readonly ProjectReadRoot[];

  constructor(roots: readonly ProjectReadRoot[]) {
    this.roots = roots;
  }

  /** Relative paths begin here. */
  get projectRoot(): string {
    return this.roots[0]!.canonical;
  }

  /** The real path of an entry that may be read. */
  requireExistingPath(path: string): string {
    if (!path || path.includes('\0')) throw new Error('Project read path is invalid');
    const wanted = resolve(this.projectRoot, path);
    const owner = this.roots.find((root) => baseOf(root, wanted) !== undefined);
    if (!owner) throw new ProjectExternalReadApprovalRequired(wanted);
    const inside = relative(baseOf(owner, wanted)!, wanted);
    refuseProtected(owner, inside);

    const place = join(owner.canonical, inside);
    const real = realPath(place);
    // Nothing on the way is a link, and every name is written as it is on disk.
    if (real === place) return real;
    const obstacle = findObstacle(owner.canonical, place);
    if (obstacle?.kind === 'link') throw new Error('Project read path must not traverse a symbolic link');
    if (obstacle || real === undefined) throw new Error('Project read path does not exist');
    if (!isNativePathInside(owner.canonical, real)) throw new Error('Project read path escapes its boundary');
    refuseProtected(owner, relative(owner.canonical, real));
    return real;
  }

  async readBuffer(path: string, maxBytes = maxReadBytes): Promise<Buffer> {
    const descriptor = this.#openFile(path, maxBytes);
    try {
      return await promisify(readFile)(descriptor);
    } finally {
      closeSync(descriptor);
    }
  }

  /** Nothing for pictures and the like, of which only the beginning is read; `null` for a text above the limit. */
  readTextSync(path: string, maxBytes: number): Buffer | null | undefined {
    return withOpenFile(this.#openFile(path, Number.POSITIVE_INFINITY), (descriptor) => {
      const head = Buffer.alloc(8_192);
      if (!holdsText(head.subarray(0, readSync(descriptor, head, 0, head.length, 0)))) return undefined;
      if (fstatSync(descriptor).size > maxBytes) return null;
      const bytes = readFileSync(descriptor);
      return holdsText(bytes) ? bytes : undefined;
    });
  }

  detectImageMimeType(path: string): string | undefined {
    return withOpenFile(openInPlace(this.requireExistingPath(path)), (descriptor) => {
      if (!fstatSync(descriptor).isFile()) return undefined;
      const head = Buffer.alloc(16);
      return sniffImageType(head.subarray(0, readSync(descriptor, head, 0, head.length, 0)));
    });
  }

  /** Fails when the system would not let us read it. */
  access(path: string): void {
    closeSync(openInPlace(this.requireExistingPath(path)));
  }

  metadata(path: string): Stats {
    return lstatSync(this.requireExistingPath(path));
  }

  /** Names, in the order of the file system. */
  async directoryEntries(path: string): Promise<string[]> {
    const folder = this.requireExistingPath(path);
    if (!lstatSync(folder).isDirectory()) throw new Error('Project read target is not a directory');
    return inFolder(folder, (at) => promisify(readdir)(at('')));
  }

  #openFile(path: string, maxBytes: number): number {
    const descriptor = openInPlace(this.requireExistingPath(path));
    const status = fstatSync(descriptor);
    if (status.isFile() && status.size <= maxBytes) return descriptor;
    closeSync(descriptor);
    throw new Error(
      status.isFile()
        ? `Project file exceeds the ${maxBytes}-byte read limit`
        : 'Project read target is not a regular file',
    );
  }
}

/** The path of the root under which the wanted one was written. */
function baseOf({ configured, canonical }: ProjectReadRoot, wanted: string): string | undefined {
  return [configured, canonical].find((root) => isNativePathInside(root, wanted));
}

function refuseProtected({ kind }: ProjectReadRoot, inside: string): void {
  if (kind === 'managed' && isClosedToManagedReading(inside.split(sep))) {
    throw new Error('Agent cannot directly read protected Managed Skill directories');
  }
}

/** Nothing when no entry can be found there. */
function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}
