import { closeSync, openSync, writeSync } from 'node:fs';
import { type ByteSource, lookInto, sourceOf } from './byte-source.js';
import { boxesOf, type FilmPart, findPart } from './film-containers.js';

type Range = Omit<FilmPart, 'type'>;

/** What players show and play; the others hold what the camera has noted, such as its way during the film. */
const playedTracks = ['vide', 'soun', 'text', 'subt', 'sbtl', 'clcp', 'tmcd'];
const notes = ['udta', 'meta', 'uuid'];

/**
 * Makes an MP4 or QuickTime file, which sound can be too, forget where, when and by whom it was taken. Everything stays in its
 * place, because the film tells by numbers where its pictures lie.
 */
export function blankFilmNotes(path: string): void {
  const { blank, boxes } = lookInto(path, findNotes);
  const file = openSync(path, 'r+');
  try {
    for (const { start, end } of blank) {
      for (let offset = start; offset < end; offset += zeros.length) {
        writeSync(file, zeros, 0, Math.min(zeros.length, end - offset), offset);
      }
    }
    for (const offset of boxes) writeSync(file, unused, offset + 4, 'latin1');
  } finally {
    closeSync(file);
  }
}

/** A copy without them, of a film that is in memory. */
export function filmWithoutNotes(film: Uint8Array): Uint8Array {
  const copy = Buffer.from(film);
  const { blank, boxes } = findNotes(sourceOf(copy));
  for (const { start, end } of blank) copy.fill(0, start, end);
  for (const offset of boxes) copy.write(unused, offset + 4, 'latin1');
  return copy;
}

const zeros = Buffer.alloc(64 * 1024);
/** The type of a box that players skip. */
const unused = 'free';

/** The places to blank, and the offsets of the boxes that nobody is to read any more. */
function findNotes(source: ByteSource): { blank: Range[]; boxes: number[] } {
  const found: { blank: Range[]; boxes: number[] } = { blank: [], boxes: [] };
  const search = (range: Range) => {
    let offset = range.start;
    for (const box of boxesOf(source, range)) {
      const isNoted = box.type === 'trak' && !isPlayed(source, box);
      if (isNoted) found.blank.push(...samplesOf(source, box));
      if (isNoted || notes.includes(box.type)) {
        found.blank.push(box);
        found.boxes.push(offset);
      } else if (box.type === 'moov' || box.type === 'trak') search(box);
      offset = box.end;
    }
  };
  const whole = { start: 0, end: source.size };
  // Pictures can come in such containers, too, and have their index where films have notes.
  if (find(source, whole, 'moov')) search(whole);
  return found;
}

function find(source: ByteSource, range: Range, ...way: readonly string[]): Range | undefined {
  let place: Range | undefined = range;
  for (const type of way) place = place && findPart(boxesOf(source, place), type);
  return place;
}

function isPlayed(source: ByteSource, track: Range): boolean {
  const handler = find(source, track, 'mdia', 'hdlr');
  return !handler || playedTracks.includes(source.read(handler.start + 8, 4).toString('latin1'));
}

/** Where the file keeps what belongs to a track: in chunks, each with some samples. */
function samplesOf(source: ByteSource, track: Range): Range[] {
  const tables = find(source, track, 'mdia', 'minf', 'stbl');
  const table = (type: string) => {
    const range = tables && find(source, tables, type);
    return range && source.read(range.start, range.end - range.start);
  };
  const [sizes, groups, long] = [table('stsz'), table('stsc'), table('co64')];
  const places = long ?? table('stco');
  if (!sizes || !groups || !places) return [];
  const usualSize = sizes.readUInt32BE(4);
  let [sample, group] = [0, 0];
  return Array.from({ length: places.readUInt32BE(4) }, (_, chunk) => {
    const start = long ? Number(places.readBigUInt64BE(8 + 8 * chunk)) : places.readUInt32BE(8 + 4 * chunk);
    // Each group of chunks says with which it begins, counted from 1.
    while (group + 1 < groups.readUInt32BE(4) && groups.readUInt32BE(8 + 12 * (group + 1)) <= chunk + 1) group += 1;
    let end = start;
    for (let count = groups.readUInt32BE(12 + 12 * group); count > 0; count -= 1) {
      end += usualSize || sizes.readUInt32BE(12 + 4 * sample++);
    }
    return { start, end: Math.min(end, source.size) };
  });
}
