/*
 * Sets up one small project for a test, on disk and in the database, so that both tell of the same
 * canvas and node. The rows and the canvas manifest share their ids and directory by hand, so a
 * change to one has to be made in the other too. The helpers handed back work on that same
 * connection and folder, and the workspace is disposed of when the running test ends.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { writeJsonAtomic } from './atomic-files.js';
import { ensureProjectWorkspace } from './project-folders.js';
import type { ProjectManifestWithPackage } from './project-state-reader.js';

export const noon = '2026-01-01T12:00:00.000Z';

export interface ProjectFixture {
  database: SQLiteConnection;
  projectRoot: string;
  /** Adds a row; columns that are not given take their defaults. */
  insert(table: string, row: Record<string, unknown>): void;
  /** Writes a file of the project folder. */
  write(relativePath: string, content: string): void;
  /** What the package projection would write last. */
  manifest(checkpointRevision: number): ProjectManifestWithPackage;
}

/** For tests: the project "project" with its folder and the canvas "canvas", which holds the node "card". */
export function createProject(workspace: {
  connection: SQLiteConnection;
  folder: string;
  dispose(): void;
}): ProjectFixture {
  const { connection: database, folder, dispose } = workspace;
  // Registered before anything is made, so that cleanup also runs when a later step throws. Vitest
  // accepts this only while a test is running, not at module level.
  onTestFinished(dispose);
  const projectRoot = join(folder, 'project');
  ensureProjectWorkspace(projectRoot);

  const insert = (table: string, row: Record<string, unknown>) => {
    const columns = Object.keys(row);
    const values = columns.map((column) => `@${column}`);
    database.prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values.join(', ')})`).run(row);
  };
  const write = (relativePath: string, content: string) => {
    const path = join(projectRoot, relativePath);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  };
  const times = { created_at: noon, updated_at: noon };
  insert('projects', { id: 'project', name: 'Project', ...times });
  insert('project_folder_bindings', {
    id: 'folder',
    project_id: 'project',
    canonical_path: projectRoot,
    display_name: 'project',
    created_at: noon,
    verified_at: noon,
  });
  insert('canvases', {
    id: 'canvas',
    project_id: 'project',
    title: 'Poster',
    directory_path: 'Vevavies/Poster',
    ...times,
  });
  // The row has x 0.5 while the manifest below has x 0, so a position shows which of the two it
  // was read from.
  insert('vevavi_nodes', { id: 'card', vevavi_id: 'canvas', kind: 'artifact', x: 0.5, y: 0, data_json: '{}' });
  writeJsonAtomic(join(projectRoot, 'Vevavies/Poster/.ambrel-vevavi.json'), {
    schema: 'ambrel.vevavi.v2',
    id: 'canvas',
    projectId: 'project',
    title: 'Poster',
    nodes: [{ id: 'card', title: 'Card', frame: { x: 0, y: 0, width: 1, height: 1 } }],
    edges: [],
  });

  // The paths have to equal the constants that isProjectPackageDescriptor compares with, or the
  // package is refused.
  const manifest = (checkpointRevision: number): ProjectManifestWithPackage => ({
    schema: 'ambrel.project.v2',
    id: 'project',
    name: 'Project',
    package: {
      version: 2,
      checkpointRevision,
      stateDatabase: '.ambrel/project-state.sqlite',
      sessionsDirectory: '.ambrel/sessions',
      assetManifest: '.ambrel/assets/manifest.json',
      updatedAt: noon,
    },
    canvases: [{ id: 'canvas', title: 'Poster', directory: 'Vevavies/Poster' }],
  });
  return { database, projectRoot, insert, write, manifest };
}
