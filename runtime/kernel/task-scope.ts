import { setMaxListeners } from 'node:events';
import { type Clock, epochMilliseconds, type Instant, systemClock } from './clock.js';
import { OwnedResources, type ResourceDescriptor } from './owned-resources.js';
import { requiredLabel } from './required-label.js';
import { startUnreferencedTimer } from './unreferenced-timer.js';

/** How unfinished work comes back after a crash. Recorded and reported; the scope itself never acts on it. */
export type TaskRecovery = 'ephemeral' | 'retryable' | 'durable';

export type TaskSettlement = 'running' | 'completed' | 'failed' | 'cancelled';

export interface TaskDescriptor {
  owner: string;
  /** What the task occupies, such as `agent-run:<run id>`. */
  resourceKey: string;
  recovery: TaskRecovery;
  /** Wins over `timeoutMs`. */
  deadline?: Instant;
  timeoutMs?: number;
}

export interface TaskHandle<T> {
  readonly id: string;
  readonly signal: AbortSignal;
  readonly result: Promise<T>;
  /** Never fails. */
  readonly settled: Promise<void>;
  cancel(reason?: unknown): void;
}

export interface TaskReport {
  readonly id: string;
  readonly owner: string;
  readonly resourceKey: string;
  readonly recovery: TaskRecovery;
  readonly deadlineAt: string;
  readonly settlement: TaskSettlement;
  readonly startedAt: string;
  readonly settledAt?: string;
  readonly error?: unknown;
}

export interface TaskScopeReport {
  readonly owner: string;
  readonly accepting: boolean;
  readonly cancelled: boolean;
  readonly tasks: readonly TaskReport[];
  readonly resources: readonly ResourceDescriptor[];
}

export interface TaskScopeDrainReport extends TaskScopeReport {
  readonly timedOut: boolean;
  readonly unsettledTaskIds: readonly string[];
  readonly resourceFailures: readonly unknown[];
}

export interface TaskScopeOptions {
  owner: string;
  clock?: Clock;
  /** The time for tasks with neither deadline nor time-out; five minutes unless given. */
  defaultDeadlineMs?: number;
  /** How many settled tasks the reports still list. */
  maxSettledTasks?: number;
  parentSignal?: AbortSignal;
}

/**
 * Owns the concurrent work of one lifecycle boundary: its cancellation, deadlines and settlement. Cancelling only aborts
 * signals; a task runs until its operation ends by itself.
 */
export class TaskScope {
  readonly #owner: string;
  readonly #clock: Clock;
  readonly #defaultDeadlineMs: number;
  readonly #maxSettledTasks: number;
  readonly #controller = new AbortController();
  /** The tasks in the order of their starts. */
  readonly #tasks = new Map<string, Task>();
  readonly #resources = new OwnedResources();
  #accepting = true;
  #taskCount = 0;
  #stopListeningToParent = () => {};

