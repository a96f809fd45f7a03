/*
 * Works out new names for canvas folders and node files without changing disk or database. Each
 * project is held against its folder on the way, and the first mismatch throws, so a returned plan
 * covers projects that passed. Names come from a `FreeNames` per folder: it starts with everything
 * listed there, gives up the names that are to be replaced, and only then hands out new ones. The
 * migration and the projection carry out the resulting pairs of `from` and `to`.
 */
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { extname, join, posix, resolve } from 'node:path';
import { numberedNames, safeVevaviDirectoryLeaf } from '../../../platform/file-names.js';
import { isNativePathInside } from '../../../platform/native-path.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { nodeFileStem } from '../../project-folder/node-file-places.js';
import { vevaviesFolder } from '../../project-folder/project-folders.js';
import { resolveProjectEntry, withForwardSlashes } from '../../project-folder/project-paths.js';

/** A file in the folder of its canvas. */
export interface ReadableNodeMove {
  nodeId: string;
  /**
   * A bare file name without a slash, because files in subfolders are not planned.
   */
  from: string;
  /**
   * Differs from `from`, if only in letter case, since equal pairs are dropped.
   */
  to: string;
}

/** The folder of a canvas, relative to that of the project; it may stay where it is. */
export interface ReadableVevaviMove {
  vevaviId: string;
  title: string;
  from: string;
  to: string;
  /**
   * Empty when only the folder moves, or when nothing of this canvas changes.
   */
  nodes: ReadableNodeMove[];
}

/**
 * Holds plain JSON values only, because the journal writes it to disk and reads it back after a
 * crash. It lists canvases that stay as well as those that move.
 */
export interface ReadableProjectMove {
  projectId: string;
  projectRoot: string;
  canvases: ReadableVevaviMove[];
}

/**
 * Which canvas folders and card files of older releases are to be called like their titles. Nothing is changed. Fails when
 * any project is not as its rows say.
 */
export function planReadableProjectPaths(database: SQLiteConnection): ReadableProjectMove[] {
  const sql = new SQLiteStatements(database);
  // The filter comes after `planProject`, so a project with nothing to rename is still checked and
  // can still make the plan fail.
  const projects = sql
    .rows<{ projectId: string; path: string }>(
      `SELECT projects.id AS projectId, canonical_path AS path
       FROM projects JOIN project_folder_bindings ON project_id = projects.id
       ORDER BY projects.created_at, projects.id`,
    )
    .map(({ projectId, path }) => planProject(sql, projectId, resolve(path)))
    .filter(({ canvases }) => canvases.some(({ from, to, nodes }) => from !== to || nodes.length > 0));
  validateProjectTargets(projects.map(({ projectRoot }) => projectRoot));
  return projects;
}

interface StoredVevavi {
  vevaviId: string;
  title: string;
  directory: string;
}

function planProject(sql: SQLiteStatements, projectId: string, projectRoot: string): ReadableProjectMove {
  if (!existsSync(projectRoot)) throw new Error(`Project directory does not exist: ${projectRoot}`);
  assertPlainPath(projectRoot, 'directory');
  const canvases = sql
    .rows<StoredVevavi>(
      `SELECT id AS vevaviId, title, directory_path AS directory FROM canvases
       WHERE project_id = ? AND directory_path IS NOT NULL ORDER BY created_at, id`,
      projectId,
    )
    .map((vevavi) => ({ ...vevavi, directory: withForwardSlashes(vevavi.directory) }));
  // Folders that belong to no canvas stay occupied, so no canvas is given their names.
  const names = new FreeNames(listFolder(join(projectRoot, vevaviesFolder)));
  const directories = new Set<string>();
  for (const { directory } of canvases) {
    if (directories.has(directory)) throw new Error(`Duplicate Project Vevavi directory: ${directory}`);
    directories.add(directory);
    const path = resolveStoredPath(projectRoot, directory);
    if (!existsSync(path)) throw new Error(`Vevavi directory does not exist: ${path}`);
    assertPlainPath(path, 'directory');
    // All names that canvases have are given out anew, so that the older of two gets the one that both want.
    if (posix.dirname(directory) === vevaviesFolder) names.free(posix.basename(directory));
  }
  // All names are freed before the first is taken. Of two canvases titled Storks, the one created
  // first gets the first free name and the other the next that `numberedNames` offers.
  return {
    projectId,
    projectRoot,
    canvases: canvases.map(({ vevaviId, title, directory }) => ({
      vevaviId,
      title,
      from: directory,
      to: `${vevaviesFolder}/${names.take(safeVevaviDirectoryLeaf(title))}`,
      nodes: planNodes(sql, vevaviId, resolveStoredPath(projectRoot, directory)),
    })),
  };
}

