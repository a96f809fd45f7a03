import { type Dirent, lstatSync, readdirSync, realpathSync } from 'node:fs';
import { sep } from 'node:path';
import { globIterateSync } from 'glob';
import { isNativePathInside } from '../../platform/native-path.js';
import { vevaviManifestFileName } from '../project-folder/project-package.js';
import type { ProjectReadBoundary } from './project-read-boundary.js';
import { maxListedFiles } from './search-text.js';

export type FileListRequest = {
  pattern: string;
  /** The real path of the folder to look in. */
  folder: string;
  ignore: readonly string[];
  limit: number;
};

/**
 * Below the search folder: whoever begins inside one of them finds what is there. `.ambrel` holds conversations, among
 * them the question itself, and texts that no longer hold.
 */
const alwaysIgnored = ['**/.git/**', '**/node_modules/**', '**/.ambrel/**'];
/** What each folder of a canvas keeps for the application: it has every word of the cards once more. */
const ownRecords = `**/${vevaviManifestFileName}`;
const deepestFolder = 64;

/** Real paths, what was changed last before all else, folders with a separator at their end. */
export function listProjectFiles(boundary: ProjectReadBoundary, request: FileListRequest): string[] {
  const { pattern, folder, ignore, limit } = request;
  const matches = globIterateSync(inAnyFolder(pattern), {
    cwd: folder,
    absolute: true,
    dot: true,
    mark: true,
    follow: false,
    maxDepth: deepestFolder,
    ignore: [...ignore, ...alwaysIgnored, ...(pattern.includes(vevaviManifestFileName) ? [] : [ownRecords])],
    fs: { readdirSync: (path) => readFolderBelow(folder, path) },
  });
  const listed: { match: string; changedAt: number }[] = [];
  // The walk goes only as far as its results are taken: the rest of a large folder is not looked at.
  for (const match of matches) {
    listed.push({ match, changedAt: lstatSync(match, { throwIfNoEntry: false })?.mtimeMs ?? 0 });
    if (listed.length >= maxListedFiles) break;
  }
  const byName = new Intl.Collator().compare;
  listed.sort((one, other) => other.changedAt - one.changedAt || byName(one.match, other.match));
  const found: string[] = [];
  for (const { match } of listed) {
    if (found.length >= limit) break;
    const path = readablePath(boundary, match);
    if (path !== undefined) found.push(match.endsWith(sep) ? path + sep : path);
  }
  return found;
}

/** `*.md` means every such file, as with other search programs; the matcher would stay in the first folder. */
function inAnyFolder(pattern: string): string {
  return pattern.includes('/') ? pattern : `**/${pattern}`;
}

/** Patterns such as `../*` and `link/**` would have the matcher walk the whole disk. */
function readFolderBelow(root: string, folder: string): Dirent[] {
  const isBelow = isNativePathInside(root, folder) && realpathSync.native(folder) === folder;
  return isBelow ? readdirSync(folder, { withFileTypes: true }) : [];
}

/** Links, and what has vanished since it was found, are left out. */
function readablePath(boundary: ProjectReadBoundary, match: string): string | undefined {
  try {
    return boundary.requireExistingPath(match);
  } catch {
    return undefined;
  }
}
