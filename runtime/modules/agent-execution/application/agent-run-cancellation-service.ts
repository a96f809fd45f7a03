/*
 * Cancels an active run together with its steps and its tool batch, and stores a context that
 * holds the outcomes reached by then. The work goes in a fixed order: collect finished outcomes,
 * settle batch items whose step is done, cancel what is still open, add the batch's outcomes to
 * the context, and end the run last. A PreservedOutcomes object, made from the run's stored
 * context, is carried through these steps and gathers what will be written back. Because
 * everything happens in one transaction, a failure in a late step also undoes the earlier ones.
 */
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import { normalizeAgentToolBatchError } from '../../../kernel/normalize-agent-tool-batch-error.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { SessionSettingsService } from '../../conversation/session-settings-service.js';
import { agentRunProjectsToConversation, isActiveAgentStatus } from '../domain/agent-run.js';
import { agentToolBatchJsonHash, type DurableTaskToolOutcome } from '../domain/durable-agent-context.js';
import type {
  AgentRunCancellationRepository,
  CancelledBatchOutcome,
} from '../ports/agent-run-cancellation-repository.js';
import type { OperationNodes } from './agent-tool-call-lifecycle-service.js';
import { PreservedOutcomes, readJsonOutcome, readStoredOutcome } from './preserved-outcomes.js';

export interface AgentRunCancellationDependencies {
  cancellations: AgentRunCancellationRepository;
  unitOfWork: UnitOfWork;
  operationNodes: OperationNodes;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  copy: ConversationCopy;
  now: () => string;
}

/** A change of the run, at one time. */
interface Cancellation {
  runId: string;
  reason: string;
  timestamp: string;
}

/**
 * Ends a run that the user stops, in one transaction. What its tools have finished by then stays, and the run tells so.
 * Whatever still works on the run is stopped by others; it finds the run ended and can change nothing.
 */
export class AgentRunCancellationService {
  readonly #dependencies: AgentRunCancellationDependencies;

  constructor(dependencies: AgentRunCancellationDependencies) {
    this.#dependencies = dependencies;
  }

  /** False when the run had ended already. */
  cancelAgentRun(runId: string, reason = this.#dependencies.copy('durable.agentStopped')): boolean {
    const { cancellations, unitOfWork, operationNodes, sessionSettings, now } = this.#dependencies;
    return unitOfWork.run(() => {
      const run = cancellations.getRun(runId);
      if (!run) throw new Error('Agent Run does not exist');
      // A repeated stop ends here before anything is written, so the first reason and time stay.
      if (!isActiveAgentStatus(run.status)) return false;
      const cancellation = { runId, reason, timestamp: now() };
      const outcomes = new PreservedOutcomes(run.contextJson);
      // Only these outcomes are counted for the detail. Those added from the batch further down
      // are not, since they include the errors of cancelled items.
      const keptCount = this.#keepFinished(runId, outcomes);
      // The active steps and the batch are looked up before they are cancelled and settled below;
      // afterwards they would no longer be found as active.
      const activeStepIds = cancellations.listActiveStepIds(runId);
      const batchId = cancellations.findActiveBatchId(runId);
      // This must come before #cancelOpenItems, or an item whose step has completed would be
      // closed with the stop reason instead of its result.
      if (batchId !== undefined) this.#settleFinishedItems(batchId, cancellation.timestamp);
      cancellations.cancelActiveSteps(runId, reason, cancellation.timestamp);
      this.#cancelOpenItems(cancellation);
      // Read only after the open items are closed, so that the cancelled calls bring their error
      // outcome into the context as well.
      if (batchId !== undefined) this.#keepBatchOutcomes(batchId, outcomes);
      cancellations.cancelRun({
        runId,
        detail: this.#detail(reason, keptCount),
        preservedContextJson: outcomes.contextJson(),
        timestamp: cancellation.timestamp,
      });
      // The nodes are updated after the steps and the run have been changed, from the ids
      // collected before, so that they can show the final state.
      for (const stepId of activeStepIds) operationNodes.updateAgentToolCallVevaviNode(stepId);
      const isShown = agentRunProjectsToConversation(run.vevaviNodeId);
      // A run that does not project to the conversation touches the session without giving it a
      // new status.
      sessionSettings.touch(run.sessionId, isShown ? 'ready' : undefined);
      return true;
    });
  }

  /** Gives how many outcomes the context did not have yet. */
  #keepFinished(runId: string, outcomes: PreservedOutcomes): number {
    const { cancellations } = this.#dependencies;
    const finished: { toolCallId: string; outputJson: string; modelToolName?: string }[] = [
      ...cancellations.listCompletedDurableTaskOutcomes(runId),
      ...cancellations.listCompletedToolLoopOutcomes(runId),
    ];
    // The filter does its work through add, which puts the outcome into the context and tells
    // whether it was new. If three are finished and the context knew one, the count is 2.
    return finished.filter(({ toolCallId, outputJson, modelToolName }) =>
      outcomes.add(toolCallId, readJsonOutcome(outputJson), modelToolName),
    ).length;
  }

  /** The items of a batch run in order: what stands behind the first unfinished one has not begun. */
  #settleFinishedItems(batchId: string, timestamp: string): void {
    const { cancellations } = this.#dependencies;
    for (const { ordinal, status, stepStatus, stepOutputJson } of cancellations.listBatchItemsWithSteps(batchId)) {
      // Items that are settled already are passed over and do not end the loop.
      if (status !== 'pending' && status !== 'running') continue;
      // Example: item 0 has succeeded, item 1 is running with a completed step, item 2 is pending
      // without one. Item 0 is skipped, item 1 is settled, and the loop returns at item 2, which
      // is left to #cancelOpenItems.
      if (stepStatus !== 'completed' || stepOutputJson === undefined) return;
      const outcome = readJsonOutcome(stepOutputJson);
      // An output that yields no outcome leaves its item open, and it is then closed with the
      // error like the others.
      if (outcome) cancellations.settleBatchItemSucceeded({ batchId, ordinal, ...batchOutcome(outcome), timestamp });
    }
  }

  #cancelOpenItems({ runId, reason, timestamp }: Cancellation): void {
    const { cancellations } = this.#dependencies;
    // The normalized text serves both as the error of the items and as the value of their outcome,
    // so the two agree.
    const error = normalizeAgentToolBatchError(reason);
    const outcome = batchOutcome({ type: 'error-text', value: error });
    cancellations.cancelOpenBatchItems({ runId, ...outcome, error, timestamp });
    // The batches are settled after their open items have been closed.
    cancellations.settleActiveBatches(runId, timestamp);
  }

  #keepBatchOutcomes(batchId: string, outcomes: PreservedOutcomes): void {
    for (const { toolCallId, toolName, outcomeJson } of this.#dependencies.cancellations.listBatchOutcomes(batchId)) {
      outcomes.add(toolCallId, readStoredOutcome(outcomeJson), toolName);
    }
  }

  #detail(reason: string, keptCount: number): string {
    return keptCount > 0
      ? this.#dependencies.copy('agent.run.stoppedWithOutcomes', { reason, count: keptCount })
      : reason;
  }
}

/**
 * The hash is taken from the very string that is stored, in its canonical form, so outcomeJson and
 * outcomeHash must be written as a pair.
 */
function batchOutcome(outcome: DurableTaskToolOutcome): CancelledBatchOutcome {
  const outcomeJson = canonicalizeProviderInput(outcome);
  return { outcomeJson, outcomeHash: agentToolBatchJsonHash('ambrel.agent-tool-batch.outcome.v1', outcomeJson) };
}
