import { setTimeout as delay } from 'node:timers/promises';
import type { ModelCatalogRefreshScheduler } from '../gateway/model-catalog-refresh-scheduler.js';
import {
  type TaskDescriptor,
  TaskScope,
  type TaskScopeDrainReport,
  type TaskScopeReport,
} from '../kernel/task-scope.js';
import type { DurableTaskRecoveryReport } from '../tool-tasks/durable-task-recovery.js';

export interface CloseTarget {
  name: string;
  close(): void;
}

export interface RuntimeLifecycleOptions {
  modelCatalog: Pick<ModelCatalogRefreshScheduler, 'start' | 'trigger' | 'stop'>;
  /** Gives the way to stop it. */
  startSkillPackageAutoUpdate(): () => void;
  /** Looks after the folders of all projects, one after the other. */
  startProjects(signal: AbortSignal): Promise<void>;
  startProviderRecovery(): Promise<{ stop(): void }>;
  recoverDurableTasks(startup: boolean): Promise<DurableTaskRecoveryReport>;
  onDurableTaskRecoveryChanged(report: DurableTaskRecoveryReport): void;
  updateCli(signal: AbortSignal): Promise<void>;
  /** Finishes or clears what the last process has left half done to files. It may copy large ones. */
  repairFiles(signal: AbortSignal): Promise<void>;
  /** Closed at the end, in this order. */
  closeTargets: readonly CloseTarget[];
  taskScope?: TaskScope;
  durableTaskRecoveryIntervalMs?: number;
  /** The waits before the passes at the start; there are no more of these than waits. */
  durableTaskStartupRetryDelaysMs?: readonly number[];
  wait?: (delayMs: number) => Promise<unknown>;
}

const minuteMs = 60_000;
const durableTaskRecovery = { owner: 'runtime.durable-task-recovery', recovery: 'durable' } as const;

/** The work that goes on in the background of this process, and its end in order. */
export class RuntimeLifecycleCoordinator {
  readonly #options: Required<RuntimeLifecycleOptions>;
  /** What is to be stopped, in the order of its start. */
  readonly #running: (() => void)[] = [];
  /** The failures of recovery that stand in the log. It fails in the same way at each try, every few seconds. */
  readonly #loggedFailures = new Set<string>();
  #startupRecovery: Promise<void> | undefined;
  #durableTaskRecoveryRunning = false;
  #isAwaitingEnd = false;
  #isStopped = false;
  #isClosed = false;

