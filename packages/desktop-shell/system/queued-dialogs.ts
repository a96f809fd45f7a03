import { readFileSync, writeFileSync } from 'node:fs';
import type { ShellDialogs } from '../shell-dialogs.js';

/**
 * Dialogs without a display. Each takes the first line of a file that a test has filled: a JSON list of paths. An empty list, or
 * no line, stands for a user who cancels.
 */
export class QueuedDialogs implements ShellDialogs {
  readonly #answersFile: string | undefined;

  constructor(answersFile: string | undefined) {
    this.#answersFile = answersFile;
  }

  async open(): Promise<string[]> {
    return this.#nextAnswer();
  }

  async save(): Promise<string | undefined> {
    return this.#nextAnswer()[0];
  }

  async showError(title: string, message: string): Promise<void> {
    console.error(`${title}\n${message}`);
  }

  #nextAnswer(): string[] {
    if (!this.#answersFile) return [];
    let lines: string[];
    try {
      lines = readFileSync(this.#answersFile, 'utf8').split('\n').filter(Boolean);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
      throw error;
    }
    const [first, ...others] = lines;
    if (first === undefined) return [];
    writeFileSync(this.#answersFile, others.map((line) => `${line}\n`).join(''));
    return JSON.parse(first);
  }
}
