import type { ShellSystem } from '../../packages/desktop-shell/index.js';

/** Shows the links of our pages in the user's own browser, one at a time: a double click is one wish. */
export class OutsideLinks {
  readonly #openUrl: ShellSystem['openUrl'];
  readonly #development: boolean;
  #opening = false;

  constructor(openUrl: ShellSystem['openUrl'], { development }: { development: boolean }) {
    this.#openUrl = openUrl;
    this.#development = development;
  }

  async open(url: string): Promise<void> {
    if (this.#opening || !isOutsideLink(url, this.#development)) return;
    this.#opening = true;
    try {
      await this.#openUrl(url);
    } catch (error) {
      console.error('[Windows] a link did not open', error);
    } finally {
      this.#opening = false;
    }
  }
}

/** Secure web pages, and in development those of this machine. Nothing on the web is called `.invalid`, but our own pages are. */
export function isOutsideLink(value: string, development: boolean): boolean {
  if (!URL.canParse(value)) return false;
  const { protocol, hostname } = new URL(value);
  if (protocol === 'http:') return development && hostname === '127.0.0.1';
  return protocol === 'https:' && !hostname.endsWith('.invalid');
}
