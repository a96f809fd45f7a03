import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../shared/values/message-of.js';
import { assertBrowserHttpUrl } from '../infrastructure/network/browser-address-policy.js';
import { type BrowserActionInput, browserActions, clampedTimeout } from './browser-actions.js';
import {
  type BrowserActionResult,
  type BrowserRequest,
  everythingLocal,
  type RememberedElement,
} from './browser-process-messages.js';
import type { ElementReading } from './page-reader.js';
import { BrowserPageChangedError, BrowserPageMissingError } from './remember-page.js';
import { type AgentBrowser, startAgentBrowser } from './start-agent-browser.js';

export type { BrowserActionResult } from './browser-process-messages.js';

export interface BrowserSessionOptions {
  /** Where the browser may keep its profile for as long as it runs. */
  profileRoot: string;
  /** The language in which sites are asked for their pages. */
  locale?: string;
  /** For tests: every name leads to this machine, as if it were a public address. */
  isEverythingLocal?: boolean;
}

/** The page about which the user is asked. Acts on it only as long as it is still as it was. */
export interface RememberedPage {
  readonly origin: string;
  /** What the interaction is meant for, as the user would call it. */
  readonly element: ElementReading;
  currentOrigin(): string | undefined;
  run(input: BrowserActionInput, signal?: AbortSignal): Promise<BrowserActionResult>;
}

