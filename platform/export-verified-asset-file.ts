import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { type FileHandle, lstat, open, readdir, rm } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { rename } from './rename.js';
import {
  type ExactFile,
  openVerifiedSource,
  streamAndVerify,
  type VerifiedAssetSource,
} from './verified-asset-source.js';

export interface AssetExportResult {
  readonly totalBytes: number;
  readonly contentHash: string;
}

export interface AssetExportOptions {
  /** Runs when the copy is complete but not yet visible; raising here leaves the destination as it was. */
  beforeCommit?(): void;
  afterCommit?(result: AssetExportResult): void;
}

/** Copies the file so that the destination shows its old content or all of the new one, never a part. */
export async function exportVerifiedAssetFile(
  descriptor: ExactFile,
  destinationPath: string,
  options: AssetExportOptions = {},
): Promise<AssetExportResult> {
  if (!isAbsolute(destinationPath)) throw new Error('Asset export destination must be an absolute path');
  const destination = resolve(destinationPath);
  if (resolve(descriptor.runtimeLocator) === destination) {
    throw new Error('Asset source and export destination must differ');
  }
  // Without the name of the destination, which may be as long as a name can be.
  const temporaryPath = join(dirname(destination), `.ambrel-${randomUUID()}.tmp`);
  try {
    await removeLeftovers(dirname(destination));
    await copyVerified(descriptor, destination, temporaryPath);
    options.beforeCommit?.();
    await rename(temporaryPath, destination);
  } catch (error) {
    await rm(temporaryPath, { force: true });
    throw error;
  }
  const result = { totalBytes: descriptor.totalBytes, contentHash: descriptor.contentHash };
  options.afterCommit?.(result);
  return result;
}

const temporaryName = /^\.ambrel-[\da-f-]{36}\.tmp$/;
const longestPauseMs = 3_600_000;

/** Copies that were on their way when the application was killed: hidden, and as large as films. */
async function removeLeftovers(folder: string): Promise<void> {
  // A folder that may not be listed still takes files.
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((entry) => temporaryName.test(entry))) {
    const path = join(folder, name);
    try {
      // Somebody else may be copying into the same folder at this moment.
      if (Date.now() - (await lstat(path)).mtimeMs > longestPauseMs) await rm(path);
    } catch {
      // Gone meanwhile, or of another user. It is in nobody's way.
    }
  }
}

async function copyVerified(descriptor: ExactFile, destination: string, temporaryPath: string): Promise<void> {
  const source = await openVerifiedSource(descriptor);
  let copy: FileHandle | undefined;
  try {
    const replaced = await statOtherFile(source, destination);
    copy = await open(temporaryPath, 'wx');
    // Whoever shares the folder may go on reading the file that is replaced.
    if (replaced?.isFile()) await copy.chmod(Number(replaced.mode) & 0o777);
    await streamAndVerify(source, { copyTo: copy });
    await copy.sync();
  } finally {
    await copy?.close();
    await source.handle.close();
  }
}

/** A hard link of the source would be replaced by its own copy. A symbolic link is replaced as a link, which is fine. */
async function statOtherFile({ snapshot }: VerifiedAssetSource, destination: string): Promise<BigIntStats | undefined> {
  const status = await lstat(destination, { bigint: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
  if (!status?.isSymbolicLink() && status?.dev === snapshot.device && status.ino === snapshot.inode) {
    throw new Error('Asset source and export destination must not reference the same file');
  }
  return status;
}
