import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import {
  type CheckpointToolCall,
  type DurableAgentContext,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
  toolResultMessage,
} from '../domain/durable-agent-context.js';
import type { RuntimeRecoveryRepository } from '../ports/runtime-recovery-repository.js';
import type { OperationNodes } from './agent-tool-call-lifecycle-service.js';

export interface RuntimeRecoveryDependencies {
  recovery: RuntimeRecoveryRepository;
  unitOfWork: UnitOfWork;
  operationNodes: OperationNodes;
  copy: ConversationCopy;
  now: () => string;
}

/**
 * Runs at start, before any request: whatever the last process left running has nobody behind it now. Durable tasks have
 * a recovery of their own, which carries them on.
 */
export class RuntimeRecoveryService {
  readonly #dependencies: RuntimeRecoveryDependencies;

  constructor(dependencies: RuntimeRecoveryDependencies) {
    this.#dependencies = dependencies;
  }

  recoverInterruptedDurableTasks(): void {
    const { recovery, unitOfWork, operationNodes, copy, now } = this.#dependencies;
    const texts = {
      noCheckpoint: copy('recovery.toolInterruptedNoCheckpoint'),
      waitingAfterRestart: copy('recovery.waitingAfterRestart'),
      piWaitingAfterRestart: copy('recovery.piWaitingAfterRestart'),
      maxAttempts: copy('recovery.maxAttempts'),
      writeNeedsConfirmation: copy('recovery.writeNeedsConfirmation'),
      approvalInterrupted: copy('approval.interrupted'),
    };
    const stepIds = unitOfWork.run(() => {
      const timestamp = now();
      recovery.settleInterruptedToolLoopSteps(texts, timestamp);
      recovery.settleInterruptedRuns(texts, timestamp);
      recovery.queueInterruptedPiRuns(texts, timestamp);
      recovery.failInProcessApprovals(texts, timestamp);
      recovery.readyIdleSessions(timestamp);
      const errors = [texts.waitingAfterRestart, texts.maxAttempts, texts.noCheckpoint];
      return recovery.listToolLoopStepIdsWithError(errors, timestamp);
    });
    // Found by their texts rather than remembered, so that a start which ends here is made up for by the next one.
    for (const stepId of stepIds) operationNodes.updateAgentToolCallVevaviNode(stepId);
  }

  /** Answers calls that the last process had noted and not begun, so that the agent does not wait for them. */
  reconcileOrphanedPiDurableTaskCheckpoints(): void {
    const { recovery, copy, now } = this.#dependencies;
    for (const { runId, contextJson } of recovery.listQueuedPiRunsWithContext()) {
      const known = readContext(contextJson);
      const orphans = known ? this.#orphans(runId, known.unresolved) : [];
      if (!known || orphans.length === 0) continue;
      const output = { type: 'error-text', value: copy('recovery.orphanToolCall') };
      known.context.messages.push(...orphans.map((call) => toolResultMessage(call, output)));
      recovery.replaceQueuedContext(runId, JSON.stringify(known.context), now());
    }
  }

  #orphans(runId: string, unresolved: readonly CheckpointToolCall[]): CheckpointToolCall[] {
    const { recovery } = this.#dependencies;
    if (unresolved.length === 0) return [];
    const steps = recovery.listStepIdentities(runId);
    return unresolved.filter(({ toolCallId, toolName }) => {
      const capability = durableCapabilities.get(toolName);
      return (
        capability !== undefined &&
        steps.some((step) => step.toolName !== capability) &&
        !steps.some((step) => step.toolCallId === toolCallId) &&
        !recovery.hasDurableTaskBinding(runId, toolCallId)
      );
    });
  }
}

/**
 * The capabilities of the tools that the model knows by these names. Calls of other tools may still be carried out
 * after a restart.
 */
const durableCapabilities = new Map([
  ['bash', 'system.shell.exec'],
  ['vevavi_inspect', 'vevavi.inspect'],
  ['edit', 'project.file.edit.commit'],
  ['write', 'project.file.write.commit'],
]);

/** Nothing for a context that cannot be read: one damaged run must not keep the application from starting. */
function readContext(
  contextJson: string,
): { context: DurableAgentContext; unresolved: CheckpointToolCall[] } | undefined {
  try {
    const context = parseDurableAgentContext(contextJson);
    return { context, unresolved: scanCheckpointToolMessages(context.messages).unresolved };
  } catch {
    return undefined;
  }
}
