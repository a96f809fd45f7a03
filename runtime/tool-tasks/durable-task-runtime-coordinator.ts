import type { TaskScope } from '../kernel/task-scope.js';
import type { ToolJson } from '../kernel/tool-json.js';
import { isActiveAgentStatus } from '../modules/agent-execution/domain/agent-run.js';
import type { DurableTaskExecutor } from '../modules/durable-task/durable-task-executor.js';
import { isTerminalDurableTaskStatus } from '../modules/durable-task/durable-task-record.js';
import {
  DurableTaskScheduler,
  type DurableTaskSchedulerOptions,
} from '../modules/durable-task/durable-task-scheduler.js';
import type { BoundToolDescriptor, CapabilityRuntime, ModelToolInvocation } from '../tool-runtime/bound-tool.js';
import type { BoundTask, CheckedToolCall } from './bound-task-identity.js';
import { failureOutcome, isRetryableLocalError, requireOutput, stepOf } from './bound-task-outcome.js';
import { type BoundTaskParts, BoundTasks } from './bound-tasks.js';
import { delayProgress } from './delay-progress.js';
import { DurableTaskRecovery, type DurableTaskRecoveryReport } from './durable-task-recovery.js';
import { linkStopSignals } from './link-stop-signals.js';

export interface TaskCoordinatorParts extends BoundTaskParts {
  /** The scope of the runtime. When it ends, tasks are left as they are, for the next start. */
  scope: Pick<TaskScope, 'signal' | 'ownResource'>;
  scheduler?: Partial<Omit<DurableTaskSchedulerOptions, 'port' | 'executors' | 'copy'>>;
}

/**
 * Runs each call of a durable tool as a task that survives a crash, and notes call and outcome in the run that it belongs
 * to. The same call again finds its task and gets the same output.
 */
export class DurableTaskRuntimeCoordinator implements CapabilityRuntime {
  readonly #parts: TaskCoordinatorParts;
  readonly #tasks: BoundTasks;
  readonly #executors: ReadonlyMap<string, DurableTaskExecutor>;
  readonly #scheduler: DurableTaskScheduler;
  readonly #recovery: DurableTaskRecovery;
  /** The calls that somebody in this process waits for, each with its run. */
  readonly #calls = new Map<Promise<ToolJson>, string>();
  /** Who follows what the program of a task prints. */
  readonly #listeners = new Map<string, ModelToolInvocation['onOutput']>();