interface StoredNodeFile {
  nodeId: string;
  title: string | null;
  file: string;
}

/**
 * Trashed nodes are left out and keep their file names, which therefore stay occupied for the
 * others.
 */
function planNodes(sql: SQLiteStatements, vevaviId: string, vevaviRoot: string): ReadableNodeMove[] {
  const candidates = sql
    .rows<StoredNodeFile>(
      `SELECT id AS nodeId, data_json ->> '$.title' AS title, file_path AS file FROM vevavi_nodes
       WHERE vevavi_id = ? AND file_path IS NOT NULL AND trashed_at IS NULL ORDER BY rowid`,
      vevaviId,
    )
    .filter(hasMachineMadeName);
  const names = new FreeNames(listFolder(vevaviRoot));
  // A candidate may be given its own name again, which the last filter then drops. Without freeing
  // it first, it would be pushed on to another name.
  for (const { file } of candidates) {
    const path = resolveStoredPath(vevaviRoot, file);
    if (!existsSync(path)) throw new Error(`Readable-path migration Node file does not exist: ${path}`);
    assertPlainPath(path, 'file');
    names.free(file);
  }
  return candidates
    .map(({ nodeId, title, file }) => ({
      nodeId,
      from: file,
      to: names.take(nodeFileStem(String(title ?? '')), extname(file) || '.bin'),
    }))
    .filter(({ from, to }) => from !== to);
}

/** Earlier releases put the beginning of the card's id behind its title. */
function hasMachineMadeName({ nodeId, file }: StoredNodeFile): boolean {
  // The id 1a2b3c4d-5e6f becomes 1a2b3c4d, so `node-1a2b3c4d.png` matches and `heron.png` does
  // not. An id without letters or digits must not match, or any name ending in a hyphen would.
  const compactId = nodeId.replace(/[^\da-z]/gi, '').slice(0, 8);
  const isInVevaviRoot = !withForwardSlashes(file).includes('/');
  return isInVevaviRoot && compactId !== '' && posix.basename(file, extname(file)).endsWith(`-${compactId}`);
}

/** Names of one folder. Most file systems take two that differ only in letter case for one. */
class FreeNames {
  readonly #occupied: Set<string>;

  constructor(names: readonly string[]) {
    this.#occupied = new Set(names.map(comparableName));
  }

  free(name: string): void {
    this.#occupied.delete(comparableName(name));
  }

  /**
   * Reserves the name as it returns it, so two calls with the same stem never get the same name.
   */
  take(stem: string, extension = ''): string {
    for (const name of numberedNames(stem, extension)) {
      if (this.#occupied.has(comparableName(name))) continue;
      this.#occupied.add(comparableName(name));
      return name;
    }
    throw new Error(`Could not allocate a readable path for ${stem}`);
  }
}

/**
 * `Heron.png` and `heron.png` compare equal, and so do an accented letter written as one character
 * and as letter plus accent.
 */
function comparableName(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

function listFolder(path: string): string[] {
  if (!existsSync(path)) return [];
  assertPlainPath(path, 'directory');
  return readdirSync(path);
}

export function resolveStoredPath(root: string, stored: string): string {
  try {
    return resolveProjectEntry(root, stored);
  } catch (cause) {
    throw new Error(`Readable-path migration relative path is invalid: ${stored}`, { cause });
  }
}

/**
 * `lstatSync` does not follow links, so a link fails even when it points to the right kind. A
 * missing path fails too.
 */
export function assertPlainPath(path: string, kind: 'file' | 'directory'): void {
  const status = lstatSync(path, { throwIfNoEntry: false });
  const isPlain = kind === 'file' ? status?.isFile() : status?.isDirectory();
  if (!isPlain) throw new Error(`Readable-path migration path is not a regular ${kind}: ${path}`);
}

/** The files of one project could otherwise move while those of another are looked for. */
function validateProjectTargets(projectRoots: readonly string[]): void {
  // The path of an outer folder is the beginning of those inside it and sorts before them, so each
  // root is compared only with later ones.
  const sorted = projectRoots.toSorted();
  const outer = sorted.find((root, index) => sorted.slice(index + 1).some((other) => isNativePathInside(root, other)));
  if (outer !== undefined) throw new Error(`Readable-path migration Project targets overlap: ${outer}`);
}
