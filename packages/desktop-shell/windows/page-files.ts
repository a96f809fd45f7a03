import { readFile } from 'node:fs/promises';
import { dirname, extname, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

/** Pages live at an https address, not at `file:`, which is no secure context and keeps workers and storage from them. */
export const FILE_PAGES_ORIGIN = 'https://application.invalid';

const contentTypes: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** Serves pages from disk, with everything in and below the folder of each page that was opened. */
export class PageFiles {
  readonly #applicationRoot: string; // as an address that ends with a slash
  readonly #folders = new Set<string>();
  readonly #securityPolicy: () => string;

  constructor(applicationRoot: string, securityPolicy: () => string) {
    this.#applicationRoot = pathToFileURL(applicationRoot + sep).href;
    this.#securityPolicy = securityPolicy;
  }

  /** Says where the page lies in the application, and nothing of where that lies: pages put their address into reports. */
  address(path: string): string {
    const { href } = pathToFileURL(path);
    if (!href.startsWith(this.#applicationRoot))
      throw new Error(`${path} lies outside the application, which shows its own pages only`);
    return `${FILE_PAGES_ORIGIN}/${href.slice(this.#applicationRoot.length)}`;
  }

  admit(page: string): void {
    this.#folders.add(dirname(page) + sep);
  }

  /** `undefined` when there is no such file. */
  async answer(address: string): Promise<Response | undefined> {
    let path: string;
    try {
      path = fileURLToPath(new URL(`.${new URL(address).pathname}`, this.#applicationRoot));
    } catch {
      return undefined; // an encoded slash, which could lead out of the folder
    }
    if (![...this.#folders].some((folder) => path.startsWith(folder))) return undefined;
    const contentType = contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream';
    try {
      const bytes = await readFile(path);
      return new Response(bytes, {
        headers: {
          'Cache-Control': 'no-cache',
          'Content-Length': String(bytes.length),
          'Content-Type': contentType,
          'X-Content-Type-Options': 'nosniff',
          ...(contentType.startsWith('text/html') ? { 'Content-Security-Policy': this.#securityPolicy() } : {}),
        },
      });
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === 'ENOENT' || code === 'EISDIR') return undefined;
      throw error;
    }
  }
}

/**
 * Pages run their own scripts only and load nothing but their own files and the application's schemes. The sandbox takes away
 * what belongs to a browser: other windows, downloads, `alert` and `print`.
 */
export function pageSecurityPolicy(shown: readonly string[], fetched: readonly string[]): string {
  const resources = [...shown, 'data:', 'blob:'].join(' ');
  return [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    `img-src 'self' ${resources}`,
    `media-src 'self' ${resources}`,
    `frame-src ${resources}`,
    `connect-src 'self' data: blob: ${fetched.join(' ')}`,
    "worker-src 'self' blob:",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
    'sandbox allow-scripts allow-same-origin allow-forms',
  ].join('; ');
}
