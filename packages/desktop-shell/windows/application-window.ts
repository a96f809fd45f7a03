/*
 * Runs an application window on top of a browser tab. The first load opens the tab through the
 * `ApplicationBrowser`, and later ones navigate it. The browser calls back twice: `prepare`
 * attaches the page and puts the window in its place, and `tabClosed` ends the window or opens it
 * again. What the page reports changes the state here, reaches the dependencies or is noted for
 * the next start. While `#frame` is unset, commands for bounds and closing do nothing.
 */
import { rememberGround } from '../browser/browser-profile.js';
import { BrowserGoneError, type DebuggingSession } from '../browser/debugging-pipe.js';
import type { WindowBounds } from '../browser/protocol.js';
import type { Browser } from '../browser/start-browser.js';
import { EventHub } from '../event-hub.js';
import type { KeyStroke } from '../page-side/page-messages.js';
import type { ShellWindow, WindowOptions } from '../shell-window.js';
import { showSharpIcon } from '../system/sharp-icon.js';
import type { ApplicationBrowser, TabOwner } from './application-browser.js';
import type { ApplicationPage, WindowMessage } from './application-page.js';
import type { WindowAction } from './menu-accelerators.js';
import type { PageRequests } from './page-requests.js';
import { readPlace, rememberMaximized, rememberPlace, wasMaximized } from './remembered-place.js';
import { findPlace, sizeOnScreen } from './window-place.js';

export interface ApplicationWindowDependencies {
  browser: ApplicationBrowser;
  requests: PageRequests;
  createPage(bridgeScript: string, onWindowMessage: (message: WindowMessage) => void): ApplicationPage;
  onKey(window: ApplicationWindow, stroke: KeyStroke): void;
  onFocus(window: ApplicationWindow): void;
}

/**
 * The ids that the browser's commands need: `targetId` names the tab, `windowId` the window around
 * it. Set in `prepare` and dropped in `tabClosed`, since a window that opens again gets new ones.
 */
interface Frame {
  browser: Browser;
  targetId: string;
  windowId: number;
}

export class ApplicationWindow implements ShellWindow, TabOwner {
  readonly page: ApplicationPage;
  readonly #options: WindowOptions;
  readonly #dependencies: ApplicationWindowDependencies;
  readonly #events = new EventHub<{ 'ready-to-show': []; closed: [] }>();
  #title: string;
  #frame: Frame | undefined;
  /**
   * True from the moment a tab is asked for, thus earlier than `#frame` is set.
   */
  #opened = false;
  #destroyed = false;
  /**
   * Follows what the page says about being hidden, not the state in the window's bounds.
   */
  #minimized = false;
  /**
   * Starts with the creation, so a window without any input yet counts from then.
   */
  #inputAt = Date.now();
  #isFromServer = false;

