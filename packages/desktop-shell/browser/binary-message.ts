/**
 * The binary form of the debugging protocol (`--remote-debugging-pipe=cbor`). It takes less than half the time of the JSON
 * form, and bytes travel as bytes. Every message, map and list stands in an envelope: three fixed bytes, then its length.
 */
const ENVELOPE = [0xd8, 0x18, 0x5a];
export const ENVELOPE_SIZE = 7;

const MAP_START = 0xbf;
const LIST_START = 0x9f;
const STOP = Buffer.from([0xff]);
const FALSE = 0xf4;
const TRUE = 0xf5;
const NULL = 0xf6;
const DOUBLE = 0xfb;
const BYTES_FOLLOW = 0xd6;

// The upper three bits of an item's first byte.
const NATURAL = 0;
const NEGATIVE = 1;
const BYTES = 2; // after BYTES_FOLLOW; alone it is text in UTF-16
const TEXT = 3;

/** Bytes from this size on are sent as they are, without another copy. */
const LARGE_PART = 64 * 1024;

/** The message in pieces that must be written one after the other. */
export function encodeMessage(message: object): Uint8Array[] {
  const parts: Uint8Array[] = [];
  writeValue(message, parts);
  const pieces: Uint8Array[] = [];
  let firstSmall = 0;
  parts.forEach((part, index) => {
    if (part.length < LARGE_PART) return;
    pieces.push(Buffer.concat(parts.slice(firstSmall, index)), part);
    firstSmall = index + 1;
  });
  return [...pieces, Buffer.concat(parts.slice(firstSmall))];
}

/** The length of the message that begins at `offset`, or `undefined` while its envelope has not arrived whole. */
export function messageLength(buffer: Buffer, offset: number): number | undefined {
  return buffer.length - offset < ENVELOPE_SIZE ? undefined : ENVELOPE_SIZE + buffer.readUInt32BE(offset + 3);
}

export function decodeMessage(message: Buffer): unknown {
  return readValue({ buffer: message, offset: 0 });
}

/** Appends the value and returns the number of its bytes, which the envelopes around it need. */
function writeValue(value: unknown, parts: Uint8Array[]): number {
  if (typeof value === 'string') return writeBytes(TEXT, Buffer.from(value), parts);
  if (typeof value === 'number') return writeNumber(value, parts);
  if (typeof value === 'boolean') return push(Buffer.from([value ? TRUE : FALSE]), parts);
  if (value instanceof Uint8Array) return push(Buffer.from([BYTES_FOLLOW]), parts) + writeBytes(BYTES, value, parts);
  if (value === null || typeof value !== 'object') return push(Buffer.from([NULL]), parts);

  const list = Array.isArray(value);
  const start = Buffer.from([...ENVELOPE, 0, 0, 0, 0, list ? LIST_START : MAP_START]);
  push(start, parts);
  let size = 1;
  if (list) {
    for (const item of value) size += writeValue(item, parts);
  } else {
    for (const [key, item] of Object.entries(value)) {
      if (item !== undefined) size += writeValue(key, parts) + writeValue(item, parts);
    }
  }
  size += push(STOP, parts);
  start.writeUInt32BE(size, 3);
  return size + ENVELOPE_SIZE;
}

function writeNumber(value: number, parts: Uint8Array[]): number {
  // Whole numbers beyond 32 bits are not understood.
  if ((value | 0) === value && !Object.is(value, -0)) {
    return value < 0 ? writeHead(NEGATIVE, -1 - value, parts) : writeHead(NATURAL, value, parts);
  }
  const double = Buffer.alloc(9);
  double[0] = DOUBLE;
  double.writeDoubleBE(value, 1);
  return push(double, parts);
}

function writeBytes(kind: number, bytes: Uint8Array, parts: Uint8Array[]): number {
  return writeHead(kind, bytes.length, parts) + push(bytes, parts);
}

/** An item's kind with its value or length, in the shortest form: Chromium refuses longer ones. */
function writeHead(kind: number, value: number, parts: Uint8Array[]): number {
  const first = kind << 5;
  if (value < 24) return push(Buffer.from([first | value]), parts);
  if (value < 0x100) return push(Buffer.from([first | 24, value]), parts);
  if (value < 0x10000) return push(Buffer.from([first | 25, value >> 8, value & 0xff]), parts);
  const head = Buffer.alloc(5);
  head[0] = first | 26;
  head.writeUInt32BE(value, 1);
  return push(head, parts);
}

function push(bytes: Uint8Array, parts: Uint8Array[]): number {
  parts.push(bytes);
  return bytes.length;
}

interface Reader {
  readonly buffer: Buffer;
  offset: number;
}

function readValue(reader: Reader): unknown {
  const { buffer } = reader;
  if (buffer[reader.offset] === ENVELOPE[0]) reader.offset += ENVELOPE_SIZE;
  const first = buffer[reader.offset++];
  if (first === undefined) throw new Error('A message of the browser ends too early');
  switch (first) {
    case MAP_START:
      return readMap(reader);
    case LIST_START:
      return readList(reader);
    case FALSE:
      return false;
    case TRUE:
      return true;
    case NULL:
      return null;
    case DOUBLE:
      reader.offset += 8;
      return buffer.readDoubleBE(reader.offset - 8);
    case BYTES_FOLLOW:
      return take(reader, readLength(reader, buffer[reader.offset++] ?? 0));
  }
  const value = readLength(reader, first);
  switch (first >> 5) {
    case NATURAL:
      return value;
    case NEGATIVE:
      return -1 - value;
    case BYTES:
      return take(reader, value).toString('utf16le');
    case TEXT:
      return take(reader, value).toString('utf8');
  }
  throw new Error(`A message of the browser holds an unknown item (${first})`);
}

function readMap(reader: Reader): Record<string, unknown> {
  const map: Record<string, unknown> = {};
  while (!atStop(reader)) {
    const key = readValue(reader) as string;
    map[key] = readValue(reader);
  }
  return map;
}

function readList(reader: Reader): unknown[] {
  const list: unknown[] = [];
  while (!atStop(reader)) list.push(readValue(reader));
  return list;
}

function atStop(reader: Reader): boolean {
  if (reader.buffer[reader.offset] !== STOP[0]) return false;
  reader.offset += 1;
  return true;
}

function readLength(reader: Reader, first: number): number {
  const short = first & 0x1f;
  if (short < 24) return short;
  const size = 1 << (short - 24);
  reader.offset += size;
  return reader.buffer.readUIntBE(reader.offset - size, size);
}

function take(reader: Reader, length: number): Buffer {
  reader.offset += length;
  return reader.buffer.subarray(reader.offset - length, reader.offset);
}
