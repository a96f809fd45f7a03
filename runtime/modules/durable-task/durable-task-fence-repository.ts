import type { AgentRunStatus } from '../../../shared/contracts/agent-execution.js';
import type { DurableTaskBinding } from './durable-task-binding.js';
import type { DurableTaskStatus, DurableTaskStepStatus } from './durable-task-record.js';

/** What a change must still hold when it commits: one attempt of one item, with its lease. */
export interface DurableTaskFence {
  durableTaskId: string;
  itemId: string;
  attempt: number;
  leaseToken: string;
}

export interface DurableTaskEffectBinding extends Omit<DurableTaskBinding, 'createdAt'> {
  /** The status of the agent run. */
  parentStatus?: AgentRunStatus;
}

/**
 * Lets an effect complete its own item in the transaction of its change, so that neither can be there without the other.
 * Everything runs inside the caller's transaction. The scheduler then finds the item without a lease and adds nothing.
 */
export interface DurableTaskFenceRepository {
  getItemLease(durableTaskId: string, itemId: string): DurableTaskItemLease | undefined;
  getTaskFence(durableTaskId: string): { status: DurableTaskStatus; cancelRequested: boolean } | undefined;
  getResourceLease(resourceKey: string): DurableTaskResourceLease | undefined;
  getBinding(durableTaskId: string, itemId: string): DurableTaskEffectBinding | undefined;
  countItems(durableTaskId: string): number;
  /** False, and nothing written, unless the attempt still holds the item. */
  completeItem(item: DurableTaskFence & { outputJson: string; detail: string; timestamp: number }): boolean;
  /** False when somebody else holds the key. */
  releaseResourceLease(resourceKey: string, fence: DurableTaskFence): boolean;
}

export interface DurableTaskItemLease {
  status: DurableTaskStepStatus;
  attempt: number;
  leaseToken?: string;
  /** The stored text itself. */
  resourceKeysJson?: string;
}

export interface DurableTaskResourceLease {
  resourceKey: string;
  durableTaskId: string;
  itemId: string;
  leaseToken: string;
}
