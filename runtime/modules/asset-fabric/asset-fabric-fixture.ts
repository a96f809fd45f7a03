import { onTestFinished } from 'vitest';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import type { AssetIngestInput } from './asset-fabric.js';
import { AssetFabricSQLite } from './asset-fabric-sqlite.js';

/**
 * For tests: the catalog of a new workspace, which goes with the test. Sessions are named `<project>/<number>`; the clock
 * goes on with every look.
 */
export function assetFabricIn(
  workspace: { connection: SQLiteConnection; folder: string; dispose(): void },
  sessionIds: readonly string[],
) {
  const { connection: database, folder, dispose } = workspace;
  onTestFinished(dispose);
  for (const sessionId of sessionIds) addSession(database, sessionId);
  const now = steppingClock();
  const fabric = new AssetFabricSQLite({ database, now });
  return {
    database,
    folder,
    now,
    fabric,
    /** A new file version; its name is its key. */
    ingest: (sessionId: string, name: string, input: Partial<AssetIngestInput> = {}) =>
      fabric.ingestAsset(sessionId, { ...imageInput(name), ...input }),
  };
}

export function imageInput(name: string): AssetIngestInput {
  return { ingestKey: name, name, kind: 'image', shape: 'file', totalBytes: 10, integrityStatus: 'unverified' };
}

/** Each moment one second after the last. */
export function steppingClock(): () => string {
  let seconds = 0;
  return () => new Date(Date.UTC(2030, 0, 1, 0, 0, seconds++)).toISOString();
}

/** Adds a session with its project and, unless one is named, the project's only canvas. */
export function addSession(database: SQLiteConnection, sessionId: string, canvasId?: string): void {
  const projectId = sessionId.split('/')[0]!;
  const vevaviId = canvasId ?? `${projectId}/canvas`;
  const times = { created_at: '2030-01-01T00:00:00.000Z', updated_at: '2030-01-01T00:00:00.000Z' };
  if (!database.prepare('SELECT 1 FROM projects WHERE id = ?').get(projectId)) {
    insertRow(database, 'projects', { id: projectId, name: projectId, ...times });
  }
  if (!database.prepare('SELECT 1 FROM canvases WHERE id = ?').get(vevaviId)) {
    insertRow(database, 'canvases', { id: vevaviId, project_id: projectId, title: vevaviId, ...times });
  }
  const texts = { title: sessionId, goal: '', status: 'active' };
  insertRow(database, 'sessions', { id: sessionId, project_id: projectId, vevavi_id: vevaviId, ...texts, ...times });
}
