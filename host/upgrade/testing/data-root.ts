/*
 * Makes throwaway data roots on disk for testing the desktop upgrade, and takes an upgrade through
 * its runtime phase. `dataRoot` prepares the storage layout and has `writeWorkspaceDatabase` fill
 * in the versions, `prepare` hands such a root to the upgrade, and `startRuntime` plays the part
 * of the runtime on a prepared one. `contentOf` gives a fingerprint of a folder, so that one taken
 * before can be compared with one taken after.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { currentWorkspaceSchemaVersion } from '../../../shared/compatibility/workspace-schema-version.js';
import type { RuntimeMigrationReport } from '../../../shared/contracts/runtime-queries.js';
import { prepareDesktopStorageLayout } from '../../data-root/desktop-storage-layout.js';
import {
  type PrepareDesktopUpgradeOptions,
  type PreparedDesktopUpgrade,
  prepareDesktopUpgrade,
} from '../prepare-desktop-upgrade.js';

/** Data as this application keeps them, at the present layout and schema unless told otherwise. */
export function dataRoot({
  schema = currentWorkspaceSchemaVersion,
  reader = 6,
}: {
  schema?: number;
  reader?: number;
} = {}): string {
  const root = join(temporaryFolder(), 'data');
  const { databasePath } = prepareDesktopStorageLayout(root);
  // The layout decides where the database lies, so it has to be prepared first.
  writeWorkspaceDatabase(databasePath, { schema, reader });
  return root;
}

export function writeWorkspaceDatabase(
  path: string,
  { schema, reader = 6 }: { schema: number; reader?: number },
): void {
  const database = new Database(path);
  database.pragma('journal_mode = WAL');
  // Works on a new file as on an existing one: a second call for the same path replaces both rows,
  // which moves a database to another version.
  database.exec('CREATE TABLE IF NOT EXISTS metadata (key TEXT PRIMARY KEY, value TEXT)');
  const write = database.prepare('INSERT OR REPLACE INTO metadata VALUES (?, ?)');
  write.run('workspace_schema_version', String(schema));
  write.run('workspace_minimum_reader_version', String(reader));
  database.close();
}

/**
 * The options are spread last, so a caller may replace even the root and the version.
 */
export const prepare = (applicationDataRoot: string, options: Partial<PrepareDesktopUpgradeOptions> = {}) =>
  prepareDesktopUpgrade({ applicationDataRoot, appVersion: '1.2.0', ...options });

/** What the runtime reports when there was nothing for it to upgrade. */
export const emptyReport: RuntimeMigrationReport = {
  resource: 'workspace-db',
  sourceVersion: currentWorkspaceSchemaVersion,
  targetVersion: currentWorkspaceSchemaVersion,
  planHash: sha256Hex('plan'),
  steps: [],
};

export function startRuntime(upgrade: PreparedDesktopUpgrade): void {
  upgrade.beginRuntimeBootstrap();
  upgrade.recordRuntimeMigration(emptyReport);
  upgrade.complete();
}

/** Every file below the folder with its content, to see whether anything was written. */
export function contentOf(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort();
  return Object.fromEntries(
    paths.map((path) => {
      // A folder counts by the word alone, so that an empty one that appears is noticed too. Times
      // of change are left out.
      const file = join(folder, path);
      return [path, statSync(file).isDirectory() ? 'folder' : sha256Hex(readFileSync(file))];
    }),
  );
}
