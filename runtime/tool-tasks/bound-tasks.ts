import { type DurableTaskRecord, isTerminalDurableTaskStatus } from '../modules/durable-task/durable-task-record.js';
import type { DurableTaskSchedulerPort } from '../modules/durable-task/durable-task-scheduler-port.js';
import {
  VEVAVI_INSPECT_CAPABILITY,
  VevaviInspectDurableTaskConflictError,
} from '../tool-adapters/vevavi-inspect-task.js';
import type { BoundToolDescriptor } from '../tool-runtime/bound-tool.js';
import type { ToolRuntime } from '../tool-runtime/tool-runtime.js';
import {
  type BoundTask,
  boundTaskProjectionInput,
  type CheckedToolCall,
  createBoundTask,
  isBindingOf,
  sameExecutionSpec,
} from './bound-task-identity.js';
import { outcomeOf } from './bound-task-outcome.js';
import { BoundTaskProjection, type BoundTaskProjectionParts } from './bound-task-projection.js';

/** The task is not one that this release would make: its tool is no more, or has changed. Trying again cannot help. */
export class UnknownBoundTaskError extends Error {
  override readonly name = 'UnknownBoundTaskError';
}

export interface BoundTaskParts extends BoundTaskProjectionParts {
  toolRuntime: ToolRuntime;
  tools: readonly BoundToolDescriptor[];
}

/** The tasks of tool calls: how they begin, are kept, and are found again. */
export class BoundTasks {
  readonly projection: BoundTaskProjection;
  readonly #parts: BoundTaskParts;

  constructor(parts: BoundTaskParts) {
    this.projection = new BoundTaskProjection(parts);
    this.#parts = parts;
  }

  /**
   * Notes the call in the context of its run and makes its task, in one transaction: a crash leaves both or neither.
   * Gives nothing for a call that has its task already.
   */
  begin(tool: BoundToolDescriptor, call: CheckedToolCall): BoundTask | undefined {
    const { services, durableTasks } = this.#parts;
    const { agentRunId, toolCallId, sessionId } = call;
    return services.unitOfWork.run(() => {
      this.#noteCall(tool, call);
      services.durableTaskProjections.assertDurableTaskAgentToolCallCanStart(agentRunId, {
        toolCallId,
        toolName: tool.capability,
        sessionId,
      });
      if (durableTasks.findBinding(agentRunId, toolCallId)) return undefined;
      const task = createBoundTask(tool, call);
      durableTasks.createBound(task.record, [task.binding]);
      this.projection.projectRun(task);
      return task;
    });
  }

  /**
   * Where the scheduler keeps the tasks. Whatever happens to one is told to its run in the same transaction, so a crash
   * cannot leave the two apart, and pages see how far the tool is.
   */
  createSchedulerPort(): DurableTaskSchedulerPort {
    const { durableTasks } = this.#parts;
    return {
      create: (record) => durableTasks.create(record),
      read: (runId) => durableTasks.read(runId),
      transact: (runId, change, timestamp) =>
        durableTasks.transact(
          runId,
          (record) => {
            const result = change(record);
            this.#tellRun(record);
            return result;
          },
          timestamp,
        ),
    };
  }

  async read(durableTaskId: string): Promise<DurableTaskRecord> {
    const record = await this.#parts.durableTasks.read(durableTaskId);
    if (!record) throw new Error(`Durable Task Run ${durableTaskId} does not exist`);
    if (record.status !== 'needs_attention') return record;
    throw new Error(`Durable Task ${durableTaskId} needs manual attention and cannot be recovered automatically`);
  }

  /** The task of a call that was made before. Refuses another call under the same id. */
  async findAgain(tool: BoundToolDescriptor, call: CheckedToolCall): Promise<BoundTask> {
    const expected = createBoundTask(tool, call);
    const binding = this.#parts.durableTasks.findBinding(call.agentRunId, call.toolCallId)!;
    if (!isBindingOf(tool, call, binding)) refuseConflict(expected, 'binding');
    const record = await this.read(binding.durableTaskId);
    if (!sameExecutionSpec(record.spec, expected.record.spec)) refuseConflict(expected, 'Spec');
    return { record, binding, tool };
  }

  /** Finds out whose task it is. An open one must also be what its tool would make of the call today. */
  requireBoundTask(record: DurableTaskRecord): BoundTask {
    const { id, spec, status } = record;
    const refuse = (problem: string): never => {
      throw new UnknownBoundTaskError(`Durable Task Run ${id} ${problem}`);
    };
    const [item] = spec.items;
    if (!item || spec.items.length > 1) return refuse('does not match the single-Tool canary topology');
    const tool = this.#parts.tools.find(({ capability }) => capability === item.capability);
    if (tool?.itemId !== item.id) return refuse('item identity is invalid');
    const binding = this.#parts.durableTasks.readBinding(id, item.id) ?? refuse('is missing an ownership binding');
    if (!isBindingOf(tool, binding, binding)) refuse('bound Tool identity is invalid');
    if (!isTerminalDurableTaskStatus(status)) {
      const input = tool.normalizeInput(boundTaskProjectionInput(spec, binding));
      const expected = tool.createSpec(binding.sessionId, input, binding);
      if (!sameExecutionSpec(spec, expected)) refuse('bound Tool Spec is invalid');
    }
    return { record, binding, tool };
  }

  /**
   * Closes a task that has ended. Its receipt may be open still, after a crash. Tells whether there was anything to
   * show.
   */
  close(task: Pick<BoundTask, 'record' | 'binding'>): boolean {
    this.#parts.toolRuntime.reconcileDurableTaskTerminal(task.record.id, task.binding.itemId);
    return this.projection.projectRun(task);
  }

  #tellRun(record: DurableTaskRecord): void {
    const { id: itemId, capability } = record.spec.items[0]!;
    const binding = this.#parts.durableTasks.readBinding(record.id, itemId);
    // Whoever runs a task has identified it before. One that is only cancelled may have lost its tool to an update, and is
    // told of by whoever gives it up.
    const tool = this.#parts.tools.find((known) => known.capability === capability && known.itemId === itemId);
    if (!binding || !tool) return;
    this.projection.projectRun({ record, binding });
    if (!isTerminalDurableTaskStatus(record.status)) return;
    this.projection.noteOutcome(binding, outcomeOf({ record, binding, tool }));
  }

  #noteCall({ capability, enabled }: BoundToolDescriptor, call: CheckedToolCall): void {
    const { agentRuns, agentToolBatchService } = this.#parts.services;
    const { agentRunId, toolCallId, modelToolName: toolName, input } = call;
    const status = agentRuns.getStatus(agentRunId);
    // A run waits in the queue after a restart, and what it has begun may be finished in any case.
    if (status === 'queued') {
      agentToolBatchService.assertDurableTaskToolCallStarted(agentRunId, { toolCallId, toolName, input });
      return;
    }
    if (!enabled) throw new Error(`${capability} Durable Task canary does not allow new tasks`);
    if (status !== 'running' && status !== 'waiting_approval') {
      throw new Error(`${capability} Durable Task Scheduler parent Agent Run is not executable`);
    }
    agentToolBatchService.checkpointDurableTaskToolCallStart(agentRunId, { toolCallId, toolName, input });
  }
}

function refuseConflict({ tool, record }: BoundTask, subject: 'binding' | 'Spec'): never {
  if (tool.capability === VEVAVI_INSPECT_CAPABILITY) throw new VevaviInspectDurableTaskConflictError(record.id);
  throw new Error(`${tool.capability} Durable Task Run ${record.id} ${subject} conflict`);
}