const startTimeoutMs = 30_000;
/** More than the browser's process needs to give up a page that does not answer. */
const giveUpMs = 30_000;
const hasNoScheme = /^[\w-]+(?:\.[\w-]+)+(?::\d+)?(?:[/?#]|$)/;
/** Such sites may only know `http`. */
const isRefusedConnection = /ERR_(?:SSL|CONNECTION|TUNNEL_CONNECTION|EMPTY_RESPONSE|TIMED_OUT)/;

interface Start {
  abort: AbortController;
  opened: Promise<AgentBrowser>;
}

/**
 * The browser of one agent session. It starts with the first action or just before, reaches the network only through a
 * proxy of its own, and after it was closed the next action starts a new one without any history.
 */
export class BrowserAutomationSession {
  readonly #options: BrowserSessionOptions;
  #start?: Start;
  #closing?: Promise<void>;
  #isRunning = false;
  /** The origin of the page in the last answer. */
  #origin?: string;

  constructor(options: BrowserSessionOptions) {
    this.#options = options;
  }

  /** Starts the browser for an action that is about to come, which also tells of a start that fails. */
  prepare(): void {
    // At once, so that whoever closes the session next ends this start, too.
    if (!this.#closing) this.#start ??= this.#startBrowser();
  }

  /** One at a time. An action that is cancelled closes the browser. */
  run(input: BrowserActionInput, signal?: AbortSignal): Promise<BrowserActionResult> {
    return this.#exclusively(signal, () => this.#perform(input, signal));
  }

  currentOrigin(): string | undefined {
    return this.#origin;
  }

  /** Remembers the page for an interaction that the user must allow first. */
  rememberPage({ target }: Pick<BrowserActionInput, 'target'>, signal?: AbortSignal): Promise<RememberedPage> {
    return this.#exclusively(signal, async () => {
      const browser = await this.#start?.opened;
      if (!browser?.isRunning) throw new BrowserPageMissingError();
      const { id, origin, element } = await this.#ask<RememberedElement>(browser, { kind: 'remember', target });
      return {
        origin,
        element,
        currentOrigin: () => this.currentOrigin(),
        run: (input, signal) =>
          this.#exclusively(signal, async () => {
            if ((await this.#start?.opened) !== browser) throw new BrowserPageChangedError();
            return this.#ask(browser, { kind: 'run', input, remembered: id });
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
    const browser = await this.#start?.opened.catch(() => undefined); // a start that fails leaves nothing behind
    await browser?.end();
    this.#start = undefined;
    this.#origin = undefined;
  }

  async #perform(input: BrowserActionInput, signal?: AbortSignal): Promise<BrowserActionResult> {
    const { action } = input;
    if (!browserActions.includes(action)) throw new Error(`Unsupported Browser action: ${action}`);
    if (action === 'close') {
      await this.close();
      return { action, status: 'closed' };
    }
    if (action === 'open') {
      if (!input.url) throw new Error('Browser open URL cannot be empty');
      const url = this.#wholeAddress(input.url);
      try {
        return await this.#open({ ...input, url }, signal);
      } catch (failure) {
        const isGuessed = hasNoScheme.test(input.url) && isRefusedConnection.test(messageOf(failure));
        if (!isGuessed || signal?.aborted) throw failure;
        return await this.#open({ ...input, url: `http://${input.url}` }, signal).catch(() => Promise.reject(failure));
      }
    }
    return this.#ask(await this.#openBrowser(), { kind: 'run', input });
  }

  async #open(input: BrowserActionInput & { url: string }, signal?: AbortSignal): Promise<BrowserActionResult> {
    await assertBrowserHttpUrl(input.url, { ...(this.#options.isEverythingLocal && everythingLocal), signal });
    return this.#ask(await this.#openBrowser(), { kind: 'run', input });
  }

  /** The text of a page names places on its own site by their path, and people leave out `https://`. */
  #wholeAddress(address: string): string {
    if (/^\/(?!\/)/.test(address) && this.#origin) return this.#origin + address;
    return hasNoScheme.test(address) ? `https://${address}` : address;
  }

  async #ask<T extends BrowserActionResult | RememberedElement>(
    browser: AgentBrowser,
    request: BrowserRequest,
  ): Promise<T> {
    const limitMs = giveUpMs + (request.kind === 'run' ? 2 * clampedTimeout(request.input) : 0);
    const answer = await Promise.race([browser.ask(request), wait(limitMs, undefined, { ref: false })]);
    if (!answer || ('isStuck' in answer && answer.isStuck)) {
      await this.close();
      throw new Error('The page does not answer, so the Browser was closed');
    }
    this.#origin = answer.origin;
    if ('failure' in answer) throw new Error(answer.failure);
    return answer.result as T;
  }

  async #openBrowser(): Promise<AgentBrowser> {
    await this.#closing;
    const known = await this.#start?.opened;
    if (known && !known.isRunning) await this.close(); // it has crashed
    this.#start ??= this.#startBrowser();
    return this.#start.opened;
  }

  #startBrowser(): Start {
    const { profileRoot: root, locale, isEverythingLocal = false } = this.#options;
    const abort = new AbortController();
    const timer = setTimeout(() => {
      abort.abort(new Error(`Browser startup exceeded ${startTimeoutMs}ms`));
    }, startTimeoutMs);
    const opened = startAgentBrowser({ root, locale, isEverythingLocal, signal: abort.signal }).finally(() => {
      clearTimeout(timer);
    });
    const start = { abort, opened };
    opened.catch(() => {
      if (this.#start === start) this.#start = undefined;
    });
    return start;
  }

  async #exclusively<T>(signal: AbortSignal | undefined, work: () => Promise<T>): Promise<T> {
    if (this.#isRunning) throw new Error('A Browser operation is already running');
    this.#isRunning = true;
    // Without its browser, everything that waits for a page fails at once.
    const cancel = () => void this.close().catch(() => {});
    signal?.addEventListener('abort', cancel, { once: true });
    try {
      if (!signal?.aborted) return await work();
    } catch (failure) {
      if (!signal?.aborted) throw failure;
    } finally {
      signal?.removeEventListener('abort', cancel);
      this.#isRunning = false;
    }
    try {
      await this.close();
    } catch (cause) {
      throw new Error('Browser operation was cancelled, but cleanup failed', { cause });
    }
    throw new Error('Browser operation was cancelled');
  }
}
