import { startUnreferencedTimer } from './unreferenced-timer.js';

export interface PostponedWorkOptions {
  /** How long a subject has to be left alone before its work is done. */
  idleMs: number;
  /** How long the work may wait while the requests go on. After long work it may have to wait for the rest, too. */
  maximumMs: number;
}

/** The rest after each piece of work, as a multiple of the time that it took. */
const restFactor = 10;

/**
 * Work that many small changes ask for, as while a card is dragged, and that is enough to do once for all of them. However
 * long it takes, most of the time is left to everybody else in the process.
 */
export class PostponedWork {
  readonly #work: (subject: string) => void;
  readonly #options: PostponedWorkOptions;
  readonly #waiting = new Map<string, { latest: number; stop: () => void }>();
  #restsUntil = 0;

  constructor(work: (subject: string) => void, options: PostponedWorkOptions) {
    [this.#work, this.#options] = [work, options];
  }

  request(subject: string): void {
    const { idleMs, maximumMs } = this.#options;
    const now = performance.now();
    const latest = this.#waiting.get(subject)?.latest ?? now + maximumMs;
    this.cancel(subject);
    const delay = Math.max(0, Math.min(idleMs, latest - now), this.#restsUntil - now);
    const stop = startUnreferencedTimer(delay, () => {
      this.#waiting.delete(subject);
      this.#doWork(subject);
    });
    this.#waiting.set(subject, { latest, stop });
  }

  /** Cancels the work for whoever does it at once. */
  cancel(subject: string): void {
    this.#waiting.get(subject)?.stop();
    this.#waiting.delete(subject);
  }

  cancelAll(): void {
    for (const subject of [...this.#waiting.keys()]) this.cancel(subject);
  }

  #doWork(subject: string): void {
    const start = performance.now();
    try {
      this.#work(subject);
    } finally {
      const end = performance.now();
      this.#restsUntil = end + restFactor * (end - start);
    }
  }
}
