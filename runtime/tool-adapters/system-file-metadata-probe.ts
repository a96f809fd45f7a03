/*
 * Determines size, media type and content hash of a local file, asking a system program for the
 * type. The file is opened once, and hash and type are both taken from that handle, with its
 * snapshot compared before and after. Failures inside inspect reach the caller as an
 * AssetProbeError, with the underlying error kept as the cause. One deadline covers the whole
 * inspection, and a shorter one covers the program.
 */
import { spawn } from 'node:child_process';
import { constants, readFileSync } from 'node:fs';
import { type FileHandle, lstat, realpath, stat } from 'node:fs/promises';
import { openNoFollow, sameSnapshot, takeSnapshot } from '../../platform/no-follow-file.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { sha256OfFile } from '../../platform/sha256-of-file.js';
import { isSupportedLocalAssetSize } from '../../shared/files/asset-size-policy.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { LocalAssetToolGrant } from '../modules/assets/runtime-asset-access-service.js';

export interface FileMetadata {
  byteSize: number;
  mediaType: string;
  observedContentHash: string;
}

export interface FileMetadataProbe {
  available: boolean;
  /** The digest of the program that it asks: another one may answer otherwise. */
  digest: string;
  inspect(grant: LocalAssetToolGrant, signal: AbortSignal): Promise<FileMetadata>;
}

export const fileMetadataProbeVersion = 'posix-fd-file-v1';
const wholeTimeMs = 30_000;
const mostOutputBytes = 8 * 1024;

/** Finds out what a file is from its bytes, with the program of the system for that. */
export function createSystemFileMetadataProbe({ executable = '/usr/bin/file', timeoutMs = 5_000 } = {}) {
  // Where O_NOFOLLOW is not defined, the comparison with undefined is false and the probe counts
  // as unsupported.
  const isSupported = ['darwin', 'linux'].includes(process.platform) && constants.O_NOFOLLOW > 0;
  // The program is read once, when the probe is made. If that fails, the word `unavailable` takes
  // the place of its hash, so a digest exists even then.
  const program = (isSupported && hashOfProgram(executable)) || 'unavailable';
  const probe: FileMetadataProbe = {
    available: program !== 'unavailable',
    digest: stableToolId('ambrel.asset-metadata-probe.v1', [
      fileMetadataProbeVersion,
      process.platform,
      executable,
      program,
    ]),
    async inspect(grant, signal) {
      if (!probe.available) throw new AssetProbeError('Asset metadata probe is unavailable');
      const deadline = AbortSignal.timeout(wholeTimeMs);
      try {
        return await inspectFile(grant, AbortSignal.any([signal, deadline]), (file, stop) =>
          readMediaType(executable, { file, stop, timeoutMs }),
        );
      } catch (cause) {
        // The signals are asked before the cause. An abort also makes the child emit an error,
        // which readMediaType turns into "unavailable", and that would otherwise hide the
        // cancellation or the timeout.
        if (signal.aborted) throw new AssetProbeError('Asset metadata probe was cancelled', { cause });
        if (deadline.aborted) throw new AssetProbeError(timedOut, { cause });
        if (cause instanceof AssetProbeError) throw cause;
        // The message of the system would name the place of the file.
        throw new AssetProbeError('Asset does not exist or cannot be read', { cause });
      }
    },
  };
  return probe;
}

/** A failure whose message tells no place of this machine. */
class AssetProbeError extends Error {}

const timedOut = 'Asset metadata probe timed out';

function hashOfProgram(executable: string): string | undefined {
  try {
    return sha256Hex(readFileSync(executable));
  } catch {
    return undefined;
  }
}