  constructor(options: WindowOptions, dependencies: ApplicationWindowDependencies) {
    this.#options = options;
    this.#title = options.title;
    this.#dependencies = dependencies;
    this.page = dependencies.createPage(options.bridgeScript, (message) => this.#hear(message));
    // Runs after every load, because each new document brings its own title and would replace
    // ours.
    this.page.on('loaded', () => {
      this.#showTitle();
      this.#events.emit('ready-to-show');
      inBackground(this.#sharpenIcon());
    });
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  get minimized(): boolean {
    return this.#minimized;
  }

  get inputAt(): number {
    return this.#inputAt;
  }

  async loadFile(path: string, query: Record<string, string> = {}): Promise<void> {
    const { files } = this.#dependencies.requests;
    const address = files.address(path);
    files.admit(path);
    const search = new URLSearchParams(query).toString();
    // A query of `{ tab: 'a b' }` adds `?tab=a+b`. An empty one gives an empty `search`, and then
    // no question mark is added either.
    await this.#load(address + (search && `?${search}`));
  }

  async loadUrl(url: string): Promise<void> {
    this.#dependencies.requests.admitServer(url);
    this.#isFromServer = true;
    // Brings the address into the form that the browser reports, for instance with the slash after
    // a bare host name.
    await this.#load(new URL(url).href);
  }

  show(): void {
    if (this.#minimized) this.restore();
  }

  focus(): void {
    inBackground(this.page.session().then((session) => session.send('Page.bringToFront')));
  }

  restore(): void {
    inBackground(this.#restore());
  }

  /**
   * With a tab, this just asks the browser to close it, and `closed` follows when the browser
   * reports the tab gone. Without one no such report would come, so `tabClosed` is called
   * directly. The flag is set first, or a window that must stay would open again.
   */
  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    if (this.#opened) this.#closeTab();
    else this.tabClosed();
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#showTitle();
  }

  hideMenuBar(): void {
    // There is none to hide.
  }

  on(event: 'ready-to-show' | 'closed', listener: () => void): () => void {
    return this.#events.on(event, listener);
  }

  /**
   * `close` does not mark the window as destroyed: one with `closable: false` loses its tab and
   * then opens again through `tabClosed`.
   */
  perform(action: WindowAction): void {
    if (action === 'close') this.#closeTab();
    else if (action === 'minimize') this.#setBounds({ windowState: 'minimized' });
    else if (action === 'reload') this.#reload();
    else if (action === 'developer-tools') this.page.openDeveloperTools();
    else inBackground(this.#toggleFullScreen());
  }

  /**
   * Does not reject: an error fails the page's load, so that it reaches whoever called `loadFile`
   * or `loadUrl`.
   */
  async prepare(browser: Browser, targetId: string): Promise<void> {
    try {
      const [{ windowId, bounds }, { sessionId }] = await Promise.all([
        browser.session.send('Browser.getWindowForTarget', { targetId }),
        browser.session.send('Target.attachToTarget', { targetId, flatten: true }),
      ]);
      // Must come before the check below. A `destroy` during the opening found no frame and could
      // close nothing, so the tab is closed here, which needs the frame.
      this.#frame = { browser, targetId, windowId };
      if (this.#destroyed) return this.#closeTab();
      const session = browser.pipe.session(sessionId);
      await Promise.all([
        this.page.attach(browser, targetId, session, this.#options.backgroundColor),
        // The user sees the window already: its place must not wait for the page's process.
        this.#takePlace(this.#frame, session, bounds),
      ]);
    } catch (error) {
      this.page.load.fail(error as Error);
    }
  }

  tabClosed(): void {
    this.#frame = undefined;
    this.#opened = false;
    this.#minimized = false;
    // When the browser itself has ended, `running` is false already and the window finishes, as no
    // tab could open.
    const mustStay = this.#options.closable === false && !this.#destroyed && this.#dependencies.browser.running;
    if (mustStay) this.#openAgain();
    else this.#finish();
  }

  #openAgain(): void {
    // Read before `detach`, which drops the link; after it, `url` would be empty.
    const { url } = this.page;
    this.page.detach();
    this.#load(url).catch((error) => {
      console.error(`[desktop-shell] A window that must stay did not open again: ${error}`);
      // If the tab did open and just its document failed, the window stays.
      if (!this.#opened) this.#finish();
    });
  }

  #finish(): void {
    this.#destroyed = true;
    this.page.destroy();
    this.#events.emit('closed');
  }

  async #load(address: string): Promise<void> {
    // The load is expected before the browser is asked for it, so that even a quick answer finds
    // it known.
    const loaded = this.page.load.expect(address);
    if (this.#opened) {
      const session = await this.page.session();
      await session.send('Page.navigate', { url: address });
    } else {
      await this.#open(address);
    }
    await loaded;
  }

  /**
   * The flag is set before the wait: a second load meanwhile waits for this tab's session and
   * navigates there, instead of opening another tab. After a failure it is taken back, and the
   * next load tries again.
   */
  async #open(address: string): Promise<void> {
    const { width, height } = this.#options;
    this.#opened = true;
    try {
      await this.#dependencies.browser.open(this, address, { width, height });
    } catch (error) {
      this.#opened = false;
      throw error;
    }
  }

  /**
   * Without a display the window gets its size and nothing remembered. Otherwise `findPlace`
   * chooses the bounds, with the last ones if there are any. Maximizing takes a second command,
   * because the protocol does not accept a size together with that state.
   */
  async #takePlace({ browser, windowId }: Frame, session: DebuggingSession, opened: WindowBounds): Promise<void> {
    const { width, height, placeName } = this.#options;
    const { headless, profile } = browser.options;
    const size = { width, height };
    const last = placeName === undefined ? undefined : readPlace(profile, placeName);
    const bounds = headless ? size : await findPlace(session, opened, { size, ...(last && { last }) });
    await browser.session.send('Browser.setWindowBounds', { windowId, bounds });
    if (headless || placeName === undefined || !wasMaximized(profile, placeName)) return;
    await browser.session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
  }

  /**
   * The last branch is for `resized`: the minimum size is dealt with first, then the place is
   * noted.
   */
  #hear(message: WindowMessage): void {
    if (message.kind === 'key') this.#dependencies.onKey(this, message.stroke);
    else if (message.kind === 'focused') this.#dependencies.onFocus(this);
    else if (message.kind === 'hidden') this.#minimized = message.hidden;
    else if (message.kind === 'input') this.#inputAt = Date.now();
    else if (message.kind === 'ground') this.#rememberGround(message.color);
    else if (message.kind === 'moved') inBackground(this.#rememberPlace());
    else inBackground(this.#keepMinimumSize().then(() => this.#rememberPlace()));
  }

  /** Notes where the window stands for the next start. */
  async #rememberPlace(): Promise<void> {
    const { placeName } = this.#options;
    const bounds = await this.#bounds();
    // The frame is checked after the wait, since the tab may have closed in the meantime.
    if (placeName === undefined || !this.#frame || !bounds) return;
    const { headless, profile } = this.#frame.browser.options;
    if (headless) return;
    // Bounds are stored for a normal window alone, so a maximized one does not overwrite the size
    // it had before. Minimized and full-screen windows change nothing.
    if (bounds.windowState === 'normal') rememberPlace(profile, placeName, bounds);
    if (bounds.windowState === 'maximized') rememberMaximized(profile, placeName);
  }

  /** Notes the colour of the page for the next start. */
  #rememberGround(color: number[]): void {
    if (this.#frame) inBackground(rememberGround(this.#frame.browser.options.profile, color));
  }

  /** Neither the browser nor the hints of X11 hold a window at a minimum size. */
  async #keepMinimumSize(): Promise<void> {
    const { minWidth = 0, minHeight = 0 } = this.#options;
    const bounds = await this.#bounds();
    if (bounds?.windowState !== 'normal' || (bounds.width >= minWidth && bounds.height >= minHeight)) return;
    // The options' numbers are converted before they are compared again, because `bounds` counts
    // in the screen's measure.
    const least = await sizeOnScreen(await this.page.session(), bounds, { width: minWidth, height: minHeight });
    if (bounds.width >= least.width && bounds.height >= least.height) return;
    // Enlarges just the side that is too small: at 700 by 650 with a least size of 800 by 600, the
    // window becomes 800 by 650.
    this.#setBounds({ width: Math.max(bounds.width, least.width), height: Math.max(bounds.height, least.height) });
  }

  /**
   * Loads the page again, which only a development server may ask for: elsewhere the user would lose what is not saved
   * yet.
   */
  #reload(): void {
    if (this.#isFromServer) this.#runInPage('location.reload()');
  }

  /** The page of a window that others wholly cover is hidden like that of a minimized one, but the window keeps its size. */
  async #restore(): Promise<void> {
    const bounds = await this.#bounds();
    // Asking for `normal` would shrink a large window that was merely covered, so these two states
    // are left alone.
    const isLarge = bounds?.windowState === 'maximized' || bounds?.windowState === 'fullscreen';
    if (!isLarge) this.#setBounds({ windowState: 'normal' });
  }

  async #toggleFullScreen(): Promise<void> {
    const bounds = await this.#bounds();
    // Leaving full screen asks for `normal`, whatever the state was before.
    this.#setBounds({ windowState: bounds?.windowState === 'fullscreen' ? 'normal' : 'fullscreen' });
  }

