import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';

/** Bytes of which only a few are wanted. Zeros stand for what lies behind the last one. */
export interface ByteSource {
  readonly size: number;
  read(offset: number, length: number): Buffer;
}

/** A named pipe would otherwise keep us waiting for somebody who writes to it. Windows lacks the flag. */
const reading = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Lets somebody look into a file, however large it is. */
export function lookInto<T>(path: string, look: (source: ByteSource) => T): T {
  const file = openSync(path, reading);
  try {
    return look({
      size: fstatSync(file).size,
      read(offset, length) {
        const bytes = Buffer.alloc(length);
        readSync(file, bytes, 0, length, offset);
        return bytes;
      },
    });
  } finally {
    closeSync(file);
  }
}

export function sourceOf(bytes: Buffer): ByteSource {
  return {
    size: bytes.length,
    read(offset, length) {
      const part = Buffer.alloc(length);
      bytes.copy(part, 0, offset, offset + length);
      return part;
    },
  };
}
