import { setTimeout as wait } from 'node:timers/promises';
import type { RuntimeErrorCode } from '../../shared/failures/agent-error-category.js';

export interface RuntimeProcessSupervisorSettings {
  /** How long a crash counts. */
  crashWindowMs?: number;
  /** A process that ran this long was healthy, and earlier crashes are forgotten. */
  stableUptimeMs?: number;
  maxCrashesPerWindow?: number;
  circuitOpenMs?: number;
  /** The wait after the first crash, the second one and so on; the last entry repeats. */
  backoffMs?: readonly number[];
  now?(): number;
  sleep?(delayMs: number, signal: AbortSignal): Promise<void>;
}

export interface RuntimeProcessSupervisorSnapshot {
  consecutiveCrashes: number;
  nextStartAt?: number;
  circuitOpenUntil?: number;
  startedAt?: number;
  stopped: boolean;
}

export class RuntimeProcessCircuitOpenError extends Error {
  override readonly name = 'RuntimeProcessCircuitOpenError';
  readonly code = 'agent_runtime_restart_paused' satisfies RuntimeErrorCode;
  readonly retryAfterMs: number;

  constructor(retryAfterMs: number) {
    super(`Agent Runtime crashed repeatedly; restart is paused for ${Math.ceil(retryAfterMs / 1_000)} seconds`);
    this.retryAfterMs = retryAfterMs;
  }
}

/** The process has ended by itself, and with it whatever it was asked for. */
export class RuntimeProcessExitedError extends Error {
  override readonly name = 'RuntimeProcessExitedError';
  readonly code = 'agent_runtime_exited' satisfies RuntimeErrorCode;

  constructor(exitCode: number | undefined) {
    super(`Agent Runtime exited (${exitCode ?? 'unknown'})`);
  }
}

export class RuntimeHostStoppingError extends Error {
  constructor() {
    super('Agent Runtime Host is shutting down');
  }
}

const usualBackoffMs = [250, 1_000, 4_000];

/** Decides when the next process may start. It starts none by itself: an application that nobody uses stays quiet. */
export class RuntimeProcessSupervisor {
  readonly #crashWindowMs: number;
  readonly #stableUptimeMs: number;
  readonly #maxCrashes: number;
  readonly #circuitOpenMs: number;
  readonly #backoffMs: readonly number[];
  readonly #now: () => number;
  readonly #sleep: (delayMs: number, signal: AbortSignal) => Promise<void>;
  readonly #stop = new AbortController();
  #crashes: number[] = [];
  /** The next three are 0 when there is no such time. */
  #nextStartAt = 0;
  #circuitOpenUntil = 0;
  #startedAt = 0;

  constructor(settings: RuntimeProcessSupervisorSettings = {}) {
    this.#crashWindowMs = wholeNumber(settings.crashWindowMs ?? 60_000, 1_000);
    this.#stableUptimeMs = wholeNumber(settings.stableUptimeMs ?? 60_000, 1_000);
    this.#maxCrashes = wholeNumber(settings.maxCrashesPerWindow ?? 4, 2);
    this.#circuitOpenMs = wholeNumber(settings.circuitOpenMs ?? 30_000, 1_000);
    const backoff = settings.backoffMs?.length ? settings.backoffMs : usualBackoffMs;
    this.#backoffMs = backoff.map((delay) => (Number.isFinite(delay) ? wholeNumber(delay, 0) : 0));
    this.#now = settings.now ?? Date.now;
    this.#sleep = settings.sleep ?? ((delayMs, signal) => wait(delayMs, undefined, { signal, ref: false }));
  }

  get stopped(): boolean {
    return this.#stop.signal.aborted;
  }

  /** Waits out the back-off. Rejects while too many crashes lie too close behind, and once stopped. */
  async waitForStartPermission(): Promise<void> {
    this.#assertNotStopped();
    const now = this.#now();
    if (this.#circuitOpenUntil > now) throw new RuntimeProcessCircuitOpenError(this.#circuitOpenUntil - now);
    if (this.#circuitOpenUntil) {
      this.#circuitOpenUntil = 0;
      this.#crashes = [];
    }
    if (this.#nextStartAt > now) await this.#waitOrStop(this.#nextStartAt - now);
    this.#assertNotStopped();
  }

  recordStarted(): void {
    this.#assertNotStopped();
    this.#startedAt = this.#now();
    this.#nextStartAt = 0;
  }

  recordUnexpectedExit(): void {
    if (this.stopped) return;
    const now = this.#now();
    if (this.#startedAt && now - this.#startedAt >= this.#stableUptimeMs) this.#crashes = [];
    this.#startedAt = 0;
    this.#crashes = [...this.#crashes.filter((time) => now - time <= this.#crashWindowMs), now];
    if (this.#crashes.length >= this.#maxCrashes) {
      this.#circuitOpenUntil = now + this.#circuitOpenMs;
      this.#nextStartAt = 0;
    } else {
      const delay = this.#backoffMs[this.#crashes.length - 1] ?? this.#backoffMs.at(-1) ?? 0;
      this.#nextStartAt = now + delay;
    }
  }

  /** Ends the runtime for good. */
  stop(): void {
    this.#stop.abort();
    this.#startedAt = 0;
    this.#nextStartAt = 0;
  }

  snapshot(): RuntimeProcessSupervisorSnapshot {
    return {
      consecutiveCrashes: this.#crashes.length,
      ...(this.#nextStartAt ? { nextStartAt: this.#nextStartAt } : {}),
      ...(this.#circuitOpenUntil ? { circuitOpenUntil: this.#circuitOpenUntil } : {}),
      ...(this.#startedAt ? { startedAt: this.#startedAt } : {}),
      stopped: this.stopped,
    };
  }

  async #waitOrStop(delayMs: number): Promise<void> {
    try {
      await this.#sleep(delayMs, this.#stop.signal);
    } catch (error) {
      this.#assertNotStopped();
      throw error;
    }
  }

  #assertNotStopped(): void {
    if (this.stopped) throw new RuntimeHostStoppingError();
  }
}

const wholeNumber = (value: number, least: number): number => Math.max(least, Math.floor(value));
