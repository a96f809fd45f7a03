import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * Folders that do not answer, as on a network drive whose server is gone. Whoever looked into one would wait for ever, and
 * with it the whole process: most looks are synchronous, the others share four threads. So they count as away until they
 * answer: Node.js finds nothing below them, as with a drive that is not connected.
 */
const silent = new Set<string>();

/** Folders that may fall silent at any time, each with the number of its drive once that is known. */
let watched = new Map<string, number | undefined>();
let watcher: FolderWatcher | undefined;
/** How long the answer of each drive counts, at most until the end of the turn in which somebody has asked. */
const trustedUntilMs = new Map<number, number>();
/** Nobody asks again before this many times as long has passed as the last answer has taken. */
const trust = 10;

/** Where each drive begins. Who looks there waits as well. */
const tops = new Map<number, string>();

export interface FolderAnswer {
  drive: number;
  /** The folder in which the drive begins. */
  top: string;
}

export interface FolderWatcher {
  /** Never away while this process runs. */
  ownDrive: number;
  /** Gives nothing where the folder does not answer. */
  ask(folder: string): FolderAnswer | undefined;
  /** Called when folders have fallen silent, in the middle of the look that has shown it. */
  onSilent(): void;
}

/**
 * Whoever looks into one of these folders first has it asked whether it answers. Where it does not, all folders on its drive are
 * silent.
 */
export function watchFolders(folders: readonly string[], folderWatcher: FolderWatcher): void {
  watched = new Map(folders.map((folder) => [folder, watched.get(folder)]));
  watcher = folderWatcher;
  guardWhereNeeded();
}

export const hasSilentFolders = (): boolean => silent.size > 0;

export const listSilentFolders = (): string[] => [...silent];

function isSilent(path: string | undefined): boolean {
  if (path === undefined) return false;
  const place = resolve(path);
  const isAround = (folder: string) => place === folder || place.startsWith(folder + sep);
  for (const folder of silent) if (isAround(folder)) return true;
  for (const [folder, drive] of watched) if (isAround(folder)) return !isAnswering(folder, drive);
  return false;
}

function isAnswering(folder: string, drive: number | undefined): boolean {
  if (!watcher || drive === watcher.ownDrive) return true;
  if (drive !== undefined && performance.now() < (trustedUntilMs.get(drive) ?? 0)) return true;
  const askedMs = performance.now();
  const answer = watcher.ask(folder);
  if (answer === undefined) {
    for (const [other, itsDrive] of watched) if (itsDrive === drive) silent.add(other);
    const top = drive === undefined ? undefined : tops.get(drive);
    if (top) silent.add(top);
    watcher.onSilent();
    return false;
  }
  // A folder that is not there yet lies on no drive.
  watched.set(folder, answer.drive || undefined);
  if (answer.drive) tops.set(answer.drive, answer.top);
  const nowMs = performance.now();
  trustedUntilMs.set(answer.drive, nowMs + trust * (nowMs - askedMs));
  setImmediate(() => trustedUntilMs.delete(answer.drive));
  return true;
}

export function setSilent(folder: string, isSilent: boolean): void {
  if (isSilent) silent.add(resolve(folder));
  else silent.delete(resolve(folder));
  guardWhereNeeded();
}

/** Takes over what another process has found out. */
export function setSilentFolders(folders: readonly string[]): void {
  silent.clear();
  for (const folder of folders) silent.add(folder);
  guardWhereNeeded();
}

const guardWhereNeeded = () => guardFileSystem(silent.size + watched.size > 0);

type FileFunction = (...given: unknown[]) => unknown;

/** The functions that take paths. Each has a synchronous twin, and one that gives a promise. */
const withOnePath =
  'access appendFile chmod exists lstat mkdir mkdtemp open opendir readFile readdir readlink realpath rm rmdir stat truncate unlink utimes writeFile';
const withTwoPaths = 'copyFile cp link rename symlink';
const pathCounts = [
  ...withOnePath.split(' ').map((name) => [name, 1] as const),
  ...withTwoPaths.split(' ').map((name) => [name, 2] as const),
];

/** Puts the original functions back. */
let endGuard: (() => void)[] = [];

/** Only while a folder is silent: otherwise nobody has to pay for the question. */
function guardFileSystem(isWanted: boolean): void {
  if (isWanted === endGuard.length > 0) return;
  for (const end of endGuard) end();
  endGuard = [];
  if (isWanted) {
    for (const [name, count] of pathCounts) {
      guard(fs, `${name}Sync`, count, answerAtOnce);
      guard(fs, name, count, (call, given) => {
        const done = given.at(-1) as FileFunction;
        if (call === 'exists') process.nextTick(done, false);
        else process.nextTick(done, missing(call, given) ?? null);
      });
      guard(fs.promises, name, count, async (call, given) => answerAtOnce(call, given));
    }
  }
  syncBuiltinESMExports();
}

function guard(owner: object, name: string, pathCount: number, answer: typeof answerAtOnce): void {
  const functions = owner as Record<string, FileFunction & { native?: FileFunction }>;
  const original = functions[name];
  if (!original) return;
  const guarded =
    (call: FileFunction): FileFunction =>
    (...given) =>
      given.slice(0, pathCount).some((path) => isSilent(pathOf(path))) ? answer(name, given) : call(...given);
  functions[name] = Object.assign(guarded(original), original.native && { native: guarded(original.native) });
  endGuard.push(() => {
    functions[name] = original;
  });
}

function answerAtOnce(call: string, given: readonly unknown[]): unknown {
  if (call === 'existsSync') return false;
  const failure = missing(call, given);
  if (failure) throw failure;
  return undefined;
}

/** Nothing for those who have said that they expect no failure. */
function missing(call: string, [place, options]: readonly unknown[]): Error | undefined {
  const { throwIfNoEntry, force } = (options ?? {}) as { throwIfNoEntry?: boolean; force?: boolean };
  if (throwIfNoEntry === false || force) return undefined;
  const path = pathOf(place);
  const syscall = call.replace(/Sync$/, '');
  const message = `ENOENT: the folder does not answer, ${syscall} '${path}'`;
  return Object.assign(new Error(message), { code: 'ENOENT', syscall, path });
}

/** Files that are open already have a number, and are left to whoever has them. */
function pathOf(place: unknown): string | undefined {
  if (place instanceof URL) return fileURLToPath(place);
  return typeof place === 'string' || Buffer.isBuffer(place) ? place.toString() : undefined;
}
