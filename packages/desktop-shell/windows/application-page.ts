/*
 * Connects the shell with the document in a browser tab through a debugging session. Callers may
 * use the page before it has a tab: whatever needs the session waits for one promise, which
 * `attach` resolves, `detach` replaces and `destroy` rejects. Messages from the document arrive
 * through the `PageLink` and go on to the channels, the listeners or the window. The tab's own
 * events tell `load` how far the document has come.
 */
import { parseColor } from '../browser/color.js';
import { observeConsole } from '../browser/console-messages.js';
import { BrowserGoneError, type DebuggingSession } from '../browser/debugging-pipe.js';
import { evaluate } from '../browser/evaluate.js';
import { loadFailure } from '../browser/load-failure.js';
import type { Browser } from '../browser/start-browser.js';
import { EventHub } from '../event-hub.js';
import { type ChannelRegistry, PageFailure } from '../page-channels.js';
import type { PageMessage, PageNames, ShellMessage } from '../page-side/page-messages.js';
import { pageScript } from '../page-side/page-script.js';
import type { ShellPage, ShellPageEvents } from '../shell-page.js';
import { guardFrames } from './guard-frames.js';
import type { LargeMessages } from './large-messages.js';
import { type PageInput, sendPageInput } from './page-input.js';
import { PageLink, type SendingFrame } from './page-link.js';
import { PageLoad } from './page-load.js';
import { readPastedFiles } from './pasted-files.js';

const CRASH_LOOP_MS = 10_000;
/** Our policy takes powers away from the page; nobody means to lock it in. */
const SANDBOX_REMARK = 'An iframe which has both allow-scripts and allow-same-origin';
/**
 * Shared by all pages of this process: the first gets id 1, and no id is given out twice.
 */
let lastId = 0;

/**
 * The kinds that `#hear` passes on to the window. Its last branch type-checks as long as these are
 * exactly the kinds left over there, so a new kind of message needs a branch or a place in this
 * list.
 */
export type WindowMessage = Extract<
  PageMessage,
  { kind: 'key' | 'resized' | 'moved' | 'focused' | 'hidden' | 'input' | 'ground' }
>;

export interface ApplicationPageOptions {
  names: PageNames;
  bridgeScript: string;
  channels: ChannelRegistry;
  largeMessages: LargeMessages;
  onWindowMessage(message: WindowMessage): void;
}

interface Tab {
  browser: Browser;
  targetId: string;
  session: DebuggingSession;
  link: PageLink;
}

/** The page of an application window. It outlives the browser's tab when the window has to be opened again. */
export class ApplicationPage implements ShellPage {
  readonly id: number;
  /** The load that the application itself has asked for. */
  readonly load = new PageLoad();
  readonly #options: ApplicationPageOptions;
  readonly #events = new EventHub<ShellPageEvents>();
  readonly #navigationTests: ((url: string) => boolean)[] = [];
  #tab: Promise<Tab>;
  /**
   * Settles the promise that `#tab` holds at the moment. The executor in `#awaitTab` sets it at
   * once, so it is there when the constructor ends.
   */
  #settleTab!: { resolve(tab: Tab): void; reject(error: Error): void };
  #link: PageLink | undefined;
  /**
   * Set between a failed document and the load event of the empty page that replaces it.
   */
  #documentFailed = false;
  #lastCrash = 0;
  #destroyed = false;

  constructor(options: ApplicationPageOptions) {
    lastId += 1;
    this.id = lastId;
    this.#options = options;
    this.#tab = this.#awaitTab();
  }

