import { lstatSync, readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';
import { writeTextAtomic } from '../project-folder/atomic-files.js';
import { inPlaceOf, readFile } from '../project-folder/project-files.js';

/**
 * Repositories as they were before a program that nobody was asked about. Git runs what their settings name, at the next `git
 * status` of the user or of an editor.
 */
export interface Repositories {
  /** The folders with settings: `.git`, those of its modules, and any other that Git would take for one. */
  folders: ReadonlySet<string>;
  /** Files by which Git finds settings elsewhere. */
  pointers: ReadonlySet<string>;
  /** When they were looked for, where there were more folders than were looked into. */
  partialSince?: number;
}

/** Repositories are looked for in no more folders, the outer ones first. */
const mostFolders = 2_000;
/** A program must not hide one behind those that it makes. */
const mostNewFolders = 50_000;

export function findRepositories(roots: readonly string[], limit = mostFolders): Repositories {
  const time = Date.now();
  const folders = new Set<string>();
  const pointers = new Set<string>();
  const waiting = new Set(roots);
  for (const folder of waiting) {
    const entries = entriesOf(folder);
    const isRepository = settingsAndContent.every((name) => entries.some((entry) => entry.name === name));
    if (isRepository) folders.add(folder);
    for (const entry of entries) {
      const path = join(folder, entry.name);
      const isLookedInto = isRepository ? ownFolders.includes(entry.name) : !otherFolders.includes(entry.name);
      const isFound = waiting.size < limit || entry.name === '.git';
      if (entry.isDirectory() && isLookedInto && isFound) waiting.add(path);
      else if (pointerNames.includes(entry.name) && !entry.isDirectory()) pointers.add(path);
    }
  }
  return { folders, pointers, ...(waiting.size >= limit && { partialSince: time }) };
}

const settingsAndContent = ['config', 'objects', 'refs'];
const ownFolders = ['modules', 'worktrees'];
const otherFolders = ['.ambrel', 'node_modules'];
const pointerNames = ['.git', 'commondir', 'config.worktree'];

/** What programs must leave as it is. To add and commit needs none of it. */
export function placesOfGitSettings({ folders, pointers }: Repositories): string[] {
  return [...[...folders].flatMap((folder) => [join(folder, 'config'), join(folder, 'hooks')]), ...pointers];
}

/** Takes whatever would run a program from the repositories that have come since, and names those that had such a thing. */
export function disarmNewRepositories(roots: readonly string[], before: Repositories): string[] {
  const { folders, pointers } = findRepositories(roots, before.partialSince ? mostFolders : mostNewFolders);
  const places = new Set([...folders].map(canonicalPath));
  // Settings elsewhere are not looked at, such as those in the home of the program.
  const leadsAway = (path: string) => basename(path) !== '.git' || !places.has(repositoryAt(path));
  const removed = [...pointers].filter((path) => !before.pointers.has(path) && leadsAway(path));
  for (const path of removed) remove(path);
  const disarmed = [...folders].filter((folder) => {
    if (before.folders.has(folder)) return false;
    // Git brings examples along, and runs none of them.
    const hooks = entriesOf(join(folder, 'hooks')).filter(({ name }) => !name.endsWith('.sample'));
    const places = ['config', 'hooks', ...hooks.map(({ name }) => join('hooks', name))].map((name) =>
      join(folder, name),
    );
    // One that lay behind other folders comes into sight when they go.
    const isOld = (path: string) => (lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0) < before.partialSince!;
    if (places.every(isOld)) return false;
    for (const { name } of hooks) remove(join(folder, 'hooks', name));
    return disarmSettings(join(folder, 'config')) || hooks.length > 0;
  });
  return [...removed, ...disarmed];
}

/** Where a `.git` that is no folder leads. */
function repositoryAt(pointer: string): string {
  if (!lstatSync(pointer).isFile()) return canonicalPath(pointer);
  const [, path = ''] = /^gitdir: (.*?)[\r\n]*$/s.exec(readFile(pointer).toString('utf8')) ?? [];
  return canonicalPath(resolve(dirname(pointer), path));
}

/** Another command may be exchanging the folder around it. */
const remove = (path: string) => inPlaceOf(path, (place) => rmSync(place, { recursive: true, force: true }));

/** The settings that say what a repository is, and where it comes from. */
const harmless =
  /^(?:core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|sparsecheckout)|extensions\.(?:objectformat|partialclone)|user\.(?:name|email)|init\.defaultbranch|remote\.(?:url|fetch|pushurl|promisor|partialclonefilter|tagopt)|branch\.(?:remote|merge|rebase)|submodule\.(?:url|active|branch)|pull\.(?:rebase|ff))$/;

function disarmSettings(path: string): boolean {
  if (!lstatSync(path).isFile()) {
    remove(path);
    return true;
  }
  const text = readFile(path).toString('utf8');
  let section = '';
  const lines = text.split(/\r?\n/);
  const kept = lines.filter((line) => {
    const header = /^\s*\[([\w-]+)(?:\s+"(?:[^"\\]|\\.)*")?\]\s*$/.exec(line);
    if (header) section = header[1]!.toLowerCase();
    const name = /^\s*([\w-]+)\s*(?:=.*[^\\]|=)?$/.exec(line)?.[1];
    return header || line.trim() === '' || (name && harmless.test(`${section}.${name.toLowerCase()}`));
  });
  if (kept.length === lines.length) return false;
  writeTextAtomic(path, kept.join('\n'));
  return true;
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return []; // gone again, or closed to us, and then to the user's Git as well
  }
}
