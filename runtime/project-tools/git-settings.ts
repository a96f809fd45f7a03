import { chmodSync, lstatSync, readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';
import { attemptEach } from '../../shared/values/attempt-each.js';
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
  /** What was come upon that holds a project, which the user may have removed and open again. */
  projects: ReadonlySet<string>;
  /** When they were looked for, in epoch milliseconds. */
  time: number;
  /** Whether there were more folders than were looked into. */
  isPart: boolean;
}

/** Repositories are looked for in no more folders, the outer ones first. */
const mostFolders = 2_000;
/** A program must not hide one behind those that it makes. */
const mostNewFolders = 50_000;

export function findRepositories(roots: readonly string[], before?: Repositories): Repositories {
  // The file system counts parts of a millisecond, and what was written in this one is there already.
  const time = Date.now() + 1;
  const limit = before && !before.isPart ? mostNewFolders : mostFolders;
  const folders = new Set<string>();
  const pointers = new Set<string>();
  const projects = new Set<string>();
  const waiting = new Set(roots);
  for (const folder of waiting) {
    // Git needs less to find its settings than we do.
    if (before && !isOlder(folder, before.time)) openToOwner(folder);
    const entries = entriesOf(folder);
    const isRepository = settingsAndContent.every((name) => entries.some((entry) => entry.name === name));
    if (isRepository) folders.add(folder);
    for (const entry of entries) {
      const path = join(folder, entry.name);
      const isLookedInto = isRepository ? ownFolders.includes(entry.name) : !otherFolders.includes(entry.name);
      const isFound = waiting.size < limit || entry.name === '.git';
      if (entry.name === '.ambrel' && entry.isDirectory()) projects.add(folder);
      if (entry.isDirectory() && isLookedInto && isFound) waiting.add(path);
      else if (pointerNames.includes(entry.name) && !entry.isDirectory()) pointers.add(path);
    }
  }
  return { folders, pointers, projects, time, isPart: waiting.size >= limit };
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
  const { folders, pointers } = findRepositories(roots, before);
  const places = new Set([...folders].map(canonicalPath));
  // What lay behind other folders comes into sight when they go.
  const isOld = (path: string) => before.isPart && isOlder(path, before.time);
  const disarmed: string[] = [];
  const [failure] = attemptEach([...pointers, ...folders], (path) => {
    if (before.pointers.has(path) || before.folders.has(path)) return;
    if (folders.has(path)) {
      if (disarmRepository(path, isOld)) disarmed.push(path);
    } else if (!isOld(path) && (basename(path) !== '.git' || !places.has(repositoryAt(path)))) {
      // Settings elsewhere were not looked at, such as those in the home of the program.
      remove(path);
      disarmed.push(path);
    }
  });
  if (failure) throw failure.error;
  return disarmed;
}

function disarmRepository(folder: string, isOld: (path: string) => boolean): boolean {
  const [settings, hooks] = [join(folder, 'config'), join(folder, 'hooks')] as const;
  const status = lstatSync(hooks, { throwIfNoEntry: false });
  if (status && !status.isDirectory()) remove(hooks);
  // Git brings examples along, and runs none of them.
  const names = entriesOf(hooks).flatMap(({ name }) => (name.endsWith('.sample') ? [] : [name]));
  const programs = names.map((name) => join(hooks, name));
  if ([settings, hooks, ...programs].every(isOld)) return false;
  for (const place of [folder, hooks, settings]) openToOwner(place);
  for (const program of programs) remove(program);
  return disarmSettings(settings) || programs.length > 0;
}

/** Where a `.git` that is no folder leads. */
function repositoryAt(pointer: string): string {
  const status = lstatSync(pointer);
  if (!status.isFile() || status.size > longestPointer) return canonicalPath(pointer);
  openToOwner(pointer);
  const [, path = ''] = /^gitdir: (.*?)[\r\n]*$/s.exec(readFile(pointer).toString('utf8')) ?? [];
  return canonicalPath(resolve(dirname(pointer), path));
}

const longestPointer = 10_000;
const longestSettings = 1_000_000;

const isOlder = (path: string, time: number) => (lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0) < time;

/** Gives back the rights that a program may have taken away from us. */
function openToOwner(path: string): void {
  const status = lstatSync(path, { throwIfNoEntry: false });
  const rights = status?.isDirectory() ? 0o700 : 0o600;
  if (!status || status.isSymbolicLink() || (status.mode & rights) === rights) return;
  try {
    inPlaceOf(path, (place) => chmodSync(place, (status.mode & 0o777) | rights));
  } catch {
    // It belongs to somebody else, whose settings Git does not take.
  }
}

/** Another command may be exchanging the folder around it. */
const remove = (path: string) => inPlaceOf(path, (place) => rmSync(place, { recursive: true, force: true }));

/** The settings that say what a repository is, and where it comes from. */
const harmless =
  /^(?:core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol|sparsecheckout)|extensions\.(?:objectformat|partialclone)|user\.(?:name|email)|init\.defaultbranch|remote\.(?:url|fetch|pushurl|promisor|partialclonefilter|tagopt)|branch\.(?:remote|merge|rebase)|submodule\.(?:url|active|branch)|pull\.(?:rebase|ff))$/;

function disarmSettings(path: string): boolean {
  const status = lstatSync(path);
  if (!status.isFile() || status.size > longestSettings) {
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
