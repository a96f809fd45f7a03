import type { BrowserOptions } from '../browser/browser-switches.js';
import { BrowserGoneError } from '../browser/debugging-pipe.js';
import { interceptRequests } from '../browser/intercept-requests.js';
import { openApplicationWindow } from '../browser/open-application-window.js';
import type { TargetInfo } from '../browser/protocol.js';
import { type Browser, type BrowserEnd, startBrowser } from '../browser/start-browser.js';
import type { ApplicationPage } from './application-page.js';
import type { PageRequests } from './page-requests.js';

const OPENING_LIMIT_MS = 20_000;

/** What a window needs to hear about the browser's tab in it. */
export interface TabOwner {
  readonly page: ApplicationPage;
  /** The tab's first document waits until this has settled. */
  prepare(browser: Browser, targetId: string): Promise<void>;
  tabClosed(): void;
}

interface Tab {
  owner: TabOwner;
  prepared: Promise<unknown>;
}

/** The browser that shows the application's windows: its tabs, and the requests of everything in them. */
export class ApplicationBrowser {
  readonly #requests: PageRequests;
  readonly #onUnexpectedEnd: (end: BrowserEnd) => void;
  readonly #tabs = new Map<string, Tab>();
  #starting: Promise<Browser> | undefined;
  #browser: Browser | undefined; // while it runs
  /** What every page may do and what none may. */
  #restrictions: Promise<unknown> = Promise.resolve();
  #openings: Promise<void> = Promise.resolve();
  #awaited: { owner: TabOwner; address: string; arrived(): void; refused(reason: Error): void } | undefined;
  readonly #gone = new AbortController();

  constructor(requests: PageRequests, onUnexpectedEnd: (end: BrowserEnd) => void) {
    this.#requests = requests;
    this.#onUnexpectedEnd = onUnexpectedEnd;
  }

  get engineVersion(): string | undefined {
    return this.#browser?.engineVersion;
  }

  get running(): boolean {
    return this.#browser !== undefined && !this.#gone.signal.aborted;
  }

  /**
   * Throws when it is plain that no browser can start. Everything else shows with the first window: until then the browser
   * starts beside whatever the application does.
   */
  start(options: BrowserOptions): void {
    this.#starting = this.#prepare(startBrowser(options));
    this.#starting.catch(() => undefined); // the first window reports it
  }

  /** Windows open one after the other: the address alone tells which tab belongs to which. */
  open(owner: TabOwner, address: string, size: { width: number; height: number }): Promise<void> {
    const opening = this.#openings.then(() => this.#open(owner, address, size));
    this.#openings = opening.catch(() => undefined);
    return opening;
  }

  async close(): Promise<void> {
    this.#openNoMore();
    await this.#starting?.catch(() => undefined);
    await this.#browser?.close();
  }

  async #prepare(start: Promise<Browser>): Promise<Browser> {
    const browser = await start;
    this.#browser = browser;
    void browser.ended.then((end) => this.#end(end));
    const { session } = browser;
    session.on('Target.targetCreated', ({ targetInfo }) => this.#welcome(browser, targetInfo));
    session.on('Target.targetDestroyed', ({ targetId }) => this.#forget(targetId));
    session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      this.#tabs.get(targetId)?.owner.page.crash(status, errorCode);
    });
    // The browser takes a third of a second to answer these. A window may open meanwhile, but its page waits for them.
    this.#restrictions = Promise.all([
      session.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      // For all pages; every other permission is refused without a question to the user.
      session.send('Browser.grantPermissions', { permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'] }),
    ]);
    this.#restrictions.catch(() => undefined); // the first page reports it
    await Promise.all([
      interceptRequests(browser, (request) => this.#requests.decide(request, this.#tabs.get(request.frameId))),
      session.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
    ]);
    return browser;
  }

  async #open(owner: TabOwner, address: string, size: { width: number; height: number }): Promise<void> {
    if (!this.#starting) throw new Error('Windows can open once the application is ready');
    const browser = await this.#starting;
    this.#gone.signal.throwIfAborted();
    let timer: NodeJS.Timeout | undefined;
    const arrival = new Promise<void>((resolve, reject) => {
      this.#awaited = { owner, address: new URL(address).href, arrived: resolve, refused: reject };
      timer = setTimeout(() => reject(new Error(`The browser opened no window for ${address}`)), OPENING_LIMIT_MS);
    });
    try {
      // The protocol's own way opens an ordinary browser window, which without a display nobody sees.
      const request = browser.options.headless
        ? browser.session.send('Target.createTarget', { url: address, newWindow: true, ...size })
        : openApplicationWindow(browser.options, address, this.#gone.signal);
      await Promise.all([request, arrival]);
    } finally {
      clearTimeout(timer);
      this.#awaited = undefined;
    }
  }

  #openNoMore(): void {
    const reason = new BrowserGoneError();
    this.#gone.abort(reason);
    this.#awaited?.refused(reason);
  }

  #welcome(browser: Browser, { targetId, url }: TargetInfo): void {
    if (this.#awaited?.address === url) {
      const { owner, arrived } = this.#awaited;
      this.#awaited = undefined;
      const prepared = Promise.all([owner.prepare(browser, targetId), this.#restrictions]);
      prepared.catch(() => undefined); // so does each request of the page
      this.#tabs.set(targetId, { owner, prepared });
      arrived();
    } else if (!this.#isWelcome(browser, url)) {
      // A frame's link that is clicked with ctrl gets here, past everything that a page can forbid.
      browser.session.send('Target.closeTarget', { targetId }).catch(() => undefined);
    }
  }

  #isWelcome({ options }: Browser, url: string): boolean {
    if (url.startsWith('devtools:')) return true;
    // A test that attaches to the debugging port may open pages of its own.
    return options.debugPort !== undefined && url === 'about:blank';
  }

  #forget(targetId: string): void {
    const tab = this.#tabs.get(targetId);
    this.#tabs.delete(targetId);
    tab?.owner.tabClosed();
  }

  #end(end: BrowserEnd): void {
    this.#browser = undefined;
    if (!this.#gone.signal.aborted) this.#onUnexpectedEnd(end);
    this.#openNoMore();
    for (const targetId of [...this.#tabs.keys()]) this.#forget(targetId);
  }
}
