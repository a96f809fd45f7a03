import type { TaskHandle, TaskScope } from '../../../kernel/task-scope.js';
import { startUnreferencedTimer } from '../../../kernel/unreferenced-timer.js';
import { runtimeStopped } from '../../durable-task/runtime-stopped.js';

export interface AgentRunCoordinatorParts {
  scope: TaskScope;
  /** Stops the engine's session of the run, and tells whether there was one. */
  abort: (runId: string, reason: string) => boolean | Promise<boolean>;
  options?: {
    defaultDeadlineMs?: number;
    cancellationSettlementTimeoutMs?: number;
    cancellationReason?: string;
  };
}

const sixHours = 6 * 60 * 60 * 1000;

/**
 * Owns what works on a run in this process. Nothing here is stored: a caller that stops a run for good also cancels its
 * record, and when the runtime stops, the record stays as it is for the next start.
 */
export class AgentRunCoordinator {
  readonly #scope: TaskScope;
  readonly #abort: AgentRunCoordinatorParts['abort'];
  readonly #options: Required<NonNullable<AgentRunCoordinatorParts['options']>>;
  readonly #tasks = new Map<string, TaskHandle<unknown>>();

  constructor({ scope, abort, options }: AgentRunCoordinatorParts) {
    this.#scope = scope;
    this.#abort = abort;
    this.#options = {
      defaultDeadlineMs: sixHours,
      cancellationSettlementTimeoutMs: 2_500,
      cancellationReason: 'The user stopped the task',
      ...options,
    };
    scope.ownResource({ owner: 'agent.run', resourceKey: 'agent-kernel:active-runs' }, async () => {
      await Promise.allSettled([...this.#tasks.keys()].map(async (runId) => this.#abort(runId, runtimeStopped)));
    });
  }

  /** Only one execution of a run may be live. */
  async run<T>(
    runId: string,
    execute: (signal: AbortSignal) => Promise<T>,
    timeoutMs = this.#options.defaultDeadlineMs,
  ): Promise<T> {
    const id = runId.trim();
    if (!id) throw new Error('Agent Run identity cannot be empty');
    if (this.#tasks.has(id)) throw new Error('Agent Run is already active');
    const task = this.#scope.start(
      { owner: 'agent.run', resourceKey: `agent-run:${id}`, recovery: 'durable', timeoutMs },
      execute,
    );
    this.#tasks.set(id, task);
    try {
      return await task.result;
    } finally {
      this.#tasks.delete(id);
    }
  }

  /** Tells whether the run was live. */
  cancelSignal(runId: string, reason = this.#options.cancellationReason): boolean {
    const task = this.#tasks.get(runId);
    task?.cancel(new Error(reason));
    return task !== undefined;
  }

  /** Stops the run and waits until its execution has ended, though not for one that ignores its signal. */
  async cancelAndJoin(runId: string, reason = this.#options.cancellationReason): Promise<boolean> {
    const task = this.#tasks.get(runId);
    this.cancelSignal(runId, reason);
    const hadSession = await this.#abort(runId, reason);
    if (task) await this.#settled(task);
    return task !== undefined || hadSession;
  }

  activeRunIds(): Set<string> {
    return new Set(this.#tasks.keys());
  }

  isActive(runId: string): boolean {
    return this.#tasks.has(runId);
  }

  async #settled(task: TaskHandle<unknown>): Promise<void> {
    let stopTimer = () => {};
    const timedOut = new Promise<void>((resolve) => {
      stopTimer = startUnreferencedTimer(this.#options.cancellationSettlementTimeoutMs, resolve);
    });
    await Promise.race([task.settled, timedOut]);
    stopTimer();
  }
}
