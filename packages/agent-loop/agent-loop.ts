import type { AgentSessionEvent } from './agent-session.js';
import type { AgentTool } from './agent-tool.js';
import { callModel, type ModelCaller, type ModelCallObserver } from './call-model.js';
import { planCompaction, summariseEarlierMessages } from './compaction.js';
import { estimateContextTokens, estimateInstructionTokens } from './context-size.js';
import { errorText } from './error-text.js';
import { type AgentMessage, type AssistantMessage, toolCallsOf } from './messages.js';
import type { StreamOptions } from './model.js';
import { type ModelView, modelView, viewedMessages } from './model-view.js';
import { withResultsInReach } from './results-in-reach.js';
import type { SessionManager } from './session-manager.js';
import { withoutOldImages } from './without-old-images.js';

export interface AgentLoopOptions extends ModelCaller {
  cwd: string;
  systemPrompt: string;
  thinking: Pick<StreamOptions, 'thinkingLevel' | 'thinkingBudgets'>;
  session: SessionManager;
  taskBeganAt: number;
  /** Asked before every model call, because the active tools may change while the agent works. */
  activeTools(): AgentTool[];
  /** All tools, also those that may not be called now. */
  knownTools(): AgentTool[];
  emit(event: AgentSessionEvent): void;
  /** Called when the loop takes no more steering. */
  onEnd(): void;
  isStoppedForGood(): boolean;
}

const smallestAnswerTokens = 1_024;
const tooLongForModel =
  /\b413\b|input_too_long|prompt is too long|too many tokens|token limit|maximum context|context[ _](?:window|length)/i;

/** One prompt's way through the model and its tools: turns until an answer asks for no tool and no steering waits. */
export class AgentLoop {
  readonly #options: AgentLoopOptions;
  #compactionFailed = false;
  #mayCallTools = true;
  /** What the results of one answer may take of the room that instructions and the next answer leave. */
  #resultShare = 2 / 3;

  constructor(options: AgentLoopOptions) {
    this.#options = options;
  }

  async run(): Promise<void> {
    for (let working = true; working; ) working = await this.#turn();
  }

  /** Answers whether the agent has more to do. */
  async #turn(): Promise<boolean> {
    const { session, signal, abandoned, emit, cwd, model, isStoppedForGood } = this.#options;
    if (signal.aborted) return this.#end();
    emit({ type: 'turn_start' });
    const tools = this.#options.activeTools();
    const answer = await this.#answer(tools);
    this.#record(answer);
    if (answer.stopReason === 'error' || answer.stopReason === 'aborted') return this.#end();

