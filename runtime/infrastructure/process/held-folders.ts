import { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** The folders in projects that were made only to be closed to commands, and are removed after the last that needs them. */
export class HeldFolders {
  /** How many commands need each. Folders come before what lies in them. */
  readonly #holders = new Map<string, number>();
  readonly #note: string | undefined;

  /** Removes what a process that was killed has left, when the path of its note is given. */
  constructor(note?: string) {
    this.#note = note;
    for (const folder of readNote(note).reverse()) removeUnlessUsed(folder);
  }

  /** Makes the folder unless it is there, and gives what lets go of it. */
  hold(folder: string): () => void {
    const holders = this.#holders.get(folder) ?? 0;
    if (holders === 0 && existsSync(folder)) return () => {};
    this.#holders.set(folder, holders + 1);
    if (holders === 0) {
      this.#writeNote(); // before the folder: a crash in between must find it
      mkdirSync(folder);
    }
    return () => this.#release(folder);
  }

  #release(folder: string): void {
    const left = this.#holders.get(folder)! - 1;
    if (left > 0) this.#holders.set(folder, left);
    else {
      this.#holders.delete(folder);
      removeUnlessUsed(folder);
      this.#writeNote();
    }
  }

  #writeNote(): void {
    if (this.#note === undefined) return;
    mkdirSync(dirname(this.#note), { recursive: true });
    writeFileSync(this.#note, JSON.stringify([...this.#holders.keys()]));
  }
}

function readNote(note: string | undefined): string[] {
  try {
    const folders: unknown = note === undefined ? [] : JSON.parse(readFileSync(note, 'utf8'));
    return Array.isArray(folders) ? folders.filter((folder) => typeof folder === 'string') : [];
  } catch {
    return []; // No command has run yet. Or the process was killed while it wrote, and an empty folder stays.
  }
}

function removeUnlessUsed(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    // Somebody has put something into it, or taken it away.
  }
}
