import { messageOf } from '../../shared/values/message-of.js';
import type { TaskScope } from '../kernel/task-scope.js';
import { startUnreferencedTimer } from '../kernel/unreferenced-timer.js';
import { abandonedOutcome } from '../modules/agent-execution/domain/abandoned-outcome.js';
import { isActiveAgentStatus } from '../modules/agent-execution/domain/agent-run.js';
import {
  type DurableTaskBinding,
  isPageCommandCall,
  type UnsettledDurableTask,
} from '../modules/durable-task/durable-task-binding.js';
import { isTerminalDurableTaskStatus } from '../modules/durable-task/durable-task-record.js';
import type { DurableTaskScheduler } from '../modules/durable-task/durable-task-scheduler.js';
import { AgentRunSettlement, pageCommandDetail } from './agent-run-settlement.js';
import type { BoundTask } from './bound-task-identity.js';
import { stepOf } from './bound-task-outcome.js';
import type { BoundTaskProjectionParts } from './bound-task-projection.js';
import { type BoundTasks, UnknownBoundTaskError } from './bound-tasks.js';

/** The ids are those of durable tasks. */
export interface DurableTaskRecoveryReport {
  reconciledRunIds: string[];
  /** What pages show of these has changed. */
  changedRunIds: string[];
  failures: { runId: string; error: string }[];
  /** Resolves when the next task ends that recovery carries on now. Then another pass has something to do. */
  nextEnd?: Promise<void>;
}

export interface DurableTaskRecoveryParts extends BoundTaskProjectionParts {
  tasks: BoundTasks;
  scheduler: DurableTaskScheduler;
  scope: Pick<TaskScope, 'signal'>;
  /** Does somebody in this process wait for a tool call of the run? */
  isCalled(agentRunId: string): boolean;
}

/** How long a start waits for interrupted work. What takes longer, such as a paid generation, goes on beside it. */
const startPatienceMs = 250;

/**
 * Looks after tasks whose callers are gone: carries on what is open, and lets the run go on with the outcome. Whatever
 * somebody in this process works on is none of its business.
 */
export class DurableTaskRecovery {
  readonly #parts: DurableTaskRecoveryParts;
  /** What it carries on now, by task. These promises never fail. */
  readonly #running = new Map<string, Promise<void>>();
  /** How that went, until a pass has told it. A task that could not go on is tried again after that. */
  readonly #untold = new Map<string, { failure?: unknown }>();
  /** Ended tasks that need nothing more while their run is open. There may be hundreds, and reading them takes time. */
  readonly #settled = new Set<string>();

  constructor(parts: DurableTaskRecoveryParts) {
    this.#parts = parts;
  }

