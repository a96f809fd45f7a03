/*
 * Takes instructions from a user for a run that is still active, and hands them to the run when it
 * is ready. Queueing checks the texts and the run, then stores the agent's text as an input and
 * puts the user's text into the conversation, both in one transaction. From there an input leaves
 * the queue in one of two ways: markInjected claims a single one and leaves the context alone,
 * while consumeQueued claims all that wait and also writes them into the stored context. Both rely
 * on the repository to tell whether the claim succeeded.
 */
import { randomUUID } from 'node:crypto';
import { commandLimits } from '../../../../shared/contracts/command-limits.js';
import type { TimelineMessage } from '../../../../shared/contracts/workspace.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { ConversationTimelineService } from '../../conversation/conversation-timeline-service.js';
import { isActiveAgentStatus } from '../domain/agent-run.js';
import { parseDurableAgentContext } from '../domain/durable-agent-context.js';
import type { AgentInput, AgentInputRepository } from '../ports/agent-input-repository.js';
import type { AgentRunRepository } from '../ports/agent-run-repository.js';

export interface AgentInputDependencies {
  inputs: AgentInputRepository;
  runs: AgentRunRepository;
  conversationTimeline: Pick<ConversationTimelineService, 'appendKnownMessage'>;
  unitOfWork: UnitOfWork;
  now: () => string;
}

const maxUserTextLength = commandLimits.messageLength;
/** The text for the agent may carry what the user has selected on the canvas, so it is longer than the user's. */
export const maxAgentTextLength = 64_000;

/** What users tell a run while it is at work. */
export class AgentInputService {
  readonly #dependencies: AgentInputDependencies;

  constructor(dependencies: AgentInputDependencies) {
    this.#dependencies = dependencies;
  }

  /** Shows the user's text in the conversation and keeps the agent's until the run can take it. */
  queue({
    runId,
    sessionId,
    userText,
    agentText = userText,
    references,
  }: {
    runId: string;
    sessionId: string;
    userText: string;
    agentText?: string;
    references?: TimelineMessage['references'];
  }): AgentInput {
    const { inputs, conversationTimeline, unitOfWork, now } = this.#dependencies;
    // Lengths are measured after trimming, so blank text counts as empty and outer spaces do not
    // use up the limit.
    const shownText = userText.trim();
    if (!shownText || shownText.length > maxUserTextLength) {
      throw new Error('Steering instruction must contain 1–12000 characters');
    }
    // Without an agentText the user's own text stands here, and the limit of 64000 then cannot be
    // reached by a text that passed the check above.
    const content = agentText.trim();
    if (!content || content.length > maxAgentTextLength) throw new Error('Steering instruction context is invalid');
    return unitOfWork.run(() => {
      // The run is checked inside the transaction, so that its state and the two writes below
      // belong together and a refusal stores nothing.
      this.#assertCanSteer(runId, sessionId);
      const createdAt = now();
      // The input and the message get separate ids but share createdAt, and the caller needs the
      // input's id for markInjected.
      const input = { id: randomUUID(), runId, sessionId, content, createdAt };
      inputs.insert(input);
      conversationTimeline.appendKnownMessage(sessionId, {
        id: randomUUID(),
        role: 'user',
        kind: 'message',
        content: shownText,
        references,
        createdAt,
      });
      return { ...input, status: 'queued' };
    });
  }

  hasQueued(runId: string): boolean {
    return this.#dependencies.inputs.hasQueued(runId);
  }

  /** The oldest first. */
  listQueued(runId: string): AgentInput[] {
    return this.#dependencies.inputs.listQueued(runId);
  }

  /** Lists all inputs, also those that the agent has taken. */
  listAll(runId: string): AgentInput[] {
    return this.#dependencies.inputs.listAll(runId);
  }

  /** False when somebody else has taken it. */
  markInjected(runId: string, inputId: string): boolean {
    return this.#dependencies.inputs.markInjected(runId, inputId, this.#dependencies.now());
  }

  /** Takes all that wait, in their order, and notes them in the context, so that a run that goes on later knows them. */
  consumeQueued(runId: string): AgentInput[] {
    const { inputs, unitOfWork, now } = this.#dependencies;
    return unitOfWork.run(() => {
      const queued = inputs.listQueued(runId);
      // With nothing queued the context is not touched, so its revision does not grow for an empty
      // message.
      if (queued.length === 0) return [];
      const injectedAt = now();
      const inputIds = queued.map(({ id }) => id);
      // The claim covers the whole list or fails. Throwing rolls the transaction back, so no part
      // of the list stays marked without being in the context.
      if (!inputs.markManyInjected(runId, inputIds, injectedAt)) {
        throw new Error('Steering instructions were consumed by another executor');
      }
      this.#addToContext(runId, queued, injectedAt);
      // The rows were read before they were marked, so the new status and time are added here
      // instead of reading them again.
      return queued.map((input) => ({ ...input, status: 'injected', injectedAt }));
    });
  }

  #assertCanSteer(runId: string, sessionId: string): void {
    const run = this.#dependencies.runs.getInputState(runId);
    // An unknown run gives undefined here and is refused with the same message as a run of another
    // session. Past this line the run is known to exist.
    if (run?.sessionId !== sessionId) throw new Error('Agent Run does not belong to the current Session');
    if (run.kernel !== 'pi') throw new Error('Steering instructions can be sent only to an Agent Run');
    if (!isActiveAgentStatus(run.status)) {
      throw new Error('This Agent Run has ended and cannot accept steering instructions');
    }
  }

  #addToContext(runId: string, queued: readonly AgentInput[], timestamp: string): void {
    const { runs } = this.#dependencies;
    const contextJson = runs.getContext(runId);
    // A run without a stored context has nothing to extend; its inputs are still marked and
    // returned to the caller.
    if (contextJson === null) return;
    // Corrupted JSON throws here, which also undoes the marking done before it in consumeQueued.
    const context = parseDurableAgentContext(contextJson);
    context.messages.push({ role: 'user', content: steeringMessage(queued) });
    runs.replaceContext(runId, JSON.stringify(context), timestamp);
  }
}

/**
 * Joins all inputs into one user message, with a blank line between them. For "First" and "Second"
 * the part between the tags reads First, an empty line, Second; the request to assess the plan
 * follows once, after the closing tag.
 */
function steeringMessage(inputs: readonly AgentInput[]): string {
  return [
    '[USER_STEERING]',
    inputs.map(({ content }) => content).join('\n\n'),
    '[/USER_STEERING]',
    "This is the user's latest instruction added while the current Run is executing. First assess its impact on the " +
      'unexecuted plan. Preserve completed results and revise the plan when needed; never repeat completed steps that ' +
      'have side effects.',
  ].join('\n');
}
