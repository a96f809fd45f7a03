import { type AgentMessage, toolCallsOf } from './messages.js';
import type { ModelContext } from './model.js';
import { type ModelView, viewedMessages } from './model-view.js';

const tokensPerImage = 1_500;

/** About four Latin letters make a token, but other scripts take one for each character. */
export function estimateTokens(text: string): number {
  let wide = 0;
  for (let index = 0; index < text.length; index += 1) if (text.charCodeAt(index) > 0x2ff) wide += 1;
  return Math.ceil((text.length - wide) / 4) + wide;
}

export function estimateMessageTokens(message: AgentMessage): number {
  if (typeof message.content === 'string') return estimateTokens(message.content);
  const calls = toolCallsOf(message).map((call) => estimateTokens(JSON.stringify(call.arguments)));
  const parts = message.content.map((part) => {
    if (part.type === 'text') return estimateTokens(part.text);
    if (part.type === 'thinking') return estimateTokens(part.thinking);
    return part.type === 'image' ? tokensPerImage : 0;
  });
  return sum(calls) + sum(parts);
}

/** The size of the next request: what the service counted last, and an estimate of what came since. */
export function estimateContextTokens(view: ModelView, context: Omit<ModelContext, 'messages'>): number {
  const messages = view.messages.map((entry) => entry.message);
  const counted = messages.findLastIndex(
    // Counts from before the summary speak of a longer conversation.
    (message, index) => index >= view.keptCount && message.role === 'assistant' && message.usage.totalTokens > 0,
  );
  const last = messages[counted];
  if (last?.role === 'assistant') {
    return last.usage.totalTokens + sum(messages.slice(counted + 1).map(estimateMessageTokens));
  }
  return estimateInstructionTokens(context) + sum(viewedMessages(view).map(estimateMessageTokens));
}

export function estimateInstructionTokens({ systemPrompt, tools }: Omit<ModelContext, 'messages'>): number {
  return estimateTokens(systemPrompt) + estimateTokens(JSON.stringify(tools));
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
