import { BrowserGoneError, type DebuggingSession } from '../browser/debugging-pipe.js';
import type { PageMessage, PageNames, ShellMessage } from '../page-side/page-messages.js';
import type { LargeMessages } from './large-messages.js';

/** The size beyond which a message is faster, and disturbs others less, as a response that the page fetches. */
const PIPE_LIMIT = 256 * 1024;

export interface SendingFrame {
  main: boolean;
  url: string;
}

/** The shell's end of the bridge to one page, over all documents that the page shows one after the other. */
export class PageLink {
  readonly #session: DebuggingSession;
  readonly #mainFrameId: string;
  readonly #names: PageNames;
  readonly #largeMessages: LargeMessages;
  readonly #frameAddresses = new Map<string, string>();
  readonly #contextFrames = new Map<number, string>();
  #outbox: string[] = [];
  #sending = false;
  #document = 0;

  constructor(options: {
    session: DebuggingSession;
    mainFrameId: string;
    names: PageNames;
    largeMessages: LargeMessages;
    onMessage(message: PageMessage, frame: SendingFrame | undefined, answer: (message: ShellMessage) => void): void;
  }) {
    const { session, mainFrameId, onMessage } = options;
    this.#session = session;
    this.#mainFrameId = mainFrameId;
    this.#names = options.names;
    this.#largeMessages = options.largeMessages;

    session.on('Page.frameNavigated', ({ frame }) => {
      this.#frameAddresses.set(frame.id, frame.url + (frame.urlFragment ?? ''));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => void this.#frameAddresses.set(frameId, url));
    session.on('Runtime.executionContextsCleared', () => this.#contextFrames.clear());
    session.on('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      this.#contextFrames.set(id, auxData.frameId);
      if (auxData.frameId === mainFrameId && auxData.isDefault) this.#startDocument();
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const message = name === options.names.binding && readMessage(payload);
      if (!message) return;
      const document = this.#document;
      // The answer to a document that is gone must not reach its successor, which counts its calls anew.
      onMessage(
        message,
        this.#frameOf(executionContextId),
        (answer) => document === this.#document && this.post(answer),
      );
    });
  }

  get url(): string {
    return this.#frameAddresses.get(this.#mainFrameId) ?? '';
  }

  post(message: ShellMessage): void {
    const text = JSON.stringify(message);
    if (text.length <= PIPE_LIMIT) {
      this.#outbox.push(text);
    } else {
      const address = this.#largeMessages.hold(text, this);
      const call = 'call' in message ? { call: message.call } : {};
      this.#outbox.push(JSON.stringify({ kind: 'fetch', address, ...call } satisfies ShellMessage));
    }
    if (!this.#sending) void this.#send();
  }

  /** The path of a file object that the page's end keeps for us. */
  async filePath(file: number): Promise<string> {
    const { result } = await this.#session.send('Runtime.evaluate', {
      expression: `${this.#names.receiver}.takeFile(${Number(file)})`,
    });
    if (!result.objectId) return '';
    const { path } = await this.#session.send('DOM.getFileInfo', { objectId: result.objectId });
    return path;
  }

  /** What gathers while the page takes earlier messages goes together. */
  async #send(): Promise<void> {
    this.#sending = true;
    try {
      while (this.#outbox.length) {
        const messages = `[${this.#outbox.splice(0).join()}]`;
        // A document without our script (an empty one) has no receiver, and nobody who would listen.
        await this.#session.send('Runtime.evaluate', {
          expression: `globalThis.${this.#names.receiver}?.receive(${JSON.stringify(messages)})`,
        });
      }
    } catch (error) {
      if (!(error instanceof BrowserGoneError)) console.error(`[desktop-shell] A message was lost: ${error}`);
    } finally {
      this.#sending = false;
    }
  }

  #startDocument(): void {
    this.#document += 1;
    this.#outbox = [];
    this.#largeMessages.dropAllFor(this);
  }

  #frameOf(contextId: number): SendingFrame | undefined {
    const frameId = this.#contextFrames.get(contextId);
    const url = frameId && this.#frameAddresses.get(frameId);
    return url === undefined || !frameId ? undefined : { main: frameId === this.#mainFrameId, url };
  }
}

/** A frame inside the page may get hold of the binding. What did not come from our script is dropped. */
function readMessage(payload: string): PageMessage | undefined {
  try {
    const message = JSON.parse(payload);
    const isSound =
      typeof message?.kind === 'string' && (!('arguments' in message) || isArgumentList(message.arguments));
    return isSound ? message : undefined;
  } catch {
    return undefined;
  }
}

function isArgumentList(value: unknown): boolean {
  return Array.isArray(value) && value.every(Array.isArray);
}
