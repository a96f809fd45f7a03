import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { renameSync } from '../../../../platform/rename.js';
import { attemptEach } from '../../../../shared/values/attempt-each.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import type { AggregateRevision } from '../../../kernel/aggregate-revision.js';
import { writeJsonAtomic } from '../../../project-folder/atomic-files.js';
import { makeFolder, noteName } from '../../../project-folder/flush-names.js';
import { isText } from '../../../project-folder/outside-values.js';
import { readFile, writeNewFile } from '../../../project-folder/project-files.js';
import { resolveProjectEntry, resolveProjectPath, withForwardSlashes } from '../../../project-folder/project-paths.js';

/** Absolute paths. */
export interface VevaviFileMove {
  source: string;
  target: string;
}

/** A copy takes the place of a file, which is deleted after the commit. Absolute paths. */
export interface VevaviFileExchange {
  target: string;
  copyOf: string;
}

export type VevaviFileChange = VevaviFileMove | VevaviFileExchange;

export interface VevaviFileMovePlan {
  projectRoot: string;
  vevaviId: string;
  /** The revision that the canvas reaches when the change is committed. */
  toRevision: AggregateRevision;
}

/**
 * Files that move together with a change of rows. A journal in the project folder names them before the first one moves,
 * so that they find back when the process ends before the database has committed.
 */
export class VevaviFileMoves {
  readonly #plan: VevaviFileMovePlan;
  readonly #journals: { path: string; moves: VevaviFileMove[] }[] = [];

  constructor(plan: VevaviFileMovePlan) {
    this.#plan = plan;
  }

  /** Carries out the moves in their order. */
  apply(changes: readonly VevaviFileChange[]): void {
    if (changes.length === 0) return;
    const { projectRoot, vevaviId, toRevision } = this.#plan;
    const path = resolveProjectPath(projectRoot, `${journalFolder}/${journalPrefix}${randomUUID()}.json`);
    const moves: VevaviFileMove[] = [];
    this.#journals.push({ path, moves });
    for (const change of changes) moves.push(...('copyOf' in change ? exchangeMoves(path, change) : [change]));
    const journal = JSON.stringify({ vevaviId, toRevision, moves: relativeMoves(projectRoot, moves) });
    makeFolder(dirname(path));
    writeNewFile(path, journal);
    noteName(path);
    for (const move of moves) moveFile(move);
  }

  /** Call it after the commit of the database. */
  commit(): void {
    for (const { path } of this.#journals) finish(path);
  }

  /** Call it on the way out of a failure. That is the one that the caller must hear of, so this never throws. */
  rollback(): void {
    const { projectRoot, vevaviId } = this.#plan;
    for (const { path, moves } of this.#journals.toReversed()) moveBack({ projectRoot, path, vevaviId, moves });
  }
}

/**
 * Call it before any canvas is read: a card whose file is elsewhere would count as having lost it. Gives the places
 * where journals could not be read: these stay, and must be looked at again.
 */
export function recoverInterruptedFileMoves(input: {
  projectRoots: readonly string[];
  documentRevision: (vevaviId: string) => number | undefined;
}): { item: string; error: unknown }[] {
  const inJournals: { item: string; error: unknown }[] = [];
  const inProjects = attemptEach(input.projectRoots, (projectRoot) => {
    const failures = attemptEach(journalsIn(projectRoot), (path) => {
      const journal = readJournal(projectRoot, path);
      if (!journal) removeJournal(path);
      else if (isCommitted(journal, input.documentRevision)) finish(path);
      else moveBack({ ...journal, projectRoot, path });
    });
    inJournals.push(...failures);
  });
  return [...inProjects, ...inJournals];
}

const journalFolder = '.ambrel';
const journalPrefix = 'file-moves-';

interface FileMoveJournal {
  vevaviId: string;
  /** Absent once the change has failed: then the files go back, whatever the canvas has become since. */
  toRevision?: number;
  moves: readonly VevaviFileMove[];
}

function isCommitted(
  { vevaviId, toRevision }: FileMoveJournal,
  documentRevision: (vevaviId: string) => number | undefined,
): boolean {
  return toRevision !== undefined && (documentRevision(vevaviId) ?? -1) >= toRevision;
}

/** Makes the copy before the journal names it. So all that is left are moves, which can be taken back. */
function exchangeMoves(journalPath: string, { target, copyOf }: VevaviFileExchange): VevaviFileMove[] {
  const folder = exchangeFolder(journalPath);
  const [earlier, later] = [join(folder, randomUUID()), join(folder, randomUUID())];
  makeFolder(folder);
  writeNewFile(later, readFile(copyOf));
  return [...(existsSync(target) ? [{ source: target, target: earlier }] : []), { source: later, target }];
}

/**
 * The folder for what was exchanged. After a failure it stays: somebody may have written into a copy before it went
 * back there.
 */
function exchangeFolder(journalPath: string): string {
  return journalPath.replace(/\.json$/, '');
}

/**
 * Tells whether something is there, also a link that leads nowhere: that moves itself. Fails where nobody can tell, as
 * without the right to look.
 */
export function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    // Nothing can be below a file, or have a name that is too long.
    if (['ENOTDIR', 'ENAMETOOLONG'].includes((error as NodeJS.ErrnoException).code ?? '')) return false;
    throw error;
  }
}

