import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import type { OpenDialogOptions, SaveDialogOptions, ShellDialogs } from '../shell-dialogs.js';
import type { ShellWindow } from '../shell-window.js';

/**
 * Gives the dialogs of a system what they lack. Their window rests while one is open, and a second click opens no second one.
 * Each begins where the user has last chosen something of its kind, and a file that is saved without an ending gets one.
 */
export class WindowDialogs implements ShellDialogs {
  readonly #dialogs: ShellDialogs;
  readonly #profile: () => string;
  readonly #asking = new Set<ShellWindow | undefined>();

  constructor(dialogs: ShellDialogs, profile: () => string) {
    this.#dialogs = dialogs;
    this.#profile = profile;
  }

  async open(options: OpenDialogOptions): Promise<string[]> {
    const { owner, placeName, defaultPath = placeName && this.#readFolders()[placeName] } = options;
    const begin = defaultPath && existsSync(defaultPath) ? { defaultPath } : {};
    const chosen = await this.#ask(owner, () => this.#dialogs.open({ ...options, defaultPath: undefined, ...begin }));
    if (placeName && chosen?.[0]) this.#rememberFolder(placeName, dirname(chosen[0]));
    return chosen ?? [];
  }

  async save(options: SaveDialogOptions): Promise<string | undefined> {
    return this.#ask(options.owner, async () => {
      for (let { defaultPath } = options; ; ) {
        const path = await this.#dialogs.save({ ...options, defaultPath });
        if (!path || hasEnding.test(path)) return path;
        defaultPath = path + extname(options.defaultPath);
        // The user was not asked about this one.
        if (!existsSync(defaultPath)) return defaultPath;
      }
    });
  }

  showError(title: string, message: string): Promise<void> {
    return this.#dialogs.showError(title, message);
  }

  async #ask<Answer>(owner: ShellWindow | undefined, ask: () => Promise<Answer>): Promise<Answer | undefined> {
    if (this.#asking.has(owner)) return undefined;
    this.#asking.add(owner);
    // A window that closes meanwhile has no input.
    const rest = (isResting: boolean) => owner?.page.ignoreInput(isResting).catch(() => undefined);
    try {
      await rest(true);
      return await ask();
    } finally {
      this.#asking.delete(owner);
      await rest(false);
    }
  }

  #readFolders(): Record<string, string> {
    try {
      return JSON.parse(readFileSync(this.#file(), 'utf8'));
    } catch {
      return {}; // nothing was chosen yet, or a crash has cut the file
    }
  }

  #rememberFolder(placeName: string, folder: string): void {
    writeFileSync(this.#file(), JSON.stringify({ ...this.#readFolders(), [placeName]: folder }));
  }

  #file(): string {
    return join(this.#profile(), 'dialog-folders.json');
  }
}

/** Numbers such as the one in "Take 2.1" are none. */
const hasEnding = /\.[a-z][a-z\d]{0,8}$/i;
