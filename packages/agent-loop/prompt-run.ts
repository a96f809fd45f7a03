import { setMaxListeners } from 'node:events';

/** How long tools and streams may wind up after an abort, before they are left behind. */
const windUpMs = 1_000;

/** One prompt under way, and the means to stop it. */
export class PromptRun {
  readonly #stop = new AbortController();
  readonly #abandon = new AbortController();
  #takesSteering = true;
  #settleEnd: () => void = () => {};
  readonly #ended = new Promise<void>((resolve) => {
    this.#settleEnd = resolve;
  });

  constructor() {
    // A turn may run any number of tools, and each listens.
    setMaxListeners(0, this.signal, this.abandoned);
  }

  /** Asks everything that works for the prompt to stop. */
  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Fires when nobody waits for it any longer. */
  get abandoned(): AbortSignal {
    return this.#abandon.signal;
  }

  get takesSteering(): boolean {
    return this.#takesSteering && !this.signal.aborted;
  }

  closeSteering(): void {
    this.#takesSteering = false;
  }

  /** Settles when the prompt has ended. */
  async abort(): Promise<void> {
    this.#stop.abort();
    const timer = setTimeout(() => this.#abandon.abort(), windUpMs);
    await this.#ended;
    clearTimeout(timer);
  }

  /** Ends the run, and stops what a failure has left running. */
  end(): void {
    this.closeSteering();
    this.#stop.abort();
    this.#abandon.abort();
    this.#settleEnd();
  }
}
