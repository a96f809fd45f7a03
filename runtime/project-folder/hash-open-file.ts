import { createHash } from 'node:crypto';
import { readSync } from 'node:fs';

const chunkBytes = 1024 ** 2;

/**
 * The SHA-256 of the first bytes of an open file, in lower-case hexadecimal. Positions are explicit, so that bytes
 * appended meanwhile do not count.
 */
export function hashOpenFile(descriptor: number, byteSize: number, messageWhenCutShort: string): string {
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
