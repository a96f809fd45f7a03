import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import type { SessionManager } from '../../packages/agent-loop/index.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { isRecord } from '../../shared/values/is-record.js';

/** Some lines of a text file, counted from 1, and how many there are. */
export interface ShownLines {
  first: number;
  last: number;
  count: number;
}

interface SeenFile {
  hash: string;
  /** The lines that are still to be shown. Absent when the agent knows them all. */
  missing?: Set<number>;
}

type Transcript = Pick<SessionManager, 'records' | 'appendRecord'>;

/** A file as the agent has written it. The path begins at the folder of the run, which may lie elsewhere by the next one. */
interface WrittenFile {
  path: string;
  hash: string;
}

/**
 * What the agent knows of files: what it has read in this run, and what it has written in the conversation. Whoever replaces
 * a whole file from memory erases what others have added since; and a path from before a canvas was renamed may by now lead to
 * another one.
 */
export class SeenFiles {
  /** The keys are real paths. */
  readonly #files = new Map<string, SeenFile>();
  readonly #onSeen: (path: string) => void;
  readonly #folder: string;
  readonly #transcript: Transcript | undefined;

  /** `onSeen` hears of each file of which the agent has come to know every line. */
  constructor(folder: string, options: { onSeen?(path: string): void; transcript?: Transcript } = {}) {
    const { onSeen = () => {}, transcript } = options;
    this.#onSeen = onSeen;
    this.#folder = existsSync(folder) ? realpathSync.native(folder) : folder;
    this.#transcript = transcript;
    for (const record of transcript?.records() ?? []) {
      if (!isWrittenRecord(record)) continue;
      const { path, hash } = record.writtenFile;
      this.#files.set(join(this.#folder, path), { hash });
    }
  }

  /** The agent has written every word of it, or knows the rest. */
  noteWritten(path: string, content: string): void {
    this.note(path, content);
    if (!this.#transcript || !existsSync(path)) return;
    const writtenFile: WrittenFile = {
      path: relative(this.#folder, realpathSync.native(path)).replaceAll('\\', '/'),
      hash: sha256Hex(content),
    };
    this.#transcript.appendRecord({ writtenFile });
  }

  /** All of it, or only some lines. A file counts as seen once it was shown to its end. */
  note(path: string, content: string | Buffer, lines?: ShownLines): void {
    if (!existsSync(path)) return;
    const realPath = realpathSync.native(path);
    const hash = sha256Hex(content);
    const known = this.#files.get(realPath);
    const isKnown = known?.hash === hash;
    const missing = lines && (isKnown ? known.missing : new Set(numbersTo(lines.count)));
    for (let line = lines?.first ?? 1; line <= (lines?.last ?? 0); line += 1) missing?.delete(line);
    const isSeen = !missing?.size;
    this.#files.set(realPath, isSeen ? { hash } : { hash, missing });
    if (isSeen) this.#onSeen(realPath);
  }

  hasSeen(path: string, content: Buffer): boolean {
    const known = this.#files.get(realpathSync.native(path));
    return known?.hash === sha256Hex(content) && !known.missing;
  }

  /** Fails unless the file is as the agent has seen it last. A new one is fine, and so is an empty one. */
  requireSeen(path: string): void {
    if (!existsSync(path)) return;
    const content = readFileSync(path);
    if (content.length === 0 || this.hasSeen(path, content)) return;
    const known = this.#files.get(realpathSync.native(path));
    const unread = known?.missing?.size;
    const reasons = {
      unknown: 'exists already, and you have not read it in this task',
      changed: 'has changed since you read it',
      partly: `has more lines than you have read (${unread} more)`,
    };
    const reason = !known ? 'unknown' : known.hash === sha256Hex(content) ? 'partly' : 'changed';
    throw new Error(
      `"${basename(path)}" ${reasons[reason]}. Nothing was written. Read it, then use edit, or write it again with all that should stay`,
    );
  }
}

const isWrittenRecord = (record: unknown): record is { writtenFile: WrittenFile } =>
  isRecord(record) && isRecord(record.writtenFile);

const numbersTo = (count: number): number[] => Array.from({ length: count }, (_, index) => index + 1);
