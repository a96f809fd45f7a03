import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { AssetAccessDescriptor } from '../shared/contracts/assets.js';
import { isSupportedLocalAssetSize } from '../shared/files/asset-size-policy.js';
import { isSha256 } from '../shared/values/is-sha256.js';
import { type FileSnapshot, openNoFollow, sameSnapshot, takeSnapshot } from './no-follow-file.js';

/** Which file it must be, to the last byte. */
export type ExactFile = Pick<AssetAccessDescriptor, 'runtimeLocator' | 'totalBytes' | 'contentHash'>;

/** The open file of an authorised asset version. Whoever opened it closes the handle. */
export interface VerifiedAssetSource {
  readonly descriptor: ExactFile;
  readonly handle: FileHandle;
  /** The file as it was when it was opened; every read is fenced with it. */
  readonly snapshot: FileSnapshot;
}

const chunkBytes = 1024 ** 2;

/** Opens the file and checks all but its content, which `streamAndVerify` reads. */
export async function openVerifiedSource(descriptor: ExactFile): Promise<VerifiedAssetSource> {
  assertDescriptor(descriptor);
  const { handle, snapshot, isRegularFile } = await openNoFollow(descriptor.runtimeLocator).catch((cause) => {
    // The system's own message would tell the path.
    throw new Error('Asset does not exist or is not a safe regular file', { cause });
  });
  try {
    if (!isRegularFile) throw new Error('Asset is not a readable regular file');
    const size = Number(snapshot.size);
    if (!isSupportedLocalAssetSize(size)) throw new Error('Asset file size is invalid');
    if (size !== descriptor.totalBytes) throw new Error('Asset file size does not match the authorized version');
    return { descriptor, handle, snapshot };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

/**
 * Reads the whole file once, gives its first bytes and copies it on the way if asked to. Fails unless it is exactly what
 * the authorisation names and nobody touched it meanwhile.
 */
export async function streamAndVerify(
  { descriptor, handle, snapshot }: VerifiedAssetSource,
  { captureBytes = 0, copyTo }: { captureBytes?: number; copyTo?: FileHandle } = {},
): Promise<Buffer> {
  const captured = Buffer.alloc(Math.min(captureBytes, descriptor.totalBytes));
  const digest = await readWholeFile(handle, descriptor.totalBytes, async (chunk, position) => {
    if (position < captured.length) chunk.copy(captured, position);
    if (copyTo) await writeFully(copyTo, chunk, position);
  });
  if (!sameSnapshot(snapshot, await takeSnapshot(handle))) throw new Error('Asset file changed while reading');
  if (digest !== descriptor.contentHash) throw new Error('Asset content does not match the authorized version');
  return captured;
}

/** Hands over every chunk, in a buffer that is used again, and gives the SHA-256 of them all. */
export async function readWholeFile(
  handle: FileHandle,
  totalBytes: number,
  onChunk: (chunk: Buffer, position: number) => void | Promise<void>,
): Promise<string> {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(Math.min(chunkBytes, totalBytes));
  for (let position = 0; position < totalBytes; ) {
    const { bytesRead } = await handle.read(buffer, 0, Math.min(buffer.length, totalBytes - position), position);
    if (bytesRead === 0) throw new Error('Asset file ended unexpectedly while reading');
    const chunk = buffer.subarray(0, bytesRead);
    hash.update(chunk);
    await onChunk(chunk, position);
    position += bytesRead;
  }
  return hash.digest('hex');
}

async function writeFully(target: FileHandle, chunk: Buffer, position: number): Promise<void> {
  for (let written = 0; written < chunk.length; ) {
    const { bytesWritten } = await target.write(chunk, written, chunk.length - written, position + written);
    if (bytesWritten === 0) throw new Error('Asset temporary export file write failed');
    written += bytesWritten;
  }
}

function assertDescriptor({ runtimeLocator, totalBytes, contentHash }: ExactFile): void {
  if (!isAbsolute(runtimeLocator)) throw new Error('Asset Runtime locator is invalid');
  if (!isSupportedLocalAssetSize(totalBytes)) throw new Error('Asset authorized file size is invalid');
  if (!isSha256(contentHash)) {
    throw new Error('Asset authorization is missing an exact SHA-256 digest');
  }
}
