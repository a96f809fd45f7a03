import { randomUUID } from 'node:crypto';

const PATH = '/desktop-shell-message/';

/**
 * Messages too large for the pipe wait here until the page fetches them. They lie at the page's own origin, whichever that is,
 * so that its security policy allows it. Each can be taken once.
 */
export class LargeMessages {
  readonly #messages = new Map<string, { text: string; receiver: object }>();

  hold(text: string, receiver: object): string {
    const address = PATH + randomUUID();
    this.#messages.set(address, { text, receiver });
    return address;
  }

  dropAllFor(receiver: object): void {
    for (const [address, message] of this.#messages) if (message.receiver === receiver) this.#messages.delete(address);
  }

  answer(url: string): Response | undefined {
    const { pathname } = new URL(url);
    const message = this.#messages.get(pathname);
    if (!message) return undefined;
    this.#messages.delete(pathname);
    const bytes = Buffer.from(message.text);
    // As a stream: a response copies bytes that are given to it.
    const body = new ReadableStream({
      start(controller) {
        controller.enqueue(bytes);
        controller.close();
      },
    });
    return new Response(body, {
      headers: {
        'Cache-Control': 'no-store',
        'Content-Length': String(bytes.length),
        'Content-Type': 'application/json',
      },
    });
  }
}
