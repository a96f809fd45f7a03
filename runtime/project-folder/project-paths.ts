import { type Dirent, existsSync, lstatSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { DomainError } from '../kernel/domain-error.js';
import { noteProjectRoot } from './project-files.js';
import { vevaviesFolder, vevaviManifestFileName } from './project-package.js';

/** A link stands in the project, which could lead anywhere. */
class LinkInProjectError extends DomainError {
  constructor(path: string) {
    super('project_folder_linked', `Project path must not traverse a symbolic link: ${path}`, { path });
  }
}

/** Whether only this file cannot be read, as behind a link of the user's or without the right to. Others still can. */
export function isClosedPath(error: unknown): boolean {
  const { code = '' } = error as { code?: string };
  return error instanceof LinkInProjectError || ['ELOOP', 'EACCES', 'EPERM'].includes(code);
}

/** The absolute path of a stored one, which comes from a database or from a manifest that somebody sent. */
export function resolveProjectPath(projectRoot: string, relativePath: string): string {
  const { root, target } = locate(projectRoot, relativePath);
  assertNoProjectSymlink(root, target);
  return target;
}

/** Resolves an entry that may itself be a link: to find out what stands there, not to read through it. */
export function resolveProjectEntry(projectRoot: string, relativePath: string): string {
  return createProjectEntryResolver(projectRoot)(relativePath);
}

/** Resolves many entries at one moment: looks at each of their folders once. */
export function createProjectEntryResolver(projectRoot: string): (relativePath: string) => string {
  const root = resolve(projectRoot);
  const known: KnownEntries = { kindOf: createEntryKinds(), soundPaths: new Set() };
  const soundFolders = new Set<string>();
  return (relativePath) => {
    const target = locateIn(root, relativePath);
    const folder = dirname(target);
    if (!soundFolders.has(folder)) assertNoProjectSymlink(root, folder, known);
    soundFolders.add(folder);
    return target;
  };
}

export function projectRelativePath(projectRoot: string, absolutePath: string): string {
  const root = resolve(projectRoot);
  const target = resolve(absolutePath);
  if (!target.startsWith(root + sep)) throw new Error('File must be inside the Project root');
  const relativePath = withForwardSlashes(relative(root, target));
  assertPlainSegments(relativePath);
  assertNoProjectSymlink(root, target);
  return relativePath;
}

export function resolveVevaviPath(vevaviRoot: string, relativePath: string): string {
  try {
    return resolveProjectPath(vevaviRoot, relativePath);
  } catch (cause) {
    throw invalidVevaviPath(cause);
  }
}

/** A link keeps its own words, by which the user finds it. */
export function invalidVevaviPath(cause: unknown): Error {
  return cause instanceof LinkInProjectError ? cause : new Error('Vevavi relative path is invalid', { cause });
}

export function vevaviRelativePath(vevaviRoot: string, absolutePath: string): string {
  try {
    return projectRelativePath(vevaviRoot, absolutePath);
  } catch (cause) {
    throw new Error('File must be inside the Vevavi directory', { cause });
  }
}

export function withForwardSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}

function locate(projectRoot: string, relativePath: string): { root: string; target: string } {
  const root = resolve(projectRoot);
  return { root, target: locateIn(root, relativePath) };
}

function locateIn(root: string, relativePath: string): string {
  const portablePath = withForwardSlashes(relativePath);
  assertPlainSegments(portablePath);
  const target = resolve(root, portablePath);
  // On Windows, a drive letter leads elsewhere.
  if (!target.startsWith(root + sep)) throw new Error('Project relative path escapes its boundary');
  return target;
}

/** No system opens a longer one. */
const maximumPathLength = 4_096;

function assertPlainSegments(relativePath: string): void {
  const isPlain =
    relativePath.length <= maximumPathLength &&
    relativePath.split('/').every((segment) => !['', '.', '..'].includes(segment));
  if (!isPlain || relativePath.includes('\0')) throw new Error('Project relative path is invalid');
}

