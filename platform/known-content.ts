import type { BigIntStats } from 'node:fs';

/** Smaller files are read before anybody could notice. */
export const largeFileBytes = 8 * 1024 ** 2;

const maxFiles = 20_000;
const hashes = new Map<string, string>();

/**
 * The SHA-256 of a file that this process has read or written before, unless it has changed since. Videos pass through
 * many hands that each have to be sure of them; to read one takes seconds, in which nothing else would happen. Small files
 * are known only when they are copies of ours.
 */
export function knownSha256(status: BigIntStats): string | undefined {
  return hashes.get(identityOf(status));
}

/** The status must be the same before and after the file was read. */
export function rememberSha256(status: BigIntStats, sha256: string): void {
  if (status.size >= largeFileBytes) rememberOwnSha256(status, sha256);
}

/** Remembers the digest of a file of any size that nobody but us can have changed since its latest time. */
export function rememberOwnSha256(status: BigIntStats, sha256: string): void {
  if (mayChangeUnnoticed(status)) return;
  hashes.set(identityOf(status), sha256);
  if (hashes.size > maxFiles) hashes.delete(hashes.keys().next().value!);
}

/** Passes a digest on to a copy that was made of the file, or to the file itself after it has got another name. */
export function passOnSha256(before: BigIntStats, after: BigIntStats): void {
  const sha256 = before.size === after.size && knownSha256(before);
  if (sha256) rememberOwnSha256(after, sha256);
}

function identityOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join(':');
}

/** Some drives keep times in steps of up to two seconds, and a file can change twice within one. */
function mayChangeUnnoticed({ mtimeNs, mtimeMs }: BigIntStats): boolean {
  const hasFineTimes = mtimeNs % 10_000_000n !== 0n;
  return !hasFineTimes && Date.now() - Number(mtimeMs) < 3000;
}
