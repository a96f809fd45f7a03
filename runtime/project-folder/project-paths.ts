import { randomUUID } from 'node:crypto';
import {
  type Dirent,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  statSync,
} from 'node:fs';
import { dirname, extname, join, relative, resolve, sep } from 'node:path';
import {
  cutText,
  cutToBytes,
  deviceName,
  numberedNames,
  replaceForbiddenCharacters,
  safePathComponent,
  safeVevaviDirectoryLeaf,
  withoutTrailingDots,
} from '../../platform/file-names.js';
import { sameNativePath } from '../../platform/native-path.js';

export {
  foldWhiteSpace,
  safePathComponent,
  safeProjectDirectoryLeaf,
  safeVevaviDirectoryLeaf,
} from '../../platform/file-names.js';

const packageFolders = ['.ambrel', '.ambrel/revisions', '.ambrel/trash', '.ambrel/sessions', '.ambrel/assets'];
/** Holds the copies that revisions of nodes keep. */
export const managedRevisionsFolder = '.ambrel/revisions';
/** Holds the folders of all canvases. */
export const vevaviesFolder = 'Vevavies';

/** The absolute path of a stored one, which comes from a database or from a manifest that somebody sent. */
export function resolveProjectPath(projectRoot: string, relativePath: string): string {
  const { root, target } = locate(projectRoot, relativePath);
  assertNoProjectSymlink(root, target);
  return target;
}

/** For many paths at one moment: looks at each file and folder once. */
export function createProjectPathResolver(projectRoot: string): (relativePath: string) => string {
  const root = resolve(projectRoot);
  const known: KnownEntries = { kindOf: createEntryKinds(), soundPaths: new Set() };
  return (relativePath) => {
    const target = locateIn(root, relativePath);
    assertNoProjectSymlink(root, target, known);
    return target;
  };
}

/** The same for an entry that may itself be a link: to find out what stands there, not to read through it. */
export function resolveProjectEntry(projectRoot: string, relativePath: string): string {
  return createProjectEntryResolver(projectRoot)(relativePath);
}