/** What was found out about the entries of a folder. */
interface KnownEntries {
  kindOf: typeof entryKind;
  soundPaths: Set<string>;
}

/** Links at or above the root are the user's choice; below it they could lead anywhere, so none is followed. */
function assertNoProjectSymlink(root: string, target: string, known?: KnownEntries): void {
  const deepest = followWithoutLinks(root, target, known);
  // Windows knows more kinds of redirection than those that count as links.
  if (deepest !== root && process.platform === 'win32') assertWithinRoot(root, deepest);
}

/** Gives how far towards the target there is anything. */
function followWithoutLinks(root: string, target: string, known?: KnownEntries): string {
  let deepest = root;
  while (deepest !== target) {
    const end = target.indexOf(sep, deepest.length + 1);
    const entry = end < 0 ? target : target.slice(0, end);
    if (!known?.soundPaths.has(entry)) {
      const kind = (known?.kindOf ?? entryKind)(entry);
      if (kind === 'link') throw new LinkInProjectError(withForwardSlashes(relative(root, entry)));
      if (!kind) break;
      known?.soundPaths.add(entry);
    }
    deepest = entry;
  }
  return deepest;
}

function assertWithinRoot(root: string, path: string): void {
  const canonicalRoot = realpathSync.native(root);
  const canonicalPath = realpathSync.native(path);
  if (canonicalPath !== canonicalRoot && !canonicalPath.startsWith(canonicalRoot + sep)) {
    throw new Error('Project path escapes its boundary through a symbolic link');
  }
}

type EntryKind = 'link' | 'other';

function entryKind(path: string): EntryKind | undefined {
  try {
    // Most new files are asked for before they exist, and an error takes longer than the question.
    const status = lstatSync(path, { throwIfNoEntry: false });
    return status && (status.isSymbolicLink() ? 'link' : 'other');
  } catch {
    // Closed to us: nothing can be reached through it either.
    return undefined;
  }
}

/** How many questions about a folder make its list quicker than to ask for each entry. */
const listingPays = 4;

function createEntryKinds(): typeof entryKind {
  const listed = new Map<string, EntryKind>();
  const questions = new Map<string, number>();
  return (path) => {
    const folder = dirname(path);
    const number = (questions.get(folder) ?? 0) + 1;
    questions.set(folder, number);
    if (number === listingPays) {
      for (const entry of listEntries(folder)) {
        listed.set(join(folder, entry.name), entry.isSymbolicLink() ? 'link' : 'other');
      }
    }
    // Where letter case does not count, an entry is listed under another name.
    return listed.get(path) ?? entryKind(path);
  };
}

function listEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    // Not there, or closed to us: each entry will say so.
    return [];
  }
}

/** The real path of the folder. Fails when it is gone, as with a drive that is not connected. */
export function canonicalProjectRoot(projectRoot: string): string {
  const status = statSync(projectRoot, { throwIfNoEntry: false });
  if (!status?.isDirectory() || isFolderAway(projectRoot)) {
    throw new DomainError('project_folder_unavailable', 'Project working directory is unavailable');
  }
  const realRoot = realpathSync.native(projectRoot);
  noteProjectRoot(resolve(projectRoot), realRoot);
  return realRoot;
}

/**
 * Whether nothing of a project is there. Where a drive is mounted an empty folder stays behind without it, or another
 * drive has the place. A project has its first folders before anybody asks.
 */
export function isFolderAway(projectRoot: string): boolean {
  if (existsSync(join(projectRoot, '.ambrel'))) return false;
  if (!existsSync(projectRoot)) return true;
  try {
    // Earlier releases had the folders of canvases directly in that of the project.
    return !readdirSync(projectRoot).some(
      (name) => name === vevaviesFolder || existsSync(join(projectRoot, name, vevaviManifestFileName)),
    );
  } catch {
    // Closed to us: whoever reads or writes there says why.
    return false;
  }
}
