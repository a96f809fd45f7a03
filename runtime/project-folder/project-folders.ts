import { chmodSync, existsSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { numberedNames, safeVevaviDirectoryLeaf } from '../../platform/file-names.js';
import { sameNativePath } from '../../platform/native-path.js';
import { projectManifestRelativePath, vevaviesFolder, vevaviManifestFileName } from './project-package.js';
import { resolveProjectPath, withForwardSlashes } from './project-paths.js';

export { vevaviesFolder } from './project-package.js';

const packageFolders = ['.ambrel', '.ambrel/revisions', '.ambrel/trash', '.ambrel/sessions', '.ambrel/assets'];

/** Keeps what is there. */
export function ensureProjectWorkspace(projectRoot: string): void {
  mkdirSync(projectRoot, { recursive: true });
  for (const folder of [...packageFolders, vevaviesFolder]) {
    mkdirSync(resolveProjectPath(projectRoot, folder), { recursive: true });
  }
  closePackageToOthers(projectRoot);
}

/**
 * Closes the conversations of a project to other users of the machine, whose homes are often open. Whoever may write in the project
 * shares it.
 */
export function closePackageToOthers(projectRoot: string): void {
  const folder = resolveProjectPath(projectRoot, '.ambrel');
  try {
    const [shared, present] = [projectRoot, folder].map((path) => statSync(path).mode) as [number, number];
    const closed = (shared & 0o020 ? 0 : 0o070) | (shared & 0o002 ? 0 : 0o007);
    if (present & closed) chmodSync(folder, present & 0o7777 & ~closed);
  } catch {
    // Some drives let nobody set rights, or only the owner.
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

/** The folders of canvases that are there. Links are none. */
export function listVevaviFolders(projectRoot: string): string[] {
  const foldersIn = (path: string) =>
    existsSync(path)
      ? readdirSync(path, { withFileTypes: true }).flatMap((entry) =>
          entry.isDirectory() ? join(path, entry.name) : [],
        )
      : [];
  const ofOlderBuilds = foldersIn(projectRoot).filter((path) => existsSync(join(path, vevaviManifestFileName)));
  return [...foldersIn(join(projectRoot, vevaviesFolder)), ...ofOlderBuilds];
}

/** Whether the folder lies in that of a canvas, or in one that Ambrel itself has in a project. */
export function isWithinVevavi(path: string): boolean {
  for (let folder = resolve(path); dirname(folder) !== folder; folder = dirname(folder)) {
    // A copy of the project as somebody else has it, which may be opened.
    const isKept = folder.endsWith(join('.ambrel', 'kept', basename(folder)));
    if (isKept && existsSync(join(folder, projectManifestRelativePath))) return false;
    const isOfProject = ['.ambrel', vevaviesFolder].includes(basename(folder));
    if (existsSync(join(folder, vevaviManifestFileName))) return true;
    if (isOfProject && existsSync(join(dirname(folder), projectManifestRelativePath))) return true;
  }
  return false;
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
