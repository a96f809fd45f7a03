/*
 * Carries commands to a browser and brings back answers and events over one pair of streams. A
 * session hands its command to the pipe, which numbers it, keeps its promise as pending and writes
 * it. Incoming bytes are gathered into whole messages: one with an id settles the pending command
 * of that number, one without goes to the listeners of its session. When a session or the pipe
 * ends, the commands still pending are rejected with `BrowserGoneError`, so that no caller waits
 * forever.
 */
import type { Readable, Writable } from 'node:stream';
import { decodeMessage, ENVELOPE_SIZE, encodeMessage, messageLength } from './binary-message.js';
import type { Commands, Events } from './protocol.js';

/**
 * With `never` as its parameter, a listener for any event's details fits into the same map.
 */
type Listener = (details: never) => void;

interface PendingCommand {
  sessionId: string | undefined;
  resolve(result: never): void;
  reject(error: Error): void;
}

/** A command without required parameters is sent without any. */
type Parameters<Name extends keyof Commands> =
  Record<never, never> extends Commands[Name][0] ? [params?: Commands[Name][0]] : [params: Commands[Name][0]];

interface IncomingMessage {
  id?: number;
  result?: unknown;
  error?: { message: string; data?: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

/** The two pipes between this process and a browser, and the sessions that share them. */
export class DebuggingPipe {
  readonly browser = new DebuggingSession(this, undefined);
  /**
   * Messages that name no session are looked up under `undefined`, and so reach the browser's own
   * session.
   */
  readonly #sessions = new Map<string | undefined, DebuggingSession>([[undefined, this.browser]]);
  readonly #pending = new Map<number, PendingCommand>();
  readonly #input: Writable;
  #received: Buffer[] = [];
  #receivedSize = 0;
  #awaitedSize = ENVELOPE_SIZE;
  #lastId = 0;
  #closed = false;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    input.on('error', () => this.close()); // the browser has ended while a command was being written
    output.on('data', (chunk: Buffer) => this.#receive(chunk));
    output.on('close', () => this.close());
  }

  /**
   * Gives the same object for the same id until that session ends. Events for an id that nobody
   * has asked for yet are dropped.
   */
  session(id: string): DebuggingSession {
    const session = this.#sessions.get(id) ?? new DebuggingSession(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  send(method: string, params: object, sessionId: string | undefined): Promise<never> {
    if (this.#closed) return Promise.reject(new BrowserGoneError());
    this.#lastId += 1;
    const id = this.#lastId;
    // For the browser's own session `sessionId` is undefined, and the encoder leaves such keys
    // out.
    const message = encodeMessage({ id, method, params, sessionId });
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { sessionId, resolve, reject });
      this.#write(message);
    });
  }

  /**
   * Both streams can lead here. A second call finds nothing pending, because `send` refuses new
   * commands once `#closed` is set.
   */
  close(): void {
    this.#closed = true;
    this.#giveUp(() => true);
  }

  /** A page that closes leaves its commands without an answer. */
  #endSession(sessionId: string): void {
    this.#sessions.delete(sessionId);
    this.#giveUp((command) => command.sessionId === sessionId);
  }

  #giveUp(isConcerned: (command: PendingCommand) => boolean): void {
    for (const [id, command] of this.#pending) {
      if (!isConcerned(command)) continue;
      this.#pending.delete(id);
      command.reject(new BrowserGoneError());
    }
  }

  #write(message: Uint8Array[]): void {
    // Corking holds the pieces back until all are queued, so that the stream can pass them on
    // together.
    this.#input.cork();
    for (const piece of message) this.#input.write(piece);
    this.#input.uncork();
  }

  /** Joins the chunks only once a message is whole: a large one arrives in hundreds of them. */
  #receive(chunk: Buffer): void {
    this.#received.push(chunk);
    this.#receivedSize += chunk.length;
    if (this.#receivedSize < this.#awaitedSize) return;

    const buffer = this.#received.length === 1 ? chunk : Buffer.concat(this.#received);
    let offset = 0;
    let length = messageLength(buffer, offset);
    while (length !== undefined && offset + length <= buffer.length) {
      this.#dispatch(decodeMessage(buffer.subarray(offset, offset + length)) as IncomingMessage);
      offset += length;
      length = messageLength(buffer, offset);
    }
    // The rest waits for the next chunk. If 50 bytes hold messages of 20 and 25, both are
    // dispatched and 5 bytes stay. That is less than an envelope, so 7 are awaited; with a whole
    // envelope, it would be the full length of its message.
    this.#received = [buffer.subarray(offset)];
    this.#receivedSize = buffer.length - offset;
    this.#awaitedSize = length ?? ENVELOPE_SIZE;
  }

  #dispatch(message: IncomingMessage): void {
    if (message.id === undefined) {
      if (message.method === 'Target.detachedFromTarget')
        this.#endSession((message.params as { sessionId: string }).sessionId);
      // The end of a session is itself an event of the session that the message names, or of the
      // browser's, so it is still passed on after the clean-up above.
      this.#sessions.get(message.sessionId)?.emit(message.method as keyof Events, message.params);
      return;
    }
    // An answer to a command that was already given up finds no entry here and is ignored.
    const command = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.error) command?.reject(commandError(message.error));
    else command?.resolve(message.result as never);
  }
}

/** How the browser names what a command came too late for. */
const goneMessages = /^(Target crashed|No target with given id|Session with given id not found)/;

/**
 * Gives callers one error class to test for when the target has vanished. Other errors keep the
 * browser's text, with `data` after a colon if there is any.
 */
function commandError({ message, data }: { message: string; data?: string }): Error {
  if (goneMessages.test(message)) return new BrowserGoneError();
  return new Error(data ? `${message}: ${data}` : message);
}

/** One conversation over the pipe: with the browser itself, or with one of its pages. */
export class DebuggingSession {
  readonly #pipe: DebuggingPipe;
  readonly #id: string | undefined;
  readonly #listeners = new Map<keyof Events, Listener[]>();

  constructor(pipe: DebuggingPipe, id: string | undefined) {
    this.#pipe = pipe;
    this.#id = id;
  }

  send<Name extends keyof Commands>(method: Name, ...[params]: Parameters<Name>): Promise<Commands[Name][1]> {
    return this.#pipe.send(method, params ?? {}, this.#id);
  }

  on<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): void {
    const listeners = this.#listeners.get(event) ?? [];
    // A new array instead of a push: a listener added while `emit` runs does not disturb its loop,
    // and hears only later events.
    this.#listeners.set(event, [...listeners, listener]);
  }

  emit(event: keyof Events, details: unknown): void {
    for (const listener of this.#listeners.get(event) ?? []) {
      try {
        listener(details as never);
      } catch (error) {
        // The application's fault, and its to report; the messages that follow must still be read.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}

export class BrowserGoneError extends Error {
  constructor() {
    super('The page or its browser is gone');
    this.name = 'BrowserGoneError';
  }
}
