import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContext, CDPSession, Page } from 'playwright-core';
import { sanitizePersistedText } from '../kernel/tool-json.js';
import { truncate } from './browser-page-snapshot.js';
import { redactedUrl } from './redact-address.js';

const keptErrors = 20;
const longestError = 500;

/** The pages of the browser, the one that the agent sees, and what went wrong on them. */
export class OpenPages {
  readonly errors: string[] = [];
  readonly #context: BrowserContext;
  /** A way to the scripts of each page. It must be open before one of them blocks the page. */
  readonly #scripts = new WeakMap<Page, Promise<CDPSession | undefined>>();
  /** Nothing can be done with them any more, but they count as open until they are closed. */
  readonly #crashed = new WeakSet<Page>();
  #current?: Page;
  #isPageExpected = false;

  constructor(context: BrowserContext) {
    this.#context = context;
    context.on('page', (page) => {
      if (this.#isPageExpected) this.#show(page);
      else {
        this.recordError('page: closed a window that nobody had asked for');
        page.close().catch(() => {}); // it has gone by itself
      }
    });
  }

  get current(): Page | undefined {
    const isOpen = (page?: Page) => page !== undefined && !page.isClosed() && !this.#crashed.has(page);
    return isOpen(this.#current) ? this.#current : this.#context.pages().findLast(isOpen);
  }

  hasCrashed(page: Page): boolean {
    return this.#crashed.has(page);
  }

  /** The origin of the page that the agent sees, if it is one of the web. */
  get origin(): string | undefined {
    const address = this.current?.url();
    if (!address || !URL.canParse(address)) return undefined;
    const { protocol, origin } = new URL(address);
    return protocol === 'http:' || protocol === 'https:' ? origin : undefined;
  }

  async ensurePage(): Promise<Page> {
    if (this.current) return this.current;
    this.expectPage();
    return this.#context.newPage();
  }

  /**
   * Whatever the agent uses on a page may open another one, which comes to the front. Pages open them of their own
   * accord, too.
   */
  expectPage(): void {
    this.#isPageExpected = true;
  }

  /** What a click sets off begins a moment later. */
  async settleAfterAction(): Promise<void> {
    await sleep(100);
    // A page that has closed, or takes its time, is read as it is.
    await this.current?.waitForLoadState('domcontentloaded', { timeout: 2_000 }).catch(() => {});
  }

  /** Ends the script that runs on the page at this moment, however long it would go on. */
  async stopScript(page: Page): Promise<void> {
    this.recordError('page: a script that did not end was stopped');
    const scripts = await this.#scripts.get(page);
    // A page that is busy with something else does not answer this either.
    scripts?.send('Runtime.terminateExecution').catch(() => {});
  }

  recordError(line: string): void {
    const start = line.slice(0, 10 * longestError).replace(/[\r\n]+/g, ' ');
    this.errors.push(truncate(sanitizePersistedText(start), longestError).text);
    if (this.errors.length > keptErrors) this.errors.shift();
  }

  #show(page: Page): void {
    this.#isPageExpected = false;
    this.#current = page;
    this.#scripts.set(
      page,
      this.#context.newCDPSession(page).catch(() => undefined),
    );
    page.on('console', (message) => {
      if (message.type() === 'error') this.recordError(`console: ${message.text()}`);
    });
    page.on('pageerror', (error) => this.recordError(`page: ${error.message}`));
    page.on('requestfailed', (request) => {
      const { errorText = 'request failed' } = request.failure() ?? {};
      this.recordError(`request: ${redactedUrl(request.url()).text} (${errorText})`);
    });
    page.on('dialog', (dialog) => {
      const type = dialog.type();
      this.recordError(`dialog dismissed: ${type}`);
      // A page that asks whether to leave it would otherwise be the last one that the agent sees.
      const answered = type === 'beforeunload' ? dialog.accept() : dialog.dismiss();
      answered.catch(() => {}); // it has gone with its page
    });
    page.on('crash', () => {
      this.#crashed.add(page);
      this.recordError('page: crashed and was closed');
      page.close().catch(() => {}); // it has gone by itself
    });
  }
}
