import type { Size } from '../shared/contracts/foundation.js';
import { type ByteSource, lookInto } from './byte-source.js';
import { boxesOf, findPart } from './film-containers.js';

/**
 * How large a picture is, as people see it, from the first bytes of its file alone. Nothing for what is no picture, or
 * of another format than PNG, JPEG, GIF, WebP and AVIF.
 */
export function readPictureSize(path: string): Size | undefined {
  const size = lookInto(path, sizeOf);
  return size && size.width > 0 && size.height > 0 ? size : undefined;
}

function sizeOf(source: ByteSource): Size | undefined {
  const { read } = source;
  const head = read(0, 30);
  if (head.readUInt32BE(0) === 0x89504e47) return sizeOfPng(read);
  if (head.toString('latin1', 0, 4) === 'GIF8') return { width: head.readUInt16LE(6), height: head.readUInt16LE(8) };
  if (head.toString('latin1', 8, 12) === 'WEBP') return sizeOfWebp(head);
  if (head.toString('latin1', 4, 8) === 'ftyp') return sizeOfAvif(source);
  return head.readUInt16BE(0) === 0xffd8 ? sizeOfJpeg(read) : undefined;
}

const mostSegments = 1_000;

function sizeOfPng(read: ByteSource['read']): Size | undefined {
  let size = { width: 0, height: 0 };
  let offset = 8;
  for (let count = 0; count < mostSegments; count++) {
    const chunk = read(offset, 16);
    const length = chunk.readUInt32BE(0);
    const type = chunk.toString('latin1', 4, 8);
    if (type === 'IHDR') size = { width: chunk.readUInt32BE(8), height: chunk.readUInt32BE(12) };
    else if (type === 'eXIf') return turned(size, isTurnedByCamera(read(offset + 8, Math.min(length, mostExifBytes))));
    // Behind the pixels nobody looks for it.
    if (type === 'IDAT' || length === 0) break;
    offset += 12 + length;
  }
  return size;
}

const turned = ({ width, height }: Size, isTurned: boolean): Size =>
  isTurned ? { width: height, height: width } : { width, height };

/** The largest picture in the file is the one that people see: others are its parts or show it small. */
function sizeOfAvif(source: ByteSource): Size | undefined {
  let size = { width: 0, height: 0 };
  let isTurned = false;
  try {
    const meta = findPart(boxesOf(source, { start: 0, end: source.size }), 'meta');
    const properties = meta && findPart(boxesOf(source, { ...meta, start: meta.start + 4 }), 'iprp');
    const list = properties && findPart(boxesOf(source, properties), 'ipco');
    for (const { type, start } of list ? boxesOf(source, list) : []) {
      const value = source.read(start, 12);
      if (type === 'irot') isTurned = value.readUInt8(0) % 2 === 1;
      if (type !== 'ispe') continue;
      const [width, height] = [value.readUInt32BE(4), value.readUInt32BE(8)];
      if (width * height > size.width * size.height) size = { width, height };
    }
  } catch {
    return undefined; // It is damaged, and can be kept all the same.
  }
  return turned(size, isTurned);
}

function sizeOfWebp(head: Buffer): Size | undefined {
  const format = head.toString('latin1', 12, 16);
  if (format === 'VP8X') return { width: head.readUIntLE(24, 3) + 1, height: head.readUIntLE(27, 3) + 1 };
  if (format === 'VP8 ') return { width: head.readUInt16LE(26) & 0x3fff, height: head.readUInt16LE(28) & 0x3fff };
  if (format !== 'VP8L') return undefined;
  const bits = head.readUInt32LE(21);
  return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
}

const mostExifBytes = 4_096;

function sizeOfJpeg(read: ByteSource['read']): Size | undefined {
  let isTurned = false;
  let offset = 2;
  for (let count = 0; count < mostSegments; count++) {
    const segment = read(offset, 9);
    const marker = segment.readUInt8(1);
    if (segment.readUInt8(0) !== 0xff) return undefined;
    // All kinds of frames, but neither tables (C4, CC) nor what is reserved (C8).
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return turned({ width: segment.readUInt16BE(7), height: segment.readUInt16BE(5) }, isTurned);
    }
    const length = segment.readUInt16BE(2);
    if (marker === 0xe1) {
      const exif = read(offset + 4, Math.min(length, mostExifBytes));
      isTurned ||= exif.toString('latin1', 0, 4) === 'Exif' && isTurnedByCamera(exif.subarray(6));
    }
    offset += 2 + length;
  }
  return undefined;
}

/** Cameras store pictures as they hold them, and note how to turn them: 5 to 8 stand for a quarter turn. */
function isTurnedByCamera(data: Buffer): boolean {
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