  constructor(options: RuntimeLifecycleOptions) {
    this.#options = {
      taskScope: new TaskScope({ owner: 'runtime.lifecycle' }),
      durableTaskRecoveryIntervalMs: 15_000,
      durableTaskStartupRetryDelaysMs: [0, 50, 200],
      wait: (delayMs) => delay(delayMs, undefined, { ref: false }),
      ...options,
    };
  }

  /** Gives what `ready` gives. */
  start(): Promise<void> {
    if (this.#startupRecovery) return this.#startupRecovery;
    const { modelCatalog, startSkillPackageAutoUpdate, startProjects, updateCli, repairFiles } = this.#options;
    this.#running.push(() => modelCatalog.stop());
    // A refresh cannot be broken off, so the end of the process does not wait for it.
    this.#runInBackground('runtime.model-catalog', 'model-catalog:startup', (signal) =>
      Promise.race([modelCatalog.start(), aborted(signal)]),
    );
    this.#own('runtime.skill-packages', 'timer:skill-package-auto-update', startSkillPackageAutoUpdate());
    this.#runInBackground('runtime.provider-recovery', 'worker:provider-recovery-startup', () =>
      this.#startProviderRecovery(),
    );
    this.#startPeriodicRecovery();
    this.#startupRecovery = this.#run({ ...durableTaskRecovery, resourceKey: 'durable-task-recovery:startup' }, () =>
      this.#recoverAtStart(),
    );
    this.#runInBackground('runtime.projects', 'projects:startup', startProjects, 60 * minuteMs);
    this.#runInBackground('runtime.cli-update', 'package:ambrel-cli', updateCli, 5 * minuteMs);
    this.#runInBackground('runtime.file-repair', 'files:startup', repairFiles, 60 * minuteMs);
    return this.#startupRecovery;
  }

  /** Resolves when the tasks that a crash has left are looked after, as far as that is possible now. Never fails. */
  async ready(): Promise<void> {
    await this.#startupRecovery;
  }

  triggerModelCatalogRefresh(): Promise<boolean> {
    return this.#options.modelCatalog.trigger();
  }

  taskScopeSnapshot(): TaskScopeReport {
    return this.#options.taskScope.snapshot();
  }

  /** Lets the tasks finish by themselves. */
  drain(timeoutMs = 5_000): Promise<TaskScopeDrainReport> {
    return this.#options.taskScope.drain({ timeoutMs });
  }

  /** Stops at the end of the process, which waits for nothing. */
  stop(): void {
    this.#beginStop();
    this.#closeTargets();
  }

  /** Work that does not end in time still uses what would be closed. `stop` closes it when the process ends. */
  async stopAndDrain(timeoutMs = 5_000): Promise<TaskScopeDrainReport> {
    this.#beginStop();
    const report = await this.#drainWithin(timeoutMs);
    if (!report.timedOut && report.unsettledTaskIds.length === 0) this.#closeTargets();
    return report;
  }

  /** The scope itself limits the wait for its tasks, but not that for its resources. */
  #drainWithin(timeoutMs: number): Promise<TaskScopeDrainReport> {
    const { taskScope } = this.#options;
    const timeout = delay(timeoutMs, undefined, { ref: false });
    const unfinished = timeout.then(async () => ({ ...(await taskScope.join(0)), timedOut: true }));
    return Promise.race([taskScope.drain({ cancel: true }), unfinished]);
  }

  #beginStop(): void {
    if (!this.#startupRecovery || this.#isStopped) return;
    this.#isStopped = true;
    this.#options.taskScope.cancel(new Error('Runtime lifecycle stopped'));
    for (const stop of this.#running) attempt(stop);
  }

  #closeTargets(): void {
    if (!this.#startupRecovery || this.#isClosed) return;
    this.#isClosed = true;
    for (const target of this.#options.closeTargets) attempt(() => target.close());
  }

  async #startProviderRecovery(): Promise<void> {
    const worker = await this.#options.startProviderRecovery();
    if (this.#isStopped) worker.stop();
    else this.#own('runtime.provider-recovery', 'worker:provider-recovery', () => worker.stop());
  }

  #startPeriodicRecovery(): void {
    const timer = setInterval(
      () => this.#recoverInBackground('periodic'),
      this.#options.durableTaskRecoveryIntervalMs,
    ).unref();
    this.#own(durableTaskRecovery.owner, 'timer:durable-task-recovery', () => clearInterval(timer));
  }

  #recoverInBackground(occasion: string): void {
    const { owner } = durableTaskRecovery;
    this.#runInBackground(owner, `durable-task-recovery:${occasion}`, () => this.#recoverDurableTasks(false));
  }

  /** Interrupted work that has ended is settled at once: until then its card says that it runs, and can do nothing else. */
  #recoverAfter(nextEnd: Promise<void> | undefined): void {
    if (!nextEnd || this.#isAwaitingEnd) return;
    this.#isAwaitingEnd = true;
    void nextEnd.then(() => {
      this.#isAwaitingEnd = false;
      this.#recoverInBackground('ended-task');
    });
  }

  async #recoverAtStart(): Promise<void> {
    const { durableTaskStartupRetryDelaysMs, wait } = this.#options;
    for (const delayMs of durableTaskStartupRetryDelaysMs) {
      if (delayMs > 0) await wait(delayMs);
      if (this.#isStopped) return;
      // What still fails is left to the periodic passes, so that the application opens.
      const report = await this.#recoverDurableTasks(true).catch(() => undefined);
      if (report?.failures.length === 0) return;
    }
  }

  /** Nothing while another pass runs. */
  async #recoverDurableTasks(startup: boolean): Promise<DurableTaskRecoveryReport | undefined> {
    if (this.#isStopped || this.#durableTaskRecoveryRunning) return undefined;
    this.#durableTaskRecoveryRunning = true;
    try {
      const report = await this.#options.recoverDurableTasks(startup);
      for (const { runId, error } of report.failures) this.#logFailure(`Durable task ${runId}`, error);
      if (report.changedRunIds.length > 0) this.#options.onDurableTaskRecoveryChanged(report);
      this.#recoverAfter(report.nextEnd);
      return report;
    } catch (error) {
      this.#logFailure('Durable tasks', error);
      throw error;
    } finally {
      this.#durableTaskRecoveryRunning = false;
    }
  }

  /** Logs each failure once. What the end of the runtime breaks off has not failed. */
  #logFailure(subject: string, error: unknown): void {
    const failure = `${subject}: ${error}`;
    if (this.#isStopped || this.#loggedFailures.has(failure)) return;
    this.#loggedFailures.add(failure);
    console.error(`[Agent Runtime] ${subject} cannot be recovered yet; the runtime keeps trying`, error);
  }

  #runInBackground(
    owner: string,
    resourceKey: string,
    operation: (signal: AbortSignal) => Promise<unknown>,
    timeoutMs = minuteMs,
  ): void {
    const recovery = owner === durableTaskRecovery.owner ? 'durable' : 'retryable';
    // Each of them is tried again, by its own rhythm or at the next start; the scope keeps the failure in its report.
    this.#run({ owner, resourceKey, recovery, timeoutMs }, operation).catch(() => {});
  }

  async #run(descriptor: TaskDescriptor, operation: (signal: AbortSignal) => Promise<unknown>): Promise<void> {
    await this.#options.taskScope.run({ timeoutMs: minuteMs, ...descriptor }, operation);
  }

  /** Stopped with the rest, or when somebody drains the scope. */
  #own(owner: string, resourceKey: string, stop: () => void): void {
    const release = this.#options.taskScope.ownResource({ owner, resourceKey }, stop);
    this.#running.push(() => {
      release();
      stop();
    });
  }
}

const aborted = (signal: AbortSignal): Promise<unknown> =>
  new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }));

/** What fails at the end must not keep the rest from ending. */
function attempt(operation: () => void): void {
  try {
    operation();
  } catch (error) {
    console.error('[Agent Runtime] Something did not end in order', error);
  }
}
