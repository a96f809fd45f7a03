import type { RuntimeHostRequest } from '../../shared/contracts/runtime-messages.js';
import type { ParentPort } from './parent-port.js';

type Question<Request = RuntimeHostRequest> = Request extends unknown ? Omit<Request, 'requestId'> : never;

interface Caller<Answer> {
  resolve(answer: Answer): void;
  reject(reason: unknown): void;
}

/** What one client has asked the host and waits for. */
export class HostQuestions<Answer> {
  readonly #port: ParentPort;
  readonly #callers = new Map<unknown, Caller<Answer>>();

  constructor(port: ParentPort) {
    this.#port = port;
  }

  ask(question: Question): { requestId: string; answer: Promise<Answer> } {
    const requestId = crypto.randomUUID();
    const answer = new Promise<Answer>((resolve, reject) => this.#callers.set(requestId, { resolve, reject }));
    try {
      this.#port.postMessage({ ...question, requestId });
    } catch (error) {
      this.take(requestId)?.reject(error);
    }
    return { requestId, answer };
  }

  /** Whoever waits for this answer, once: the question is settled with it, and a later answer finds nobody. */
  take(requestId: unknown): Caller<Answer> | undefined {
    const caller = this.#callers.get(requestId);
    this.#callers.delete(requestId);
    return caller;
  }

  failAll(message: string): void {
    for (const requestId of [...this.#callers.keys()]) this.take(requestId)?.reject(new Error(message));
  }
}