  constructor(options: TaskScopeOptions) {
    // As many as there is work. Otherwise a warning would stand in the log.
    setMaxListeners(0, this.#controller.signal);
    this.#owner = requiredLabel('TaskScope owner', options.owner);
    this.#clock = options.clock ?? systemClock;
    this.#defaultDeadlineMs = wholeNumber(options.defaultDeadlineMs ?? 300_000, 1);
    this.#maxSettledTasks = wholeNumber(options.maxSettledTasks ?? 256, 0);
    if (options.parentSignal) this.#followParent(options.parentSignal);
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** The operation runs until its first wait before this returns. */
  start<T>(descriptor: TaskDescriptor, operation: (signal: AbortSignal) => T | Promise<T>): TaskHandle<T> {
    if (!this.#accepting) throw new Error(`TaskScope ${this.#owner} is no longer accepting new tasks`);
    const task = this.#createTask(descriptor);
    // An async function, so that an operation that throws at once fails its result like any other.
    const result = (async () => operation(task.signal))();
    // Attached first, so that the task has settled before anybody learns of its result. It also observes the failure of
    // a task whose result nobody waits for.
    result.then(
      () => this.#settle(task, { settlement: 'completed' }),
      (error: unknown) => this.#settle(task, { settlement: 'failed', error }),
    );
    return Object.freeze({
      id: task.id,
      signal: task.signal,
      result,
      settled: task.settled,
      cancel: (reason?: unknown) => task.abort(reason ?? new Error(`Task ${task.id} was cancelled`)),
    });
  }

  /** The result of `start`; a refused start fails it. */
  run<T>(descriptor: TaskDescriptor, operation: (signal: AbortSignal) => T | Promise<T>): Promise<T> {
    try {
      return this.start(descriptor, operation).result;
    } catch (error) {
      return Promise.reject(error);
    }
  }

  /** Has the resource disposed when the scope ends. Gives the release operation, which takes it out undisposed. */
  ownResource(resource: ResourceDescriptor, dispose: () => void | Promise<void>): () => void {
    if (!this.#accepting) throw new Error(`TaskScope ${this.#owner} is no longer accepting new resources`);
    return this.#resources.add(resource, dispose);
  }

  /** Final. */
  stopAccepting(): void {
    this.#accepting = false;
  }

  cancel(reason: unknown = new Error(`TaskScope ${this.#owner} was cancelled`)): void {
    this.stopAccepting();
    if (this.signal.aborted) return;
    this.#controller.abort(reason);
    for (const task of this.#running()) task.abort(reason);
  }

  /** Gives the failures. */
  disposeResources(): Promise<unknown[]> {
    return this.#resources.disposeAll();
  }

  /** Waits for the tasks that run now. What is still unsettled after the time-out goes on running. */
  async join(timeoutMs?: number): Promise<TaskScopeDrainReport> {
    const running = this.#running();
    const timedOut = running.length > 0 && (await exceeds(Promise.all(running.map((task) => task.settled)), timeoutMs));
    return this.#drainReport(timedOut, []);
  }

  /** Ends the scope: disposes its resources and waits for its tasks. The time-out bounds only the waiting. */
  async drain(options: { cancel?: boolean; timeoutMs?: number } = {}): Promise<TaskScopeDrainReport> {
    this.stopAccepting();
    if (options.cancel) this.cancel();
    const resourceFailures = await this.disposeResources();
    const { timedOut } = await this.join(options.timeoutMs);
    this.detachParent();
    return this.#drainReport(timedOut, resourceFailures);
  }

  snapshot(): TaskScopeReport {
    return Object.freeze({
      owner: this.#owner,
      accepting: this.#accepting,
      cancelled: this.signal.aborted,
      tasks: Object.freeze([...this.#tasks.values()].map((task) => task.report)),
      resources: this.#resources.list(),
    });
  }

  detachParent(): void {
    this.#stopListeningToParent();
  }

  /** Forgets the oldest settled tasks beyond the limit; it runs by itself after every settlement. */
  pruneSettledTasks(): void {
    const settled = [...this.#tasks.values()].filter((task) => task.report.settlement !== 'running');
    const surplus = Math.max(0, settled.length - this.#maxSettledTasks);
    for (const task of settled.slice(0, surplus)) this.#tasks.delete(task.report.id);
  }

  #followParent(parent: AbortSignal): void {
    const cancel = () => this.cancel(parent.reason ?? new Error('Parent TaskScope was cancelled'));
    if (parent.aborted) {
      cancel();
      return;
    }
    parent.addEventListener('abort', cancel, { once: true });
    this.#stopListeningToParent = () => parent.removeEventListener('abort', cancel);
  }

  #createTask(descriptor: TaskDescriptor): Task {
    const owner = requiredLabel('Task owner', descriptor.owner);
    const resourceKey = requiredLabel('Task resource key', descriptor.resourceKey);
    const startedAt = this.#clock.now();
    const deadline = this.#deadlineOf(descriptor, startedAt);
    this.#taskCount += 1;
    const task = new Task({
      id: `${this.#owner}:${this.#taskCount}`,
      owner,
      resourceKey,
      recovery: descriptor.recovery,
      deadlineAt: deadline.toISOString(),
      settlement: 'running',
      startedAt: startedAt.toISOString(),
    });
    this.#tasks.set(task.id, task);
    return task;
  }

  #settle(task: Task, outcome: { settlement: TaskSettlement; error?: unknown }): void {
    task.settle(outcome, this.#clock.now());
    this.pruneSettledTasks();
  }

  #deadlineOf({ deadline, timeoutMs }: TaskDescriptor, startedAt: Date): Date {
    const timeout = timeoutMs === undefined ? this.#defaultDeadlineMs : wholeNumber(timeoutMs, 1);
    const time = epochMilliseconds(deadline ?? startedAt.getTime() + timeout);
    if (time === undefined || time <= startedAt.getTime()) {
      throw new Error('Task deadline must be later than its start time');
    }
    return new Date(time);
  }

  #running(): Task[] {
    return [...this.#tasks.values()].filter((task) => task.report.settlement === 'running');
  }

  #drainReport(timedOut: boolean, resourceFailures: readonly unknown[]): TaskScopeDrainReport {
    return Object.freeze({
      ...this.snapshot(),
      timedOut,
      unsettledTaskIds: Object.freeze(this.#running().map((task) => task.report.id)),
      resourceFailures: Object.freeze([...resourceFailures]),
    });
  }
}

function wholeNumber(value: number, least: number): number {
  return Math.max(least, Math.floor(value));
}

/** Whether the time-out came before the work was done; without one it never does. */
async function exceeds(work: Promise<unknown>, timeoutMs: number | undefined): Promise<boolean> {
  const done = work.then(() => false);
  if (timeoutMs === undefined) return done;
  let stopTimer = () => {};
  const timedOut = new Promise<boolean>((resolve) => {
    stopTimer = startUnreferencedTimer(wholeNumber(timeoutMs, 0), () => resolve(true));
  });
  return Promise.race([done, timedOut]).finally(() => stopTimer());
}

class Task {
  report: TaskReport;
  readonly settled: Promise<void>;
  readonly #controller = new AbortController();
  readonly #stopDeadlineTimer: () => void;
  #resolveSettled = () => {};

  constructor(report: TaskReport) {
    this.report = Object.freeze(report);
    this.settled = new Promise((resolve) => {
      this.#resolveSettled = resolve;
    });
    this.#stopDeadlineTimer = startUnreferencedTimer(Date.parse(report.deadlineAt) - Date.parse(report.startedAt), () =>
      this.abort(new Error(`Task ${report.id} exceeded deadline ${report.deadlineAt}`)),
    );
  }

  get id(): string {
    return this.report.id;
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  abort(reason: unknown): void {
    this.#controller.abort(reason);
  }

  settle(outcome: { settlement: TaskSettlement; error?: unknown }, settledAt: Date): void {
    this.#stopDeadlineTimer();
    this.report = Object.freeze({
      ...this.report,
      ...outcome,
      // Whatever it has still brought about: the value reaches whoever waits for it.
      settlement: this.signal.aborted ? 'cancelled' : outcome.settlement,
      settledAt: settledAt.toISOString(),
    });
    this.#resolveSettled();
  }
}
