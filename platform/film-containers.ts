import type { ByteSource } from './byte-source.js';

/** A part of a film's file, with what it holds between `start` and `end`. */
export interface FilmPart {
  type: string;
  start: number;
  end: number;
}

/** Whoever sends a file of tiny parts must not hold anybody up. */
const mostParts = 100_000;

/** The boxes of an MP4 or QuickTime file, each beginning with its length, or those within one of them. */
export function* boxesOf(source: ByteSource, { start, end }: Omit<FilmPart, 'type'>): Generator<FilmPart> {
  let offset = start;
  for (let count = 0; offset < end; count++) {
    const left = end - offset;
    const head = source.read(offset, 16);
    const type = head.toString('latin1', 4, 8);
    const isLong = head.readUInt32BE(0) === 1;
    const headerSize = isLong ? 16 : 8;
    // The last one may leave its length open.
    const size = (isLong ? Number(head.readBigUInt64BE(8)) : head.readUInt32BE(0)) || left;
    if (left < headerSize) throw new Error('Video container contains a truncated box header');
    if (size < headerSize || size > left || count > mostParts) {
      throw new Error(`Video container box ${type} has invalid boundaries`);
    }
    yield { type, start: offset + headerSize, end: offset + size };
    offset += size;
  }
}

/** Ids of the parts of WebM files that anybody here asks for. */
export const webmParts = {
  header: '1a45dfa3',
  segment: '18538067',
  information: '1549a966',
  tracks: '1654ae6b',
  track: 'ae',
  video: 'e0',
  pixelWidth: 'b0',
  pixelHeight: 'ba',
  displayWidth: '54b0',
  displayHeight: '54ba',
  displayUnit: '54b2',
  cluster: '1f43b675',
  void: 'ec',
};

/**
 * The elements of a WebM file, by the hexadecimal digits of their ids. One that leaves its length open, as live recordings
 * do, ends with what holds it, and says so.
 */
export function* elementsOf(
  source: ByteSource,
  { start, end }: Omit<FilmPart, 'type'>,
): Generator<FilmPart & { isOpen: boolean }> {
  let offset = start;
  for (let count = 0; offset < end; count++) {
    const head = source.read(offset, 12);
    const idLength = Math.clz32(head[0]!) - 23;
    const sizeLength = Math.clz32(head[idLength] ?? 0) - 23;
    if (idLength > 4 || sizeLength > 8 || count > mostParts) {
      throw new Error('WebM video has an element without an id or a length');
    }
    const contentStart = offset + idLength + sizeLength;
    const digits = head.toString('hex', idLength, idLength + sizeLength);
    const marked = BigInt(`0x${digits}`);
    const mark = 1n << BigInt(7 * sizeLength);
    const isOpen = marked === 2n * mark - 1n;
    const contentEnd = isOpen ? end : contentStart + Number(marked - mark);
    const type = head.toString('hex', 0, idLength);
    if (contentEnd > end || contentStart > end) throw new Error(`WebM element ${type} is cut short`);
    yield { type, start: contentStart, end: contentEnd, isOpen };
    offset = contentEnd;
  }
}

export function findPart<T extends FilmPart>(parts: Iterable<T>, ...types: readonly string[]): T | undefined {
  for (const part of parts) if (types.includes(part.type)) return part;
  return undefined;
}
