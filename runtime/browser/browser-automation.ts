import type { BrowserContextOptions } from 'playwright-core';
import { assertBrowserHttpUrl, type BrowserHostOptions } from '../infrastructure/network/browser-address-policy.js';
import { BrowserNetworkProxy } from '../infrastructure/network/browser-network-proxy.js';
import { sanitizePersistedText } from '../kernel/tool-json.js';
import { actOnPage, type BrowserActionInput, browserActions, clampedTimeout } from './browser-actions.js';
import { type BrowserPageSnapshot, snapshotPage } from './browser-page-snapshot.js';
import { OpenPages } from './open-pages.js';
import { BrowserPageChangedError, rememberPage } from './remember-page.js';
import { type AgentBrowser, startAgentBrowser } from './start-agent-browser.js';

export interface BrowserActionResult {
  action: BrowserActionInput['action'];
  status: 'ok' | 'closed';
  page?: BrowserPageSnapshot;
  /** `data` in Base64. */
  screenshot?: { data: string; mimeType: 'image/jpeg'; width: number; height: number };
}

export interface BrowserSessionOptions extends Pick<BrowserHostOptions, 'allowPrivateNetwork' | 'resolveHost'> {
  /** Where the browser may keep its profile for as long as it runs. */
  profileRoot: string;
}

/** The page about which the user is asked. Acts on it only as long as it is still as it was. */
export interface RememberedPage {
  readonly origin: string;
  currentOrigin(): string | undefined;
  run(input: BrowserActionInput, signal?: AbortSignal): Promise<BrowserActionResult>;
}

const viewport = { width: 1_440, height: 900 };
const startTimeoutMs = 30_000;
/** More than a start, the longest action and the reading of the page take together. */
const longestOperationMs = 75_000;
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
const readingActions: readonly BrowserActionInput['action'][] = ['open', 'inspect', 'screenshot', 'back', 'reload'];

interface Start {
  abort: AbortController;
  opened: Promise<{ browser: AgentBrowser; pages: OpenPages }>;
}

/**
 * The browser of one agent session. It starts with the first action, reaches the network only through a proxy of its own,
 * and after it was closed the next action starts a new one without any history.
 */
export class BrowserAutomationSession {
  readonly #options: BrowserSessionOptions;
  readonly #proxy: BrowserNetworkProxy;
  #start?: Start;
  #pages?: OpenPages;
  #closing?: Promise<void>;
  #isRunning = false;

  constructor(options: BrowserSessionOptions) {
    const { allowPrivateNetwork, resolveHost } = options;
    this.#options = options;
    this.#proxy = new BrowserNetworkProxy({ allowPrivateNetwork, resolveHost, discoverUpstreamProxy: true });
  }

  /** One at a time. An action that is cancelled closes the browser. */
  run(input: BrowserActionInput, signal?: AbortSignal): Promise<BrowserActionResult> {
    return this.#exclusively(signal, () => this.#perform(input, signal));
  }

  currentOrigin(): string | undefined {
    const address = this.#pages?.current?.url();
    if (!address || !URL.canParse(address)) return undefined;
    const { protocol, origin } = new URL(address);
    return protocol === 'http:' || protocol === 'https:' ? origin : undefined;
  }

