/*
 * Makes everything that names a moved folder or file follow: rows of the workspace, rows of the
 * project's checkpoint, and the JSON manifests. One function updates both databases, and the
 * manifests are edited to match. The folders must already be at their targets, because manifests
 * are read from there. The verifying functions then read rows and manifests back and throw on a
 * mismatch, which the migration answers by rolling back and restoring its copies.
 */
import { existsSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { recordsOf } from '../../../shared/values/records-of.js';
import {
  openSQLiteConnection,
  type SQLiteConnection,
  withImmediateTransaction,
} from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import { vevaviManifestFileName } from '../../project-folder/portable-manifests.js';
import { findUnexpectedProjectCheckpointForeignKeyViolation } from '../../project-folder/project-checkpoint-integrity.js';
import { readFile } from '../../project-folder/project-files.js';
import {
  projectAssetManifestRelativePath,
  projectManifestRelativePath,
  projectStateDatabaseRelativePath,
} from '../../project-folder/project-package.js';
import { withForwardSlashes } from '../../project-folder/project-paths.js';
import type { StoredPathRewriter } from '../../project-folder/workspace-path-rewriter.js';
import {
  assertPlainPath,
  type ReadableNodeMove,
  type ReadableProjectMove,
  type ReadableVevaviMove,
  resolveStoredPath,
} from './readable-path-plan.js';
import { rewriteStoredPaths } from './sqlite-stored-vevavi-paths.js';

/** Lets every stored path follow, in the workspace or in the checkpoint of the project. The caller holds the transaction. */
export function applyReadablePathDatabaseProjection(database: SQLiteConnection, project: ReadableProjectMove): void {
  const { projectId, projectRoot, canvases } = project;
  const sql = new SQLiteStatements(database);
  // This takes two turns, because canvases may change places, and no two may name the same folder in between.
  const moved = canvases.filter(({ from, to }) => from !== to);
  const setDirectory = 'UPDATE canvases SET directory_path = ? WHERE id = ? AND project_id = ?';
  // The interim value is built from the canvas id, so it differs for every row.
  for (const { vevaviId } of moved) sql.change(setDirectory, `/${vevaviId}`, vevaviId, projectId);
  for (const { vevaviId, to } of moved) sql.change(setDirectory, to, vevaviId, projectId);
  for (const { vevaviId, nodes } of canvases) {
    for (const { nodeId, from, to } of nodes) {
      sql.change('UPDATE vevavi_nodes SET file_path = ? WHERE id = ? AND vevavi_id = ?', to, nodeId, vevaviId);
      // Only a revision that is marked as lying in the workspace and still has the old name
      // follows. Other locators stay as they are.
      sql.change(
        "UPDATE node_revisions SET locator = ? WHERE node_id = ? AND availability = 'workspace' AND locator = ?",
        to,
        nodeId,
        from,
      );
    }
    if (nodes.length > 0) renameFilesInHistory(sql, vevaviId, nodes);
  }
  // The updates above dealt with bare file names. The rewriter knows only paths that begin with a
  // canvas folder, so these are left to it.
  rewriteStoredPaths(sql, {
    projectId,
    movedRoot: projectRoot,
    mention: '',
    rewriter: readablePathRewriter(project),
    timestamp: new Date().toISOString(),
  });
}

/** An undo step names the file of a card alone, without its folder. */
function renameFilesInHistory(sql: SQLiteStatements, vevaviId: string, moves: readonly ReadableNodeMove[]): void {
  // Snapshots are matched by node id as well as by name, because files in different folders may
  // share a name.
  const movesByNode = new Map(moves.map((move) => [move.nodeId, move]));
  for (const id of sql.values('SELECT id FROM vevavi_revisions WHERE vevavi_id = ?', vevaviId)) {
    const step: unknown = JSON.parse(sql.value('SELECT snapshot_json FROM vevavi_revisions WHERE id = ?', id)!);
    let hasChanged = false;
    for (const node of recordsOf(step, 'nodes')) {
      const move = movesByNode.get(String(node.id));
      // A step from a time when the node had another file keeps that name.
      if (!move || node.filePath !== move.from) continue;
      node.filePath = move.to;
      hasChanged = true;
    }
    if (hasChanged) sql.change('UPDATE vevavi_revisions SET snapshot_json = ? WHERE id = ?', JSON.stringify(step), id);
  }
}

/**
 * Each stored path may pass through only once. When A moves to B and B to C, a path in A becomes
 * one in B, and a second pass would carry it on to C.
 */
function readablePathRewriter({ projectRoot, canvases }: ReadableProjectMove): StoredPathRewriter {
  const targets = new Map<string, string>();
  for (const { from, to, nodes } of canvases) {
    if (from !== to) targets.set(from, to);
    // The key joins the old folder with the old name and the value the new folder with the new
    // name, so one lookup covers both moves.
    for (const node of nodes) targets.set(`${from}/${node.from}`, `${to}/${node.to}`);
  }
  return {
    absolute(path) {
      // Paths outside the project, and the project root itself, come back unchanged.
      if (!isNativePathInside(projectRoot, path, { allowRoot: false })) return path;
      const stored = relative(projectRoot, path).replaceAll(sep, '/');
      const moved = followMove(targets, stored);
      return moved === undefined ? path : join(projectRoot, moved);
    },
    // Where nothing matches, the path comes back exactly as stored, with its own separators.
    relative: (path) => followMove(targets, withForwardSlashes(path)) ?? path,
  };
}

/** The move of the file itself counts before that of its folder. */
function followMove(targets: ReadonlyMap<string, string>, path: string): string | undefined {
  // Tries the whole path, then each parent. If `Vevavies/a1b2c3` moves to `Vevavies/Storks`, then
  // `Vevavies/a1b2c3/notes/x.png` matches at the third try and becomes
  // `Vevavies/Storks/notes/x.png`. Cutting only at slashes keeps `Vevavies/a1b2c34` from matching.
  for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
    const target = targets.get(path.slice(0, end));
    if (target !== undefined) return target + path.slice(end);
  }
  return undefined;
}

