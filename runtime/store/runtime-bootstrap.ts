import type { StartUpStep } from './start-up-steps.js';

export interface RuntimeBootstrapReport {
  startedAt: string;
  completedAt: string;
  steps: { name: string; durationMs: number }[];
}

/** Repairs what the last process may have left half done, before anybody asks for anything. */
export class RuntimeBootstrap {
  readonly #steps: readonly StartUpStep[];
  readonly #now: () => string;
  #isRunning = false;
  #report?: RuntimeBootstrapReport;

  constructor({ steps, now }: { steps: readonly StartUpStep[]; now: () => string }) {
    this.#steps = steps;
    this.#now = now;
  }

  get completed(): boolean {
    return this.#report !== undefined;
  }

  /** Once. What a failed run has done stays done, and the next one begins with the first step. */
  run(): RuntimeBootstrapReport {
    if (this.#report) return this.#report;
    if (this.#isRunning) throw new Error('Runtime bootstrap is already running');
    this.#isRunning = true;
    try {
      const startedAt = this.#now();
      const steps = this.#steps.map(({ name, run }) => ({ name, durationMs: durationOf(run) }));
      this.#report = { startedAt, completedAt: this.#now(), steps };
      return this.#report;
    } finally {
      this.#isRunning = false;
    }
  }
}

function durationOf(run: () => void): number {
  const startedAt = performance.now();
  run();
  return Math.round(performance.now() - startedAt);
}
