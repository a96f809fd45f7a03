import type { AgentSession } from '../../../packages/agent-loop/index.js';
import { agentUsesProjectWorkspace } from '../../../shared/agents/agent-definitions.js';
import type { AgentInput } from '../../modules/agent-execution/ports/agent-input-repository.js';
import { parseAgentSessionTitleResponse } from '../../modules/conversation/agent-session-title.js';
import { writeMissedOutcomes } from '../approvals/call-outcomes.js';
import { tellPages } from '../approvals/tell-pages.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { type ActivePiRun, activePiRuns, activeRunBySession } from './active-pi-runs.js';
import { ModelInvocationError } from './model-invocation-error.js';
import type { PiRunBudget } from './pi-run-budget.js';
import { cleanUpDetached, type PiSession, quarantinePiSession, releasePiSession } from './pi-session-cleanup.js';
import { promptPiSession, resolvePiFinalResponse } from './pi-session-service.js';
import { steeringBlock } from './run-instructions.js';
import { settleOrAbort } from './settle-or-abort.js';
import { watchPiSession } from './watch-pi-session.js';

/** `cancelled`: whoever stopped the run knows why. Every other end is a failure. */
export type PiRunOutcome = 'completed' | 'cancelled';

export type PiSessionFactory = (context: PiRunContext) => Promise<PiSession>;

/**
 * What the agent is told next. It gets what the user has written up to that moment: from then on the transcript has those
 * texts. The first one is the prompt, further ones follow while the agent works on it.
 */
export type NextPrompt = (inputs: readonly AgentInput[]) => readonly [string, ...string[]];

interface FinalAnswer {
  answer: string;
  title?: string;
}

export interface PiRunSegmentParts {
  /** The context of the run. Its signal fires when the run is stopped. */
  context: PiRunContext;
  /** What sessions and tools get: its signal also fires when the budget is used up. */
  executionContext: PiRunContext & { signal: AbortSignal };
  budget: PiRunBudget;
  createSession: PiSessionFactory;
  firstPrompt: NextPrompt;
  /** Whether the agent may name the conversation. */
  wantsTitle: boolean;
}

/** A part of a run, from a prompt to the answer that ends the run, or to whatever stops it before. */
export class PiRunSegment {
  readonly #parts: PiRunSegmentParts;
  #prompt: NextPrompt;
  #emptyAnswers = 0;
  #toolsOff = false;

  constructor(parts: PiRunSegmentParts) {
    this.#parts = parts;
    this.#prompt = parts.firstPrompt;
  }

  async run(): Promise<PiRunOutcome> {
    for (;;) {
      const pi = await this.#openSession();
      const final = pi && (await this.#converse(pi));
      if (!final) return 'cancelled';
      const outcome = this.#complete(final);
      if (outcome) return outcome;
      // The user has said something while the session was being closed. The next one goes on in the same transcript.
      this.#steerWith((inputs) => [steeringBlock(inputs, 'beforeSettlement')]);
    }
  }

  async #openSession(): Promise<PiSession | undefined> {
    const { context, executionContext, budget, createSession } = this.#parts;
    budget.throwIfExceeded();
    const creation = createSession(executionContext);
    const opened = await settleOrAbort(creation, executionContext.signal);
    if (opened.status === 'aborted') {
      const abandoned = creation.then((pi) => ({ pi }));
      cleanUpDetached(context, 'creating', abandoned);
      return this.#stopped();
    }
    if (activeRunBySession.get(context.sessionId) !== context.runId) {
      await this.#release(opened.value);
      throw new Error('Current task is no longer valid; send the request again');
    }
    return opened.value;
  }

