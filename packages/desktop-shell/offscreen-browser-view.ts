/*
 * Renders documents off screen, with a headless browser process and a fresh profile folder for
 * each view. Creating a view starts the browser, then prepares its page, and only then hands the
 * view out; load, run and capture work on the page's debugging session. Requests of the browser
 * pass through one decision, which refuses them, lets them through or has the owner of the view
 * answer. Removal closes the process before it deletes the profile, and happens once however often
 * it is asked for.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DebuggingSession } from './browser/debugging-pipe.js';
import { type InterceptedRequest, interceptRequests, type RequestVerdict } from './browser/intercept-requests.js';
import { type Browser, startBrowser } from './browser/start-browser.js';
import { parseColor } from './color.js';
import { observeConsole } from './console-messages.js';
import { evaluate } from './evaluate.js';
import { EventHub } from './event-hub.js';
import type { OffscreenOptions, OffscreenView, OffscreenViews } from './offscreen-view.js';
import type { ShellPageEvents } from './shell-page.js';
import { resourceAddress, resourceRequest, resourceUrl } from './shell-schemes.js';

/**
 * These are functions, so their values are read when a view is created or the version is asked
 * for, not when the object is constructed.
 */
export interface OffscreenBrowserDependencies {
  executable(): string;
  folder(): string; // for the views' short-lived data
  engineVersion(): string | undefined;
}

/**
 * Each view has a browser process of its own. One with visible windows paints no hidden page, and so nothing can pass from one
 * document to the next, whatever it does.
 */
export class OffscreenBrowserViews implements OffscreenViews {
  readonly #dependencies: OffscreenBrowserDependencies;
  /**
   * Views stay here from their creation until their removal has finished or failed, so that close
   * can find them.
   */
  readonly #views = new Set<OffscreenBrowserView>();
  #folder: string | undefined;

  constructor(dependencies: OffscreenBrowserDependencies) {
    this.#dependencies = dependencies;
  }

  get engineVersion(): string | undefined {
    return this.#dependencies.engineVersion();
  }

