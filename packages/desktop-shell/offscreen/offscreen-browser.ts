import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { type InterceptedRequest, interceptRequests, type RequestVerdict } from '../browser/intercept-requests.js';
import { type Browser, startBrowser } from '../browser/start-browser.js';
import type { OffscreenOptions, OffscreenView, OffscreenViews } from '../offscreen-view.js';
import { OffscreenPage } from './offscreen-page.js';

/** Views often follow each other, and a browser takes its time to start. */
const IDLE_MS = 60_000;

export interface OffscreenBrowserDependencies {
  executable(): string;
  cacheFolder(): string;
  engineVersion(): string | undefined;
  idleMs?: number;
}

/**
 * A second browser, without windows and started on demand: one that shows windows never paints a hidden page. It shares
 * nothing with the application's, and each view in it has a private storage of its own.
 */
export class OffscreenBrowser implements OffscreenViews {
  readonly #dependencies: OffscreenBrowserDependencies;
  readonly #pages = new Map<string, OffscreenPage>(); // by the id of its storage
  #browser: Promise<Browser> | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #closing: Promise<void> | undefined;

  constructor(dependencies: OffscreenBrowserDependencies) {
    this.#dependencies = dependencies;
  }

  get engineVersion(): string | undefined {
    return this.#dependencies.engineVersion();
  }

  async create(options: OffscreenOptions): Promise<OffscreenView> {
    clearTimeout(this.#idleTimer);
    await this.#closing; // a browser that is about to end takes no more views
    this.#browser ??= this.#start();
    const browser = await this.#browser;
    const { browserContextId } = await browser.session.send('Target.createBrowserContext');
    const page = new OffscreenPage(browser, browserContextId, options, () => this.#forget(browserContextId));
    this.#pages.set(browserContextId, page);
    try {
      await page.open();
      return page;
    } catch (error) {
      await page.clearData();
      throw error;
    }
  }

  async close(): Promise<void> {
    clearTimeout(this.#idleTimer);
    const browser = await this.#browser?.catch(() => undefined);
    await browser?.close();
  }

  async #start(): Promise<Browser> {
    try {
      const profile = join(this.#dependencies.cacheFolder(), 'offscreen-browser');
      rmSync(profile, { recursive: true, force: true });
      const browser = await startBrowser({ executable: this.#dependencies.executable(), profile, headless: true });
      const { session } = browser;
      void browser.ended.then(() => this.#end());
      session.on('Target.targetCreated', ({ targetInfo }) => {
        this.#pages.get(targetInfo.browserContextId)?.welcome(targetInfo.targetId);
      });
      session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        this.#pageOf(targetId)?.crash({ reason: status, exitCode: errorCode });
      });
      await interceptRequests(browser, (request) => this.#decide(request));
      await session.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
      return browser;
    } catch (error) {
      this.#browser = undefined; // the next view tries again
      throw error;
    }
  }

  /** Requests of frames and workers inside a page: they never load, and who asked is not known. */
  async #decide(request: InterceptedRequest): Promise<RequestVerdict> {
    const page = this.#pageOf(request.frameId);
    if (page) return page.decide(request);
    for (const candidate of this.#pages.values()) candidate.reportRefused(request);
    return 'refuse';
  }

  #pageOf(targetId: string): OffscreenPage | undefined {
    return [...this.#pages.values()].find((page) => page.targetId === targetId);
  }

  #forget(contextId: string): void {
    this.#pages.delete(contextId);
    if (this.#pages.size) return;
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      this.#closing = this.close();
    }, this.#dependencies.idleMs ?? IDLE_MS).unref();
  }

  #end(): void {
    this.#browser = undefined;
    for (const page of this.#pages.values()) page.crash({ reason: 'browser ended' });
    this.#pages.clear();
  }
}
