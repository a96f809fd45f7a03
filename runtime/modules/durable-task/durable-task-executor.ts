import type { ToolJson } from '../../kernel/tool-json.js';
import type { DurableTaskLease } from './durable-task-record.js';
import type { DurableTaskItem } from './durable-task-spec.js';

export interface DurableTaskExecutionContext {
  runId: string;
  item: DurableTaskItem;
  /** Counted from 1. */
  attempt: number;
  lease: DurableTaskLease;
  /** References are resolved. */
  input: ToolJson;
  /** Fires when the task is cancelled, the lease is lost or the runtime stops. The executor is expected to end then. */
  signal: AbortSignal;
  /**
   * Reports how far the step is, and renews the lease. Done once the report is stored, or dropped because the lease is
   * lost.
   */
  reportProgress(progress: number, detail?: string): Promise<void>;
  /** Where somebody follows what the program of the step prints. Nothing of it is stored. */
  onOutput?(output: string): void;
}

/** Carries out the items of one capability. */
export interface DurableTaskExecutor {
  /** What the attempt must hold exclusively. Asked before the item is claimed. */
  resourceKeys?(work: { runId: string; item: DurableTaskItem; input: ToolJson }): string[];
  isRetryable?(error: unknown): boolean;
  execute(context: DurableTaskExecutionContext): Promise<ToolJson | undefined>;
  /**
   * The output of an earlier attempt that did its work and recorded it elsewhere, but ended before the step could be
   * written. The step then completes with it instead of running again or failing.
   */
  recordedOutput?(work: { runId: string; item: DurableTaskItem }): ToolJson | undefined;
}
