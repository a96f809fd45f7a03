import type { PageBridge } from '../page-bridge.js';
import type { Argument, PageMessage, PageNames, ShellMessage } from './page-messages.js';

export interface PageConnection {
  bridge: PageBridge;
  post(message: PageMessage): void;
}

/**
 * The page's end of the bridge. This function travels to the page as text, so it may use nothing from outside itself.
 * Frames inside the page get no connection.
 */
export function connectPage({ binding, receiver }: PageNames): PageConnection | undefined {
  const scope = globalThis as unknown as Record<string, unknown>;
  const sendText = scope[binding] as (text: string) => void;
  delete scope[binding];
  if (window !== window.top) return undefined;

  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ hear(payload: unknown): void }>>();
  const files = new Map<number, File>();
  let lastCall = 0;
  let lastDelivery: Promise<void> = Promise.resolve();

  const post = (message: PageMessage) => sendText(JSON.stringify(message));
  const wrap = (values: unknown[]): Argument[] => values.map((value) => (value === undefined ? [] : [value]));

  function call(makeMessage: (call: number) => PageMessage): Promise<unknown> {
    lastCall += 1;
    const id = lastCall;
    return new Promise((resolve, reject) => {
      calls.set(id, { resolve, reject });
      post(makeMessage(id));
    });
  }

  function settle(
    id: number,
    use: (call: { resolve(value: unknown): void; reject(error: Error): void }) => void,
  ): void {
    const pending = calls.get(id);
    calls.delete(id);
    if (pending) use(pending);
  }

  function deliver(message: ShellMessage): void {
    if (message.kind === 'result') settle(message.call, ({ resolve }) => resolve(message.value));
    else if (message.kind === 'failure') {
      const { call, code, details } = message;
      const reason = code !== undefined && { code, ...(details && { details }) };
      settle(call, ({ reject }) => reject(Object.assign(new Error(message.message), reason)));
    } else if (message.kind === 'push') {
      for (const listener of listeners.get(message.channel) ?? []) {
        try {
          listener.hear(message.payload);
        } catch (error) {
          reportError(error); // one listener's fault must not keep the message from the others
        }
      }
    }
  }

  /** Fetching starts at once, but messages are delivered in their order: a small one never overtakes a large one. */
  function receive(messages: string): void {
    for (const message of JSON.parse(messages) as ShellMessage[]) lastDelivery = deliverAfter(lastDelivery, message);
  }

  async function deliverAfter(previous: Promise<void>, message: ShellMessage): Promise<void> {
    if (message.kind !== 'fetch') {
      await previous;
      deliver(message);
    } else {
      const whole = await fetch(message.address)
        .then(readMessage)
        .catch((error: Error) => error);
      await previous;
      if (!(whole instanceof Error)) deliver(whole);
      else if (message.call !== undefined) settle(message.call, ({ reject }) => reject(whole));
      else reportError(whole);
    }
    // Whoever waits for an answer may do so through several functions, and takes it before the next message comes.
    if ('call' in message) await nextTask();
  }

  /** Decodes what has come while the rest is still coming. `response.json()` takes over half as long again. */
  async function readMessage({ body }: Response): Promise<ShellMessage> {
    const reader = (body as ReadableStream<Uint8Array>).getReader();
    const decoder = new TextDecoder();
    let text = '';
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      text += decoder.decode(part.value, { stream: true });
    }
    return JSON.parse(text);
  }

  /** Unlike a timer it does not wait longer in a hidden page. */
  function nextTask(): Promise<void> {
    return new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        port1.close();
        resolve();
      };
      port2.postMessage(undefined);
    });
  }

  function takeFile(id: number): File | undefined {
    const file = files.get(id);
    files.delete(id);
    return file;
  }

  // Page scripts could find this object, but would only talk to themselves with it.
  Object.defineProperty(scope, receiver, { value: { receive, takeFile } });

  const bridge: PageBridge = {
    expose: (name, value) => void Object.defineProperty(scope, name, { value: Object.freeze(value), enumerable: true }),
    invoke: (channel, ...args) => call((id) => ({ kind: 'invoke', call: id, channel, arguments: wrap(args) })),
    send: (channel, ...args) => post({ kind: 'send', channel, arguments: wrap(args) }),
    subscribe(channel, listener) {
      const entry = { hear: listener };
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },
    filePath(file) {
      if (!(file instanceof File)) return Promise.resolve('');
      return call((id) => {
        files.set(id, file);
        return { kind: 'file-path', call: id, file: id };
      }) as Promise<string>;
    },
  };
  return { bridge, post };
}
