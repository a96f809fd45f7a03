/*
 * Completes a run once its tools, its inputs and its context are settled, and writes the final
 * answer into the conversation. The checks and the writes share one transaction, and the update of
 * the run comes before the message, so a lost race adds no answer. A repeated completion is
 * compared with what was stored: the same result is accepted quietly, a different one is an error.
 * The message id is derived from the run id, which lets the comparison find the earlier answer
 * without storing a link to it.
 */
import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import { normalizeAgentGeneratedSessionTitle } from '../../conversation/agent-session-title.js';
import type { ConversationTimelineService } from '../../conversation/conversation-timeline-service.js';
import type { SessionRepository } from '../../conversation/session-repository.js';
import { agentRunProjectsToConversation, isActiveAgentStatus } from '../domain/agent-run.js';
import { parseDurableAgentContext, scanCheckpointToolMessages } from '../domain/durable-agent-context.js';
import type { AgentInputRepository } from '../ports/agent-input-repository.js';
import type { AgentRunCompletionState, AgentRunRepository } from '../ports/agent-run-repository.js';
import type { AgentToolBatchRepository } from '../ports/agent-tool-batch-repository.js';
import type { AgentToolCallReadRepository } from '../ports/agent-tool-call-repository.js';

export interface AgentRunCompletionDependencies {
  unitOfWork: UnitOfWork;
  runs: AgentRunRepository;
  inputs: Pick<AgentInputRepository, 'hasQueued'>;
  toolBatches: AgentToolBatchRepository;
  toolCallReads: Pick<AgentToolCallReadRepository, 'hasNonTerminal'>;
  conversationTimeline: Pick<ConversationTimelineService, 'appendKnownMessage' | 'findMessage'>;
  sessions: Pick<SessionRepository, 'settleProvisionalTitle'>;
  now: () => string;
}

export interface AgentRunCompletion {
  runId: string;
  /** The agent's last answer. */
  message: string;
  detail: string;
  /** The title that the agent proposes. */
  generatedSessionTitle?: string;
}

/** Ends a run with its answer, in one transaction, so that a crash leaves both or neither. */
export class AgentRunCompletionService {
  readonly #dependencies: AgentRunCompletionDependencies;

  constructor(dependencies: AgentRunCompletionDependencies) {
    this.#dependencies = dependencies;
  }

  /** False when the run had ended with this very answer, or when the user has told it something that it must still read. */
  completeAgentRun({ message, ...completion }: AgentRunCompletion): boolean {
    // The trimmed answer is what gets stored and also what a repeat is compared with, so outer
    // spaces make no difference between two completions.
    const answer = message.trim();
    if (!answer) throw new Error('Agent final message cannot be empty');
    return this.#dependencies.unitOfWork.run(() => this.#complete({ ...completion, message: answer }));
  }

  #complete(completion: AgentRunCompletion): boolean {
    const { runs, inputs, now } = this.#dependencies;
    const { runId, detail } = completion;
    const run = runs.getCompletionState(runId);
    if (!run) throw new Error('Agent Run does not exist');
    // This comes before the check for an active status, because a completed run is no longer
    // active and a harmless repeat would otherwise be refused.
    if (run.status === 'completed') {
      if (this.#hasEndedWith(run, completion)) return false;
      throw new Error('Agent Run already completed with a different final result');
    }
    // Failed and cancelled runs end up here: a late answer cannot replace the way they ended.
    if (!isActiveAgentStatus(run.status)) throw new Error('An ended Agent Run cannot be completed again');
    this.#assertToolsSettled(runId);
    // The run stays active, so that it can read the input and be completed later. Since nothing
    // has been written yet, returning needs no rollback.
    if (inputs.hasQueued(runId)) return false;
    assertContextSettled(run.contextJson);
    const timestamp = now();
    // The update reports whether it still found the run active. Throwing leaves the transaction
    // before an answer is written.
    if (!runs.completeActive(runId, detail, timestamp)) {
      throw new Error('Agent Run terminal state changed concurrently');
    }
    // A run that does not project to the conversation is completed without a message and without
    // settling the session's title.
    if (agentRunProjectsToConversation(run.vevaviNodeId)) this.#answer(run, completion, timestamp);
    return true;
  }

  #hasEndedWith(run: AgentRunCompletionState, { runId, message, detail }: AgentRunCompletion): boolean {
    // The detail is compared exactly as given; unlike the message, it is not trimmed.
    if (run.detail !== detail) return false;
    const stored = this.#dependencies.conversationTimeline.findMessage(finalMessageId(runId));
    // For such a run #answer has written no message, so a repeat matches only when none is stored
    // under its id.
    if (!agentRunProjectsToConversation(run.vevaviNodeId)) return !stored;
    return (
      stored?.sessionId === run.sessionId &&
      stored.message.role === 'assistant' &&
      stored.message.kind === 'message' &&
      stored.message.content === message
    );
  }

  /**
   * Looks for an active batch and for single calls that have not ended, as either could still
   * bring a result after the run's last answer.
   */
  #assertToolsSettled(runId: string): void {
    const { toolBatches, toolCallReads } = this.#dependencies;
    if (toolBatches.findActiveIdentity(runId)) {
      throw new Error('Agent Tool batch is not settled, so the Run cannot complete');
    }
    if (toolCallReads.hasNonTerminal(runId)) {
      throw new Error('Agent Tool Call is not settled, so the Agent Run cannot complete');
    }
  }

  #answer(
    { sessionId, sessionTitle, sessionTitleState }: AgentRunCompletionState,
    { runId, message, generatedSessionTitle }: AgentRunCompletion,
    createdAt: string,
  ): void {
    const { conversationTimeline, sessions } = this.#dependencies;
    // The same time is used for the message and for the end of the run, and the session gets the
    // status completed along with the message.
    conversationTimeline.appendKnownMessage(
      sessionId,
      { id: finalMessageId(runId), role: 'assistant', kind: 'message', content: message, createdAt },
      'completed',
    );
    // A title that is no longer provisional is kept, even when the agent proposes one.
    if (sessionTitleState !== 'provisional' || !sessionTitle.trim()) return;
    // Without a usable proposal the present title is settled as it stands, so it stops being
    // provisional either way.
    sessions.settleProvisionalTitle(
      sessionId,
      normalizeAgentGeneratedSessionTitle(generatedSessionTitle) ?? sessionTitle,
    );
  }
}

/**
 * A run without a stored context passes. Otherwise each tool call in its messages must have been
 * resolved, or the stored context would end with a call left open.
 */
function assertContextSettled(contextJson: string | null): void {
  if (contextJson === null) return;
  const { unresolved } = scanCheckpointToolMessages(parseDurableAgentContext(contextJson).messages);
  if (unresolved.length > 0) throw new Error('Agent Run context still contains an unfinished Tool Call');
}

/** Each run has one such id, so a completion that is repeated after a crash finds its own answer. */
function finalMessageId(runId: string): string {
  // The id depends on nothing but the run id, so it must be built the same way for writing and for
  // finding. Changing the prefix would hide the answers of runs completed earlier.
  return sha256Hex(`ambrel.agent-final-message.v1\0${runId}`);
}
