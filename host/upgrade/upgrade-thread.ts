import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { UpgradeOperations, UpgradeTask } from './upgrade-thread-worker.js';

/**
 * Does one piece of an upgrade beside the host. Large files are read, hashed and copied there without a pause, and the host
 * must go on answering its windows.
 */
export async function runInUpgradeThread<Name extends keyof UpgradeOperations>(
  operation: Name,
  ...values: Parameters<UpgradeOperations[Name]>
): Promise<Awaited<ReturnType<UpgradeOperations[Name]>>> {
  const workerData: UpgradeTask = { operation, values };
  const worker = new Worker(new URL('./upgrade-thread-worker.ts', import.meta.url), { workerData });
  // Rejects with what the operation has thrown.
  const [result] = await once(worker, 'message');
  return result;
}
