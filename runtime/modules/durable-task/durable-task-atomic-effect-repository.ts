import type { DurableTaskStatus, DurableTaskStep } from './durable-task-record.js';

/** The task around an item that its effect has completed. Runs inside the effect's transaction. */
export interface DurableTaskAtomicEffectRepository {
  /** The steps in the order of the spec. */
  listAggregateSteps(durableTaskId: string): Pick<DurableTaskStep, 'itemId' | 'status' | 'progress'>[];
  getSpecJson(durableTaskId: string): string | undefined;
  /** Nothing unless an agent tool call shows the item and says so itself. */
  getToolEffectIdentity(durableTaskId: string, itemId: string): ToolEffectIdentity | undefined;
  /** Updates the run; like the next one false when the task has ended or is being cancelled. */
  updateRunAggregate(task: {
    durableTaskId: string;
    status: DurableTaskStatus;
    progress: number;
    timestamp: number;
  }): boolean;
  /** Ends a task whose only item is complete. */
  completeCanaryRun(durableTaskId: string, timestamp: number): boolean;
}

export interface ToolEffectIdentity {
  agentRunId: string;
  sessionId: string;
  capability: string;
  modelToolName: string;
  /** The tool call that the binding names. */
  projectedAgentToolCallId: string;
  /** The id that the tool call itself has. */
  agentToolCallId: string;
}
