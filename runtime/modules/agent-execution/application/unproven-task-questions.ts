import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { ConversationTimelineService } from '../../conversation/conversation-timeline-service.js';
import { abandonedOutcome } from '../domain/abandoned-outcome.js';
import { isActiveAgentStatus } from '../domain/agent-run.js';
import { scanStoredAgentContext } from '../domain/durable-agent-context.js';
import type { AgentRunRepository } from '../ports/agent-run-repository.js';
import type { UnprovenTask, UnprovenTaskRepository } from '../ports/unproven-task-repository.js';
import type { AgentToolBatchService } from './agent-tool-batch-service.js';

export interface UnprovenTaskQuestionsDependencies {
  unprovenTasks: UnprovenTaskRepository;
  unitOfWork: UnitOfWork;
  runs: Pick<AgentRunRepository, 'getExecutionState'>;
  checkpoints: Pick<AgentToolBatchService, 'checkpointDurableTaskToolCallOutcome'>;
  conversationTimeline: Pick<ConversationTimelineService, 'appendKnownMessage'>;
  copy: ConversationCopy;
  now: () => string;
}

/**
 * Asks the user about tasks of which nobody can tell after an upgrade what has become of them: whether a picture was
 * paid for, or a file written. They are never run again by themselves, and the agent knows that it has to find out
 * before it does the same once more.
 */
export class UnprovenTaskQuestions {
  readonly #dependencies: UnprovenTaskQuestionsDependencies;

  constructor(dependencies: UnprovenTaskQuestionsDependencies) {
    this.#dependencies = dependencies;
  }

  /** `tellAgent` writes into the memory of the conversation what the agent has to know when the user answers. */
  askUsers(tellAgent: (task: UnprovenTask, outcome: string) => void): void {
    const { unprovenTasks, unitOfWork } = this.#dependencies;
    for (const task of unprovenTasks.listUnasked()) {
      try {
        // Before the question is noted: after a crash in between, to tell the agent once more changes nothing.
        tellAgent(task, abandonedOutcome(task).value);
        unitOfWork.run(() => this.#ask(task));
      } catch (error) {
        // One damaged run must not keep the application from starting. The next start tries again.
        console.warn(`[Agent Runtime] Could not ask about the interrupted task "${task.title}"`, error);
      }
    }
  }

  #ask(task: UnprovenTask): void {
    const { unprovenTasks, conversationTimeline, copy, now } = this.#dependencies;
    const { attentionId, sessionId, title } = task;
    const timestamp = now();
    const id = sha256Hex(`ambrel.unproven-task-question.v1\0${attentionId}`);
    const content = copy('recovery.unprovenTask', { title });
    conversationTimeline.appendKnownMessage(sessionId, {
      id,
      role: 'assistant',
      kind: 'message',
      content,
      createdAt: timestamp,
    });
    this.#answerAgent(task);
    unprovenTasks.noteQuestion(attentionId, { messageId: id, timestamp });
  }

  /** A run whose call has no answer could never go on. */
  #answerAgent(task: UnprovenTask): void {
    const { agentRunId, toolCallId, modelToolName: toolName } = task;
    const run = this.#dependencies.runs.getExecutionState(agentRunId);
    if (!run || !isActiveAgentStatus(run.status)) return;
    const { unresolved = [] } = scanStoredAgentContext(run.contextJson) ?? {};
    if (!unresolved.some((call) => call.toolCallId === toolCallId && call.toolName === toolName)) return;
    const outcome = { toolCallId, toolName, output: abandonedOutcome(task) };
    this.#dependencies.checkpoints.checkpointDurableTaskToolCallOutcome(agentRunId, outcome);
  }
}
