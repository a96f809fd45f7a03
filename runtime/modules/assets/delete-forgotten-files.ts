import { rmSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { setImmediate as letOthersWork } from 'node:timers/promises';
import type Database from 'better-sqlite3';
import { keptWorkspaceDatabases, readWorkspaceDatabase } from '../../../platform/workspace-database.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { ArtifactObjectManifestService } from '../artifact-store/artifact-object-manifest-service.js';
import type { ManagedAssetImportService } from './managed-asset-import-service.js';

export interface ForgottenFilesDependencies {
  database: SQLiteConnection;
  artifactObjectManifestService: Pick<ArtifactObjectManifestService, 'listForgotten' | 'giveUp'>;
  managedAssetImports: Pick<ManagedAssetImportService, 'list'>;
}

/** Who imports a file has its copy before anything names it. */
const leastAgeMs = 24 * 3_600_000;

/**
 * Deletes the results and materials of deleted projects that lie in the data of the application, once nothing names them: no
 * library, no card, and no database to which the user may go back.
 */
export async function deleteForgottenFiles(
  { database, artifactObjectManifestService: artifacts, managedAssetImports }: ForgottenFilesDependencies,
  signal: AbortSignal,
): Promise<void> {
  const named = new Set<string>();
  // What cannot be read may name all that was there when it was put aside. Its last changes may stand in its log alone, so
  // the time of its content says less.
  let unknownUntilMs = Number.NEGATIVE_INFINITY;
  for (const { path, isDamaged } of keptWorkspaceDatabases(database.name)) {
    await letOthersWork();
    if (signal.aborted) return;
    const names = isDamaged ? undefined : namesIn(path);
    for (const name of names ?? []) named.add(name);
    if (!names) unknownUntilMs = Math.max(unknownUntilMs, statSync(path).ctimeMs);
  }
  // From here on nobody else gets a turn who could begin to use one.
  for (const name of listNames(database)) named.add(name);
  const isForgotten = (name: string, sinceMs: number) => !named.has(name) && sinceMs > unknownUntilMs;

  for (const { executionId, manifest, updatedAtMs } of artifacts.listForgotten()) {
    const names = manifest.items.map(({ relativeKey }) => basename(relativeKey));
    if (names.every((name) => isForgotten(name, updatedAtMs))) artifacts.giveUp(executionId);
  }
  for (const { path } of managedAssetImports.list()) {
    const { mtimeMs } = statSync(path);
    if (Date.now() - mtimeMs > leastAgeMs && isForgotten(basename(path), mtimeMs)) rmSync(path, { force: true });
  }
}

function namesIn(path: string): string[] | undefined {
  try {
    return readWorkspaceDatabase(path, listNames);
  } catch {
    return undefined;
  }
}

/** Results and imports are called by a hash, so that their names say who they are wherever the data have lain. */
const storedNames = ['*file_*.artifact', `*${'[0-9a-f]'.repeat(64)}.*`];

function listNames(database: Database.Database): string[] {
  const locators = database
    .prepare<string[], string>(
      'SELECT runtime_locator FROM asset_fabric_replicas WHERE runtime_locator GLOB ? OR runtime_locator GLOB ?',
    )
    .pluck()
    .all(...storedNames);
  return locators.map((locator) => locator.slice(Math.max(locator.lastIndexOf('/'), locator.lastIndexOf('\\')) + 1));
}
