import { AgentLoop } from './agent-loop.js';
import type { AgentTool, AgentToolResult } from './agent-tool.js';
import type { AssistantStreamEvent } from './assistant-message-stream.js';
import { systemPromptAtStart } from './extension.js';
import type { LoopSettings } from './loop-settings.js';
import { type AgentMessage, type AssistantMessage, messageText, type UserMessage } from './messages.js';
import type { Model, ThinkingBudgets, ThinkingLevel } from './model.js';
import type { ModelRuntime } from './model-runtime.js';
import { PromptRun } from './prompt-run.js';
import type { ResourceLoader } from './resource-loader.js';
import type { SessionManager } from './session-manager.js';
import { settleWithin } from './settle-within.js';

export type AgentSessionEvent =
  | { type: 'turn_start' }
  | { type: 'message_update'; message: AssistantMessage; update: AssistantStreamEvent }
  | { type: 'message_end'; message: AgentMessage }
  | { type: 'tool_execution_start'; toolCallId: string; toolName: string; args: unknown }
  | {
      type: 'tool_execution_update';
      toolCallId: string;
      toolName: string;
      args: unknown;
      partialResult: AgentToolResult;
    }
  | { type: 'tool_execution_end'; toolCallId: string; toolName: string; result: AgentToolResult; isError: boolean }
  | { type: 'auto_retry_start'; attempt: number; maxAttempts: number; delayMs: number; errorMessage: string }
  | { type: 'auto_retry_end'; success: boolean; attempt: number; finalError?: string }
  | { type: 'compaction_start' }
  | { type: 'compaction_end'; errorMessage?: string };

export interface AgentSessionOptions {
  cwd: string;
  modelRuntime: ModelRuntime;
  model: Model;
  thinkingLevel?: ThinkingLevel;
  thinkingBudgets?: ThinkingBudgets;
  /** Active names. A name that neither `customTools` nor an extension supplies offers nothing. */
  tools: string[];
  customTools: AgentTool[];
  resourceLoader: ResourceLoader;
  sessionManager: SessionManager;
  settings: LoopSettings;
  /** When the user has begun the task on which the agent works, in epoch milliseconds; by default with each prompt. */
  taskBeganAt?: number;
  /**
   * Asked after an abort: whether the user has stopped the agent, so that nobody goes on from there. Then the transcript says
   * so of each open call, and what the agent has not heard by then is set aside.
   */
  isStoppedForGood?(): boolean;
}

export interface AgentSession {
  /** The messages of the active branch, also those that the model reads only as a summary by now. */
  readonly messages: readonly AgentMessage[];
  subscribe(listener: (event: AgentSessionEvent) => void): () => void;
  /**
   * Settles when the loop stops. A failed or aborted model call ends it with that stop reason, not with a rejection. Once
   * this returns, the text is on disk; when it cannot be written it throws at once, so that the caller can keep it.
   */
  prompt(text: string): Promise<void>;
  /**
   * True: the text is on disk and enters before the next model call, for which the loop goes on if need be; after an abort
   * it enters with the next prompt, unless the user has stopped the agent. False: no loop takes it. Throws at once like `prompt`.
   */
  steer(text: string): Promise<boolean>;
  /** Whether the model is still to hear what was steered. */
  readonly hasUnheardText: boolean;
  /** Settles when the loop has stopped. */
  abort(): Promise<void>;
  activeToolNames(): string[];
  setActiveToolNames(names: string[]): void;
  /** The text of the last answer; empty when that answer has none. */
  lastAssistantText(): string | undefined;
  dispose(): Promise<void>;
}

export async function createAgentSession(options: AgentSessionOptions): Promise<AgentSession> {
  return new LoopSession(options);
}

class LoopSession implements AgentSession {
  readonly #options: AgentSessionOptions;
  readonly #listeners = new Set<(event: AgentSessionEvent) => void>();
  #toolNames: string[];
  #run: PromptRun | undefined;
  #disposed = false;

  constructor(options: AgentSessionOptions) {
    this.#options = options;
    this.#toolNames = [...options.tools];
  }

