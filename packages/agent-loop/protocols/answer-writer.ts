import { AssistantMessageStream } from '../assistant-message-stream.js';
import type { AssistantMessage, TextContent, ThinkingContent, TokenUsage, ToolCallContent } from '../messages.js';
import type { Model } from '../model.js';
import { failMessage, newAssistantMessage } from './assistant-message.js';

/**
 * Grows one assistant message and reports each step. Nothing is reported before the first piece of the answer, so that a
 * call that fails before can be repeated unseen.
 */
export class AnswerWriter {
  readonly stream = new AssistantMessageStream();
  readonly message: AssistantMessage;
  readonly #model: Model;
  #whole = false;
  #cutOff = false;
  #started = false;
  #growing: TextContent | ThinkingContent | undefined;
  /** The arguments so far of the calls that are still open, by their place in the message. */
  readonly #argumentTexts = new Map<number, string>();

  constructor(model: Model) {
    this.#model = model;
    this.message = newAssistantMessage(model);
  }

  text(delta: string): void {
    if (!delta) return;
    const block = this.#growing?.type === 'text' ? this.#growing : this.#startBlock({ type: 'text', text: '' });
    block.text += delta;
    this.stream.push({ type: 'text_delta', index: this.#lastIndex, delta, message: this.message });
  }

  thinking(delta: string): void {
    if (!delta) return;
    const block = this.#thinkingBlock();
    block.thinking += delta;
    this.stream.push({ type: 'thinking_delta', index: this.#lastIndex, delta, message: this.message });
  }

  signThinking(signature: string): void {
    if (!signature) return;
    const block = this.#thinkingBlock();
    block.signature = (block.signature ?? '') + signature;
  }

  redactedThinking(data: string): void {
    this.endBlocks();
    this.#startBlock({ type: 'thinking', thinking: '', signature: data, redacted: true });
    this.endBlocks();
  }

  /** Answers the call's place, under which its arguments follow. */
  startToolCall(id: string, name: string): number {
    this.#endGrowing();
    const index = this.#add({ type: 'toolCall', id: id || `call_${crypto.randomUUID()}`, name, arguments: {} });
    this.#argumentTexts.set(index, '');
    this.stream.push({ type: 'toolcall_start', index, message: this.message });
    return index;
  }

  toolCallArguments(index: number, delta: string): void {
    if (!delta) return;
    this.#argumentTexts.set(index, (this.#argumentTexts.get(index) ?? '') + delta);
    this.stream.push({ type: 'toolcall_delta', index, delta, message: this.message });
  }

  endBlocks(): void {
    this.#endGrowing();
    for (const [index, text] of this.#argumentTexts) {
      const call = this.message.content[index] as ToolCallContent;
      const parsed = parseArguments(text);
      if (parsed) call.arguments = parsed;
      else call.malformedArguments = text;
      this.stream.push({ type: 'toolcall_end', index, message: this.message });
    }
    this.#argumentTexts.clear();
  }

  /** Services count an answer more than once, some with zeros in between: the highest count holds. */
  countTokens(counts: Partial<Record<'input' | 'output' | 'cacheRead' | 'cacheWrite', number | null>>): void {
    const { usage } = this.message;
    const { cost } = this.#model;
    for (const kind of ['input', 'output', 'cacheRead', 'cacheWrite'] as const) {
      usage[kind] = Math.max(usage[kind], counts[kind] ?? 0);
      usage.cost[kind] = (usage[kind] * cost[kind]) / 1_000_000;
    }
    usage.totalTokens = total(usage);
    usage.cost.total = total(usage.cost);
  }

  /** The service has said that the answer is complete, or that its length limit cut it off. */
  end(reason?: 'length'): void {
    this.#whole = true;
    this.#cutOff ||= reason === 'length' && this.#model.compat.supportsFinishReason !== false;
  }

  get whole(): boolean {
    return this.#whole;
  }

  finish(): void {
    this.endBlocks();
    // Some services report an ordinary stop after tool calls, so the content decides.
    const calls = this.message.content.some((part) => part.type === 'toolCall');
    this.message.stopReason = this.#cutOff ? 'length' : calls ? 'toolUse' : 'stop';
    this.#start();
    this.stream.push({ type: 'done', message: this.message });
  }

  fail(error: unknown, signal?: AbortSignal): void {
    const reason = failMessage(this.message, error, signal);
    this.stream.push({ type: 'error', reason, message: this.message });
  }

  get #lastIndex(): number {
    return this.message.content.length - 1;
  }

  #thinkingBlock(): ThinkingContent {
    return this.#growing?.type === 'thinking' ? this.#growing : this.#startBlock({ type: 'thinking', thinking: '' });
  }

  #startBlock<Block extends TextContent | ThinkingContent>(block: Block): Block {
    this.endBlocks();
    this.#growing = block;
    const index = this.#add(block);
    this.stream.push({ type: `${block.type}_start`, index, message: this.message });
    return block;
  }

  #endGrowing(): void {
    if (!this.#growing) return;
    this.stream.push({ type: `${this.#growing.type}_end`, index: this.#lastIndex, message: this.message });
    this.#growing = undefined;
  }

  #add(part: AssistantMessage['content'][number]): number {
    this.#start();
    return this.message.content.push(part) - 1;
  }

  #start(): void {
    if (this.#started) return;
    this.#started = true;
    this.stream.push({ type: 'start', message: this.message });
  }
}

/** A call without arguments may come as an empty text. */
function parseArguments(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = text.trim() ? JSON.parse(text) : {};
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : undefined;
  } catch {
    return undefined;
  }
}

const total = (counts: Omit<TokenUsage, 'totalTokens' | 'cost'>): number =>
  counts.input + counts.output + counts.cacheRead + counts.cacheWrite;