  /** Nothing when the run was stopped. The session is released in any case, or will be as soon as it lets go. */
  async #converse(pi: PiSession): Promise<FinalAnswer | undefined> {
    const { context, executionContext, budget } = this.#parts;
    const { runId, sessionId, vevaviId } = context;
    const { session } = pi;
    // What the user has selected is not worked on before a call says so.
    const nodeIds = new Set<string>();
    const active: ActivePiRun = { runId, sessionId, vevaviId, session, phase: 'prompting', nodeIds };
    activePiRuns.set(runId, active);
    const unsubscribe = watchPiSession({ context, session, budget, nodeIds });
    // What fails here is seen by whoever waits for the prompt.
    const abort = () => void session.abort().catch(() => {});
    executionContext.signal.addEventListener('abort', abort, { once: true });
    let unsettled: Promise<void> | undefined;
    try {
      return await this.#promptUntilAnswer(session, (prompt) => {
        unsettled = prompt;
      });
    } finally {
      active.phase = 'cleanup';
      executionContext.signal.removeEventListener('abort', abort);
      const held = () => ({ pi, unsubscribe });
      try {
        if (unsettled) cleanUpDetached(context, 'prompting', unsettled.then(held, held));
        else await this.#release(pi, unsubscribe);
      } finally {
        if (activePiRuns.get(runId) === active) activePiRuns.delete(runId);
        if (nodeIds.size > 0) tellPages(() => context.notifySnapshot());
      }
    }
  }

  async #promptUntilAnswer(
    session: AgentSession,
    abandon: (prompt: Promise<void>) => void,
  ): Promise<FinalAnswer | undefined> {
    const { context, executionContext, wantsTitle } = this.#parts;
    const { runId, services } = context;
    while (!isRunCancelled(context)) {
      const prompt = this.#handOver(session);
      const ended = await settleOrAbort(prompt, executionContext.signal);
      if (ended.status === 'aborted') {
        abandon(prompt);
        return this.#stopped();
      }
      this.#toolsOff = false;
      const last = session.messages.findLast((message) => message.role === 'assistant');
      // Somebody has stopped the agent without a word to us.
      if (isRunCancelled(context) || last?.stopReason === 'aborted') return undefined;
      if (last?.stopReason === 'error') throw new ModelInvocationError(last);
      if (services.agentInputs.hasQueued(runId)) {
        this.#steerWith((inputs) => [steeringBlock(inputs)]);
        continue;
      }
      const { answer, title } = parseAgentSessionTitleResponse(session.lastAssistantText());
      const response = resolvePiFinalResponse(answer, this.#emptyAnswers);
      if ('answer' in response) return { answer: response.answer, ...(wantsTitle && title && { title }) };
      // It comes at once, so there can be no new input to go with it.
      this.#prompt = () => [response.retryPrompt];
      this.#emptyAnswers = response.emptyAnswers;
      this.#toolsOff = true;
    }
    return undefined;
  }

  /**
   * The transcript is written before the transaction ends. A crash in between tells the agent something twice; the other
   * way round it would never hear of it.
   */
  #handOver(session: AgentSession): Promise<void> {
    const { runId, services } = this.#parts.context;
    let prompt: Promise<void> = Promise.resolve();
    try {
      services.unitOfWork.run(() => {
        const [text, ...furtherTexts] = this.#prompt(services.agentInputs.consumeQueued(runId));
        prompt = promptPiSession(session, this.#withNews(text), this.#toolsOff);
        for (const further of furtherTexts) void session.steer(further);
      });
    } catch (error) {
      // The session is released because of this failure, and the prompt ends with it.
      prompt.catch(() => {});
      throw error;
    }
    return prompt;
  }

  /** Adds what the user has changed on the canvas since the agent last heard of it. */
  #withNews(text: string): string {
    const { knownCards, services, sessionId } = this.#parts.context;
    if (!agentUsesProjectWorkspace(services.sessionSettings.getAgentDefinition(sessionId))) return text;
    const news = knownCards.tellNews();
    return news === undefined ? text : `${text}\n\n${news}`;
  }

  #steerWith(prompt: NextPrompt): void {
    this.#prompt = prompt;
    this.#emptyAnswers = 0;
    this.#toolsOff = false;
  }

  /** Nothing when the user was faster with another word. */
  #complete({ answer, title }: FinalAnswer): PiRunOutcome | undefined {
    const { context } = this.#parts;
    const { runId, services } = context;
    if (isRunCancelled(context)) return 'cancelled';
    const completion = {
      runId,
      message: answer,
      detail: services.conversationCopy('agent.run.completed'),
      ...(title !== undefined && { generatedSessionTitle: title }),
    };
    writeMissedOutcomes(runId);
    try {
      if (services.agentRunCompletionService.completeAgentRun(completion)) return 'completed';
    } catch (error) {
      if (services.agentRuns.getStatus(runId) === 'cancelled') return 'cancelled';
      throw error;
    }
    const status = services.agentRuns.getStatus(runId);
    if (status === undefined || status === 'cancelled') return 'cancelled';
    if (status === 'completed') return status;
    if (services.agentInputs.hasQueued(runId)) return undefined;
    throw new Error('Agent Run terminal-state write encountered a concurrency conflict');
  }

  /** Ends after the signal: a budget that is used up is a failure, unless the run was stopped as well. */
  #stopped(): undefined {
    const { context, budget } = this.#parts;
    if (!isRunCancelled(context)) budget.throwIfExceeded();
  }

  async #release(pi: PiSession, unsubscribe?: () => void): Promise<void> {
    try {
      await releasePiSession(pi, unsubscribe);
    } catch (failure) {
      throw quarantinePiSession(this.#parts.context, failure);
    }
  }
}

/** True also once the runtime stops: its record says then that the run goes on later. */
export function isRunCancelled({ runId, signal, services }: PiRunContext): boolean {
  return signal?.aborted === true || services.agentRuns.getStatus(runId) === 'cancelled';
}