  get url(): string {
    return this.#link?.url ?? '';
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  push(channel: string, payload: unknown): void {
    // Without a link, before `attach` and after `detach`, the message is dropped and not kept for
    // later.
    this.#link?.post({ kind: 'push', channel, payload });
  }

  async run<Result>(script: string): Promise<Result> {
    return evaluate(await this.session(), script);
  }

  async sendInput(input: PageInput): Promise<void> {
    await sendPageInput(await this.session(), input);
  }

  async ignoreInput(ignore: boolean): Promise<void> {
    await (await this.session()).send('Input.setIgnoreInputEvents', { ignore });
  }

  async readPastedFiles(): Promise<string[]> {
    return readPastedFiles(await this.session());
  }

  async capture(): Promise<Uint8Array> {
    const session = await this.session();
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
    return data;
  }

  openDeveloperTools(): void {
    this.#tab
      .then(({ browser, targetId }) => browser.session.send('Target.openDevTools', { targetId }))
      .catch((error) => console.error(`[desktop-shell] The developer tools do not open: ${error}`));
  }

  allowNavigation(test: (url: string) => boolean): void {
    this.#navigationTests.push(test);
  }

  on<Name extends keyof ShellPageEvents>(
    event: Name,
    listener: (...details: ShellPageEvents[Name]) => void,
  ): () => void {
    return this.#events.on(event, listener);
  }

  /** The session with the page's tab, once that is there. */
  async session(): Promise<DebuggingSession> {
    // Reads `#tab` at the time of the call: who asks after `detach` waits for the next tab.
    return (await this.#tab).session;
  }

  /** The application's own wishes need no permission; nor does the user who loads the page again. */
  isExpected(url: string): boolean {
    return this.load.isExpected(url) || url === this.url;
  }

  allowsNavigation(url: string): boolean {
    // One refusal is enough. With no tests added, `every` is true for the empty list and no
    // address is refused here.
    return this.#navigationTests.every((test) => test(url));
  }

  /** Everything that must stand before the tab's first document; the caller holds that back until then. */
  async attach(
    browser: Browser,
    targetId: string,
    session: DebuggingSession,
    backgroundColor: string | undefined,
  ): Promise<void> {
    const { names, bridgeScript, largeMessages } = this.#options;
    const link = new PageLink({
      session,
      mainFrameId: targetId,
      names,
      largeMessages,
      onMessage: (message, frame, answer) => this.#hear(message, frame, answer),
    });
    // The listeners stand before the commands below switch their events on, so that nothing early
    // is missed.
    observeConsole(session, (message) => {
      if (!message.message.startsWith(SANDBOX_REMARK)) this.#events.emit('console', message);
    });
    // A tab's main frame has the same id as its target, so documents in inner frames do not count
    // as the page's arrival.
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId) this.load.documentArrived();
    });
    session.on('Page.loadEventFired', () => this.#completeDocument());
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Runtime.addBinding', { name: names.binding }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript(names, bridgeScript) }),
      guardFrames(browser, session, names),
      ...(backgroundColor
        ? [session.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(backgroundColor) })]
        : []),
    ]);
    // Reached when all commands above have succeeded: nobody who waits for the session can run
    // something in a tab that is half prepared.
    this.#link = link;
    this.#settleTab.resolve({ browser, targetId, session, link });
  }

  /** The tab is gone; another one will take its place. */
  detach(): void {
    this.#link = undefined;
    // The old promise has resolved to the closed tab, so it takes a new one to make callers wait.
    this.#tab = this.#awaitTab();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    // Frees those who still wait for a tab that will not come. When the promise has resolved
    // already, this changes nothing.
    this.#settleTab.reject(new BrowserGoneError());
    this.load.fail();
    this.#events.emit('destroyed');
  }

  /**
   * Reports the failure to listeners and to whoever awaits `load`. The flag makes
   * `#completeDocument` pass over the next load event, which would otherwise announce the failed
   * document as loaded.
   */
  failDocument(reason: string, url: string): void {
    const failure = loadFailure(reason, url);
    this.#documentFailed = true;
    this.#events.emit('load-failed', failure);
    this.load.fail(new Error(`${failure.errorDescription} (${failure.errorCode}) loading '${url}'`));
  }

  crash(reason: string, exitCode: number): void {
    this.#events.emit('process-gone', { reason, exitCode });
    // Measured from the previous crash, whether or not that one led to a reload. With crashes at
    // 0, 4, 13 and 24 seconds, the first and the last reload the page; those at 4 and 13 come less
    // than ten seconds after another. The first crash is no loop, since `#lastCrash` starts at 0.
    const isLoop = Date.now() - this.#lastCrash < CRASH_LOOP_MS;
    this.#lastCrash = Date.now();
    // The browser would leave its own error page in the window.
    if (!isLoop) this.#tab.then(({ session }) => session.send('Page.reload')).catch(() => undefined);
  }

  #awaitTab(): Promise<Tab> {
    const tab = new Promise<Tab>((resolve, reject) => {
      this.#settleTab = { resolve, reject };
    });
    tab.catch(() => undefined); // a window that closes unused is no error
    return tab;
  }

  #completeDocument(): void {
    // The empty page in place of a document that failed has loaded.
    if (this.#documentFailed) {
      // One load event is skipped for a failure; the next one counts again.
      this.#documentFailed = false;
      return;
    }
    this.#events.emit('loaded');
    this.load.documentComplete();
  }

  #hear(message: PageMessage, frame: SendingFrame | undefined, answer: (message: ShellMessage) => void): void {
    const { channels } = this.#options;
    const sender = { page: this, ...(frame ? { frame } : {}) };
    if (message.kind === 'send') {
      channels.notify(sender, message.channel, message.arguments);
    } else if (message.kind === 'invoke') {
      void settleCall(message.call, channels.invoke(sender, message.channel, message.arguments), answer);
    } else if (message.kind === 'file-path') {
      // Without a link there is nothing to look the file up with, and the call is answered with an
      // empty path.
      void settleCall(message.call, this.#link?.filePath(message.file) ?? Promise.resolve(''), answer);
    } else if (message.kind === 'link') {
      // A frame shows what others have made, and may have got hold of a way to us.
      if (frame?.main) this.#events.emit('window-wanted', message.url);
    } else {
      this.#options.onWindowMessage(message);
    }
  }
}

/**
 * Turns the outcome of a call into a message with the call's number, by which the answer can be
 * matched to it. `#hear` does not wait for this, so failures have to end here.
 */
async function settleCall(
  call: number,
  result: Promise<unknown>,
  answer: (message: ShellMessage) => void,
): Promise<void> {
  try {
    // Stands inside the `try` with the `await`: if sending the result throws, the page gets a
    // failure instead of waiting on.
    answer({ kind: 'result', call, value: await result });
  } catch (error) {
    // Anything can be thrown, so what is no `Error` becomes text. Code and details go along for a
    // `PageFailure`; of other errors the page learns the message alone.
    const message = error instanceof Error ? error.message : String(error);
    answer({
      kind: 'failure',
      call,
      message,
      ...(error instanceof PageFailure && { code: error.code, details: error.details }),
    });
  }
}
