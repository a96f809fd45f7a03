import { closeSync, fstatSync, openSync, readSync, type Stats, statSync } from 'node:fs';
import { parseTranscriptEntries, TranscriptReader } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { TranscriptProjection } from './transcript-projection.js';

const lineFeed = 0x0a;
/** Enough to hold the time of the last message, which no other file has at that place. */
const rememberedBytes = 64;

/**
 * A transcript as it was last read. Every snapshot asks for it, a long one takes a second to read, and agents only ever
 * append: so only what was added is read again.
 */
export class TranscriptReading {
  readonly #path: string;
  readonly #locale: AppLocale;
  #lines = new TranscriptReader();
  #projection: TranscriptProjection;
  #activities: AgentActivity[] = [];
  #file: Stats | undefined;
  /** How far whole lines were read, and with which bytes they ended. */
  #position = 0;
  #lastBytes: Buffer = Buffer.alloc(0);

  constructor(path: string, locale: AppLocale) {
    [this.#path, this.#locale] = [path, locale];
    this.#projection = new TranscriptProjection(locale);
  }

  /** Nothing while there is no file. */
  activities(): AgentActivity[] {
    const file = statSync(this.#path, { throwIfNoEntry: false });
    if (!file) return [];
    if (!isUnchanged(file, this.#file)) this.#read();
    return this.#activities;
  }

  #read(): void {
    const descriptor = openSync(this.#path, 'r');
    try {
      const file = fstatSync(descriptor);
      let added = file.ino === this.#file?.ino ? this.#readAdded(descriptor, file.size) : undefined;
      if (!added) {
        this.#lines = new TranscriptReader();
        this.#projection = new TranscriptProjection(this.#locale);
        [this.#position, this.#lastBytes] = [0, Buffer.alloc(0)];
        added = readBytes(descriptor, 0, file.size);
      }
      this.#file = file;
      this.#addLines(added);
      this.#activities = this.#projection.activities();
    } finally {
      closeSync(descriptor);
    }
  }

  /** Nothing when the file is no longer the one that was read: it was cut or written anew. */
  #readAdded(descriptor: number, size: number): Buffer | undefined {
    const known = this.#lastBytes.length;
    const bytes = readBytes(descriptor, this.#position - known, size);
    return bytes.subarray(0, known).equals(this.#lastBytes) ? bytes.subarray(known) : undefined;
  }

  #addLines(bytes: Buffer): void {
    let start = 0;
    for (let end = bytes.indexOf(lineFeed); end >= 0; end = bytes.indexOf(lineFeed, start)) {
      this.#addLine(bytes.toString('utf8', start, end));
      start = end + 1;
    }
    // A last line without its end may be whole all the same. If not, it is read again with what follows.
    const last = bytes.toString('utf8', start);
    if (parseTranscriptEntries(last).length > 0) {
      this.#addLine(last);
      start = bytes.length;
    }
    this.#position += start;
    const lastBytes = bytes.subarray(Math.max(start - rememberedBytes, 0), start);
    this.#lastBytes = Buffer.concat([this.#lastBytes, lastBytes]).subarray(-rememberedBytes);
  }

  #addLine(line: string): void {
    const entry = line.trim() && this.#lines.read(line);
    if (entry) this.#projection.add(entry);
  }
}

function isUnchanged(file: Stats, known: Stats | undefined): boolean {
  return file.ino === known?.ino && file.size === known.size && file.mtimeMs === known.mtimeMs;
}

/** Fewer when the file ends before. */
function readBytes(descriptor: number, start: number, end: number): Buffer {
  const bytes = Buffer.alloc(Math.max(end - start, 0));
  let length = 0;
  while (length < bytes.length) {
    const read = readSync(descriptor, bytes, length, bytes.length - length, start + length);
    if (read === 0) break;
    length += read;
  }
  return bytes.subarray(0, length);
}
