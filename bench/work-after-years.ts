/*
 * Runs the same round of work in two workspaces, one filled with years of projects and one that
 * began empty, to show how far the age of a workspace slows it down. A round creates a project,
 * adds ten messages and deletes the project, and reads the catalog and the sessions anew after
 * each of these steps. Both workspaces live in one temporary folder.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';
import { addYearsOfWork } from './fixtures/years-of-work.js';

/** Together they take about as long as the project. */
const messageCount = 10;

interface Workspace {
  database: SQLiteConnection;
  store: WorkspaceStore;
}

let folder: string;
let old: Workspace;
let fresh: Workspace;

export default {
  name: 'a new project, messages in it and its deletion among 300 projects, 5,000 conversations and 20,000 cards',
  target: 1.5,

  prepare() {
    // The temporary folder may itself be a symbolic link, as on macOS. Resolved here, the project
    // roots below it are real paths.
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    [old, fresh] = [openWorkspace('old'), openWorkspace('new')];
    addYearsOfWork(old.store);
    // Flushed in both, so that nothing scheduled while filling is left for the timed rounds.
    for (const { store } of [old, fresh]) store.services.projectPackageSchedule.flush();
  },

  subject: () => work(old.store),
  baseline: () => work(fresh.store),

  dispose() {
    for (const { database, store } of [old, fresh]) {
      // The store goes first, as it works on this database.
      store.close();
      database.close();
    }
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function openWorkspace(name: string): Workspace {
  const database = openSQLiteConnection(join(folder, `${name}.sqlite`));
  return { database, store: createWorkspaceStore(database, { managedProjectsRoot: join(folder, name) }) };
}

function work({ services }: WorkspaceStore): void {
  const { workspaceCreation, conversationTimeline, projectDeletion } = services;
  const { sessionId, projectId } = workspaceCreation.createManagedProject('Film');
  tellPages(services);
  for (let message = 0; message < messageCount; message += 1) {
    conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: 'Draw a lantern' });
    tellPages(services);
  }
  // Leaves as many projects as there were before, so rounds do not add up. With this one the pages
  // are told 12 times a round.
  projectDeletion.delete(projectId);
  tellPages(services);
}

/** Reads what the runtime posts after each change. */
function tellPages({ workspaceCatalogQueries, conversationSessionQueries }: WorkspaceStore['services']): void {
  workspaceCatalogQueries.refresh();
  conversationSessionQueries.refresh();
}