  /** For an interaction that the user must allow first. */
  rememberPage({ target }: Pick<BrowserActionInput, 'target'>, signal?: AbortSignal): Promise<RememberedPage> {
    return this.#exclusively(signal, async () => {
      const [page, origin] = [this.#pages?.current, this.currentOrigin()];
      if (!page || !origin) throw new Error('Open and inspect a public web page before using Browser interactions');
      const refuseIfChanged = await rememberPage(page, target);
      return {
        origin,
        currentOrigin: () => this.currentOrigin(),
        run: (input, signal) =>
          this.#exclusively(signal, async () => {
            if (this.#pages?.current !== page) throw new BrowserPageChangedError();
            await refuseIfChanged();
            return this.#perform(input, signal);
          }),
      };
    });
  }

  /** Settles when the browser, its profile and its proxy are gone. May be called again. */
  close(): Promise<void> {
    this.#closing ??= this.#release().finally(() => {
      this.#closing = undefined;
    });
    return this.#closing;
  }

  async #release(): Promise<void> {
    this.#start?.abort.abort(new Error('Browser session is closed'));
    const opened = await this.#start?.opened.catch(() => undefined); // a start that fails leaves nothing behind
    const outcomes = await Promise.allSettled([opened?.browser.end(), this.#proxy.close()]);
    const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []));
    if (failures.length > 0) throw new AggregateError(failures, 'Browser resource cleanup failed');
    this.#start = undefined;
    this.#pages = undefined;
  }

  async #perform(input: BrowserActionInput, signal?: AbortSignal): Promise<BrowserActionResult> {
    const { action, url, maxChars = textLength[action] ?? 4_000 } = input;
    if (!browserActions.includes(action)) throw new Error(`Unsupported Browser action: ${action}`);
    if (action === 'close') {
      await this.close();
      return { action, status: 'closed' };
    }
    if (action === 'open') {
      if (!url) throw new Error('Browser open URL cannot be empty');
      await assertBrowserHttpUrl(url, { ...this.#options, signal });
    }
    const pages = await this.#openPages();
    const page = await pages.ensurePage();
    await actOnPage(page, input);
    if (action === 'click' || action === 'press') await pages.settleAfterAction();
    const shown = readingActions.includes(action) ? page : (pages.current ?? page);
    const snapshot = await snapshotPage(shown, pages.errors, maxChars);
    if (action !== 'screenshot') return { action, status: 'ok', page: snapshot };
    const timeout = clampedTimeout(input);
    const picture = await page.screenshot({ type: 'jpeg', quality: 75, animations: 'disabled', timeout });
    const screenshot = { data: picture.toString('base64'), mimeType: 'image/jpeg', ...viewport } as const;
    return { action, status: 'ok', page: snapshot, screenshot };
  }

  async #openPages(): Promise<OpenPages> {
    await this.#closing;
    const known = await this.#start?.opened;
    if (known && !known.browser.connection.isConnected()) await this.close(); // it has crashed
    this.#start ??= this.#startBrowser();
    const { pages } = await this.#start.opened;
    this.#pages = pages;
    return pages;
  }

  #startBrowser(): Start {
    const abort = new AbortController();
    const timer = setTimeout(() => {
      abort.abort(new Error(`Browser startup exceeded ${startTimeoutMs}ms`));
    }, startTimeoutMs);
    const opened = this.#openContext(abort.signal).finally(() => clearTimeout(timer));
    const start = { abort, opened };
    opened.catch(() => {
      if (this.#start === start) this.#start = undefined;
    });
    return start;
  }

  async #openContext(signal: AbortSignal) {
    const proxy = await this.#proxy.start();
    const browser = await startAgentBrowser(this.#options.profileRoot, signal);
    const end = () => void browser.end().catch(() => {}); // whoever closes the session ends it again, and hears of it
    signal.addEventListener('abort', end, { once: true });
    try {
      const context = await browser.connection.newContext({ ...contextOptions, proxy });
      context.setDefaultNavigationTimeout(startTimeoutMs);
      return { browser, pages: new OpenPages(context) };
    } catch (failure) {
      await browser.end();
      throw signal.aborted ? signal.reason : failure;
    }
  }

  async #exclusively<T>(signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
    if (this.#isRunning) throw new Error('A Browser operation is already running');
    this.#isRunning = true;
    // Without its browser, everything that waits for a page fails at once.
    const cancel = () => void this.close().catch(() => {});
    signal?.addEventListener('abort', cancel, { once: true });
    // A page in an endless script answers nothing, and most questions to it have no time limit of their own.
    let isStuck = false;
    const watchdog = setTimeout(() => {
      isStuck = true;
      cancel();
    }, longestOperationMs);
    try {
      if (!signal?.aborted) {
        const result = await work();
        if (!isStuck) return result;
      }
    } catch (failure) {
      if (!signal?.aborted && !isStuck) throw readableFailure(failure);
    } finally {
      clearTimeout(watchdog);
      signal?.removeEventListener('abort', cancel);
      this.#isRunning = false;
    }
    try {
      await this.close();
    } catch (cause) {
      throw new Error('Browser operation was cancelled, but cleanup failed', { cause });
    }
    throw new Error(
      isStuck ? 'The page does not answer, so the Browser was closed' : 'Browser operation was cancelled',
    );
  }
}

/**
 * The driver tells after the first line what it found on the page. That text is the page's, and failures reach the model
 * without the frame that marks such texts.
 */
function readableFailure(failure: unknown): unknown {
  if (!(failure instanceof Error) || failure instanceof AggregateError) return failure;
  const [line = ''] = failure.message.split('\n');
  const message = sanitizePersistedText(line).replaceAll('[', '(').slice(0, 500);
  return message === failure.message ? failure : new Error(message, { cause: failure });
}
