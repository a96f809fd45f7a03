import type { AssistantMessage } from './messages.js';

/** `message` is the one growing message, never a copy: copies would cost the square of the answer's length. */
export type AssistantStreamEvent =
  | { type: 'start'; message: AssistantMessage }
  | {
      type: 'text_start' | 'text_end' | 'thinking_start' | 'thinking_end' | 'toolcall_start' | 'toolcall_end';
      index: number;
      message: AssistantMessage;
    }
  | {
      type: 'text_delta' | 'thinking_delta' | 'toolcall_delta';
      index: number;
      delta: string;
      message: AssistantMessage;
    }
  | { type: 'done'; message: AssistantMessage }
  | { type: 'error'; reason: 'error' | 'aborted'; message: AssistantMessage };

/** The events of one model call, for one reader. They wait until they are read. */
export class AssistantMessageStream implements AsyncIterable<AssistantStreamEvent> {
  #waiting: AssistantStreamEvent[] = [];
  #ended = false;
  #wakeReader: () => void = () => {};
  #settleResult: (message: AssistantMessage | undefined) => void = () => {};
  readonly #result = new Promise<AssistantMessage | undefined>((resolve) => {
    this.#settleResult = resolve;
  });

  /** `done` and `error` end the stream; what follows is dropped. */
  push(event: AssistantStreamEvent): void {
    if (this.#ended) return;
    this.#waiting.push(event);
    if (event.type === 'done' || event.type === 'error') this.#finish(event.message);
    else this.#wakeReader();
  }

  /** Ends the stream without a last event; does nothing after one. */
  end(): void {
    if (!this.#ended) this.#finish(undefined);
  }

  /** The message of the last event, failed ones included. Never rejects. */
  result(): Promise<AssistantMessage | undefined> {
    return this.#result;
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<AssistantStreamEvent, void> {
    for (;;) {
      const events = this.#waiting;
      this.#waiting = [];
      yield* events;
      if (this.#waiting.length > 0) continue;
      if (this.#ended) return;
      await new Promise<void>((resolve) => {
        this.#wakeReader = resolve;
      });
    }
  }

  #finish(message: AssistantMessage | undefined): void {
    this.#ended = true;
    this.#settleResult(message);
    this.#wakeReader();
  }
}
