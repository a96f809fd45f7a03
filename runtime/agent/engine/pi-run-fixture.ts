/*
 * Lets tests drive agent runs with scripted model replies while the services work on a real
 * database. `openPiRuns` creates one project, and its `createContext` makes a new run with a
 * waiting task on each call. The factory from `answering` opens a `ScriptedSession` whose prompts
 * take their replies from a shared queue. Sessions and published activities are collected in
 * arrays, so that a test can check afterwards what was said and reported.
 */
import { vi } from 'vitest';
import type { AgentMessage, AgentSession, AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { KnownCards } from '../tools/known-cards.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { answer } from '../transcripts/transcript-fixture.js';
import type { PiSession } from './pi-session-cleanup.js';
import { keepUnheardTask } from './unheard-task.js';

/** What the model does when it is told something: it answers in words, or in a whole message. */
export type Reply = (text: string, session: ScriptedSession) => unknown;

/** A session without a loop: each prompt has one reply. */
export class ScriptedSession implements AgentSession {
  /**
   * Only replies get in here; a prompt is noted in `heard` instead.
   */
  readonly messages: AgentMessage[] = [];
  /** The prompts, and the tools with which each of them came. */
  readonly heard: { text: string; toolNames: string[] }[] = [];
  hasUnheardText = false;
  /**
   * Takes no text in: what is steered shows up in the calls of this mock, not in `heard`.
   */
  readonly steer = vi.fn(async () => false);
  /**
   * Does not settle a prompt that is still waiting for its reply. A test that stops a run has to
   * let the reply end by itself.
   */
  readonly abort = vi.fn(async () => {});
  readonly dispose = vi.fn(async () => {});
  readonly #listeners = new Set<(event: AgentSessionEvent) => void>();
  readonly #reply: Reply;
  #toolNames = ['look'];

  constructor(reply: Reply) {
    this.#reply = reply;
  }

  async prompt(text: string): Promise<void> {
    // The list of names is kept by reference. That works because `setActiveToolNames` puts another
    // array in its place, so earlier entries keep the tools of their time.
    this.heard.push({ text, toolNames: this.#toolNames });
    this.emit({ type: 'turn_start' });
    // Called before `prompt` first yields, so the reply function has already begun when the caller
    // gets the promise. If it throws, the prompt rejects and no message is added.
    const reply = await this.#reply(text, this);
    this.messages.push(typeof reply === 'string' ? answer(reply) : (reply as AgentMessage));
  }

  emit(event: AgentSessionEvent): void {
    for (const hear of this.#listeners) hear(event);
  }

  subscribe(listener: (event: AgentSessionEvent) => void): () => void {
    // A set: a listener that subscribes twice hears each event once, and is gone after the first
    // unsubscribe.
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  activeToolNames(): string[] {
    return this.#toolNames;
  }

  setActiveToolNames(names: string[]): void {
    this.#toolNames = names;
  }

  lastAssistantText(): string | undefined {
    // Takes the last message without looking at its role. Before the first reply there is none,
    // and the result is undefined.
    const content = this.messages.at(-1)?.content;
    return Array.isArray(content) ? content.map((part) => ('text' in part ? part.text : '')).join('') : content;
  }
}

/** For tests: conversations with runs on a real database, and a model that follows a script. */
export function openPiRuns() {
  const { services, database, folder } = openWiredServices();
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Project');
  const activities: AgentActivity[] = [];
  const createContext = (run: Partial<PiRunContext> = {}): PiRunContext => {
    const conversation = run.sessionId ?? sessionId;
    const runId = services.agentRunCreation.create({ sessionId: conversation, title: 'Run', kernel: 'pi' });
    keepUnheardTask(runId, { userText: 'Draw a cat', message: 'Draw a cat' }, services);
    // `run` is spread last, so a test can replace any of these fields. The cast covers the fields
    // that are not set here; they are undefined when read.
    return {
      services,
      runId,
      sessionId: conversation,
      vevaviId,
      knownCards: new KnownCards(services, vevaviId),
      approvalRuntime: { request: async () => ({ approvalId: 'approval' }), complete: () => {} },
      notifySnapshot: () => {},
      notify: () => {},
      publishLifecycleActivity: ({ activity }) => void activities.push(activity),
      ...run,
    } as Partial<PiRunContext> as PiRunContext;
  };
  const sessions: ScriptedSession[] = [];
  return {
    services,
    database,
    folder,
    sessionId,
    vevaviId,
    sessions,
    activities,
    createContext,
    /** Opens sessions that answer with these replies, one after another. */
    answering(...replies: Reply[]) {
      return async (_context: PiRunContext, held: Partial<PiSession> = {}): Promise<PiSession> => {
        const session = new ScriptedSession((text, self) => {
          // The queue belongs to the factory, not to the session: with two replies, a second
          // session goes on with the second one if the first has used one.
          const reply = replies.shift();
          // An unexpected extra prompt rejects with this error instead of hanging.
          if (!reply) throw new Error('The script has no further reply');
          return reply(text, self);
        });
        sessions.push(session);
        return { session, ...held };
      };
    },
    run: (runId: string) => services.agentRunReads.get(runId)!,
    // Ordered by when the sessions were opened, then by prompt within each session.
    heard: () => sessions.flatMap((session) => session.heard.map(({ text }) => text)),
    input: (runId: string, userText: string) =>
      services.agentInputs.queue({ runId, sessionId: services.agentRunReads.get(runId)!.sessionId, userText }),
    anotherConversation: () => services.sessionNavigation.createSiblingSession(sessionId),
  };
}
