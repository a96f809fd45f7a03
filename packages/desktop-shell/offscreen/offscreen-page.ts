/*
 * Drives one hidden page in a browser context of its own over the debugging protocol. `open` makes
 * the window and attaches the session that `load`, `run` and `capture` then talk through, so it
 * must finish before them. The owner of the browser feeds in the rest: target ids, crashes and
 * intercepted requests. A crash or the removal of the storage also fails a load that still waits,
 * through the shared `#failLoad`.
 */
import { parseColor } from '../browser/color.js';
import { observeConsole } from '../browser/console-messages.js';
import type { DebuggingSession } from '../browser/debugging-pipe.js';
import { BrowserGoneError } from '../browser/debugging-pipe.js';
import { evaluate } from '../browser/evaluate.js';
import type { InterceptedRequest, RequestVerdict } from '../browser/intercept-requests.js';
import type { Browser } from '../browser/start-browser.js';
import { EventHub } from '../event-hub.js';
import type { OffscreenOptions, OffscreenView } from '../offscreen-view.js';
import type { ProcessGone } from '../shell-application.js';
import type { ShellPageEvents } from '../shell-page.js';
import { resourceAddress, resourceRequest, resourceUrl } from '../shell-schemes.js';

export class OffscreenPage implements OffscreenView {
  readonly #browser: Browser;
  readonly #contextId: string;
  readonly #options: OffscreenOptions;
  readonly #onRemoved: () => void;
  readonly #events = new EventHub<ShellPageEvents>();
  #session!: DebuggingSession;
  /**
   * Set once, by `welcome`. The owner finds the page for a request or a crash by this id.
   */
  #targetId: string | undefined;
  /**
   * Does nothing until the first load puts its reject here. Calling it after that load has settled
   * has no effect, so `crash` and `clearData` need not check.
   */
  #failLoad: (error: Error) => void = () => undefined;
  /**
   * Kept so that repeated calls share one removal and `#onRemoved` runs once.
   */
  #removal: Promise<void> | undefined;

  constructor(browser: Browser, contextId: string, options: OffscreenOptions, onRemoved: () => void) {
    this.#browser = browser;
    this.#contextId = contextId;
    this.#options = options;
    this.#onRemoved = onRemoved;
  }

  get targetId(): string | undefined {
    return this.#targetId;
  }

  async open(): Promise<void> {
    const { pipe, session: browser } = this.#browser;
    const { width, height, backgroundColor } = this.#options;
    const browserContextId = this.#contextId;
    // An empty list grants nothing and denies every permission in this context.
    await browser.send('Browser.grantPermissions', { permissions: [], browserContextId });
    const window = { url: 'about:blank', newWindow: true, width, height, browserContextId } as const;
    const { targetId } = await browser.send('Target.createTarget', window);
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = pipe.session(sessionId);
    this.#session = session;
    // Listens before the domains are enabled, so that no early message is missed.
    observeConsole(session, (message) => this.#events.emit('console', message));
    // With a scale factor of 1, a view of 800 by 600 gives a capture of 800 by 600 pixels.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false }),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(backgroundColor) }),
    ]);
  }

  /** The first window is ours; others come from the page. */
  welcome(targetId: string): void {
    if (!this.#targetId) this.#targetId = targetId;
    else this.#browser.session.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }

  async load(url: string): Promise<void> {
    // The wait begins before the command is sent, because the page's events may come before its
    // answer.
    const loaded = this.#nextDocument();
    loaded.catch(() => undefined); // when the navigation itself has failed already
    const { errorText } = await this.#session.send('Page.navigate', {
      url: resourceAddress(this.#options.scheme, url),
    });
    // A failed navigation is reported in the answer, and no load event needs to follow.
    if (errorText) throw new Error(`${errorText} loading '${url}'`);
    await loaded;
  }

  run<Result>(script: string): Promise<Result> {
    return evaluate(this.#session, script);
  }

  async capture(): Promise<{ png: Uint8Array; width: number; height: number }> {
    const { data } = await this.#session.send('Page.captureScreenshot', { format: 'png' });
    // A PNG starts with 8 bytes of signature, then 4 for the length and 4 for the type of its
    // header chunk. So the width lies at 16 and the height at 20, both big-endian, as `DataView`
    // reads by default. The offset matters when `data` is a view into a larger buffer.
    const header = new DataView(data.buffer, data.byteOffset, data.byteLength);
    return { png: data, width: header.getUint32(16), height: header.getUint32(20) }; // as its first chunk has them
  }

  on<Name extends 'console' | 'process-gone'>(
    event: Name,
    listener: (...details: ShellPageEvents[Name]) => void,
  ): () => void {
    return this.#events.on(event, listener);
  }

  crash(details: ProcessGone): void {
    this.#failLoad(new BrowserGoneError());
    this.#events.emit('process-gone', details);
  }

  destroy(): void {
    this.clearData().catch((error) => console.error(`[desktop-shell] ${error}`));
  }

  /** The storage takes its pages and all their data with it. */
  clearData(): Promise<void> {
    this.#failLoad(new BrowserGoneError());
    this.#removal ??= this.#browser.session
      .send('Target.disposeBrowserContext', { browserContextId: this.#contextId })
      .then(
        () => undefined,
        (error) => {
          // Any other error reaches the caller, but `#onRemoved` runs in either case.
          if (!(error instanceof BrowserGoneError)) throw error; // the browser took everything with it
        },
      )
      .finally(this.#onRemoved);
    return this.#removal;
  }

  async decide(request: InterceptedRequest): Promise<RequestVerdict> {
    const { scheme, allowRequest, respond } = this.#options;
    // Answered before `allowRequest` could hear of it. An icon that is opened as a document goes
    // through the usual checks.
    if (!request.document && request.url.endsWith('/favicon.ico')) return new Response(null, { status: 204 });
    const url = resourceUrl(scheme, request.url);
    // A request that has failed already is refused without asking `allowRequest`.
    if (request.failure || !allowRequest({ method: request.method, url })) return 'refuse';
    // A URL that `resourceUrl` leaves as it is goes on to the browser; one that it changed is
    // answered by `respond`.
    return url === request.url ? 'pass' : respond(resourceRequest(scheme, request));
  }

  reportRefused({ method, url }: InterceptedRequest): void {
    // The verdict is dropped, since the request is refused anyway: the call only lets the view's
    // owner learn of it.
    this.#options.allowRequest({ method, url: resourceUrl(this.#options.scheme, url) });
  }

  #nextDocument(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#failLoad = reject;
      let arrived = false;
      // Only the main frame has no parent, so frames inside the page do not count as the arrival.
      this.#session.on('Page.frameNavigated', ({ frame }) => {
        arrived ||= !frame.parentId;
      });
      // The empty page before it may report its own end of loading first.
      this.#session.on('Page.loadEventFired', () => arrived && resolve());
    });
  }
}
