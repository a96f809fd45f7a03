/*
 * Holds one agent run to four limits: time, turns, tool calls and automatic retries. The clock
 * starts in the constructor, while `observe` counts the session events it is handed. Whichever
 * limit is passed first, by the timer or by an event, leads to `#exceed`, which keeps a single
 * error and aborts the signal with it. Whoever waits on the signal stops, and can then get the
 * reason from `exceeded` or `throwIfExceeded`. `dispose` stops the clock for good.
 */
import type { AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import { startUnreferencedTimer } from '../../kernel/unreferenced-timer.js';
import type { PiRunBudgetLimits } from '../tools/pi-run-context.js';

export const defaultPiRunBudgetLimits: Readonly<PiRunBudgetLimits> = {
  maxDurationMs: 3 * 60 * 60 * 1_000,
  maxTurns: 64,
  maxToolCalls: 128,
  maxAutoRetryAttempts: 2,
};

type BudgetCode = 'duration' | 'turns' | 'tool_calls' | 'auto_retries';

/**
 * The record is keyed by every `BudgetCode`, so a new code without a message does not compile.
 */
const messages: Readonly<Record<BudgetCode, (limits: PiRunBudgetLimits) => string>> = {
  duration: ({ maxDurationMs }) => `Agent execution exceeded ${maxDurationMs}ms; Runtime stopped the task`,
  turns: ({ maxTurns }) => `Agent execution exceeded the ${maxTurns}-turn limit; Runtime stopped a possible loop`,
  tool_calls: ({ maxToolCalls }) =>
    `Agent execution exceeded the ${maxToolCalls} Tool Call limit; Runtime stopped a possible loop`,
  auto_retries: ({ maxAutoRetryAttempts }) =>
    `The model request exceeded its ${maxAutoRetryAttempts}-attempt automatic retry budget; Runtime stopped the task`,
};

export class PiRunBudgetExceededError extends Error {
  override readonly name = 'PiRunBudgetExceededError';
  readonly code: BudgetCode;
  readonly limits: PiRunBudgetLimits;

  constructor(code: BudgetCode, limits: PiRunBudgetLimits) {
    super(messages[code](limits));
    this.code = code;
    this.limits = limits;
  }
}

/**
 * Ends an agent that has lost its way. It counts what one process lets a run do in one go; the time in which the user
 * thinks about a question is not the agent's.
 */
export class PiRunBudget {
  readonly #limits: PiRunBudgetLimits;
  readonly #stop = new AbortController();
  #exceeded: PiRunBudgetExceededError | undefined;
  /**
   * Brought up to date only when the clock is paused, not while it runs.
   */
  #remainingMs: number;
  /** Stops the clock and takes off what has passed. Nothing while the clock stands still. */
  #pauseClock: (() => void) | undefined;
  #waitsForUser = 0;
  #isDisposed = false;
  #turns = 0;
  #toolCalls = 0;

  constructor(limits: Partial<PiRunBudgetLimits> = {}) {
    this.#limits = {
      maxDurationMs: checkedLimit(limits, 'maxDurationMs'),
      maxTurns: checkedLimit(limits, 'maxTurns'),
      maxToolCalls: checkedLimit(limits, 'maxToolCalls'),
      maxAutoRetryAttempts: checkedLimit(limits, 'maxAutoRetryAttempts'),
    };
    this.#remainingMs = this.#limits.maxDurationMs;
    this.#runClock();
  }

  get exceeded(): PiRunBudgetExceededError | undefined {
    return this.#exceeded;
  }

  throwIfExceeded(): void {
    if (this.#exceeded) throw this.#exceeded;
  }

  /** Fires when the budget is used up, and with the outside signal. */
  signal(outside?: AbortSignal): AbortSignal {
    return outside ? AbortSignal.any([outside, this.#stop.signal]) : this.#stop.signal;
  }

  /** The clock stands still until the last of these operations has ended. */
  async withoutUserWaitDuration<T>(operation: () => Promise<T>): Promise<T> {
    // Operations may overlap: two of them take the count through 1, 2, 1, 0. The second finds no
    // clock left to pause.
    this.#waitsForUser += 1;
    this.#pauseClock?.();
    try {
      return await operation();
    } finally {
      // Happens after a failed operation too. The count has to fall first, because `#runClock`
      // does nothing while it is above 0.
      this.#waitsForUser -= 1;
      this.#runClock();
    }
  }

  observe(event: AgentSessionEvent): void {
    const { maxTurns, maxToolCalls, maxAutoRetryAttempts } = this.#limits;
    if (event.type === 'turn_start') {
      this.#turns += 1;
      // The limit itself is still allowed: with 64 turns, the start of the 65th ends the run.
      if (this.#turns > maxTurns) this.#exceed('turns');
    } else if (event.type === 'tool_execution_start') {
      this.#toolCalls += 1;
      if (this.#toolCalls > maxToolCalls) this.#exceed('tool_calls');
    } else if (event.type === 'auto_retry_start' && event.attempt > maxAutoRetryAttempts) {
      // The event brings its own attempt number, so nothing is counted here. With a limit of 2,
      // attempt 3 ends the run.
      this.#exceed('auto_retries');
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#pauseClock?.();
  }

  #runClock(): void {
    // A clock that already runs is left alone, so there are never two timers taking off the same
    // time.
    if (this.#pauseClock || this.#isDisposed || this.#exceeded || this.#waitsForUser > 0) return;
    const startedAt = performance.now();
    const stopTimer = startUnreferencedTimer(this.#remainingMs, () => this.#exceed('duration'));
    this.#pauseClock = () => {
      stopTimer();
      // With 10,000 ms left, a pause after 4,000 ms leaves 6,000 for the next timer. A pause that
      // comes late gives 0 instead of a negative delay.
      this.#remainingMs = Math.max(0, this.#remainingMs - (performance.now() - startedAt));
      this.#pauseClock = undefined;
    };
  }

  /** The first reason stays. */
  #exceed(code: BudgetCode): void {
    if (this.#exceeded) return;
    // Set before the signal fires, since abort listeners run synchronously and may already ask for
    // the error. It also keeps `#runClock` from starting again when a wait for the user ends
    // later.
    this.#exceeded = new PiRunBudgetExceededError(code, this.#limits);
    this.#pauseClock?.();
    this.#stop.abort(this.#exceeded);
  }
}

function checkedLimit(limits: Partial<PiRunBudgetLimits>, name: keyof PiRunBudgetLimits): number {
  const limit = limits[name];
  // 2.9 becomes 2, and 0 or -5 becomes 1. A missing limit, NaN or Infinity takes the default, so
  // no limit can be switched off.
  return Number.isFinite(limit) ? Math.max(1, Math.floor(limit as number)) : defaultPiRunBudgetLimits[name];
}