  async create(options: OffscreenOptions): Promise<OffscreenView> {
    // Emptied once, before the first view. Nothing is awaited before this assignment, so
    // simultaneous calls cannot delete each other's profiles.
    this.#folder ??= emptyFolder(join(this.#dependencies.folder(), 'offscreen-views'));
    const profile = mkdtempSync(join(this.#folder, 'view-'));
    const browser = await startBrowser({ executable: this.#dependencies.executable(), profile, headless: true });
    // The callback names view before it is assigned, which is fine because it runs only once a
    // removal has ended.
    const view = new OffscreenBrowserView(browser, options, () => this.#views.delete(view));
    this.#views.add(view);
    try {
      await view.prepare();
      return view;
    } catch (error) {
      // A view that could not be prepared never reaches the caller, so its process and profile
      // have to go here.
      await view.clearData();
      throw error;
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#views].map((view) => view.clearData()));
  }
}

class OffscreenBrowserView implements OffscreenView {
  readonly #browser: Browser;
  readonly #options: OffscreenOptions;
  readonly #onRemoved: () => void;
  readonly #events = new EventHub<ShellPageEvents>();
  /**
   * Set by prepare; load, run and capture must not be called before that.
   */
  #session!: DebuggingSession;
  #targetId = '';
  /**
   * Holds the one removal that later calls share.
   */
  #removal: Promise<void> | undefined;

  constructor(browser: Browser, options: OffscreenOptions, onRemoved: () => void) {
    this.#browser = browser;
    this.#options = options;
    this.#onRemoved = onRemoved;
  }

  async prepare(): Promise<void> {
    // Here browser is the session for the whole browser, while session further down belongs to the
    // view's page.
    const { pipe, session: browser } = this.#browser;
    const { width, height, backgroundColor } = this.#options;
    // This comes before the page exists, so that none of its requests can escape the decision.
    await interceptRequests(browser, (request) => this.#decide(request));
    // Granting an empty list rejects the other permissions, so a page is denied without a prompt.
    await browser.send('Browser.grantPermissions', { permissions: [] });
    this.#targetId = (
      await browser.send('Target.createTarget', { url: 'about:blank', newWindow: true, width, height })
    ).targetId;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId: this.#targetId, flatten: true });
    const session = pipe.session(sessionId);
    this.#session = session;

    observeConsole(session, (message) => this.#events.emit('console', message));
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if (targetId === this.#targetId) this.#events.emit('process-gone', { reason: status, exitCode: errorCode });
    });
    // Closes pages other than the view's own, such as popups. The page's id must be known and this
    // listener in place before discovery is turned on below, because discovery also reports pages
    // that are already open.
    browser.on('Target.targetCreated', ({ targetInfo: { targetId } }) => {
      // The page may have closed by itself in the meantime, so a failure does not matter.
      if (targetId !== this.#targetId) browser.send('Target.closeTarget', { targetId }).catch(() => undefined);
    });
    // With a scale factor of 1 a CSS pixel is one image pixel, so a view of 1440 by 1200 gives a
    // capture of that size.
    await Promise.all([
      browser.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false }),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(backgroundColor) }),
    ]);
  }

  async load(url: string): Promise<void> {
    // Listening starts before the navigation, or a quick document could finish unnoticed.
    const loaded = this.#nextDocument();
    const { errorText } = await this.#session.send('Page.navigate', {
      url: resourceAddress(this.#options.scheme, url),
    });
    if (errorText) throw new Error(`${errorText} loading '${url}'`);
    // No load event comes from a browser that has ended, so without the race the caller would wait
    // forever.
    await Promise.race([loaded, this.#browser.ended.then(() => Promise.reject(new Error('The view was destroyed')))]);
  }

  run<Result>(script: string): Promise<Result> {
    return evaluate(this.#session, script);
  }

  async capture(): Promise<{ png: Uint8Array; width: number; height: number }> {
    const { data } = await this.#session.send('Page.captureScreenshot', { format: 'png' });
    // A PNG has 8 bytes of signature, then 4 of chunk length and 4 of chunk type, which puts the
    // width at 16 and the height at 20, both big-endian as DataView reads by default. The byte
    // offset counts because data may be part of a larger buffer.
    const header = new DataView(data.buffer, data.byteOffset, data.byteLength);
    return { png: data, width: header.getUint32(16), height: header.getUint32(20) }; // as its first chunk has them
  }

  on<Name extends 'console' | 'process-gone'>(
    event: Name,
    listener: (...details: ShellPageEvents[Name]) => void,
  ): () => void {
    return this.#events.on(event, listener);
  }

  destroy(): void {
    // Nobody waits for this removal, so its failure is logged instead of becoming an unhandled
    // rejection.
    this.clearData().catch((error) => console.error(`[desktop-shell] ${error}`));
  }

  clearData(): Promise<void> {
    // The profile can be deleted only after the browser has stopped writing to it. The view leaves
    // the set even if a step fails.
    this.#removal ??= this.#browser
      .close()
      .then(() => rm(this.#browser.options.profile, { recursive: true, force: true, maxRetries: 3 }))
      .finally(this.#onRemoved);
    return this.#removal;
  }

  #nextDocument(): Promise<void> {
    return new Promise((resolve) => {
      let arrived = false;
      this.#session.on('Page.frameNavigated', ({ frame }) => {
        // A frame with a parent is an iframe, whose navigation says nothing about the document
        // itself.
        arrived ||= !frame.parentId;
      });
      // The empty page before it may report its own end of loading first.
      this.#session.on('Page.loadEventFired', () => arrived && resolve());
    });
  }

  async #decide(request: InterceptedRequest): Promise<RequestVerdict> {
    const { scheme, allowRequest, respond } = this.#options;
    const url = resourceUrl(scheme, request.url);
    // Browsers ask for this icon unprompted, so it gets an empty answer without troubling
    // allowRequest. A 204 response must have a null body.
    if (!request.document && request.url.endsWith('/favicon.ico')) return new Response(null, { status: 204 });
    if (request.failure || !allowRequest({ method: request.method, url })) return 'refuse';
    // An address that resourceUrl leaves unchanged is not one of the scheme's resources and goes
    // to the network; the others are answered by respond.
    return url === request.url ? 'pass' : respond(resourceRequest(scheme, request));
  }
}

/** Killed runs leave their views' data behind. */
function emptyFolder(folder: string): string {
  // With force, a folder that does not exist yet is no error.
  rmSync(folder, { recursive: true, force: true });
  // Only the user who runs the application may enter the folder.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}
