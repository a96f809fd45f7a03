import { existsSync } from 'node:fs';
import { basename, join, posix } from 'node:path';
import { readStoredJson } from '../../infrastructure/sqlite/damaged-values.js';
import type { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { canonicalProjectRoot } from '../../project-folder/project-paths.js';
import {
  rewriteStoredPathsInJson,
  rewriteVevaviAbsolutePath,
  rewriteVevaviProjectRelativePath,
  type StoredPathRewriter,
} from '../../project-folder/workspace-path-rewriter.js';

export interface VevaviFolderMove {
  projectId: string;
  projectRoot: string;
  sourceDirectory: string;
  targetDirectory: string;
  timestamp: string;
}

/** Where stored JSON may hold paths into a canvas folder. Any canvas of the project may point into that of another. */
const jsonColumns = [
  {
    table: 'vevavi_nodes',
    key: 'id',
    column: 'data_json',
    ofProject: 'vevavi_id IN (SELECT id FROM canvases WHERE project_id = ?)',
  },
  {
    table: 'vevavi_revisions',
    key: 'id',
    column: 'snapshot_json',
    ofProject: 'vevavi_id IN (SELECT id FROM canvases WHERE project_id = ?)',
  },
  {
    table: 'artifact_versions',
    key: 'item_id',
    column: 'item_json',
    ofProject: 'session_id IN (SELECT id FROM sessions WHERE project_id = ?)',
  },
] as const;

/** Lets every stored path into a folder of the project that has moved follow it. */
export function rewriteStoredVevaviPaths(sql: SQLiteStatements, move: VevaviFolderMove): void {
  rewriteStoredPaths(sql, rewriteFor(move));
}

/**
 * Rewrites the folder of a whole project. `isAlone` is false where another project lies at its earlier place by now, whose
 * files stay there.
 */
export function rewriteProjectRoot(
  sql: SQLiteStatements,
  move: { projectId: string; sourceRoot: string; targetRoot: string; timestamp: string; isAlone?: boolean },
): void {
  const { projectId, sourceRoot, targetRoot, timestamp, isAlone = true } = move;
  const rewrite = { sourceDirectory: '', targetDirectory: '', sourceRoot, targetRoot };
  rewriteStoredPaths(sql, {
    projectId,
    timestamp,
    isAlone,
    movedRoot: sourceRoot,
    mention: searchableName(basename(sourceRoot)),
    rewriter: { absolute: (path) => rewriteVevaviAbsolutePath(path, rewrite), relative: (path) => path },
  });
}

/** Lets the libraries go on reading what lies in a folder whose canvas was deleted. */
export function rewriteVevaviReplicas(sql: SQLiteStatements, move: VevaviFolderMove): void {
  rewriteReplicas(sql, rewriteFor(move));
}

function rewriteFor(move: VevaviFolderMove): StoredPathsRewrite {
  const { sourceDirectory, targetDirectory } = move;
  // Stored paths are real ones, also when the project was reached through a link.
  const projectRoot = canonicalProjectRoot(move.projectRoot);
  const sourceRoot = join(projectRoot, sourceDirectory);
  const rewrite = { sourceDirectory, targetDirectory, sourceRoot, targetRoot: join(projectRoot, targetDirectory) };
  return {
    ...move,
    movedRoot: sourceRoot,
    mention: searchableName(posix.basename(sourceDirectory)),
    rewriter: {
      absolute: (path) => rewriteVevaviAbsolutePath(path, rewrite),
      relative: (path) => rewriteVevaviProjectRelativePath(path, rewrite),
    },
  };
}

export interface StoredPathsRewrite {
  projectId: string;
  /** The folder that holds all that has moved. */
  movedRoot: string;
  /** False when it holds files of other projects, too, which have not moved. */
  isAlone?: boolean;
  /** A text that every JSON with a path to be changed contains; empty when there is none. */
  mention: string;
  rewriter: StoredPathRewriter;
  timestamp: string;
}

/** Rewrites the paths in the workspace, or in the checkpoint of a project, which has not all of the tables. */
export function rewriteStoredPaths(sql: SQLiteStatements, rewrite: StoredPathsRewrite): void {
  const tables = new Set(sql.values("SELECT name FROM sqlite_schema WHERE type = 'table'"));
  for (const place of jsonColumns) if (tables.has(place.table)) rewriteJson(sql, place, rewrite);
  if (tables.has('asset_fabric_replicas')) rewriteReplicas(sql, rewrite);
  if (tables.has('project_artifact_deliveries')) rewriteDeliveries(sql, rewrite);
}

function rewriteJson(
  sql: SQLiteStatements,
  { table, key, column, ofProject }: (typeof jsonColumns)[number],
  { projectId, mention, rewriter }: StoredPathsRewrite,
) {
  const ids = sql.values(
    `SELECT ${key} FROM ${table} WHERE ${ofProject} AND instr(${column}, ?) > 0`,
    projectId,
    mention,
  );
  for (const id of ids) {
    const stored = sql.value(`SELECT ${column} FROM ${table} WHERE ${key} = ?`, id)!;
    const value = readStoredJson(stored, { table, column, id });
    const json = value === undefined ? stored : rewriteStoredPathsInJson(stored, rewriter);
    if (json !== stored) sql.change(`UPDATE ${table} SET ${column} = ? WHERE ${key} = ?`, json, id);
  }
}

/**
 * Most rows never mention the folder, and an undo entry may have megabytes. Empty, which is in every text, where a path
 * may spell the name otherwise: in JSON with characters escaped, on Windows in other letter case.
 */
function searchableName(folderName: string): string {
  const isSpelledAlike = process.platform !== 'win32' && JSON.stringify(folderName) === `"${folderName}"`;
  return isSpelledAlike ? folderName : '';
}

/**
 * Files that a project has in its own folder: of its canvases, delivered there, brought in by its conversations, or left by
 * canvases that are gone.
 */
const ofProjectFolder = `(
  connector_id IN (
    SELECT 'vevavi.workspace:' || id FROM canvases WHERE project_id = ?
    UNION SELECT 'project.workspace:' || id FROM project_folder_bindings WHERE project_id = ?
  ) OR connector_id NOT LIKE '%.workspace:%' AND version_id IN (
    SELECT version_id FROM asset_fabric_ingests JOIN sessions ON sessions.id = session_id WHERE project_id = ?
  ) OR version_id IN (
    SELECT version_id FROM project_artifact_deliveries WHERE project_id = ?
      AND relative_path = replace(substr(runtime_locator, length(?) + 2), char(92), '/')
  )
)`;

/** Files in the folder may belong to assets of any project. */
function rewriteReplicas(
  sql: SQLiteStatements,
  { projectId, movedRoot, isAlone = true, rewriter, timestamp }: StoredPathsRewrite,
) {
  // Replicas are found by row number: then SQLite reads the index of the locators alone, not the table.
  const replicas = sql.rows<{ rowid: number; locator: string; hasMoved: number }>(
    `SELECT rowid, runtime_locator AS locator, ${isAlone ? 'TRUE' : ofProjectFolder} AS hasMoved FROM asset_fabric_replicas
     WHERE substr(runtime_locator, 1, length(?)) = ? COLLATE NOCASE`,
    ...(isAlone ? [] : [projectId, projectId, projectId, projectId, movedRoot]),
    movedRoot,
    movedRoot,
  );
  for (const { rowid, locator, hasMoved } of replicas) {
    const next = rewriter.absolute(locator);
    if (next === locator) continue;
    // Nothing says to whom the copies belong that cards keep, but there is only one of each.
    if (!hasMoved && (existsSync(locator) || !existsSync(next))) continue;
    // One file is recorded once for a version. Where the new place has been recorded already, the old one is no more.
    const isMoved = sql.change(
      'UPDATE OR IGNORE asset_fabric_replicas SET runtime_locator = ?, updated_at = ? WHERE rowid = ?',
      next,
      timestamp,
      rowid,
    );
    if (!isMoved) sql.change('DELETE FROM asset_fabric_replicas WHERE rowid = ?', rowid);
  }
}

function rewriteDeliveries(sql: SQLiteStatements, { projectId, rewriter, timestamp }: StoredPathsRewrite) {
  const deliveries = sql.rows<{ rowid: number; path: string }>(
    `SELECT rowid, relative_path AS path FROM project_artifact_deliveries
     WHERE project_id = ? AND relative_path IS NOT NULL`,
    projectId,
  );
  for (const { rowid, path } of deliveries) {
    const next = rewriter.relative(path);
    if (next === path) continue;
    sql.change(
      'UPDATE project_artifact_deliveries SET relative_path = ?, updated_at = ? WHERE rowid = ?',
      next,
      timestamp,
      rowid,
    );
  }
}
