import { closeSync, fstatSync, openSync, readSync, type Stats, statSync } from 'node:fs';
import { parseTranscriptEntries, TranscriptReader, transcriptLines } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { TranscriptProjection } from './transcript-projection.js';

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

  /** Nothing while there is no file, as when somebody has put a pipe there. */
  activities(): AgentActivity[] {
    const file = statSync(this.#path, { throwIfNoEntry: false });
    if (!file?.isFile()) return [];
    if (!isUnchanged(file, this.#file)) this.#read();
    return this.#activities;
  }

  #read(): void {
    const descriptor = openSync(this.#path, 'r');
    try {
      const file = fstatSync(descriptor);
      if (file.ino !== this.#file?.ino || !this.#goesOn(descriptor)) {
        this.#lines = new TranscriptReader();
        this.#projection = new TranscriptProjection(this.#locale);
        this.#position = 0;
      }
      this.#file = file;
      for (const { text, end, isWhole } of transcriptLines(descriptor, this.#position)) {
        // A last line without its end may be whole all the same. If not, it is read again with what follows.
        if (!isWhole && parseTranscriptEntries(text).length === 0) break;
        this.#addLine(text);
        this.#position = end;
      }
      this.#lastBytes = readBytes(descriptor, this.#position - rememberedBytes, this.#position);
      this.#activities = this.#projection.activities();
    } finally {
      closeSync(descriptor);
    }
  }

  /** False when the file is no longer the one that was read: it was cut or written anew. */
  #goesOn(descriptor: number): boolean {
    return readBytes(descriptor, this.#position - rememberedBytes, this.#position).equals(this.#lastBytes);
  }

  #addLine(line: string): void {
    const entry = line.trim() && this.#lines.read(line);
    if (entry) this.#projection.add(entry);
  }
}

function isUnchanged(file: Stats, known: Stats | undefined): boolean {
  return file.ino === known?.ino && file.size === known.size && file.mtimeMs === known.mtimeMs;
}

/** Fewer when the file begins or ends in between. */
function readBytes(descriptor: number, from: number, end: number): Buffer {
  const start = Math.max(from, 0);
  const bytes = Buffer.alloc(end - start);
  return bytes.subarray(0, readSync(descriptor, bytes, 0, bytes.length, start));
}