  get messages(): readonly AgentMessage[] {
    const branch = this.#options.sessionManager.activeBranch();
    return branch.flatMap((entry) => (entry.type === 'message' ? [entry.message] : []));
  }

  subscribe(listener: (event: AgentSessionEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  prompt(text: string): Promise<void> {
    if (this.#disposed) throw new Error('The agent session is closed');
    if (this.#run) throw new Error('The agent is still answering; steer it, or wait for its answer');
    const { sessionManager } = this.#options;
    // Texts that an earlier loop took and could not deliver any more come first.
    const earlier = sessionManager.deliverSteering();
    const question = userMessage(text);
    sessionManager.appendMessage(question);
    return this.#answer(text, [...earlier, question]);
  }

  async #answer(text: string, messages: readonly UserMessage[]): Promise<void> {
    const run = new PromptRun();
    this.#run = run;
    let isAborted = false;
    try {
      await this.#work(text, messages, run);
    } catch (error) {
      // What fails after an abort fails because of it.
      if (!run.signal.aborted) throw error;
    } finally {
      isAborted = run.signal.aborted;
      this.#run = undefined;
      run.end();
    }
    if (isAborted && this.#isStoppedForGood()) this.#options.sessionManager.withdrawSteering();
  }

  steer(text: string): Promise<boolean> {
    const isHeard = this.#run?.takesSteering === true;
    if (isHeard) this.#options.sessionManager.appendSteering(userMessage(text));
    return Promise.resolve(isHeard);
  }

  get hasUnheardText(): boolean {
    return this.#options.sessionManager.hasWaitingSteering();
  }

  async abort(): Promise<void> {
    await this.#run?.abort();
  }

  activeToolNames(): string[] {
    return [...this.#toolNames];
  }

  setActiveToolNames(names: string[]): void {
    this.#toolNames = [...names];
  }

  lastAssistantText(): string | undefined {
    const last = this.messages.findLast((message) => message.role === 'assistant');
    return last && messageText(last);
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    await this.abort();
    this.#listeners.clear();
  }

  async #work(text: string, messages: readonly UserMessage[], run: PromptRun): Promise<void> {
    const { cwd, model, settings, thinkingLevel, thinkingBudgets } = this.#options;
    const { sessionManager: session, resourceLoader, modelRuntime: models } = this.#options;
    const emit = (event: AgentSessionEvent) => {
      for (const listener of this.#listeners) listener(event);
    };
    for (const message of messages) emit({ type: 'message_end', message });

    const { signal, abandoned } = run;
    const starting = systemPromptAtStart(resourceLoader.extensions, text, resourceLoader.systemPrompt);
    const systemPrompt = await settleWithin(starting, { signal });
    const thinking = { thinkingLevel, thinkingBudgets };
    const activeTools = () => this.#toolsNamed(this.#toolNames);
    const knownTools = () => this.#toolsNamed(this.#options.tools);
    const onEnd = () => run.closeSteering();
    const caller = { models, model, settings, signal, abandoned };
    const isStoppedForGood = () => this.#isStoppedForGood();
    const taskBeganAt = this.#options.taskBeganAt ?? messages[0]!.timestamp;
    const agent = {
      ...caller,
      taskBeganAt,
      cwd,
      systemPrompt,
      thinking,
      session,
      activeTools,
      knownTools,
      emit,
      onEnd,
      isStoppedForGood,
    };
    await new AgentLoop(agent).run();
  }

  #isStoppedForGood(): boolean {
    return this.#options.isStoppedForGood?.() ?? false;
  }

  #toolsNamed(names: readonly string[]): AgentTool[] {
    const { resourceLoader, customTools } = this.#options;
    const supplied = new Map(resourceLoader.extensions.flatMap(({ tools }) => [...tools]));
    for (const tool of customTools) supplied.set(tool.name, tool);
    return [...new Set(names)].flatMap((name) => supplied.get(name) ?? []);
  }
}

const userMessage = (content: string): UserMessage => ({ role: 'user', content, timestamp: Date.now() });
