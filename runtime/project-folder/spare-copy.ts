import { randomUUID } from 'node:crypto';
import { constants, copyFileSync } from 'node:fs';
import { copyFile, stat } from 'node:fs/promises';
import { renameSync } from '../../platform/rename.js';
import { flushFile } from './flush-file.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

/** Smaller files are copied before anybody could notice. */
const largeBytes = 8 * 1024 ** 2;

/** A copy that will be needed soon. That of a large file is made ahead, on the threads that Node has for files. */
export class SpareCopy {
  /** One of the names that are cleared away after a crash. */
  readonly path: string;
  readonly #original: string;
  #state: 'none' | 'begun' | 'ready' | 'discarded' = 'none';

  constructor(original: string) {
    this.#original = original;
    this.path = `${original}.tmp-${randomUUID()}`;
  }

  /** Resolves when the copy is ready or there will be none. Whoever needs it does not wait for that. */
  async prepare(): Promise<void> {
    // Windows replaces no file that is being read.
    if (this.#state !== 'none' || process.platform === 'win32') return;
    this.#state = 'begun';
    const isCopied = await copyIfLarge(this.#original, this.path);
    if (isCopied && !this.#isDiscarded()) this.#state = 'ready';
    else removeTemporaryFile(this.path);
  }

  /** Gives the copy away, or makes one now. */
  moveTo(target: string): void {
    if (this.#state === 'ready') renameSync(this.path, target);
    else copyFileSync(this.#original, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  }

  discard(): void {
    this.#state = 'discarded';
    removeTemporaryFile(this.path);
  }

  #isDiscarded(): boolean {
    return this.#state === 'discarded';
  }
}

/** Flushed, so that whoever changes and flushes the copy waits for the changes alone. */
async function copyIfLarge(source: string, target: string): Promise<boolean> {
  try {
    if ((await stat(source)).size < largeBytes) return false;
    await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    await flushFile(target);
    return true;
  } catch {
    // Whoever needs the copy makes one, and hears of the reason.
    return false;
  }
}
