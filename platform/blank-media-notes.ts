import { closeSync, openSync, writeSync } from 'node:fs';
import { formatOfBytes } from '../shared/files/media-formats.js';
import { flacNotes, notesOfOgg } from './blank-ogg-notes.js';
import { type ByteSource, lookInto, sourceOf } from './byte-source.js';
import { boxesOf, elementsOf, type FilmPart, findPart, webmParts } from './film-containers.js';

type Range = Omit<FilmPart, 'type'>;

/** What is to be zeros, and what is written over that afterwards. */
interface Changes {
  blank: Range[];
  writes: { offset: number; bytes: Buffer }[];
}

/**
 * Makes a film, a sound or a photo of an iPhone forget where, when and by whom it was taken. Everything stays in its place,
 * because such files tell by numbers where their pictures lie. All else stays as it is.
 */
export function blankMediaNotes(path: string): void {
  const { blank, writes } = lookInto(path, findNotes);
  const file = openSync(path, 'r+');
  try {
    for (const { start, end } of blank) {
      for (let offset = start; offset < end; offset += zeros.length) {
        writeSync(file, zeros, 0, Math.min(zeros.length, end - offset), offset);
      }
    }
    for (const { offset, bytes } of writes) writeSync(file, bytes, 0, bytes.length, offset);
  } finally {
    closeSync(file);
  }
}

/** A copy without them, of what is in memory. */
export function mediumWithoutNotes(medium: Uint8Array): Uint8Array {
  const copy = Buffer.from(medium);
  const { blank, writes } = findNotes(sourceOf(copy));
  for (const { start, end } of blank) copy.fill(0, start, end);
  for (const { offset, bytes } of writes) bytes.copy(copy, offset);
  return copy;
}

const zeros = Buffer.alloc(64 * 1024);

function findNotes(source: ByteSource): Changes {
  const header = source.read(0, 12).toString('latin1');
  if (header.slice(4, 8) === 'ftyp') return notesOfFilm(source);
  if (header.startsWith('\x1a\x45\xdf\xa3')) return notesOfWebm(source);
  if (header.startsWith('fLaC')) return notesOfFlac(source);
  if (header.startsWith('OggS')) return { blank: [], writes: notesOfOgg(source) };
  if (/^(?:RIFF|RF64).{4}WAVE/s.test(header)) return notesOfWave(source);
  return formatOfBytes('audio', source.read(0, 12)) ? notesOfMp3(source) : { blank: [], writes: [] };
}

/** What players show and play; the others hold what the camera has noted, such as its way during the film. */
const playedTracks = ['vide', 'soun', 'text', 'subt', 'sbtl', 'clcp', 'tmcd'];
const notes = ['udta', 'meta', 'uuid'];

/** Finds them in MP4 and QuickTime files, in which sound can come, too. */
function notesOfFilm(source: ByteSource): Changes {
  const found: Changes = { blank: [], writes: [] };
  const search = (range: Range) => {
    let offset = range.start;
    for (const box of boxesOf(source, range)) {
      const isNoted = box.type === 'trak' && !isPlayed(source, box);
      if (isNoted) found.blank.push(...samplesOf(source, box));
      if (isNoted || notes.includes(box.type)) {
        found.blank.push(box);
        // Players skip boxes of this type.
        found.writes.push({ offset: offset + 4, bytes: Buffer.from('free') });
      } else if (box.type === 'moov' || box.type === 'trak') search(box);
      offset = box.end;
    }
  };
  const whole = { start: 0, end: source.size };
  // Pictures can come in such containers, too, and have their index where films have notes.
  if (find(source, whole, 'moov')) search(whole);
  else found.blank.push(...notesOfPicture(source, find(source, whole, 'meta')));
  return found;
}

/** The index lists the parts of the picture, and beside them, by the same numbers, where each lies. */
function notesOfPicture(source: ByteSource, index: Range | undefined): Range[] {
  if (!index) return [];
  const content = { ...index, start: index.start + 4 };
  const [list, places, data] = ['iinf', 'iloc', 'idat'].map((type) => find(source, content, type));
  if (!list || !places) return [];
  const isLong = source.read(list.start, 1)[0]! > 0;
  const ofNotes = new Set<number>();
  for (const { start } of boxesOf(source, { ...list, start: list.start + (isLong ? 8 : 6) })) {
    const entry = source.read(start, 14);
    const idSize = entry[0] === 3 ? 4 : 2;
    const type = entry.toString('latin1', 6 + idSize, 10 + idSize);
    if (['Exif', 'mime'].includes(type)) ofNotes.add(entry.readUIntBE(4, idSize));
  }

  const bytes = source.read(places.start, places.end - places.start);
  let at = 6;
  const next = (size: number) => {
    at += size;
    return size === 8 ? Number(bytes.readBigUInt64BE(at - 8)) : size && bytes.readUIntBE(at - size, size);
  };
  const version = bytes[0]!;
  const [offsetSize, lengthSize] = [bytes[4]! >> 4, bytes[4]! & 15];
  const [baseSize, indexSize] = [bytes[5]! >> 4, version > 0 ? bytes[5]! & 15 : 0];
  const found: Range[] = [];
  for (let items = next(version < 2 ? 2 : 4); items > 0; items -= 1) {
    const isNote = ofNotes.has(next(version < 2 ? 2 : 4));
    const isInIndex = version > 0 && (next(2) & 15) === 1;
    next(2);
    const base = next(baseSize) + (isInIndex ? (data?.start ?? 0) : 0);
    for (let parts = next(2); parts > 0; parts -= 1) {
      next(indexSize);
      const start = base + next(offsetSize);
      const end = Math.min(start + next(lengthSize), source.size);
      if (isNote && start < end) found.push({ start, end });
    }
  }
  return found;
}

