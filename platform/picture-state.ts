import type { ArtifactItem } from '../shared/contracts/assets.js';
import type { MediaKind } from '../shared/files/media-formats.js';
import { type ByteSource, lookInto } from './byte-source.js';
import { boxesOf } from './film-containers.js';

const jpegStart = Buffer.from('ffd8ff', 'hex');
const jpegEnd = Buffer.from('ffd9', 'hex');
const pngStart = Buffer.from('89504e470d0a1a0a', 'hex');
const pngEnd = Buffer.from('49454e44ae426082', 'hex');

/** What an item says of its file: whether a picture is cut short, and whether a WebP picture moves. */
export function stateOfPicture(kind: MediaKind, path: string): Pick<ArtifactItem, 'isDamaged' | 'isMoving'> {
  if (kind !== 'image') return {};
  return lookInto(path, (source) => ({
    ...(isCutShort(source) && { isDamaged: true }),
    ...(isMovingWebp(source) && { isMoving: true }),
  }));
}

function isCutShort(source: ByteSource): boolean {
  const isOf = (start: Buffer) => source.read(0, start.length).equals(start);
  if (isOf(pngStart)) return !hasEnd(source, pngEnd, () => pngStart.length);
  if (isOf(jpegStart)) return !hasEnd(source, jpegEnd, startOfPixels);
  const header = source.read(0, 12);
  if (header.toString('latin1', 8, 12) === 'WEBP') return header.readUInt32LE(4) + 8 > source.size;
  return header.toString('latin1', 4, 8) === 'ftyp' && !hasAllBoxes(source);
}

function hasAllBoxes(source: ByteSource): boolean {
  try {
    return [...boxesOf(source, { start: 0, end: source.size })].length > 0;
  } catch {
    return false;
  }
}

function isMovingWebp({ read }: ByteSource): boolean {
  const header = read(0, 21);
  return header.toString('latin1', 8, 16) === 'WEBPVP8X' && (header[20]! & 2) !== 0;
}

/** Cameras may write more behind the end, such as a short film. */
function hasEnd(source: ByteSource, end: Buffer, findPixels: (source: ByteSource) => number): boolean {
  const { size, read } = source;
  if (read(Math.max(0, size - end.length), end.length).equals(end)) return true;
  const blockSize = 1 << 20;
  for (let offset = findPixels(source); offset < size; offset += blockSize) {
    if (read(offset, Math.min(blockSize + end.length - 1, size - offset)).includes(end)) return true;
  }
  return false;
}

/** Behind what is said of a JPEG picture, which may hold a small one with an end of its own. */
function startOfPixels({ size, read }: ByteSource): number {
  let offset = 2;
  while (offset < size) {
    const segment = read(offset, 4);
    if (segment.readUInt8(0) !== 0xff) return size;
    const marker = segment.readUInt8(1);
    if (marker === 0xda) return offset;
    offset += marker === 0xff ? 1 : 2 + segment.readUInt16BE(2);
  }
  return size;
}
