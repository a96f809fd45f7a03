import type { ByteSource } from './byte-source.js';

/** What programs add, the words about the sound, and its pictures, as FLAC numbers them. */
export const flacNotes = [2, 4, 6];

interface Stream {
  codec: string;
  /** The number of the packet at this moment, and how much of it the pages before had. */
  packet: number;
  seen: number;
  /** How much of the packet stays. */
  kept: number;
  /** Whether the notes lie behind, and sound follows. */
  hasBegun: boolean;
}

/** How the first packet of a stream begins, and where the words about it begin in the second. */
const codecs = { '\x01vorbis': 7, '\x80theora': 7, OpusHead: 8, 'Speex   ': 0, '\x7fFLAC': 4 };

/**
 * Each stream has a packet for words and pictures. Without any, it holds nothing but zeros, and the sums of its pages are
 * others. Several streams may lie side by side, and follow one another.
 */
export function notesOfOgg(source: ByteSource): { offset: number; bytes: Buffer }[] {
  const writes: { offset: number; bytes: Buffer }[] = [];
  const streams = new Map<number, Stream>();
  for (let offset = 0; offset < source.size; ) {
    const header = source.read(offset, 27 + 255);
    if (header.toString('latin1', 0, 4) !== 'OggS') break;
    const sizes = header.subarray(27, 27 + header[26]!);
    const start = 27 + sizes.length;
    const length = start + sizes.reduce((sum, size) => sum + size, 0);
    const serial = header.readUInt32LE(14);
    const isFirst = (header[5]! & 2) !== 0;
    if (isFirst) {
      const words = source.read(offset + start, 8).toString('latin1');
      const codec = Object.keys(codecs).find((beginning) => words.startsWith(beginning));
      if (codec) streams.set(serial, { codec, packet: 0, seen: 0, kept: Infinity, hasBegun: false });
      else streams.delete(serial);
    }
    const stream = streams.get(serial);
    if (stream) {
      const page = source.read(offset, length);
      if (blankPage(page, sizes, stream)) {
        // The last page may be cut short.
        writes.push({ offset, bytes: page.subarray(0, source.size - offset) });
      }
      if (stream.hasBegun) streams.delete(serial);
    }
    offset += length;
  }
  return writes;
}

/** Whether there was anything to take out. */
function blankPage(page: Buffer, sizes: Uint8Array, stream: Stream): boolean {
  let isChanged = false;
  let at = 27 + sizes.length;
  for (const size of sizes) {
    if (stream.seen === 0) stream.kept = keptOfPacket(page, at, stream);
    const start = at + Math.max(0, stream.kept - stream.seen);
    if (start < at + size) {
      page.fill(0, start, at + size);
      isChanged = true;
    }
    // The words in this format end with a set bit, also where there are none.
    const end = at + stream.kept + 8 - stream.seen;
    if (stream.codec === '\x01vorbis' && end >= at && end < at + size) page[end] = 1;
    stream.seen += size;
    at += size;
    if (size < 255) Object.assign(stream, { packet: stream.packet + 1, seen: 0 });
  }
  if (isChanged) page.writeUInt32LE(sumOf(page), 22);
  return isChanged;
}

function keptOfPacket(page: Buffer, at: number, stream: Stream): number {
  const { codec, packet } = stream;
  if (packet === 0) return Infinity;
  if (packet === 1) return codecs[codec as keyof typeof codecs];
  // This format has its pictures in further packets.
  stream.hasBegun = codec !== '\x7fFLAC' || page[at] === 255;
  if (stream.hasBegun || !flacNotes.includes(page[at]! & 127)) return Infinity;
  page[at] = (page[at]! & 128) | 1;
  return 4;
}

const sumsOfBytes = Array.from({ length: 256 }, (_, byte) => {
  let sum = byte << 24;
  for (let bit = 0; bit < 8; bit += 1) sum = (sum << 1) ^ (sum < 0 ? 0x04c11db7 : 0);
  return sum;
});

function sumOf(page: Buffer): number {
  page.writeUInt32LE(0, 22);
  return page.reduce((sum, byte) => (sum << 8) ^ sumsOfBytes[(sum >>> 24) ^ byte]!, 0) >>> 0;
}
