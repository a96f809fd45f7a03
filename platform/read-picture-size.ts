import type { Size } from '../shared/contracts/foundation.js';
import { type ByteSource, lookInto } from './byte-source.js';

/**
 * How large a picture is, as people see it, from the first bytes of its file alone. Nothing for what is no picture, or
 * of another format than PNG, JPEG, GIF and WebP.
 */
export function readPictureSize(path: string): Size | undefined {
  const size = lookInto(path, sizeOf);
  return size && size.width > 0 && size.height > 0 ? size : undefined;
}

function sizeOf({ read }: ByteSource): Size | undefined {
  const head = read(0, 30);
  if (head.readUInt32BE(0) === 0x89504e47) return { width: head.readUInt32BE(16), height: head.readUInt32BE(20) };
  if (head.toString('latin1', 0, 4) === 'GIF8') return { width: head.readUInt16LE(6), height: head.readUInt16LE(8) };
  if (head.toString('latin1', 8, 12) === 'WEBP') return sizeOfWebp(head);
  return head.readUInt16BE(0) === 0xffd8 ? sizeOfJpeg(read) : undefined;
}

function sizeOfWebp(head: Buffer): Size | undefined {
  const format = head.toString('latin1', 12, 16);
  if (format === 'VP8X') return { width: head.readUIntLE(24, 3) + 1, height: head.readUIntLE(27, 3) + 1 };
  if (format === 'VP8 ') return { width: head.readUInt16LE(26) & 0x3fff, height: head.readUInt16LE(28) & 0x3fff };
  if (format !== 'VP8L') return undefined;
  const bits = head.readUInt32LE(21);
  return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
}

const mostSegments = 1_000;

function sizeOfJpeg(read: ByteSource['read']): Size | undefined {
  let isTurned = false;
  let offset = 2;
  for (let count = 0; count < mostSegments; count++) {
    const segment = read(offset, 9);
    const marker = segment.readUInt8(1);
    if (segment.readUInt8(0) !== 0xff) return undefined;
    // All kinds of frames, but neither tables (C4, CC) nor what is reserved (C8).
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      const [height, width] = [segment.readUInt16BE(5), segment.readUInt16BE(7)];
      return isTurned ? { width: height, height: width } : { width, height };
    }
    const length = segment.readUInt16BE(2);
    if (marker === 0xe1) isTurned ||= isTurnedByCamera(read(offset + 4, Math.min(length, 4_096)));
    offset += 2 + length;
  }
  return undefined;
}

/** Cameras store pictures as they hold them, and note how to turn them: 5 to 8 stand for a quarter turn. */
function isTurnedByCamera(exif: Buffer): boolean {
  if (exif.toString('latin1', 0, 4) !== 'Exif') return false;
  const data = exif.subarray(6);
  const isLittle = data.toString('latin1', 0, 2) === 'II';
  const word = (at: number) => {
    if (at + 2 > data.length) return 0;
    return isLittle ? data.readUInt16LE(at) : data.readUInt16BE(at);
  };
  // Of the offset, which has four bytes, the lower two do for a list that nearly always comes first.
  const list = word(isLittle ? 4 : 6);
  for (let entry = list + 2; entry < list + 2 + word(list) * 12; entry += 12) {
    if (word(entry) === 0x0112) return word(entry + 8) >= 5;
  }
  return false;
}