  async #bounds(): Promise<WindowBounds | undefined> {
    if (!this.#frame) return undefined;
    const { browser, targetId } = this.#frame;
    // Asked anew each time, as the user can move or resize the window at any moment.
    return (await browser.session.send('Browser.getWindowForTarget', { targetId })).bounds;
  }

  #setBounds(bounds: Partial<WindowBounds>): void {
    if (!this.#frame) return;
    const { browser, windowId } = this.#frame;
    inBackground(browser.session.send('Browser.setWindowBounds', { windowId, bounds }));
  }

  #closeTab(): void {
    if (!this.#frame) return; // `prepare` closes a tab that opens too late
    const { browser, targetId } = this.#frame;
    inBackground(browser.session.send('Target.closeTarget', { targetId }));
  }

  /** The desktop writes the document's title on the frame. */
  #showTitle(): void {
    // `JSON.stringify` makes the title a quoted literal, so quotes and line breaks in it cannot
    // end the string early: `Say "hi"` arrives as `"Say \"hi\""`.
    this.#runInPage(`document.title = ${JSON.stringify(this.#title)}`);
  }

  async #sharpenIcon(): Promise<void> {
    // Without a display there is no icon to show.
    if (!this.#frame || this.#frame.browser.options.headless) return;
    await showSharpIcon(this.#frame.browser.processId, (script) => this.page.run(script));
  }

  #runInPage(script: string): void {
    inBackground(this.page.run(script));
  }
}

/** Lets a task run that nobody waits for. A window that closes meanwhile needs no report. */
function inBackground(task: Promise<unknown>): void {
  task.catch((error) => {
    if (!(error instanceof BrowserGoneError)) console.error(`[desktop-shell] ${error}`);
  });
}
