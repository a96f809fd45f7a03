import { createHash, webcrypto } from 'node:crypto';
import { type BigIntStats, closeSync, fstatSync, lstatSync, readSync, statSync } from 'node:fs';
import { type FileHandle, readFile } from 'node:fs/promises';
import { knownSha256, largeFileBytes, rememberOwnSha256, rememberSha256 } from '../../platform/known-content.js';
import { sha256OfFile } from '../../platform/sha256-of-file.js';
import { openFile, openFileAside, openFileItself } from './project-files.js';

export interface FileContentIdentity {
  /** SHA-256 in lower-case hexadecimal. */
  contentHash: string;
  byteSize: number;
}

/** Each caller has its own words for what went wrong with its file. */
export interface FileIdentityMessages {
  notRegular: string;
  cutShort: string;
}

const chunkBytes = 1024 ** 2;

/** Bytes appended while it reads do not count. */
export function identifyFile(
  filePath: string,
  messages: FileIdentityMessages,
  options: { followLinks: boolean },
): FileContentIdentity {
  return withOpenFile(options.followLinks ? openFile(filePath) : openFileItself(filePath), (descriptor) => {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw new Error(messages.notRegular);
    return { contentHash: hashOpenFile(descriptor, status.size, messages.cutShort), byteSize: status.size };
  });
}

/**
 * Reads the identity of a file that may be large: others get their turn meanwhile. Whoever asks for the identity of the
 * file afterwards has it at once.
 */
export async function readFileIdentity(
  filePath: string,
  messages: FileIdentityMessages,
  signal?: AbortSignal,
): Promise<FileContentIdentity> {
  const file = await openFileAside(filePath);
  try {
    const status = await file.stat({ bigint: true });
    if (!status.isFile()) throw new Error(messages.notRegular);
    const byteSize = Number(status.size);
    const contentHash = knownSha256(status) ?? (await hashInPieces(file, status, messages.cutShort, signal));
    return { contentHash, byteSize };
  } finally {
    await file.close();
  }
}

/**
 * Reads the digest of a file that only we know, so that what was read stays true. Like copying it, this holds nobody
 * up.
 */
export async function readOwnSha256(filePath: string): Promise<string> {
  const status = statSync(filePath, { bigint: true });
  const known = knownSha256(status);
  if (known !== undefined) return known;
  const sha256 = await hashOwnFile(filePath, Number(status.size));
  rememberOwnSha256(status, sha256);
  return sha256;
}

async function hashOwnFile(filePath: string, byteSize: number): Promise<string> {
  if (byteSize >= largeFileBytes) return (await readFileIdentity(filePath, ownFileMessages)).contentHash;
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', await readFile(filePath))).toString('hex');
}

const ownFileMessages = { notRegular: 'Copy is not a regular file', cutShort: 'Copy changed while it was read' };

/** The identity of a file that this process has read or written before, unless it has changed since. */
export function knownIdentity(status: BigIntStats): FileContentIdentity | undefined {
  const contentHash = knownSha256(status);
  return contentHash === undefined ? undefined : { contentHash, byteSize: Number(status.size) };
}

/** Whether the identity of the file can be had at once: it is small, or was read before. */
export function isQuickToIdentify(filePath: string): boolean {
  const status = lstatSync(filePath, { bigint: true });
  return status.size < largeFileBytes || knownSha256(status) !== undefined;
}

async function hashInPieces(
  file: FileHandle,
  status: BigIntStats,
  messageWhenChanged: string,
  signal?: AbortSignal,
): Promise<string> {
  const contentHash = await sha256OfFile(file, signal);
  if (!isSameState(status, await file.stat({ bigint: true }))) throw new Error(messageWhenChanged);
  rememberSha256(status, contentHash);
  return contentHash;
}

function isSameState(before: BigIntStats, after: BigIntStats): boolean {
  return (['size', 'mtimeNs', 'ctimeNs'] as const).every((member) => before[member] === after[member]);
}

/** Closes the file on every way out. */
export function withOpenFile<T>(descriptor: number, work: (descriptor: number) => T): T {
  try {
    return work(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** The SHA-256 of the first bytes, read in pieces through one buffer. */
export function hashOpenFile(descriptor: number, byteSize: number, messageWhenCutShort: string): string {
  const before = fstatSync(descriptor, { bigint: true });
  const known = knownSha256(before);
  if (known !== undefined && before.size === BigInt(byteSize)) return known;
  const contentHash = hashBytes(descriptor, byteSize, messageWhenCutShort);
  const after = fstatSync(descriptor, { bigint: true });
  if (isSameState(before, after) && after.size === BigInt(byteSize)) rememberSha256(after, contentHash);
  return contentHash;
}

function hashBytes(descriptor: number, byteSize: number, messageWhenCutShort: string): string {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(Math.min(byteSize, chunkBytes));
  let position = 0;
  while (position < byteSize) {
    const read = readSync(descriptor, buffer, 0, Math.min(buffer.length, byteSize - position), position);
    if (read === 0) throw new Error(messageWhenCutShort);
    hash.update(buffer.subarray(0, read));
    position += read;
  }
  return hash.digest('hex');
}
