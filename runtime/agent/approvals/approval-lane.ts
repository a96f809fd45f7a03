import { ToolNotStartedError } from '../../../packages/agent-loop/index.js';

/** Something that a request waits for. It ends once: with a value, with a failure, or with the signal. */
export class ApprovalWait<T> {
  /** Rejects when the wait is cancelled. */
  readonly ended: Promise<T>;
  #isOver = false;
  #resolve: (value: T) => void = () => {};
  #reject: (error: Error) => void = () => {};
  readonly #detach: () => void;

  constructor(signal?: AbortSignal) {
    this.ended = new Promise((resolve, reject) => {
      [this.#resolve, this.#reject] = [resolve, reject];
    });
    const cancel = () => void this.cancel();
    signal?.addEventListener('abort', cancel);
    this.#detach = () => signal?.removeEventListener('abort', cancel);
  }

  get isOver(): boolean {
    return this.#isOver;
  }

  /** False when it was over already: the value reaches nobody. */
  end(value: T): boolean {
    const isHeard = this.#close();
    if (isHeard) this.#resolve(value);
    return isHeard;
  }

  cancel(reason = 'Approval wait was cancelled'): void {
    if (this.#close()) this.#reject(new ToolNotStartedError(reason));
  }

  #close(): boolean {
    if (this.#isOver) return false;
    this.#isOver = true;
    this.#detach();
    return true;
  }
}

/** Lets the requests of each run through one at a time, in the order in which they came. */
export class ApprovalLane {
  /** The waits of each run. The first one has its turn. */
  readonly #turns = new Map<string, readonly ApprovalWait<void>[]>();

  /**
   * Enters the lane; the wait is over at once when nobody is before it. Whoever enters must leave, also after a
   * failure.
   */
  enter(runId: string, signal?: AbortSignal): ApprovalWait<void> {
    const earlier = this.#turns.get(runId) ?? [];
    const turn = new ApprovalWait<void>(signal);
    this.#turns.set(runId, [...earlier, turn]);
    if (earlier.length === 0) turn.end();
    return turn;
  }

  leave(runId: string, turn: ApprovalWait<void>): void {
    const others = (this.#turns.get(runId) ?? []).filter((other) => other !== turn);
    if (others.length > 0) this.#turns.set(runId, others);
    else this.#turns.delete(runId);
    others[0]?.end();
  }

  /** Sends those away who still wait for their turn: of one run, or of all. */
  cancel(reason?: string, runId?: string): void {
    const runs = runId === undefined ? [...this.#turns.keys()] : [runId];
    for (const turn of runs.flatMap((id) => this.#turns.get(id) ?? [])) turn.cancel(reason);
  }
}