/** The file must be the same from beginning to end. */
async function inspectFile(
  { localPath, indexedContentHash }: LocalAssetToolGrant,
  signal: AbortSignal,
  readType: (file: FileHandle, signal: AbortSignal) => Promise<string>,
): Promise<FileMetadata> {
  signal.throwIfAborted();
  // lstat does not follow links, so a path that is itself a symbolic link is refused here.
  if (!(await lstat(localPath)).isFile()) throw new AssetProbeError('Asset is not a readable regular file');
  // Device and inode are read as bigint, since large numbers would lose digits and two files could
  // seem equal.
  const canonical = await stat(await realpath(localPath), { bigint: true });
  const { handle, snapshot, isRegularFile } = await openNoFollow(localPath);
  try {
    // The opened file must be the one that the resolved path led to. If the path was given another
    // file in between, the inodes differ and nothing is read.
    if (!isRegularFile || canonical.dev !== snapshot.device || canonical.ino !== snapshot.inode) {
      throw new AssetProbeError('Asset file authorization changed before the read');
    }
    const byteSize = Number(snapshot.size);
    if (!isSupportedLocalAssetSize(byteSize)) throw new AssetProbeError('Asset file size is invalid');
    const observedContentHash = await sha256OfFile(handle, signal);
    const mediaType = await readType(handle, signal);
    // Comes after both reads, so a change during hashing or during the program's run is noticed.
    if (!sameSnapshot(snapshot, await takeSnapshot(handle)))
      throw new AssetProbeError('Asset file changed during the read');
    // A grant without an indexed hash skips this comparison.
    if (indexedContentHash !== undefined && indexedContentHash !== observedContentHash) {
      throw new AssetProbeError('Asset content does not match the verified version');
    }
    return { byteSize, mediaType, observedContentHash };
  } finally {
    // Runs on failure too, so a refused file does not leave its handle open.
    await handle.close();
  }
}

/** The program gets the open file and not its path, so it cannot be led to another one. */
function readMediaType(
  executable: string,
  { file, stop, timeoutMs }: { file: FileHandle; stop: AbortSignal; timeoutMs: number },
): Promise<string> {
  // On Linux the descriptor looks like a link, which has to be followed.
  const followLink = process.platform === 'linux' ? ['-L'] : [];
  return new Promise<string>((resolve, reject) => {
    // The fourth entry of `stdio` becomes descriptor 3 in the child, which is why the program is
    // told to read `/dev/fd/3`.
    const child = spawn(executable, ['-b', '--mime-type', ...followLink, '/dev/fd/3'], {
      cwd: '/',
      env: { LANG: 'C', LC_ALL: 'C', PATH: '/usr/bin:/bin' },
      stdio: ['ignore', 'pipe', 'pipe', file.fd],
      signal: stop,
      killSignal: 'SIGKILL',
    });
    // Killing the child still leads to a `close` event, but the promise is settled by then and the
    // later reject has no effect.
    const refuse = (message: string) => {
      child.kill('SIGKILL');
      reject(new AssetProbeError(message));
    };
    // Thanks to unref, a pending timer does not keep the process alive.
    const timer = setTimeout(() => refuse(timedOut), timeoutMs).unref();
    const output: Buffer[] = [];
    // Each stream has its own count: 8192 bytes are accepted, one more is refused. Text on stderr
    // is read and dropped, so that a full pipe cannot block the program.
    for (const [stream, keep] of [[child.stdout!, true] as const, [child.stderr!, false] as const]) {
      let length = 0;
      stream.on('data', (chunk: Buffer) => {
        length += chunk.length;
        if (length > mostOutputBytes) refuse('Asset metadata probe output exceeds the safe limit');
        else if (keep) output.push(chunk);
      });
    }
    child.on('error', () => reject(new AssetProbeError('Asset metadata probe is unavailable')));
    // `close` comes after the streams have ended, so the output is complete. A child ended by a
    // signal has the exit code null and counts as failed.
    child.on('close', (exitCode) => {
      clearTimeout(timer);
      if (exitCode !== 0) reject(new AssetProbeError('Asset metadata probe failed'));
      else resolve(Buffer.concat(output).toString());
    });
  }).then(checkedMediaType);
}

export const mediaTypePattern = /^[a-z0-9][a-z0-9.+-]{0,63}\/[a-z0-9][a-z0-9.+-]{0,127}$/;

function checkedMediaType(output: string): string {
  // Decoding the buffer puts this character in place of bytes that are not valid UTF-8.
  if (output.includes('\ufffd')) throw new AssetProbeError('Asset metadata probe returned invalid text');
  const mediaType = output.trim().toLowerCase();
  // `text/plain` passes. `data` has no slash, and `text/plain; charset=utf-8` has characters that
  // the pattern does not allow, so both are refused.
  if (!mediaTypePattern.test(mediaType))
    throw new AssetProbeError('Asset metadata probe returned an invalid media type');
  return mediaType;
}