    const calls = toolCallsOf(answer);
    const record = (message: AgentMessage) => this.#record(message);
    if (calls.length > 0) {
      // Loaded with the first call: its check of arguments would hold up the start of the process.
      const { executeToolCalls } = await import('./tool-execution.js');
      const run = { tools, context: { cwd, model, calls }, signal, abandoned, isStoppedForGood, record, emit };
      await executeToolCalls(calls, run);
    }
    if (signal.aborted) return this.#end();
    const steering = session.deliverSteering();
    for (const message of steering) emit({ type: 'message_end', message });
    return calls.length > 0 || steering.length > 0 || this.#end();
  }

  /** Said at once, not when the caller hears of the end: a text accepted in between would wait for the next prompt. */
  #end(): false {
    this.#options.onEnd();
    return false;
  }

  /** Writes a message to the disk before anybody hears of it, and before a tool runs. */
  #record(message: AgentMessage): void {
    this.#options.session.appendMessage(message);
    this.#options.emit({ type: 'message_end', message });
  }

  async #answer(tools: readonly AgentTool[]): Promise<AssistantMessage> {
    const { model } = this.#options;
    // A history with calls is refused by some services unless their tools are described, also when none may be called.
    const offered = (tools.length > 0 ? tools : this.#options.knownTools()).map(describeTool);
    this.#mayCallTools = tools.length > 0;
    if (this.#contextTokens(offered) > model.contextWindow - this.#reserve) await this.#compact(offered);

    const answer = await this.#callModel(offered);
    // The service's limit may be lower than what is known of the model. What was shown once must not be answered anew.
    const isUnseen = answer.stopReason === 'error' && answer.content.length === 0;
    const refused = isUnseen && tooLongForModel.test(answer.errorMessage ?? '');
    if (!refused) return answer;
    const tokens = this.#contextTokens(offered);
    this.#resultShare /= 4;
    const isShorter = this.#contextTokens(offered) < tokens;
    return (await this.#compact(offered)) || isShorter ? this.#callModel(offered) : answer;
  }

  async #callModel(tools: ReturnType<typeof describeTool>[]): Promise<AssistantMessage> {
    const { model, systemPrompt, thinking, emit } = this.#options;
    const observer: ModelCallObserver = {
      onUpdate: (update) => emit({ type: 'message_update', message: update.message, update }),
      onRetryStart: (retry) => emit({ type: 'auto_retry_start', ...retry }),
      onRetryEnd: (end) => emit({ type: 'auto_retry_end', ...end }),
    };
    // Question and answer share the model's window.
    const room = model.contextWindow - this.#contextTokens(tools);
    const maxTokens = Math.min(model.maxTokens, Math.max(smallestAnswerTokens, Math.floor(room)));
    const messages = withoutOldImages(viewedMessages(this.#view(tools)));
    const answer = await callModel(
      this.#options,
      { systemPrompt, messages, tools },
      { maxTokens, ...thinking, ...(!this.#mayCallTools && { toolChoice: 'none' as const }) },
      observer,
    );
    this.#renameRepeatedCalls(answer);
    return answer;
  }

  #contextTokens(tools: ReturnType<typeof describeTool>[]): number {
    const { systemPrompt } = this.#options;
    return estimateContextTokens(this.#view(tools), { systemPrompt, tools });
  }

  /** What the model is to read next. */
  #view(tools: ReturnType<typeof describeTool>[]): ModelView {
    const { session, systemPrompt, model } = this.#options;
    const room = model.contextWindow - this.#reserve - estimateInstructionTokens({ systemPrompt, tools });
    return withResultsInReach(modelView(session.activeBranch()), Math.max(0, room) * this.#resultShare);
  }

  /** Room for the next answer. */
  get #reserve(): number {
    const { model, settings } = this.#options;
    return Math.min(settings.compaction.reserveTokens, model.contextWindow / 4);
  }

  /** A conversation that cannot be condensed goes on as it is; the model's answer tells what is wrong. */
  async #compact(tools: ReturnType<typeof describeTool>[]): Promise<boolean> {
    const { session, settings, emit, taskBeganAt } = this.#options;
    if (!settings.compaction.enabled || this.#compactionFailed) return false;
    const plan = planCompaction(this.#view(tools), this.#options, taskBeganAt);
    if (!plan) return false;
    const tokensBefore = this.#contextTokens(tools);
    emit({ type: 'compaction_start' });
    try {
      const summary = await summariseEarlierMessages(plan, this.#options);
      const { firstKeptEntryId, keptWordIds } = plan;
      session.appendCompaction({ summary, firstKeptEntryId, keptWordIds, tokensBefore });
    } catch (error) {
      this.#compactionFailed = true;
      emit({ type: 'compaction_end', errorMessage: errorText(error) });
      return false;
    }
    emit({ type: 'compaction_end' });
    return true;
  }

  /** Effects are recorded under the id of their call, but some services number the calls of each answer anew. */
  #renameRepeatedCalls(answer: AssistantMessage): void {
    const calls = toolCallsOf(answer);
    if (calls.length === 0) return;
    const entries = this.#options.session.entries();
    const used = new Set(
      entries.flatMap((entry) => (entry.type === 'message' ? toolCallsOf(entry.message).map((call) => call.id) : [])),
    );
    for (const call of calls) {
      if (used.has(call.id)) call.id = `call_${crypto.randomUUID()}`;
      used.add(call.id);
    }
  }
}

/** What the model is told of a tool. */
function describeTool({ name, description, promptGuidelines = [], parameters }: AgentTool) {
  const guidelines = promptGuidelines.map((guideline) => `\n- ${guideline}`).join('');
  return { name, description: description + guidelines, parameters };
}
