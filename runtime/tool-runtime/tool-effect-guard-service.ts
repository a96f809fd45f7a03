/*
 * Compares what an effect carried along when it began with the receipt, item, task, leases and
 * binding as they are stored now. The checks keep no state between them and build on no earlier
 * one, so the caller picks those it needs. They only read, and their answer holds just as long as
 * the surrounding transaction keeps other writers out.
 */
import type { ToolStepKind } from '../../shared/contracts/agent-execution.js';
import type {
  DurableTaskEffectBinding,
  DurableTaskFenceRepository,
} from '../modules/durable-task/durable-task-fence-repository.js';
import type { ToolEffectLedgerRepository, ToolEffectReceipt } from './tool-effect-ledger-repository.js';
import type { ToolEffectExecution } from './tool-effects.js';

export interface ExpectedEffectBinding {
  modelToolName: string;
  stepKind: ToolStepKind;
  /**
   * An id left out here is not compared with a given value, though the binding must still have a
   * projected call id.
   */
  agentRunId?: string;
  projectedAgentToolCallId?: string;
}

export interface ResourceFence {
  execution: ToolEffectExecution;
  /** The keys in the order of the lease. */
  resourceKeys: readonly string[];
  message: string;
}

/** What a receipt and the effect under it must agree on. */
const identityFields = [
  'durableTaskId',
  'itemId',
  'sessionId',
  'attempt',
  'leaseToken',
  'capability',
  'specVersion',
  'adapterDigest',
  'inputHash',
  'manifestHash',
  'effectKey',
] as const satisfies (keyof ToolEffectExecution & keyof ToolEffectReceipt)[];

/**
 * Proves, in the transaction of an effect, that everything is still as it was when the effect began. Each check throws
 * the message that it is given.
 */
export class ToolEffectGuardService {
  readonly #ledger: ToolEffectLedgerRepository;
  readonly #fences: DurableTaskFenceRepository;

  constructor(parts: { ledger: ToolEffectLedgerRepository; fences: DurableTaskFenceRepository }) {
    this.#ledger = parts.ledger;
    this.#fences = parts.fences;
  }

  /**
   * The revision catches changes that the identity fields miss: if the effect began at revision 2
   * and a checkpoint has since made it 3, this throws. A missing receipt fails in the same way as
   * a changed one.
   */
  requireRunningReceipt(execution: ToolEffectExecution, message: string): ToolEffectReceipt {
    const receipt = this.#ledger.getReceipt(execution.receiptId);
    const isSame =
      receipt?.phase === 'running' &&
      receipt.revision === execution.receiptRevision &&
      identityFields.every((field) => receipt[field] === execution[field]);
    if (!isSame) throw new Error(message);
    return receipt;
  }

  /**
   * The keys are compared as JSON text, so their order counts: a stored '["a","b"]' does not match
   * the keys b, a. No keys at all must be stored as '[]'.
   */
  assertItemLease({ execution, resourceKeys, message }: ResourceFence): void {
    const item = this.#fences.getItemLease(execution.durableTaskId, execution.itemId);
    const isHeld =
      item?.status === 'running' &&
      item.attempt === execution.attempt &&
      item.leaseToken === execution.leaseToken &&
      item.resourceKeysJson === JSON.stringify(resourceKeys);
    if (!isHeld) throw new Error(message);
  }

  /**
   * A queued task passes as well as a running one, but a requested cancellation stops either, even
   * before the status changes.
   */
  assertActiveTask(durableTaskId: string, message: string): void {
    const task = this.#fences.getTaskFence(durableTaskId);
    const isActive = (task?.status === 'queued' || task?.status === 'running') && !task.cancelRequested;
    if (!isActive) throw new Error(message);
  }

  /**
   * Each key must be leased to this very item under the same token. An empty list passes without a
   * lookup, and the first key that fails ends the check.
   */
  assertResourceLeases({ execution, resourceKeys, message }: ResourceFence): void {
    for (const resourceKey of resourceKeys) {
      const lease = this.#fences.getResourceLease(resourceKey);
      const isHeld =
        lease?.durableTaskId === execution.durableTaskId &&
        lease.itemId === execution.itemId &&
        lease.leaseToken === execution.leaseToken;
      if (!isHeld) throw new Error(message);
    }
  }

  requireBinding(
    execution: ToolEffectExecution,
    expected: ExpectedEffectBinding,
    message: string,
  ): DurableTaskEffectBinding & { projectedAgentToolCallId: string } {
    const binding = this.#fences.getBinding(execution.durableTaskId, execution.itemId);
    // A missing expected id defaults to the binding's own, which makes its comparison below hold
    // by itself. That is why an undefined projected call id is refused separately: undefined would
    // otherwise equal undefined.
    const { agentRunId = binding?.agentRunId, projectedAgentToolCallId = binding?.projectedAgentToolCallId } = expected;
    if (
      binding?.projectedAgentToolCallId === undefined ||
      binding.projectedAgentToolCallId !== projectedAgentToolCallId ||
      binding.agentRunId !== agentRunId ||
      binding.sessionId !== execution.sessionId ||
      binding.capability !== execution.capability ||
      binding.specVersion !== execution.specVersion ||
      binding.modelToolName !== expected.modelToolName ||
      binding.stepKind !== expected.stepKind ||
      (binding.parentStatus !== 'running' && binding.parentStatus !== 'queued')
    ) {
      throw new Error(message);
    }
    // The id is set again so that the returned type has it as a string that is always there.
    return { ...binding, projectedAgentToolCallId: binding.projectedAgentToolCallId };
  }
}