/** What `transformReadableProjectFolder` changes, as far as it exists. */
export function listTransformedFiles({ projectRoot, canvases }: ReadableProjectMove): string[] {
  // The order must stay the same for the same plan, because the migration numbers its copies by
  // position and finds them again that way after a crash. A file that is transformed but not
  // listed here would have no copy to go back to.
  return [
    ...canvases.map(({ to }) => `${to}/${vevaviManifestFileName}`),
    projectManifestRelativePath,
    projectAssetManifestRelativePath,
    projectStateDatabaseRelativePath,
  ].map((stored) => resolveStoredPath(projectRoot, stored));
}

/** The manifests and the checkpoint in the project folder, once the folders of the canvases are at their targets. */
export function transformReadableProjectFolder(project: ReadableProjectMove): void {
  const { projectRoot, canvases } = project;
  // Each step writes its file at once, and the checkpoint commits by itself. The surrounding
  // workspace transaction undoes none of this, so a failure here depends on the copies made
  // before.
  for (const vevavi of canvases) transformReadableVevaviManifest(projectRoot, vevavi);
  transformReadableProjectManifest(project);
  transformAssetManifest(project);
  transformReadableCheckpoint(project);
}

function transformReadableVevaviManifest(projectRoot: string, vevavi: ReadableVevaviMove): void {
  const manifest = readVevaviManifest(projectRoot, vevavi);
  if (!manifest) return;
  const movesByNode = new Map(vevavi.nodes.map((move) => [move.nodeId, move]));
  for (const node of manifest.entries) {
    const move = movesByNode.get(String(node.id));
    if (!move) continue;
    // A node whose path is neither the old nor the new name is left alone, and the verification
    // then fails on it.
    if (node.path === move.from) node.path = move.to;
    for (const revision of recordsOf(node, 'revisions')) {
      if (revision.availability === 'workspace' && revision.locator === move.from) revision.locator = move.to;
    }
  }
  writeJsonAtomic(manifest.path, manifest.content);
}

function transformReadableProjectManifest(project: ReadableProjectMove): void {
  const manifest = readProjectManifest(project);
  if (!manifest) return;
  const targets = new Map(project.canvases.map(({ vevaviId, to }) => [vevaviId, to]));
  // A canvas that the plan does not know keeps the directory it has.
  for (const vevavi of manifest.entries) vevavi.directory = targets.get(String(vevavi.id)) ?? vevavi.directory;
  writeJsonAtomic(manifest.path, manifest.content);
}

/** The manifest of assets lists the delivered files that stand in the project. */
function transformAssetManifest(project: ReadableProjectMove): void {
  const path = resolveStoredPath(project.projectRoot, projectAssetManifestRelativePath);
  if (!existsSync(path)) return;
  assertPlainPath(path, 'file');
  const content: unknown = JSON.parse(readFile(path).toString());
  const { relative } = readablePathRewriter(project);
  for (const { replica } of recordsOf(content, 'versions')) {
    // Entries without a replica, or whose locator is not text, stay untouched.
    if (isRecord(replica) && typeof replica.relativeLocator === 'string') {
      replica.relativeLocator = relative(replica.relativeLocator);
    }
  }
  writeJsonAtomic(path, content);
}

