import type { ShellWindow } from './shell-window.js';

/** Reading gives empty bytes when the clipboard holds nothing of that kind. */
export interface ShellClipboard {
  /**
   * A type that browsers know, such as text/plain, or one of the application's own, written without a slash. What other
   * programs mark with types of their own counts as absent.
   */
  readBytes(type: string): Promise<Uint8Array>;
  /** PNG */
  readImage(): Promise<Uint8Array>;
  /** The paths of files and folders that were copied in a file manager. */
  readFiles(): Promise<string[]>;
  /** True also when the program is gone from which something was copied, as some systems then forget it. */
  isEmpty(): Promise<boolean>;
  /** Puts the same thing in several forms, by their types, in place of whatever the clipboard held. */
  write(forms: Readonly<Record<string, Uint8Array>>): Promise<void>;
}

/** Works through a page, because the browser knows the clipboard of every kind of desktop. */
export class PageClipboard implements ShellClipboard {
  readonly #focusedWindow: () => ShellWindow | undefined;

  /** The browser lets only the page that the user works in use the clipboard. */
  constructor(focusedWindow: () => ShellWindow | undefined) {
    this.#focusedWindow = focusedWindow;
  }

  async readBytes(type: string): Promise<Uint8Array> {
    const window = this.#focusedWindow();
    if (!window) return new Uint8Array();
    const base64 = await window.page.run<string>(`(${readInPage})(${JSON.stringify(browserType(type))})`);
    return Buffer.from(base64, 'base64');
  }

  readImage(): Promise<Uint8Array> {
    return this.readBytes('image/png');
  }

  async readFiles(): Promise<string[]> {
    return (await this.#focusedWindow()?.page.readPastedFiles()) ?? [];
  }

  async isEmpty(): Promise<boolean> {
    const isEmpty = 'navigator.clipboard.read().then((items) => items.every(({ types }) => types.length === 0))';
    return (await this.#focusedWindow()?.page.run<boolean>(isEmpty)) ?? true;
  }

  async write(forms: Readonly<Record<string, Uint8Array>>): Promise<void> {
    const window = this.#focusedWindow();
    if (!window) throw new Error('Only the window that the user works in can use the clipboard');
    const { page } = window;
    const entries = Object.entries(forms).map(([type, bytes]) => ({ type: browserType(type), bytes }));
    const empty = Object.fromEntries(entries.map(({ type }) => [type, []]));
    await page.run(`void (${copiedParts} = ${JSON.stringify(empty)})`);
    for (const { type, bytes } of entries) {
      for (let start = 0; start < bytes.length; start += partLength) {
        const base64 = Buffer.from(bytes.subarray(start, start + partLength)).toString('base64');
        await page.run(`(${takeInPage})(${copiedParts}[${JSON.stringify(type)}], ${JSON.stringify(base64)})`);
      }
    }
    await page.run(`(${writeInPage})(${copiedParts}).finally(() => delete ${copiedParts})`);
  }
}

/** A page that gets a whole picture at once stands still for a second. */
const partLength = 48 * 1_024;
const copiedParts = 'globalThis.copiedParts';

/** Browsers take types that they do not know only under this prefix, and with a slash. */
function browserType(type: string): string {
  return type.includes('/') ? type : `web application/${type}`;
}

// These travel to the page as text and may use nothing from outside themselves.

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

function takeInPage(parts: BlobPart[], base64: string): void {
  parts.push(Uint8Array.from(atob(base64), (character) => character.charCodeAt(0)));
}

async function writeInPage(forms: Record<string, BlobPart[]>): Promise<void> {
  const blobs = Object.entries(forms).map(([type, parts]) => [
    type,
    new Blob(parts, { type: type.replace(/^web /, '') }),
  ]);
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}
