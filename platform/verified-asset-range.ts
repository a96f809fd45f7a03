import { type FileSnapshot, sameSnapshot, takeSnapshot } from './no-follow-file.js';
import {
  type ExactFile,
  openVerifiedSource,
  streamAndVerify,
  type VerifiedAssetSource,
} from './verified-asset-source.js';

export interface VerifiedAssetRange {
  /** The file's first 512 bytes, whatever the range: they show what it is. */
  readonly header: Uint8Array;
  readonly body?: ReadableStream<Uint8Array>;
}

export interface AssetRange {
  start: number;
  /** The last byte of the range, not the one behind it. */
  end: number;
  body: boolean;
}

const headerBytes = 512;
const bodyChunkBytes = 256 * 1024;

/** Reads a part of a file. The digest of the whole is paid for once, not for every range that a player asks for. */
export async function openVerifiedAssetRange(descriptor: ExactFile, range: AssetRange): Promise<VerifiedAssetRange> {
  assertRange(range, descriptor.totalBytes);
  const source = await openVerifiedSource(descriptor);
  let keepOpen = false;
  try {
    await verifyOnce(source);
    const header = await readHeader(source);
    if (!range.body) return { header };
    keepOpen = true;
    return { header, body: rangeBody(source, range) };
  } finally {
    if (!keepOpen) await source.handle.close();
  }
}

function assertRange({ start, end }: AssetRange, totalBytes: number): void {
  const isValid = Number.isSafeInteger(start) && Number.isSafeInteger(end) && 0 <= start && start <= end;
  if (!isValid || end >= totalBytes) throw new Error('Asset range is invalid');
}

/** Files whose digest was right, as they were then; the one that was checked last stands last. */
const verifiedSnapshots = new Map<string, FileSnapshot>();
const maxVerifiedSnapshots = 256;

/** Checks in progress: a player's first requests come together and must not each read the whole film. */
const runningChecks = new Map<string, Promise<void>>();

async function verifyOnce(source: VerifiedAssetSource): Promise<void> {
  const key = previewSnapshotKey(source.descriptor);
  for (let check = runningChecks.get(key); check; check = runningChecks.get(key)) {
    // Its failure belongs to the other request; ours looks for itself.
    await check.catch(() => {});
  }
  const verified = verifiedSnapshots.get(key);
  if (verified && sameSnapshot(verified, source.snapshot)) return;

  verifiedSnapshots.delete(key);
  const check = streamAndVerify(source).then(() => remember(key, source.snapshot));
  runningChecks.set(key, check);
  try {
    await check;
  } finally {
    runningChecks.delete(key);
  }
}

function remember(key: string, snapshot: FileSnapshot): void {
  verifiedSnapshots.set(key, snapshot);
  for (const oldest of verifiedSnapshots.keys()) {
    if (verifiedSnapshots.size <= maxVerifiedSnapshots) break;
    verifiedSnapshots.delete(oldest);
  }
}

function previewSnapshotKey({ contentHash, runtimeLocator }: ExactFile): string {
  return [contentHash, runtimeLocator].join('\0');
}

async function readHeader(source: VerifiedAssetSource): Promise<Uint8Array> {
  const header = Buffer.alloc(Math.min(headerBytes, source.descriptor.totalBytes));
  const { bytesRead } = await source.handle.read(header, 0, header.length, 0);
  if (bytesRead !== header.length) throw new Error('Asset header read was incomplete');
  await assertUnchanged(source, 'Asset file changed before range reading');
  return header;
}

/** Reads only when the consumer asks, and closes the file at the end, on a failure and when the consumer gives up. */
function rangeBody(source: VerifiedAssetSource, { start, end }: AssetRange): ReadableStream<Uint8Array> {
  let position = start;
  let closing: Promise<void> | undefined;
  const close = () => {
    closing ??= source.handle.close();
    return closing;
  };
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          await assertUnchanged(source, 'Asset file changed during range reading');
          if (position > end) {
            await close();
            controller.close();
            return;
          }
          const chunk = Buffer.allocUnsafe(Math.min(bodyChunkBytes, end - position + 1));
          const { bytesRead } = await source.handle.read(chunk, 0, chunk.length, position);
          if (bytesRead === 0) throw new Error('Asset range ended unexpectedly while reading');
          position += bytesRead;
          controller.enqueue(chunk.subarray(0, bytesRead));
        } catch (error) {
          await close();
          throw error;
        }
      },
      cancel: close,
    },
    { highWaterMark: 0 },
  );
}

async function assertUnchanged({ descriptor, handle, snapshot }: VerifiedAssetSource, message: string): Promise<void> {
  if (sameSnapshot(snapshot, await takeSnapshot(handle))) return;
  verifiedSnapshots.delete(previewSnapshotKey(descriptor));
  throw new Error(message);
}