  async recover(liveAgentRuns?: { has(agentRunId: string): boolean }): Promise<DurableTaskRecoveryReport> {
    const isLive = (agentRunId: string) => liveAgentRuns?.has(agentRunId) === true || this.#parts.isCalled(agentRunId);
    for (const task of this.#listUnsettled()) {
      if (canGoOn(task) && !isLive(task.agentRunId) && !this.#untold.has(task.durableTaskId)) {
        this.carryOn(task.durableTaskId);
      }
    }
    // Later passes do not wait, because the user could begin to work on a run in the meantime.
    if (!liveAgentRuns) await this.#waitPatiently();

    const report: DurableTaskRecoveryReport = { reconciledRunIds: [], changedRunIds: [], failures: [] };
    const settlement = this.#createSettlement();
    for (const task of this.#listUnsettled()) {
      const { durableTaskId: runId, agentRunId } = task;
      if (this.#running.has(runId) || this.#parts.isCalled(agentRunId)) continue;
      try {
        const hasChanged = await this.#reconcileOrAbandon(task, isLive(agentRunId) ? undefined : settlement);
        report.reconciledRunIds.push(runId);
        if (hasChanged) report.changedRunIds.push(runId);
      } catch (error) {
        report.failures.push({ runId, error: messageOf(error) });
      }
    }
    return this.#running.size > 0 ? { ...report, nextEnd: Promise.race(this.#running.values()) } : report;
  }

  /** Waits for the tasks of one run, and notes what came of them. Afterwards none of them is open. */
  async settleAgentRun(agentRunId: string): Promise<void> {
    const { tasks, durableTasks, scope } = this.#parts;
    const unsettled = new Map(this.#listUnsettled().map((task) => [task.durableTaskId, task]));
    const settlement = this.#createSettlement();
    for (const binding of durableTasks.listSingleToolBindingsForAgentRun(agentRunId)) {
      const { durableTaskId } = binding;
      const task = unsettled.get(durableTaskId);
      if (!task) continue;
      if (canGoOn(task)) await this.carryOn(durableTaskId);
      scope.signal.throwIfAborted(); // The next start takes up what is still open.
      const failure = this.#untold.get(durableTaskId)?.failure;
      this.#untold.delete(durableTaskId);
      try {
        if (failure) throw failure;
        if (settlement.isUnanswered(binding)) {
          settlement.noteOutcome(tasks.requireBoundTask(await tasks.read(durableTaskId)));
        }
      } catch (error) {
        await this.#giveUp(binding, error);
      }
      this.#settled.add(durableTaskId);
    }
  }

  /** Never fails: the next pass tells how it went. */
  carryOn(durableTaskId: string): Promise<void> {
    const running = this.#running.get(durableTaskId);
    if (running) return running;
    const end = (result: { failure?: unknown }) => {
      this.#running.delete(durableTaskId);
      this.#untold.set(durableTaskId, result);
    };
    const work = this.#runToEnd(durableTaskId).then(
      () => end({}),
      (failure: unknown) => end({ failure }),
    );
    this.#running.set(durableTaskId, work);
    return work;
  }

  /** Leaves a task to its caller, who lives and does what is to be done with the outcome. */
  leaveToCaller(durableTaskId: string): void {
    this.#settled.add(durableTaskId);
  }

  /** Settles once nothing is carried on any more. */
  async idle(): Promise<void> {
    await Promise.all(this.#running.values());
  }

  #createSettlement(): AgentRunSettlement {
    const { services, tasks } = this.#parts;
    return new AgentRunSettlement(services, tasks.projection);
  }

  #listUnsettled(): UnsettledDurableTask[] {
    const unsettled = this.#parts.durableTasks.listUnsettledSingleToolTasks();
    const ids = new Set(unsettled.map(({ durableTaskId }) => durableTaskId));
    for (const id of this.#settled) if (!ids.has(id)) this.#settled.delete(id);
    return unsettled.filter(
      ({ durableTaskId, status, parentStatus }) =>
        !this.#settled.has(durableTaskId) || !isTerminalDurableTaskStatus(status) || parentStatus === 'failed',
    );
  }

  async #runToEnd(durableTaskId: string): Promise<void> {
    const { tasks, scheduler, scope } = this.#parts;
    const task = tasks.requireBoundTask(await tasks.read(durableTaskId));
    task.record = await scheduler.run(durableTaskId, scope.signal);
    tasks.close(task);
  }

