import { startUnreferencedTimer } from './unreferenced-timer.js';

export interface PostponedWorkOptions {
  /** How long a subject has to be left alone before its work is done. */
  idleMs: number;
  /** How long the work may wait while the requests go on. */
  maximumMs: number;
}

/** Work that many small changes ask for, as while a card is dragged, and that is enough to do once for all of them. */
export class PostponedWork {
  readonly #work: (subject: string) => void;
  readonly #options: PostponedWorkOptions;
  readonly #waiting = new Map<string, { latest: number; stop: () => void }>();

  constructor(work: (subject: string) => void, options: PostponedWorkOptions) {
    [this.#work, this.#options] = [work, options];
  }

  request(subject: string): void {
    const { idleMs, maximumMs } = this.#options;
    const now = performance.now();
    const latest = this.#waiting.get(subject)?.latest ?? now + maximumMs;
    this.cancel(subject);
    const stop = startUnreferencedTimer(Math.max(0, Math.min(idleMs, latest - now)), () => {
      this.#waiting.delete(subject);
      this.#work(subject);
    });
    this.#waiting.set(subject, { latest, stop });
  }

  /** For who does the work at once. */
  cancel(subject: string): void {
    this.#waiting.get(subject)?.stop();
    this.#waiting.delete(subject);
  }

  cancelAll(): void {
    for (const subject of [...this.#waiting.keys()]) this.cancel(subject);
  }
}
