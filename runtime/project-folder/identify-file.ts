import { createHash } from 'node:crypto';
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';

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

/** Windows lacks both flags. Without O_NONBLOCK a named pipe would keep us waiting for somebody who writes to it. */
const followingLinks = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);
const refusingLinks = followingLinks | (constants.O_NOFOLLOW ?? 0);

/** Bytes appended while it reads do not count. */
export function identifyFile(
  filePath: string,
  messages: FileIdentityMessages,
  options: { followLinks: boolean },
): FileContentIdentity {
  return withOpenFile(openSync(filePath, options.followLinks ? followingLinks : refusingLinks), (descriptor) => {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw new Error(messages.notRegular);
    return { contentHash: hashOpenFile(descriptor, status.size, messages.cutShort), byteSize: status.size };
  });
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
