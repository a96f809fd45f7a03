import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { basename } from 'node:path';
import { sha256Hex } from '../../platform/sha256-hex.js';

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

/**
 * What the agent knows of files in one run, as it has read or written them. Whoever replaces a whole file from memory erases
 * what others have added since; and a path from before a canvas was renamed may by now lead to another one.
 */
export class SeenFiles {
  /** The keys are real paths. */
  readonly #files = new Map<string, SeenFile>();
  readonly #onSeen: (path: string) => void;

  /** `onSeen` hears of each file of which the agent has come to know every line. */
  constructor(onSeen: (path: string) => void = () => {}) {
    this.#onSeen = onSeen;
  }

  /** All of it, or only some lines. A file counts as seen once it was shown to its end. */
  note(path: string, content: string | Buffer, lines?: ShownLines): void {
    if (!existsSync(path)) return;
    const realPath = realpathSync.native(path);
    const hash = sha256Hex(content);
    const known = this.#files.get(realPath);
    const isKnown = known?.hash === hash;
    if (isKnown && !known.missing) return;
    const missing = lines && (isKnown ? known.missing! : new Set(numbersTo(lines.count)));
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

const numbersTo = (count: number): number[] => Array.from({ length: count }, (_, index) => index + 1);
