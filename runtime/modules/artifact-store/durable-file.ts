import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { sha256OfFile } from '../../../platform/sha256-of-file.js';
import { ArtifactLimitError, ArtifactWriterError } from './artifact-writer-error.js';

export interface ContentIdentity {
  size: number;
  sha256: string;
}

export interface DurableWriteOptions {
  maxBytes: number;
  signal?: AbortSignal;
  /** Hears of every piece before it is written, and may refuse it. */
  onBytes?: (byteCount: number) => void;
}

/** Writes a new file and hashes it on the way. It is on the disk as a whole when this returns, and gone when it throws. */
export async function writeDurableFile(
  path: string,
  stream: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  { maxBytes, signal, onBytes }: DurableWriteOptions,
): Promise<ContentIdentity> {
  // Whatever stands there already is not ours to remove.
  const file = await open(path, 'wx', 0o600);
  try {
    const hash = createHash('sha256');
    let size = 0;
    for await (const chunk of stream) {
      signal?.throwIfAborted();
      if (size + chunk.length > maxBytes) throw new ArtifactLimitError(maxBytes);
      onBytes?.(chunk.length);
      await file.writeFile(chunk);
      hash.update(chunk);
      size += chunk.length;
    }
    signal?.throwIfAborted();
    if (size === 0) throw new ArtifactWriterError('Artifact content is empty');
    await file.sync();
    await file.close();
    return { size, sha256: hash.digest('hex') };
  } catch (error) {
    await file.close().catch(() => {});
    await rm(path, { force: true });
    throw error;
  }
}

/** Nothing unless a regular file of exactly this size stands there. */
export async function hashExistingFile(path: string, expectedSize: number): Promise<string | undefined> {
  const file = await openNoFollow(path);
  if (!file) return undefined;
  try {
    const status = await file.stat();
    if (!status.isFile() || status.size !== expectedSize) return undefined;
    return await sha256OfFile(file);
  } finally {
    await file.close();
  }
}

/** Nothing when nothing is there. */
export async function readSmallFile(path: string, maxBytes: number): Promise<Buffer | undefined> {
  const file = await openNoFollow(path);
  if (!file) return undefined;
  try {
    const status = await file.stat();
    if (!status.isFile() || status.size < 1 || status.size > maxBytes) {
      throw new ArtifactWriterError('Artifact manifest exceeds the read limit');
    }
    return await file.readFile();
  } finally {
    await file.close();
  }
}

async function openNoFollow(path: string) {
  try {
    // Windows lacks these flags. Without O_NONBLOCK a named pipe would keep us waiting for somebody who writes to it.
    return await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Keeps a power cut from taking back names that were made in the folder. */
export async function syncDirectory(path: string): Promise<void> {
  try {
    const folder = await open(path, 'r');
    await folder.sync().finally(() => folder.close());
  } catch (error) {
    // Some platforms cannot do it.
    if (!['EACCES', 'EISDIR', 'EINVAL', 'ENOTSUP', 'EPERM'].includes(errorCode(error))) throw error;
  }
}

/** Tries again while a file is in use: on Windows, a virus scanner holds new ones for a moment. */
export async function retryBusy<T>(operation: () => Promise<T>): Promise<T> {
  for (let retry = 1; ; retry++) {
    try {
      return await operation();
    } catch (error) {
      if (retry > 4 || !['EBUSY', 'EACCES', 'EPERM'].includes(errorCode(error))) throw error;
      await delay(25 * retry);
    }
  }
}

export function errorCode(error: unknown): string {
  return String((error as NodeJS.ErrnoException | undefined)?.code);
}
