import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContext, Page } from 'playwright-core';
import { sanitizePersistedText } from '../kernel/tool-json.js';
import { truncate } from './browser-page-snapshot.js';
import { redactedUrl } from './redact-address.js';

const keptErrors = 20;
const longestError = 500;

/** The pages of the browser, the one that the agent sees, and what went wrong on them. */
export class OpenPages {
  readonly errors: string[] = [];
  readonly #context: BrowserContext;
  #current?: Page;

  constructor(context: BrowserContext) {
    this.#context = context;
    // Whatever opens comes to the front: a link may open a page of its own.
    context.on('page', (page) => this.#show(page));
  }

  get current(): Page | undefined {
    return this.#current?.isClosed() ? this.#context.pages().findLast((page) => !page.isClosed()) : this.#current;
  }

  async ensurePage(): Promise<Page> {
    return this.current ?? this.#context.newPage();
  }

  /** What a click sets off begins a moment later. */
  async settleAfterAction(): Promise<void> {
    await sleep(100);
    // A page that has closed, or takes its time, is read as it is.
    await this.current?.waitForLoadState('domcontentloaded', { timeout: 2_000 }).catch(() => {});
  }

  #show(page: Page): void {
    this.#current = page;
    page.on('console', (message) => {
      if (message.type() === 'error') this.#recordError(`console: ${message.text()}`);
    });
    page.on('pageerror', (error) => this.#recordError(`page: ${error.message}`));
    page.on('requestfailed', (request) => {
      const { errorText = 'request failed' } = request.failure() ?? {};
      this.#recordError(`request: ${redactedUrl(request.url()).text} (${errorText})`);
    });
    page.on('dialog', (dialog) => {
      const type = dialog.type();
      this.#recordError(`dialog dismissed: ${type}`);
      // A page that asks whether to leave it would otherwise be the last one that the agent sees.
      const answered = type === 'beforeunload' ? dialog.accept() : dialog.dismiss();
      answered.catch(() => {}); // it has gone with its page
    });
    // Nothing can be done with such a page any more, but it counts as open.
    page.on('crash', () => void page.close().catch(() => {}));
  }

  #recordError(line: string): void {
    this.errors.push(truncate(sanitizePersistedText(line.replace(/[\r\n]+/g, ' ')), longestError).text);
    if (this.errors.length > keptErrors) this.errors.shift();
  }
}