function moveFile({ source, target }: VevaviFileMove): void {
  // A rename would replace the file without a word.
  if (isThere(target)) throw new Error(`A file already exists where "${basename(target)}" belongs`);
  makeFolder(dirname(target));
  renameSync(source, target);
  noteName(source);
  noteName(target);
}

function moveBack(journal: FileMoveJournal & { projectRoot: string; path: string }): void {
  const { projectRoot, path, vevaviId, moves } = journal;
  const displaced = rollbackFileMoves(moves);
  if (displaced.length === 0) {
    removeJournal(path);
    return;
  }
  try {
    writeJsonAtomic(path, { vevaviId, moves: relativeMoves(projectRoot, displaced) });
  } catch (error) {
    console.error(`Could not note which files of Vevavi ${vevaviId} are still to be moved back`, error);
  }
}

/** Tries every move; answers those whose files cannot go back now, for the next start. */
function rollbackFileMoves(moves: readonly VevaviFileMove[]): VevaviFileMove[] {
  const displaced: VevaviFileMove[] = [];
  // The newest first, since a file may have taken the place of another.
  for (const move of moves.toReversed()) {
    const { source, target } = move;
    try {
      if (!isThere(target)) continue;
      if (!isThere(source)) moveFile({ source: target, target: source });
      // Another file is there. It may be one that should have gone back before; otherwise this one never moved.
      else if (displaced.some((other) => other.target === source)) displaced.unshift(move);
    } catch (error) {
      console.error(`Could not move "${basename(source)}" back to its place; the next start tries again`, error);
      displaced.unshift(move);
    }
  }
  return displaced;
}

function journalsIn(projectRoot: string): string[] {
  const folder = join(projectRoot, journalFolder);
  // The project may be on a drive that is not connected. Whoever opens it will hear of that.
  if (!isThere(folder)) return [];
  // The project may come from somebody else: the start would wait for ever at a pipe or at a link to a device.
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.startsWith(journalPrefix) && entry.name.endsWith('.json'))
    .map(({ name }) => join(folder, name));
}

/**
 * Undefined when the process ended while it wrote the journal, which was before the first move. Fails when the journal
 * cannot be read now: it may name files that have moved.
 */
function readJournal(projectRoot: string, path: string): FileMoveJournal | undefined {
  const journal = parseJson(readFile(path).toString());
  if (!isRecord(journal) || !isText(journal.vevaviId) || !Array.isArray(journal.moves)) return undefined;
  try {
    const { vevaviId, toRevision } = journal;
    const moves = journal.moves.map(({ source, target }) => ({
      source: resolveProjectEntry(projectRoot, String(source)),
      target: resolveProjectEntry(projectRoot, String(target)),
    }));
    return { vevaviId, ...(typeof toRevision === 'number' && { toRevision }), moves };
  } catch {
    return undefined;
  }
}

/** Relative, because the project folder may have moved; and what it holds may come from somebody else. */
function relativeMoves(projectRoot: string, moves: readonly VevaviFileMove[]): VevaviFileMove[] {
  const relativeEntry = (path: string) => {
    const entry = withForwardSlashes(relative(resolve(projectRoot), resolve(path)));
    // Fails when it lies elsewhere. What moves may itself be a link.
    resolveProjectEntry(projectRoot, entry);
    return entry;
  };
  return moves.map(({ source, target }) => ({ source: relativeEntry(source), target: relativeEntry(target) }));
}

function finish(journalPath: string): void {
  removeJournal(journalPath);
  try {
    rmSync(exchangeFolder(journalPath), { recursive: true, force: true });
  } catch {
    // Locked: nobody looks for it there, and its content is kept elsewhere.
  }
}

function removeJournal(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The next start finds out by the revision, or by the files themselves, that nothing is left to do.
  }
}
