import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { messageOf } from '../../shared/values/message-of.js';
import { BrowserNetworkProxy } from '../infrastructure/network/browser-network-proxy.js';
import { sanitizePersistedText } from '../kernel/tool-json.js';
import {
  actOnPage,
  type BrowserActionInput,
  type BrowserTarget,
  clampedTimeout,
  isTimeout,
} from './browser-actions.js';
import { type BrowserPageSnapshot, createSnapshot, textToRead } from './browser-page-snapshot.js';
import {
  type BrowserActionResult,
  type BrowserAnswer,
  type BrowserProcessOptions,
  type BrowserRequest,
  everythingLocal,
  type RememberedElement,
} from './browser-process-messages.js';
import { OpenPages } from './open-pages.js';
import { askPageReader, type PageReading } from './page-reader.js';
import {
  BrowserPageChangedError,
  BrowserPageMissingError,
  type RememberedPage,
  rememberPage,
} from './remember-page.js';

const viewport = { width: 1_440, height: 900 };
const navigationTimeoutMs = 30_000;
/** How soon a page must show a sign of life, however little time its action was given. */
const signOfLifeMs = 5_000;
const contextOptions = {
  acceptDownloads: false,
  ignoreHTTPSErrors: false,
  serviceWorkers: 'block',
  viewport,
} satisfies BrowserContextOptions;

/** How much of the page's text an action answers with, unless the caller says otherwise. */
const textLength: Partial<Record<BrowserActionInput['action'], number>> = {
  open: 8_000,
  inspect: 8_000,
  back: 8_000,
  reload: 8_000,
  select: 3_000,
  fill: 2_000,
  screenshot: 2_000,
};
const interactions: readonly BrowserActionInput['action'][] = ['click', 'fill', 'press', 'select'];
const departures: readonly BrowserActionInput['action'][] = ['open', 'back', 'reload'];
const readingActions: readonly BrowserActionInput['action'][] = ['open', 'inspect', 'screenshot', 'back', 'reload'];

/** What is done with pages, in the browser's own process. Whatever they send ends here; answers are small. */
export class BrowserWork {
  readonly #pages: OpenPages;
  readonly #remembered = new Map<number, RememberedPage>();
  #emptyPage?: Page;

  private constructor(pages: OpenPages, emptyPage: Page) {
    this.#pages = pages;
    this.#emptyPage = emptyPage;
  }

  /**
   * The pages reach the network only through a proxy of this process, which ends with it. It gets ready while the browser
   * starts.
   */
  static async start(
    starting: Promise<Browser>,
    { locale, isEverythingLocal }: BrowserProcessOptions,
  ): Promise<BrowserWork> {
    const proxy = new BrowserNetworkProxy({
      discoverUpstreamProxy: true,
      ...(isEverythingLocal && everythingLocal),
    });
    const [browser, address] = await Promise.all([starting, proxy.start()]);
    const context = await browser.newContext({ ...contextOptions, locale, proxy: address });
    context.setDefaultNavigationTimeout(navigationTimeoutMs);
    const pages = new OpenPages(context);
    return new BrowserWork(pages, await pages.ensurePage());
  }

