import type { Argument } from './page-side/page-messages.js';
import type { ShellPage } from './shell-page.js';

/** Who calls. `frame` is absent when the frame is gone already. */
export interface PageSender {
  page: ShellPage;
  frame?: { main: boolean; url: string };
}

/** Thrown by a handler, it reaches the page with its code: an `Error` with this message, `code` and `details`. */
export class PageFailure extends Error {
  override readonly name = 'PageFailure';
  readonly code: string;
  readonly details?: Readonly<Record<string, unknown>>;

  constructor(message: string, code: string, details?: Readonly<Record<string, unknown>>, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
    this.details = details;
  }
}

export interface PageChannels {
  /** The result, or the message of what is thrown, settles the page's call. */
  handle(channel: string, handler: (sender: PageSender, ...args: unknown[]) => unknown): void;
  /** Listens for messages without an answer. */
  receive(channel: string, listener: (sender: PageSender, ...args: unknown[]) => void): void;
  /** Says that all handlers are there. Calls that come before wait for theirs, so that pages may load meanwhile. */
  complete(): void;
}

export class ChannelRegistry implements PageChannels {
  readonly #handlers = new Map<string, (sender: PageSender, ...args: unknown[]) => unknown>();
  readonly #listeners = new Map<string, (sender: PageSender, ...args: unknown[]) => void>();
  #complete!: () => void;
  readonly #completed = new Promise<void>((resolve) => {
    this.#complete = resolve;
  });

  handle(channel: string, handler: (sender: PageSender, ...args: unknown[]) => unknown): void {
    if (this.#handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already`);
    this.#handlers.set(channel, handler);
  }

  receive(channel: string, listener: (sender: PageSender, ...args: unknown[]) => void): void {
    this.#listeners.set(channel, listener);
  }

  complete(): void {
    this.#complete();
  }

  async invoke(sender: PageSender, channel: string, args: Argument[]): Promise<unknown> {
    if (!this.#handlers.has(channel)) await this.#completed;
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers on the channel ${channel}`);
    return handler(sender, ...unwrap(args));
  }

  notify(sender: PageSender, channel: string, args: Argument[]): void {
    try {
      this.#listeners.get(channel)?.(sender, ...unwrap(args));
    } catch (error) {
      console.error(`[desktop-shell] The listener of ${channel} failed: ${error}`); // nobody waits for an answer
    }
  }
}

function unwrap(args: Argument[]): unknown[] {
  return args.map(([value]) => value);
}