const { segment, information, tracks, track } = webmParts;
/** Tags, attached files, the title, date and file names of the film, the names of its tracks, and sums over all that. */
const webmNotes = ['1254c367', '1941a469', '7ba9', '4461', '7384', '3c83ab', '3e83bb', '536e', 'bf'];

function notesOfWebm(source: ByteSource): Changes {
  const found: Changes = { blank: [], writes: [] };
  const search = (range: Range) => {
    let offset = range.start;
    for (const element of elementsOf(source, range)) {
      if (webmNotes.includes(element.type)) {
        found.blank.push({ start: offset, end: element.end });
        found.writes.push({ offset, bytes: emptyElement(element.end - offset) });
      } else if ([segment, information, tracks, track].includes(element.type)) search(element);
      offset = element.end;
    }
  };
  search({ start: 0, end: source.size });
  return found;
}

/** The beginning of an element that players skip, and that takes so many bytes. */
function emptyElement(size: number): Buffer {
  if (size < 9) return Buffer.from([0xec, 0x80 | (size - 2)]);
  const bytes = Buffer.alloc(9);
  bytes.writeBigUInt64BE((1n << 56n) | BigInt(size - 9), 1);
  bytes[0] = 0xec;
  return bytes;
}

function notesOfFlac(source: ByteSource): Changes {
  const found: Changes = { blank: [], writes: [] };
  for (let offset = 4, isLast = false; !isLast && offset < source.size; ) {
    const header = source.read(offset, 4);
    isLast = header[0]! >= 128;
    const end = offset + 4 + header.readUIntBE(1, 3);
    if (flacNotes.includes(header[0]! & 127)) {
      found.blank.push({ start: offset + 4, end });
      found.writes.push({ offset, bytes: Buffer.from([(header[0]! & 128) | 1]) });
    }
    offset = end;
  }
  return found;
}

/** What sounds, and where in it something begins. */
const wavePartsToKeep = ['fmt ', 'data', 'fact', 'ds64', 'cue ', 'smpl', 'PEAK', 'JUNK'];

function notesOfWave(source: ByteSource): Changes {
  const found: Changes = { blank: [], writes: [] };
  for (let offset = 12; offset + 8 <= source.size; ) {
    const header = source.read(offset, 8);
    const start = offset + 8;
    // A recording that was cut short names more than there is.
    const end = Math.min(start + header.readUInt32LE(4), source.size);
    if (!wavePartsToKeep.includes(header.toString('latin1', 0, 4))) {
      found.blank.push({ start, end });
      found.writes.push({ offset, bytes: Buffer.from('JUNK') });
    }
    offset = end + (end % 2);
  }
  return found;
}

function notesOfMp3(source: ByteSource): Changes {
  const blank: Range[] = [];
  const header = source.read(0, 10);
  if (header.toString('latin1', 0, 3) === 'ID3') {
    const size = header.subarray(6).reduce((sum, byte) => sum * 128 + byte, 0);
    // Without the flags that tell of more than the notes themselves.
    blank.push({ start: 5, end: 6 }, { start: 10, end: Math.min(10 + size, source.size) });
  }
  const last = { start: source.size - 128, end: source.size };
  const hasLast = last.start > 0 && source.read(last.start, 3).toString('latin1') === 'TAG';
  if (hasLast) blank.push(last);
  // Other programs write theirs before that, and say at the end how long they are.
  const end = hasLast ? last.start : source.size;
  const footer = source.read(Math.max(0, end - 32), 32);
  if (footer.toString('latin1', 0, 8) === 'APETAGEX') {
    const header = footer[23]! >= 128 ? 32 : 0;
    blank.push({ start: Math.max(0, end - footer.readUInt32LE(12) - header), end });
  }
  return { blank, writes: [] };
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