  async answer(request: BrowserRequest): Promise<BrowserAnswer> {
    try {
      const result =
        request.kind === 'run'
          ? await this.#run(request.input, request.remembered)
          : await this.#remember(request.target);
      return { origin: this.#pages.origin, result };
    } catch (failure) {
      const isStuck = failure instanceof PageStuckError;
      return { origin: this.#pages.origin, failure: readableFailure(failure), isStuck };
    }
  }

  async #remember(target: BrowserTarget | undefined): Promise<RememberedElement> {
    const { current: page, origin } = this.#pages;
    if (!page || !origin) throw new BrowserPageMissingError();
    const id = this.#remembered.size;
    const remembered = await this.#inTime(page, 2 * signOfLifeMs, rememberPage(page, id, target));
    this.#remembered.set(id, remembered);
    const { role, name } = remembered.reading;
    return { id, origin, element: { role, name: sanitizePersistedText(name) } };
  }

  async #run(input: BrowserActionInput, rememberedId?: number): Promise<BrowserActionResult> {
    const { current: before } = this.#pages;
    try {
      return await this.#runOn(input, rememberedId);
    } catch (failure) {
      // What was there before may end only now, and takes the next page along.
      if (input.action !== 'open' || !before || !this.#pages.hasCrashed(before)) throw failure;
      return this.#runOn(input, rememberedId);
    }
  }

  async #runOn(input: BrowserActionInput, rememberedId?: number): Promise<BrowserActionResult> {
    const { action, maxChars = textLength[action] ?? 4_000 } = input;
    const timeout = clampedTimeout(input);
    const page = await this.#pages.ensurePage();
    const isEmpty = page === this.#emptyPage;
    this.#emptyPage = undefined;
    if (interactions.includes(action)) this.#pages.expectPage();
    // A page in an endless script would hold up whatever comes after it, too.
    if (!isEmpty && departures.includes(action)) {
      await this.#inTime(page, 1_000, page.locator(':root').count()).catch(() => {});
    }
    const act = async () => {
      if (rememberedId === undefined) return actOnPage(page, input);
      const remembered = this.#remembered.get(rememberedId);
      if (remembered?.page !== page) throw new BrowserPageChangedError();
      return actOnPage(page, input, await remembered.unchangedElement());
    };
    try {
      await this.#inTime(page, timeout + signOfLifeMs, act());
    } catch (failure) {
      if (!isTimeout(failure)) throw failure;
      await this.#read(page, 0, signOfLifeMs); // fails if the page answers nothing at all
      if (departures.includes(action)) throw failure;
      const missed = action === 'wait' ? `was not ${input.state ?? 'visible'}` : 'was hidden, disabled or covered';
      throw new Error(`The element ${missed} for ${timeout} ms`, { cause: failure });
    }
    if (action === 'click' || action === 'press') await this.#pages.settleAfterAction();
    const shown = readingActions.includes(action) ? page : (this.#pages.current ?? page);
    const snapshot = await this.#read(shown, maxChars, Math.max(timeout, signOfLifeMs));
    if (action !== 'screenshot') return { action, status: 'ok', page: snapshot };
    const picture = await page.screenshot({ type: 'jpeg', quality: 75, animations: 'disabled', timeout });
    const screenshot = { data: picture.toString('base64'), mimeType: 'image/jpeg', ...viewport } as const;
    return { action, status: 'ok', page: snapshot, screenshot };
  }

  /** Most questions to a page have no limit of their own, and one in an endless script answers none. */
  async #inTime<T>(page: Page, limitMs: number, work: Promise<T>): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<'late'>((resolve) => {
      timer = setTimeout(() => resolve('late'), limitMs);
    });
    const outcome = await Promise.race([work, late]).finally(() => clearTimeout(timer));
    if (outcome !== 'late') return outcome as T;
    work.catch(() => {}); // nobody waits for it any more
    await this.#pages.stopScript(page);
    throw new Error('A script of the page did not end and was stopped. Inspect the page to see what is left of it');
  }

  async #read(page: Page, maxChars: number, timeout: number): Promise<BrowserPageSnapshot> {
    const ask = (timeout: number) =>
      askPageReader<PageReading>(page.locator(':root'), `read ${textToRead(maxChars)}`, timeout);
    let reading = await ask(timeout).catch(async (failure) => {
      if (page.isClosed() || !isTimeout(failure)) return undefined;
      await this.#pages.stopScript(page);
      return ask(signOfLifeMs).catch((cause) => {
        throw new PageStuckError('The page does not answer', { cause });
      });
    });
    if (!reading) {
      this.#pages.recordError('page: its text could not be read. Inspect it again');
      reading = { title: '', text: '', isTextCut: true, elements: [], areElementsCut: true };
    }
    return createSnapshot({ address: page.url(), reading, recentErrors: this.#pages.errors, maxChars });
  }
}

class PageStuckError extends Error {}

/**
 * The driver tells after the first line what it found on the page. That text is the page's, and failures reach the model
 * without the frame that marks such texts.
 */
function readableFailure(failure: unknown): string {
  const [line = ''] = messageOf(failure).slice(0, 5_000).split('\n');
  return sanitizePersistedText(line).replaceAll('[', '(').slice(0, 500);
}
