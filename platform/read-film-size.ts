import type { Size } from '../shared/contracts/foundation.js';
import { type ByteSource, lookInto } from './byte-source.js';
import { boxesOf, elementsOf, type FilmPart, findPart, webmParts } from './film-containers.js';

/**
 * How large a film is, as people see it, from what its file says of itself. Nothing for what is no MP4, QuickTime or WebM
 * film, or is cut short before it says so.
 */
export function readFilmSize(path: string): Size | undefined {
  const size = lookInto(path, (source) => {
    const whole = { start: 0, end: source.size };
    try {
      const isWebm = source.read(0, 4).toString('hex') === webmParts.header;
      return isWebm ? sizeOfWebm(source, whole) : sizeOfBoxes(source, whole);
    } catch {
      return undefined; // No film, or a damaged one: it can be kept all the same.
    }
  });
  return size && size.width > 0 && size.height > 0 ? size : undefined;
}

type Range = Omit<FilmPart, 'type'>;

function sizeOfBoxes(source: ByteSource, whole: Range): Size | undefined {
  const find = (range: Range | undefined, type: string) => range && findPart(boxesOf(source, range), type);
  const film = find(whole, 'moov');
  if (!film) return undefined;
  for (const track of boxesOf(source, film)) {
    if (track.type !== 'trak') continue;
    const handler = find(find(track, 'mdia'), 'hdlr');
    const header = find(track, 'tkhd');
    if (header && handler && source.read(handler.start + 8, 4).toString('latin1') === 'vide') {
      return sizeOfTrack(source.read(header.start, 96));
    }
  }
  return undefined;
}

/** Phones store films as they hold them, and note how to turn them. */
function sizeOfTrack(header: Buffer): Size {
  // The times before it take twice the room in the newer version.
  const turning = header[0] === 1 ? 52 : 40;
  const isTurned = header.readInt32BE(turning) === 0 && header.readInt32BE(turning + 4) !== 0;
  const [width, height] = [header.readUInt32BE(turning + 36), header.readUInt32BE(turning + 40)];
  const size = { width: Math.round(width / 65_536), height: Math.round(height / 65_536) };
  return isTurned ? { width: size.height, height: size.width } : size;
}

function sizeOfWebm(source: ByteSource, whole: Range): Size | undefined {
  const { segment, tracks, track, video, cluster } = webmParts;
  const film = findPart(elementsOf(source, whole), segment);
  // Behind the pictures, nothing is told of them any more.
  const list = film && findPart(elementsOf(source, film), tracks, cluster);
  if (list?.type !== tracks) return undefined;
  for (const entry of elementsOf(source, list)) {
    const shown = entry.type === track && findPart(elementsOf(source, entry), video);
    if (shown) return sizeOfVideo(source, shown);
  }
  return undefined;
}

function sizeOfVideo(source: ByteSource, video: Range): Size {
  const values = new Map<string, number>();
  for (const { type, start, end } of elementsOf(source, video)) {
    const length = end - start;
    if (length > 0 && length <= 6) values.set(type, source.read(start, length).readUIntBE(0, length));
  }
  const { pixelWidth, pixelHeight, displayWidth, displayHeight, displayUnit } = webmParts;
  const isInPixels = !values.get(displayUnit);
  const length = (display: string, pixels: string) => (isInPixels && values.get(display)) || (values.get(pixels) ?? 0);
  return { width: length(displayWidth, pixelWidth), height: length(displayHeight, pixelHeight) };
}