function transformReadableCheckpoint(project: ReadableProjectMove): void {
  const { projectId, projectRoot } = project;
  const path = resolveStoredPath(projectRoot, projectStateDatabaseRelativePath);
  if (!existsSync(path)) return;
  assertPlainPath(path, 'file');
  // In DELETE mode the changes go into the one file, with no write-ahead log beside it, so a
  // single copy is enough to restore it. After a crash a `-journal` file may remain, which
  // `takeBack` removes first.
  const checkpoint = openSQLiteConnection(path, { journalMode: 'DELETE' });
  try {
    withImmediateTransaction(checkpoint, () => applyReadablePathDatabaseProjection(checkpoint, project));
    // The changes are already committed here, so throwing does not undo them. The migration puts
    // its copy back instead.
    if (checkpoint.pragma('integrity_check', { simple: true }) !== 'ok') {
      throw new Error(`Project checkpoint integrity_check failed: ${projectId}`);
    }
    if (findUnexpectedProjectCheckpointForeignKeyViolation(checkpoint)) {
      throw new Error(`Project checkpoint foreign_key_check failed: ${projectId}`);
    }
  } finally {
    // Closed on failure too, before `takeBack` renames the copy over this file.
    checkpoint.close();
  }
}

/** Reads everything again and fails where something still names an old place. */
export function verifyReadableProjectFolder(project: ReadableProjectMove): void {
  const directories = entriesById(readProjectManifest(project));
  for (const vevavi of project.canvases) {
    const { vevaviId, to, nodes } = vevavi;
    // A missing manifest is passed over, but one that exists must list every planned canvas at its
    // target.
    if (directories && directories.get(vevaviId)?.directory !== to) {
      throw new Error(`Project manifest Vevavi path validation failed: ${vevaviId}`);
    }
    const listed = entriesById(readVevaviManifest(project.projectRoot, vevavi));
    // A planned node that the manifest does not list counts as unmoved as well.
    const unmoved = listed && nodes.find((move) => listed.get(move.nodeId)?.path !== move.to);
    if (unmoved) throw new Error(`Vevavi manifest Node path validation failed: ${unmoved.nodeId}`);
  }
}

export function verifyReadableDatabaseProjection(
  database: SQLiteConnection,
  projects: readonly ReadableProjectMove[],
): { projects: number; canvases: number; nodes: number } {
  const sql = new SQLiteStatements(database);
  const canvases = projects.flatMap((project) => project.canvases);
  // Canvases that stay are checked too, since their `to` equals their current folder.
  for (const { vevaviId, to, nodes } of canvases) {
    if (sql.value('SELECT directory_path FROM canvases WHERE id = ?', vevaviId) !== to) {
      throw new Error(`Vevavi database path validation failed: ${vevaviId}`);
    }
    for (const move of nodes) {
      if (sql.value('SELECT file_path FROM vevavi_nodes WHERE id = ?', move.nodeId) === move.to) continue;
      throw new Error(`Node database path validation failed: ${move.nodeId}`);
    }
  }
  if (sql.exists('PRAGMA foreign_key_check')) throw new Error('Workspace foreign_key_check failed');
  // The nodes counted are those renamed, while the canvases include those of the planned projects
  // that stayed where they were.
  const nodes = canvases.reduce((sum, vevavi) => sum + vevavi.nodes.length, 0);
  return { projects: projects.length, canvases: canvases.length, nodes };
}

type Entry = Record<string, unknown>;

interface Manifest {
  path: string;
  content: Entry;
  /**
   * These must be the very objects inside `content`, because the transforms edit entries and then
   * write `content`.
   */
  entries: Entry[];
}

/**
 * Looks in the target folder, so it finds the manifest only after the folders have moved.
 */
function readVevaviManifest(projectRoot: string, { vevaviId, to }: ReadableVevaviMove): Manifest | undefined {
  const path = resolveStoredPath(projectRoot, `${to}/${vevaviManifestFileName}`);
  return readManifest(path, { id: vevaviId, list: 'nodes', kind: 'Vevavi' });
}

function readProjectManifest({ projectRoot, projectId }: ReadableProjectMove): Manifest | undefined {
  const path = resolveStoredPath(projectRoot, projectManifestRelativePath);
  return readManifest(path, { id: projectId, list: 'canvases', kind: 'Project' });
}

/** Gives nothing when there is no manifest. That of somebody else is never written over. */
function readManifest(
  path: string,
  { id, list, kind }: { id: string; list: string; kind: string },
): Manifest | undefined {
  if (!existsSync(path)) return undefined;
  assertPlainPath(path, 'file');
  const content: unknown = JSON.parse(readFile(path).toString());
  // The id is compared before anything is written, so a manifest with another id stops the
  // migration with its content intact.
  if (!isRecord(content) || content.id !== id || !Array.isArray(content[list])) {
    throw new Error(`${kind} manifest identity is invalid: ${id}`);
  }
  return { path, content, entries: recordsOf(content, list) };
}

/**
 * A missing manifest stays `undefined`, which callers can tell from a manifest with no entries.
 */
function entriesById(manifest: Manifest | undefined): Map<string, Entry> | undefined {
  return manifest && new Map(manifest.entries.map((entry) => [String(entry.id), entry]));
}
