import type { ShellWindow } from './shell-window.js';

/** Both give empty bytes when the clipboard holds nothing of that kind. */
export interface ShellClipboard {
  /** Only types that browsers know: what other programs mark with types of their own counts as absent. */
  readBytes(type: string): Promise<Uint8Array>;
  /** PNG */
  readImage(): Promise<Uint8Array>;
}

/** Reads through a page, because the browser knows the clipboard of every kind of desktop. */
export class PageClipboard implements ShellClipboard {
  readonly #focusedWindow: () => ShellWindow | undefined;

  /** The browser lets only the page that the user works in read the clipboard. */
  constructor(focusedWindow: () => ShellWindow | undefined) {
    this.#focusedWindow = focusedWindow;
  }

  async readBytes(type: string): Promise<Uint8Array> {
    const window = this.#focusedWindow();
    if (!window) return new Uint8Array();
    const base64 = await window.page.run<string>(`(${readInPage})(${JSON.stringify(type)})`);
    return Buffer.from(base64, 'base64');
  }

  readImage(): Promise<Uint8Array> {
    return this.readBytes('image/png');
  }
}

/** Travels to the page as text and may use nothing from outside itself. */
async function readInPage(type: string): Promise<string> {
  for (const item of await navigator.clipboard.read()) {
    if (!item.types.includes(type)) continue;
    const blob = await item.getType(type);
    return new Promise((resolve, reject) => {
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result).replace(/^.*?,/, ''));
      reader.onerror = () => reject(reader.error);
      reader.readAsDataURL(blob);
    });
  }
  return '';
}
