import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { FileListRequest } from './list-project-files.js';
import type { ProjectReadBoundary, ProjectReadRoot } from './project-read-boundary.js';
import type { TextSearchOutcome, TextSearchRequest } from './search-project-files.js';

export interface ProjectSearchTask {
  roots: readonly ProjectReadRoot[];
  search: FileListRequest | TextSearchRequest;
}

export interface ProjectSearchLimits {
  signal?: AbortSignal;
  maxSeconds?: number;
}

/**
 * Searches in a thread of its own. The patterns come from the model, and with some of them a search would never end:
 * nothing can stop it then but the end of its thread.
 */
export async function runProjectSearch<Search extends ProjectSearchTask['search']>(
  { roots }: ProjectReadBoundary,
  search: Search,
  { signal, maxSeconds = 30 }: ProjectSearchLimits = {},
): Promise<Search extends TextSearchRequest ? TextSearchOutcome : string[]> {
  signal?.throwIfAborted();
  const timeout = AbortSignal.timeout(maxSeconds * 1000);
  const workerData: ProjectSearchTask = { roots, search };
  const worker = new Worker(new URL('./project-search-worker.ts', import.meta.url), { workerData });
  // An error that arrives after the search was given up must not end the process.
  worker.on('error', () => {});
  try {
    const [outcome] = await once(worker, 'message', { signal: signal ? AbortSignal.any([signal, timeout]) : timeout });
    return outcome;
  } catch (error) {
    signal?.throwIfAborted();
    if (!timeout.aborted) throw error;
    throw new Error(`The search took longer than ${maxSeconds} seconds. Use a simpler pattern or a smaller folder`);
  } finally {
    void worker.terminate();
  }
}
