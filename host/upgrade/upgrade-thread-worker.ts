import { parentPort, workerData } from 'node:worker_threads';
import { copyWorkspaceDatabase, verifyWorkspaceDatabase } from '../../platform/workspace-database.js';
import type { MigrationEstimate } from '../../shared/compatibility/migration.js';
import {
  createDesktopStorageMigrationRegistry,
  type DesktopStorageRoots,
} from '../data-root/desktop-storage-migration-registry.js';
import type { JsonRecord } from '../data-root/state-file-values.js';

const operations = {
  copyWorkspaceDatabase,
  verifyWorkspaceDatabase,
  estimateStorageMigration: async (id: string, roots: DesktopStorageRoots): Promise<MigrationEstimate> =>
    storageMigration(id).preflight(roots),
  /** Gives what the record of the upgrade keeps of it. */
  async runStorageMigration(id: string, roots: DesktopStorageRoots): Promise<JsonRecord> {
    const migration = storageMigration(id);
    const result = await migration.execute(roots);
    const { details } = await migration.verify(roots);
    return { migrationId: id, ...(result?.cursor !== undefined && { cursor: result.cursor }), details };
  },
};

export type UpgradeOperations = typeof operations;
export interface UpgradeTask {
  operation: keyof UpgradeOperations;
  values: unknown[];
}

function storageMigration(id: string) {
  const migration = createDesktopStorageMigrationRegistry().get(id);
  if (!migration) throw new Error(`Storage migration is unknown: ${id}`);
  return migration;
}

const { operation, values } = workerData as UpgradeTask;
const run = operations[operation] as (...values: unknown[]) => unknown;
parentPort!.postMessage(await run(...values));