  constructor(parts: TaskCoordinatorParts) {
    const { tools, services, scope } = parts;
    if (hasRepeats(tools, 'capability') || hasRepeats(tools, 'modelToolName')) {
      throw new Error('Durable Task bound tool capability and modelToolName must be unique');
    }
    this.#parts = parts;
    this.#tasks = new BoundTasks(parts);
    this.#executors = new Map(tools.map((tool) => [tool.capability, this.#createExecutor(tool)]));
    this.#scheduler = new DurableTaskScheduler({
      ...parts.scheduler,
      port: this.#tasks.createSchedulerPort(),
      executors: this.#executors,
      copy: services.conversationCopy,
    });
    this.#recovery = new DurableTaskRecovery({
      ...parts,
      tasks: this.#tasks,
      scheduler: this.#scheduler,
      isCalled: (agentRunId) => [...this.#calls.values()].includes(agentRunId),
    });
    // Tools that end in time can still write down what they have done.
    scope.ownResource({ owner: 'runtime.tools', resourceKey: 'durable-tasks:running' }, async () => {
      await Promise.allSettled([...this.#calls.keys(), this.#recovery.idle()]);
    });
  }

  async executeModelTool(invocation: ModelToolInvocation): Promise<ToolJson> {
    const { agentRunId, toolCallId, onOutput } = invocation;
    const tool = this.#toolOf(invocation);
    const taskId = tool.durableTaskId(agentRunId, toolCallId);
    if (onOutput) this.#listeners.set(taskId, onOutput);
    const stop = linkStopSignals(this.#parts.scope.signal, invocation.signal);
    const call = this.#executeBoundTool(tool, invocation, stop.signal);
    this.#calls.set(call, agentRunId);
    try {
      return await call;
    } finally {
      this.#calls.delete(call);
      this.#listeners.delete(taskId);
      stop.release();
    }
  }

  /**
   * One after the other, for one run. All are noted before the first begins, so a crash forgets none of them. Where one
   * fails, those after it are not carried out.
   */
  async executeModelTools(invocations: readonly ModelToolInvocation[]): Promise<ToolJson[]> {
    const { services, scope } = this.#parts;
    const tasks = services.unitOfWork.run(() =>
      invocations.map((invocation) => {
        const tool = this.#toolOf(invocation);
        return this.#tasks.begin(tool, checkedCall(tool, invocation));
      }),
    );
    const outputs: ToolJson[] = [];
    try {
      for (const invocation of invocations) outputs.push(await this.executeModelTool(invocation));
      return outputs;
    } catch (error) {
      // Otherwise the next start carries them out.
      if (!scope.signal.aborted) for (const task of tasks) if (task) await this.#scheduler.cancelRun(task.record.id);
      throw error;
    }
  }

  /**
   * Cancels the tasks of a run that the user stops: reaches also what recovery carries on and what was called without a
   * signal.
   */
  async cancelAgentRunTasks(agentRunId: string, reason?: string): Promise<void> {
    for (const task of this.#parts.durableTasks.listUnsettledSingleToolTasks()) {
      if (task.agentRunId !== agentRunId || isTerminalDurableTaskStatus(task.status)) continue;
      await this.#scheduler.cancelRun(task.durableTaskId, reason);
    }
  }

  /** Cancels one call. Its run hears of that and goes on. */
  async cancelTask(durableTaskId: string): Promise<void> {
    await this.#scheduler.cancelRun(durableTaskId);
  }

  /**
   * Waits, before an interrupted run goes on, for what recovery still carries on, so that every call has its outcome.
   */
  settleAgentRunTasks(agentRunId: string): Promise<void> {
    return this.#recovery.settleAgentRun(agentRunId);
  }

  /**
   * Carries on what an earlier process has left. Without live runs this is the first pass of a start, when nobody can be
   * at work yet.
   */
  recoverInterruptedAgentRuns(liveAgentRuns?: {
    has(agentRunId: string): boolean;
  }): Promise<DurableTaskRecoveryReport> {
    return this.#recovery.recover(liveAgentRuns);
  }

  #toolOf({ modelToolName }: ModelToolInvocation): BoundToolDescriptor {
    const tool = this.#parts.tools.find((known) => known.modelToolName === modelToolName);
    if (!tool) throw new Error(`Recovery is unsupported for Tool ${modelToolName}`);
    return tool;
  }

  async #executeBoundTool(
    tool: BoundToolDescriptor,
    invocation: ModelToolInvocation,
    signal: AbortSignal,
  ): Promise<ToolJson> {
    signal.throwIfAborted();
    const call = checkedCall(tool, invocation);
    let task = this.#tasks.begin(tool, call);
    try {
      task ??= await this.#tasks.findAgain(tool, call);
      return await this.#runBoundTask(task, signal);
    } catch (error) {
      // The runtime stops: the next start takes the task up, and its outcome is still to come.
      if (this.#parts.scope.signal.aborted) throw error;
      this.#write(() => this.#tasks.projection.noteOutcome(call, failureOutcome(error)));
      // The agent is told of a failure, so the work must not be done behind its back later.
      if (task && !isTerminalDurableTaskStatus(task.record.status)) await this.#scheduler.cancelRun(task.record.id);
      throw error;
    } finally {
      if (task) this.#recovery.leaveToCaller(task.record.id);
    }
  }

  async #runBoundTask(task: BoundTask, signal: AbortSignal): Promise<ToolJson> {
    const { id, spec, status } = task.record;
    try {
      if (!isTerminalDurableTaskStatus(status)) task.record = await this.#scheduler.run(id, signal);
    } catch (error) {
      if (this.#parts.scope.signal.aborted) throw error;
      // The store has failed, not the tool, which may even have done its work.
      const output = this.#executors.get(task.tool.capability)!.recordedOutput!({ runId: id, item: spec.items[0]! });
      if (output === undefined) throw error;
      // Writes that down as soon as the lease of the attempt has expired. Until then the run cannot end.
      void this.#recovery.carryOn(id);
      return output;
    }
    // A completed step has a completed receipt.
    if (stepOf(task).status !== 'completed') this.#write(() => this.#tasks.close(task));
    return requireOutput(task);
  }

  /** What the tool has done counts, even if it cannot be written down now: recovery makes up for that. */
  #write(operation: () => void): void {
    try {
      this.#parts.services.unitOfWork.run(operation);
    } catch (error) {
      console.error('[Agent Runtime] The end of a tool call is not noted yet', error);
    }
  }

  #createExecutor({ capability, decodeTaskInput }: BoundToolDescriptor): DurableTaskExecutor {
    const { toolRuntime, services, durableTasks } = this.#parts;
    const executor = toolRuntime.createDurableTaskExecutor(capability, decodeTaskInput, isRetryableLocalError);
    return {
      ...executor,
      isRetryable: isRetryableLocalError,
      execute: async (context) => {
        // The run may have ended since the step was claimed, and the signal is on its way.
        const { agentRunId } = durableTasks.readBinding(context.runId, context.item.id)!;
        if (!isActiveAgentStatus(services.agentRuns.getStatus(agentRunId)!)) {
          throw new DOMException('Durable Task Scheduler parent Agent Run has ended', 'AbortError');
        }
        const progress = delayProgress(context.reportProgress);
        try {
          const onOutput = this.#listeners.get(context.runId);
          return await executor.execute({
            ...context,
            reportProgress: progress.report,
            ...(onOutput && { onOutput }),
          });
        } finally {
          progress.stop();
        }
      },
    };
  }
}

function checkedCall(tool: BoundToolDescriptor, invocation: ModelToolInvocation): CheckedToolCall {
  return { ...invocation, input: tool.normalizeInput(invocation.input) };
}

function hasRepeats(tools: readonly BoundToolDescriptor[], member: 'capability' | 'modelToolName'): boolean {
  return new Set(tools.map((tool) => tool[member])).size < tools.length;
}
