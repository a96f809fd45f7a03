import type { OpenDialogOptions, SaveDialogOptions, ShellDialogs } from '../shell-dialogs.js';
import { askSystem } from './system-scripts.js';

/** The dialogs of macOS and Windows, through the script programs that come with them. */
export class ScriptDialogs implements ShellDialogs {
  readonly #platform: NodeJS.Platform;

  constructor(platform: NodeJS.Platform = process.platform) {
    this.#platform = platform;
  }

  async open({ title, choose, defaultPath, filters }: OpenDialogOptions): Promise<string[]> {
    return askSystem('open', { title, choose, defaultPath, filters }, this.#platform);
  }

  async save({ title, defaultPath, filters }: SaveDialogOptions): Promise<string | undefined> {
    const [path] = await askSystem('save', { title, defaultPath, filters }, this.#platform);
    return path;
  }

  async showError(title: string, message: string): Promise<void> {
    console.error(`${title}\n${message}`); // also for those who started from a terminal
    await askSystem('error', { title, message }, this.#platform);
  }
}