/** For many entries at one moment: looks at each of their folders once. */
export function createProjectEntryResolver(projectRoot: string): (relativePath: string) => string {
  const soundFolders = new Set<string>();
  return (relativePath) => {
    const { root, target } = locate(projectRoot, relativePath);
    const folder = dirname(target);
    if (!soundFolders.has(folder)) assertNoProjectSymlink(root, folder);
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
    throw new Error('Vevavi relative path is invalid', { cause });
  }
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
function followWithoutLinks(
  root: string,
  target: string,
  known: KnownEntries = { kindOf: entryKind, soundPaths: new Set() },
): string {
  if (target === root || known.soundPaths.has(target)) return target;
  const folder = dirname(target);
  const deepest = followWithoutLinks(root, folder, known);
  if (deepest !== folder) return deepest;
  const kind = known.kindOf(target);
  if (kind === 'link') throw new Error('Project path must not traverse a symbolic link');
  if (!kind) return folder;
  known.soundPaths.add(target);
  return target;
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

/** From this question about a folder on, its list is quicker than to ask for each entry. */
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
  if (!status?.isDirectory()) {
    // The code lets pages say what is missing.
    throw Object.assign(new Error('Project working directory is unavailable'), { code: 'ENOENT' });
  }
  return realpathSync.native(projectRoot);
}

/** Keeps what is there. */
export function ensureProjectWorkspace(projectRoot: string): void {
  mkdirSync(projectRoot, { recursive: true });
  for (const folder of [...packageFolders, vevaviesFolder]) {
    mkdirSync(resolveProjectPath(projectRoot, folder), { recursive: true });
  }
}

/** `Vevavies/<name>`, or the folder of an older build directly in the project. */
export function isVevaviDirectory(directory: string, platform: NodeJS.Platform = process.platform): boolean {
  const [first = '', ...others] = withForwardSlashes(directory).split('/');
  if ([first, ...others].some((segment) => ['', '.', '..'].includes(segment))) return false;
  if (others.length > 0) return others.length === 1 && first === vevaviesFolder;
  // Where letter case does not count, "VEVAVIES" would be the folder of all canvases, and deleted with this one.
  const isCaseSensitive = platform !== 'win32' && platform !== 'darwin';
  const comparable = (name: string) => (isCaseSensitive ? name : name.toLowerCase());
  return !['.ambrel', vevaviesFolder].some((reserved) => comparable(reserved) === comparable(first));
}

/** A free folder for a canvas of this title. It is not created. */
export function availableVevaviDirectory(input: {
  projectRoot: string;
  title: string;
  /** Where the canvas lives now; it may stay there, also when only the letter case of its title changed. */
  currentDirectory?: string;
  /** Folders of other canvases, which may be missing on disk. */
  reservedDirectories?: readonly string[];
}): string {
  const { projectRoot, title, currentDirectory, reservedDirectories = [] } = input;
  ensureProjectWorkspace(projectRoot);
  const currentPath = currentDirectory === undefined ? undefined : resolveProjectPath(projectRoot, currentDirectory);
  // Most file systems take two names that differ only in letter case for one.
  const comparable = (directory: string) => withForwardSlashes(directory).toLowerCase();
  const reserved = new Set(reservedDirectories.map(comparable));
  if (currentDirectory !== undefined) reserved.delete(comparable(currentDirectory));

  for (const name of numberedNames(safeVevaviDirectoryLeaf(title))) {
    const candidate = `${vevaviesFolder}/${name}`;
    if (reserved.has(comparable(candidate))) continue;
    const path = resolveProjectPath(projectRoot, candidate);
    if (!existsSync(path) || (currentPath !== undefined && isSameFolder(currentPath, path))) return candidate;
  }
  throw new Error('Could not allocate a unique directory for the Vevavi');
}

/** Creates the folder too, and fails when somebody else has just taken it. */
export function stableVevaviDirectory(input: {
  projectRoot: string;
  title: string;
  reservedDirectories?: readonly string[];
}): string {
  const directory = availableVevaviDirectory(input);
  mkdirSync(resolveProjectPath(input.projectRoot, directory));
  return directory;
}

function isSameFolder(left: string, right: string): boolean {
  return existsSync(left) && sameNativePath(realpathSync.native(left), realpathSync.native(right));
}

/** A free name for the content of a node. A node keeps its name as long as its content keeps its kind. */
export function uniqueNodeFileName(input: {
  vevaviRoot: string;
  title: string;
  /** Gives the extension. Without it, the content is text that we write ourselves. */
  sourceName?: string;
  currentFileName?: string;
}): string {
  const { vevaviRoot, title, sourceName, currentFileName } = input;
  const extension = sourceName === undefined ? '.md' : fileExtension(sourceName) || '.bin';
  if (currentFileName !== undefined && extname(currentFileName).toLowerCase() === extension.toLowerCase()) {
    return currentFileName;
  }
  for (const name of numberedNames(nodeFileStem(title), extension)) {
    if (!existsSync(resolveVevaviPath(vevaviRoot, name))) return name;
  }
  throw new Error('Could not allocate a unique filename for the Node');
}

/** What the file of a card is called, before its extension. */
export function nodeFileStem(title: string): string {
  const titleWithoutExtension = safePathComponent(title, 'Node').replace(/\.[^.]+$/, '');
  return cutText(titleWithoutExtension, 60).replace(deviceName, '$&-');
}

/** Source names come from outside, and what counts as a separator depends on the platform. */
function fileExtension(sourceName: string): string {
  return replaceForbiddenCharacters(cutText(extname(sourceName), 20));
}

/** Where the copy of an older content of a node is kept. No folder is created. */
export function managedRevisionPath(input: {
  projectRoot: string;
  nodeId: string;
  revisionId: string;
  fileName: string;
}): string {
  const node = safePathComponent(input.nodeId, 'node');
  const revision = safePathComponent(input.revisionId, 'revision');
  const file = safeCopyName(input.fileName);
  return resolveProjectPath(input.projectRoot, `${managedRevisionsFolder}/${node}/${revision}/${file}`);
}

/** The ending tells what a file holds, so the cut of a long name must not take it. */
function safeCopyName(fileName: string): string {
  const name = safePathComponent(fileName, 'content.bin');
  const [ending = ''] = /\.[a-z\d]{1,10}$/i.exec(fileName) ?? [];
  if (name.endsWith(ending) || name.length > fileName.length) return name;
  return withoutTrailingDots(cutText(name, name.length - ending.length)) + ending;
}

export function nodeTrashTargetPath(projectRoot: string, nodeId: string, filePath: string): string {
  const fileName = safeCopyName(withForwardSlashes(filePath).split('/').at(-1)!);
  const folder = `.ambrel/trash/${safePathComponent(nodeId, 'node')}`;
  const path = resolveProjectPath(projectRoot, `${folder}/${fileName}`);
  if (!existsSync(path)) return path;
  return resolveProjectPath(projectRoot, `${folder}/${randomUUID()}-${cutToBytes(fileName, 200)}`);
}

export function moveNodeFileToTrash(projectRoot: string, nodeId: string, filePath: string): string {
  const target = nodeTrashTargetPath(projectRoot, nodeId, filePath);
  mkdirSync(dirname(target), { recursive: true });
  renameSync(filePath, target);
  return target;
}
