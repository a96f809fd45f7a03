import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { basename } from 'node:path';
import { sha256Hex } from '../../platform/sha256-hex.js';

/**
 * What the agent knows of files in one run, as it has read or written them. Whoever replaces a whole file from memory erases
 * what others have added since; and a path from before a canvas was renamed may by now lead to another one.
 */
export class SeenFiles {
  /** Hashes, by real path. */
  readonly #contents = new Map<string, string>();

  note(path: string, content: string | Buffer): void {
    if (existsSync(path)) this.#contents.set(realpathSync.native(path), sha256Hex(content));
  }

  hasSeen(path: string, content: Buffer): boolean {
    return this.#contents.get(realpathSync.native(path)) === sha256Hex(content);
  }

  /** Fails unless the file is as the agent has seen it last. A new one is fine, and so is an empty one. */
  requireSeen(path: string): void {
    if (!existsSync(path)) return;
    const content = readFileSync(path);
    const seen = this.#contents.get(realpathSync.native(path));
    if (content.length === 0 || seen === sha256Hex(content)) return;
    const reason =
      seen === undefined ? 'exists already, and you have not read it in this task' : 'has changed since you read it';
    throw new Error(
      `"${basename(path)}" ${reason}. Nothing was written. Read it, then use edit, or write it again with all that should stay`,
    );
  }
}
