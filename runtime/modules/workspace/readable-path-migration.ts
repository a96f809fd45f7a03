import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { renameSync } from '../../../platform/rename.js';
import { type SQLiteConnection, withImmediateTransaction } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import { copyFile, readFile } from '../../project-folder/project-files.js';
import { vevaviesFolder } from '../../project-folder/project-folders.js';
import { planReadableProjectPaths, type ReadableProjectMove, resolveStoredPath } from './readable-path-plan.js';
import {
  applyReadablePathDatabaseProjection,
  listTransformedFiles,
  transformReadableProjectFolder,
  verifyReadableDatabaseProjection,
  verifyReadableProjectFolder,
} from './readable-path-projection.js';

/**
 * Gives the canvas folders and card files of older releases readable names, one project after the other. The workspace must
 * be nobody else's meanwhile. A project whose names cannot be changed stays as it was, and ends the migration. Meant for an
 * upgrade that the user has asked for: no step calls it, because names of folders may be known to other programs.
 */
export function migrateReadableProjectPaths(
  database: SQLiteConnection,
  { onStage }: { onStage?(stage: number): void } = {},
): { projects: number; canvases: number; nodes: number } {
  finishInterruptedMoves(database);
  const projects = planReadableProjectPaths(database);
  for (const project of projects) carryOut(database, project, onStage);
  return verifyReadableDatabaseProjection(database, projects);
}

/** Ends what a crash has cut off. Before the database named the new places, everything goes back. */
export function finishInterruptedMoves(database: SQLiteConnection): void {
  const sql = new SQLiteStatements(database);
  for (const projectRoot of sql.values('SELECT canonical_path FROM project_folder_bindings')) {
    const path = join(journalFolder(projectRoot), journalName);
    if (!existsSync(path)) continue;
    const { project, stage } = JSON.parse(readFile(path).toString()) as MoveJournal;
    // The folder may have moved since.
    const here = { ...project, projectRoot };
    if (!isCommitted(sql, here)) takeBack(here, stage);
    rmSync(journalFolder(projectRoot), { recursive: true });
  }
}

function carryOut(database: SQLiteConnection, project: ReadableProjectMove, onStage?: (stage: number) => void): void {
  const folder = journalFolder(project.projectRoot);
  const turns = listTurns(project);
  let stage = 0;
  const enter = (next: number) => {
    writeJsonAtomic(join(folder, journalName), { project, stage: next } satisfies MoveJournal);
    stage = next;
    onStage?.(next);
  };
  try {
    for (const [turn, renames] of turns.entries()) {
      enter(turn);
      for (const rename of renames) moveToFreePlace(rename);
    }
    keepCopies(project);
    enter(turns.length);
    withImmediateTransaction(database, () => {
      applyReadablePathDatabaseProjection(database, project);
      verifyReadableDatabaseProjection(database, [project]);
      transformReadableProjectFolder(project);
      verifyReadableProjectFolder(project);
    });
  } catch (error) {
    takeBack(project, stage);
    rmSync(folder, { recursive: true });
    throw error;
  }
  rmSync(folder, { recursive: true });
}

/** Lies in the project folder from before the first file moves until everything names the new places. */
interface MoveJournal {
  project: ReadableProjectMove;
  /** The turn of renames that has begun; after the last one, the files that name others are being changed. */
  stage: number;
}

const journalName = 'journal.json';

function journalFolder(projectRoot: string): string {
  return resolveStoredPath(projectRoot, '.ambrel/readable-paths');
}

interface Rename {
  source: string;
  target: string;
}

const waitingPrefix = '.ambrel-readable-';

/** A rename would replace a file without a word. */
function moveToFreePlace({ source, target }: Rename): void {
  if (existsSync(target)) throw new Error(`Readable-path migration target is occupied: ${target}`);
  mkdirSync(dirname(target), { recursive: true });
  renameSync(source, target);
}

/**
 * Files may change places, and a name may differ in letter case alone. So all of them leave for a name of their own first.
 * Within a turn no target is the source of another, so that it can be taken back wherever a crash has cut it off.
 */
function listTurns({ projectRoot, canvases }: ReadableProjectMove): Rename[][] {
  const files = canvases.flatMap(({ from, nodes }) =>
    nodes.map((node, index) => ({
      source: resolveStoredPath(projectRoot, `${from}/${node.from}`),
      waiting: resolveStoredPath(projectRoot, `${from}/${waitingPrefix}${index}`),
      target: resolveStoredPath(projectRoot, `${from}/${node.to}`),
    })),
  );
  const folders = canvases.flatMap(({ from, to }, index) =>
    from === to
      ? []
      : {
          source: resolveStoredPath(projectRoot, from),
          waiting: resolveStoredPath(projectRoot, `${vevaviesFolder}/${waitingPrefix}${index}`),
          target: resolveStoredPath(projectRoot, to),
        },
  );
  return [files, folders].flatMap((moves) => [
    moves.map(({ source, waiting }) => ({ source, target: waiting })),
    moves.map(({ waiting, target }) => ({ source: waiting, target })),
  ]);
}

function keepCopies(project: ReadableProjectMove): void {
  for (const { path, copy } of listCopies(project)) if (existsSync(path)) copyFile(path, copy);
}

function listCopies(project: ReadableProjectMove): { path: string; copy: string }[] {
  const folder = journalFolder(project.projectRoot);
  return listTransformedFiles(project).map((path, index) => ({ path, copy: join(folder, `file-${index}`) }));
}

/** Takes everything back from the stage that has begun, however far it came. */
function takeBack(project: ReadableProjectMove, stage: number): void {
  const turns = listTurns(project);
  if (stage === turns.length) {
    for (const { path, copy } of listCopies(project)) {
      if (!existsSync(copy)) continue;
      // A journal of the checkpoint would be applied to the copy.
      rmSync(`${path}-journal`, { force: true });
      renameSync(copy, path);
    }
  }
  for (const renames of turns.slice(0, stage + 1).toReversed()) {
    for (const { source, target } of renames) if (!existsSync(source) && existsSync(target)) renameSync(target, source);
  }
  const stranded = turns.flat().find(({ target }) => target.includes(waitingPrefix) && existsSync(target));
  // The journal stays, so that the next try finds it.
  if (stranded) throw new Error(`Readable-path migration cannot move back to an occupied place: ${stranded.source}`);
}

function isCommitted(sql: SQLiteStatements, { canvases }: ReadableProjectMove): boolean {
  return canvases.some(
    ({ vevaviId, from, to, nodes }) =>
      (from !== to && sql.value('SELECT directory_path FROM canvases WHERE id = ?', vevaviId) === to) ||
      nodes.some((node) => sql.value('SELECT file_path FROM vevavi_nodes WHERE id = ?', node.nodeId) === node.to),
  );
}
