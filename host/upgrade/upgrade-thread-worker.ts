/*
 * Carries out one operation of an upgrade in a worker thread. The worker data name an entry of the
 * `operations` table and its arguments; the result goes back as a single message, and a failure is
 * thrown so that it ends the thread as its error. The types of that table are what the starting
 * side is checked against.
 */
import { isNativeError } from 'node:util/types';
import { parentPort, workerData } from 'node:worker_threads';
import { copyWorkspaceDatabase, verifyDatabase } from '../../platform/workspace-database.js';
import type { MigrationEstimate } from '../../shared/compatibility/migration.js';
import {
  createDesktopStorageMigrationRegistry,
  type DesktopStorageMigrationContext,
} from '../data-root/desktop-storage-migration-registry.js';
import type { JsonRecord } from '../data-root/state-file-values.js';

const operations = {
  copyWorkspaceDatabase,
  verifyDatabase,
  estimateStorageMigration: async (id: string, context: DesktopStorageMigrationContext): Promise<MigrationEstimate> =>
    storageMigration(id).preflight(context),
  /** Gives what the record of the upgrade keeps of it. */
  async runStorageMigration(id: string, context: DesktopStorageMigrationContext): Promise<JsonRecord> {
    const migration = storageMigration(id);
    const result = await migration.execute(context);
    // Verification follows execution, and a failure of either keeps the result from being posted.
    const { details } = await migration.verify(context);
    return { migrationId: id, ...(result?.cursor !== undefined && { cursor: result.cursor }), details };
  },
};

export type UpgradeOperations = typeof operations;
export interface UpgradeTask {
  operation: keyof UpgradeOperations;
  values: unknown[];
}

/**
 * Only the id crosses between the threads, as functions cannot be cloned, so the registry is built
 * anew here.
 */
function storageMigration(id: string) {
  const migration = createDesktopStorageMigrationRegistry().get(id);
  if (!migration) throw new Error(`Storage migration is unknown: ${id}`);
  return migration;
}

const { operation, values } = workerData as UpgradeTask;
/**
 * The cast drops the link between a name and its arguments.
 */
const run = operations[operation] as (...values: unknown[]) => unknown;
try {
  parentPort!.postMessage(await run(...values));
} catch (reason) {
  throw isNativeError(reason) ? reason : asNativeError(reason as Error & { code?: string });
}

/** Makes an error that arrives whole: of SQLite's own, nothing but the code would reach the other thread. */
function asNativeError({ message, code }: Error & { code?: string }): Error {
  return Object.assign(new Error(message), { code });
}
