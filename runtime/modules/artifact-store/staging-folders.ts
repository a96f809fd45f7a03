import { lstat, mkdir, readdir, readFile, realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';
import { isProcessIdTaken } from '../../../platform/native-process-started-at.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { ArtifactWriterError } from './artifact-writer-error.js';
import { errorCode, syncDirectory, writeDurableFile } from './durable-file.js';

/** What became of each folder that was found. */
export interface StagingReconciliation {
  removed: string[];
  active: string[];
  /** Folders without a sign of who made them, and too young to be given up. */
  fresh: string[];
  ignored: string[];
}

const ownerSchema = 'ambrel.artifact-staging.v1';

/** The folders that this process uses, by path: several writers may work below one root. */
const activeFolders = new Set<string>();
/** The removal of each folder that a reconciliation is clearing away, until it is gone. */
const removals = new Map<string, Promise<void>>();

function stagingRoot(artifactRoot: string): string {
  return join(artifactRoot, '.staging');
}

/** Makes a folder that the store owns, and refuses one that leads elsewhere. */
export async function ensureStoreFolder(artifactRoot: string, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  if (!isNativePathInside(await realpath(artifactRoot), await realpath(folder), { allowRoot: false })) {
    throw new ArtifactWriterError('Artifact controlled directory escapes artifactRoot');
  }
}

/** Where one execution writes what nobody may see yet. */
export async function openStagingFolder(artifactRoot: string, executionKey: string): Promise<string> {
  const root = stagingRoot(artifactRoot);
  const folder = join(root, executionKey);
  if (activeFolders.has(folder)) {
    throw new ArtifactWriterError('An Artifact write is already active for this execution');
  }
  // Before the folder is there: a reconciliation that finds it must know that it is in use.
  activeFolders.add(folder);
  try {
    await removals.get(folder)?.catch(() => {});
    await ensureStoreFolder(artifactRoot, root);
    await makeFolder(folder, executionKey);
    try {
      const owner = { schema: ownerSchema, executionKey, pid: process.pid };
      await writeDurableFile(join(folder, 'owner.json'), [Buffer.from(`${JSON.stringify(owner)}\n`)], {
        maxBytes: 4096,
      });
      await syncDirectory(folder);
      await syncDirectory(root);
      return folder;
    } catch (error) {
      await rm(folder, { recursive: true, force: true }).catch(() => {});
      throw error;
    }
  } catch (error) {
    activeFolders.delete(folder);
    throw error;
  }
}

/** What an execution left when its process ended is in the way of its next try. */
async function makeFolder(folder: string, executionKey: string): Promise<void> {
  try {
    await mkdir(folder, { mode: 0o700 });
  } catch (cause) {
    if (errorCode(cause) !== 'EEXIST') throw cause;
    if ((await stateOf(folder, executionKey, Date.now())) !== 'removed') {
      throw new ArtifactWriterError('Artifact staging already exists; run startup reconciliation first', { cause });
    }
    await cleanupStaging(folder);
    await mkdir(folder, { mode: 0o700 });
  }
}

/** Never fails: what cannot be removed now is removed by a reconciliation, and harms nobody until then. */
export async function closeStagingFolder(folder: string): Promise<void> {
  await cleanupStaging(folder).catch(() => {});
  activeFolders.delete(folder);
}

async function cleanupStaging(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 4, retryDelay: 25 });
}

/** Clears away what processes that have ended left behind. */
export async function reconcileStagingFolders(
  artifactRoot: string,
  { maxAgeMs = 24 * 60 * 60 * 1000, nowMs = Date.now() }: { maxAgeMs?: number; nowMs?: number } = {},
): Promise<StagingReconciliation> {
  const root = stagingRoot(artifactRoot);
  await ensureStoreFolder(artifactRoot, root);
  const result: StagingReconciliation = { removed: [], active: [], fresh: [], ignored: [] };
  for (const name of await readdir(root)) {
    const folder = join(root, name);
    const state = await currentState(folder, name, nowMs - maxAgeMs);
    if (state === 'removed') await clearAway(folder);
    result[state].push(name);
  }
  if (result.removed.length > 0) await syncDirectory(root);
  return result;
}

/** A start cleans up beside the work that it takes up, so the execution may be tried again while its folder is looked at. */
async function currentState(folder: string, name: string, oldestMs: number): Promise<keyof StagingReconciliation> {
  if (activeFolders.has(folder)) return 'active';
  try {
    const state = await stateOf(folder, name, oldestMs);
    return activeFolders.has(folder) ? 'active' : state;
  } catch (error) {
    if (activeFolders.has(folder)) return 'active';
    throw error;
  }
}

async function clearAway(folder: string): Promise<void> {
  const removal = cleanupStaging(folder);
  removals.set(folder, removal);
  try {
    await removal;
  } finally {
    removals.delete(folder);
  }
}

/** What becomes of a folder that nobody in this process uses. */
async function stateOf(folder: string, name: string, oldestMs: number): Promise<keyof StagingReconciliation> {
  const status = await lstat(folder);
  if (!/^exec_[0-9a-f]{40}$/.test(name) || !status.isDirectory()) return 'ignored';
  const markerPath = join(folder, 'owner.json');
  const marker = await readMarker(markerPath);
  if (marker === undefined) return status.mtimeMs > oldestMs ? 'fresh' : 'removed';
  if (!isRecord(marker) || marker.schema !== ownerSchema || marker.executionKey !== name) return 'ignored';
  // Only one runtime works here at a time, so whoever wrote before this one began has ended, even if its number lives on.
  const isOlder = (await lstat(markerPath)).mtimeMs < performance.timeOrigin;
  const { pid } = marker;
  const isOthers = typeof pid === 'number' && pid > 0 && pid !== process.pid;
  return isOthers && !isOlder && isProcessIdTaken(pid) ? 'active' : 'removed';
}

async function readMarker(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch {
    // Missing, or cut short by the end of its process.
    return undefined;
  }
}