  /**
   * Gives up a task that cannot go on, for instance because an update has changed its tool. Open, it would keep its run
   * open.
   */
  async #giveUp(binding: DurableTaskBinding, failure: unknown): Promise<void> {
    const { tasks, scheduler, services } = this.#parts;
    const isUnknown = failure instanceof UnknownBoundTaskError;
    console.warn('[Agent Runtime] An interrupted tool call cannot go on', isUnknown ? failure.message : failure);
    tasks.projection.noteOutcome(binding, abandonedOutcome(binding));
    const reason = services.conversationCopy('durable.schedulingCancelled');
    const record = await scheduler.cancelRun(binding.durableTaskId, reason);
    if (isUnknown) tasks.projection.end(binding, reason);
    else tasks.close({ binding, record });
  }

  /** Abandons a task of an earlier release, which would keep its run and the log busy for ever. */
  async #abandon(task: UnsettledDurableTask, reason: Error, settlement: AgentRunSettlement): Promise<boolean> {
    const { durableTasks, services } = this.#parts;
    const { durableTaskId, agentRunId, status, parentStatus } = task;
    this.#settled.add(durableTaskId);
    const bindings = durableTasks.listSingleToolBindingsForAgentRun(agentRunId);
    const binding = bindings.find((other) => other.durableTaskId === durableTaskId)!;
    const isParentActive = isActiveAgentStatus(parentStatus);
    // An earlier start has done so, and the run has not gone on since.
    if (isParentActive && isTerminalDurableTaskStatus(status) && !settlement.isUnanswered(binding)) return false;
    await this.#giveUp(binding, reason);
    const detail = services.conversationCopy('recovery.waitingAfterRestart');
    if (parentStatus === 'running') services.agentRunUpdates.update(agentRunId, { status: 'queued', detail });
    return true;
  }

  async #waitPatiently(): Promise<void> {
    let stopTimer = () => {};
    const timedOut = new Promise<void>((resolve) => {
      stopTimer = startUnreferencedTimer(startPatienceMs, resolve);
    });
    await Promise.race([this.idle(), timedOut]);
    stopTimer();
  }

  async #reconcileOrAbandon(task: UnsettledDurableTask, settlement: AgentRunSettlement | undefined): Promise<boolean> {
    try {
      return await this.#reconcile(task, settlement);
    } catch (error) {
      if (!settlement || !(error instanceof UnknownBoundTaskError)) throw error;
      return this.#abandon(task, error, settlement);
    }
  }

  /** Tells whether anything has changed. Without a settlement the run itself is left alone. */
  async #reconcile(unsettled: UnsettledDurableTask, settlement: AgentRunSettlement | undefined): Promise<boolean> {
    const { tasks } = this.#parts;
    const { durableTaskId, status, parentStatus } = unsettled;
    const carriedOn = this.#untold.get(durableTaskId);
    this.#untold.delete(durableTaskId);
    if (carriedOn?.failure) throw carriedOn.failure;
    const task = tasks.requireBoundTask(await tasks.read(durableTaskId));
    if (!isActiveAgentStatus(parentStatus)) return settlement ? this.#closeUnderEndedRun(task, parentStatus) : false;
    if (!isTerminalDurableTaskStatus(status)) return false;
    const hasClosed = tasks.close(task);
    if (!settlement) return hasClosed;
    const hasSettled = settlement.settle(task);
    this.#settled.add(durableTaskId);
    return hasClosed || hasSettled || carriedOn !== undefined;
  }

  async #closeUnderEndedRun(task: BoundTask, parentStatus: UnsettledDurableTask['parentStatus']): Promise<boolean> {
    const { tasks, scheduler, services } = this.#parts;
    const { id, status } = task.record;
    const isOpen = !isTerminalDurableTaskStatus(status);
    if (parentStatus === 'cancelled') {
      const reason = 'Durable Task Scheduler parent Agent Run was cancelled';
      if (isOpen) task.record = await scheduler.cancelRun(id, reason);
      return tasks.close(task) || isOpen;
    }
    const { agentRunId } = task.binding;
    if (parentStatus === 'failed' && stepOf(task).status === 'completed' && isPageCommandCall(task.binding)) {
      tasks.projection.completeFailedRun(task, pageCommandDetail(services, task));
      return true;
    }
    const reason = 'Durable Task Scheduler parent Agent Run ended early';
    if (isOpen) await scheduler.cancelRun(id, reason);
    // Or the call would look as if it still ran, for ever.
    services.agentRuns.failActiveAgentToolCalls(agentRunId, reason, new Date().toISOString());
    throw new Error(
      isOpen
        ? `Durable Task Run ${id} was not terminal when its parent ended`
        : `Durable Task Run ${id} terminal projection does not match the parent audit`,
    );
  }
}

function canGoOn({ status, parentStatus }: UnsettledDurableTask): boolean {
  return !isTerminalDurableTaskStatus(status) && isActiveAgentStatus(parentStatus);
}
