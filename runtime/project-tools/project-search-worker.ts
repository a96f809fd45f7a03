import { parentPort, workerData } from 'node:worker_threads';
import { listProjectFiles } from './list-project-files.js';
import { ProjectReadBoundary } from './project-read-boundary.js';
import type { ProjectSearchTask } from './run-project-search.js';
import { searchProjectFiles } from './search-project-files.js';

/** The thread of one search: it works without pause, and whoever started it may end it at any moment. */
const { roots, search } = workerData as ProjectSearchTask;
const boundary = new ProjectReadBoundary(roots);
parentPort!.postMessage(
  'expression' in search ? searchProjectFiles(boundary, search) : listProjectFiles(boundary, search),
);
