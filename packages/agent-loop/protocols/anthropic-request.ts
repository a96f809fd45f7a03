/*
 * Builds the JSON body of a streaming request from a model, a conversation and the options of one
 * call. Tool results are first paired with their calls, then each message becomes a list of
 * blocks, and neighbours of one role are joined. The cache mark of the conversation goes on once
 * all messages stand, since it belongs on the very last block. Blocks and their lists are built
 * afresh here, so neither joining nor marking changes the caller's messages.
 */
import type { AssistantMessage, ThinkingContent } from '../messages.js';
import type { Model, ModelContext, StreamOptions } from '../model.js';
import { sendableContent } from './sendable-content.js';
import { thinkingBudget, thinkingLevelFor } from './thinking-request.js';
import { pairToolResults } from './tool-results.js';

type Block = Record<string, unknown>;

const smallestThinkingBudget = 1_024;

/** The request body of the Anthropic-messages protocol. */
export function anthropicRequest(model: Model, context: ModelContext, options: StreamOptions): Record<string, unknown> {
  const maxTokens = options.maxTokens ?? model.maxTokens;
  const cache = { type: 'ephemeral', ...(model.compat.supportsLongCacheRetention ? { ttl: '1h' } : {}) };
  const messages = anthropicMessages(model, context);
  // The service keeps what stands before a mark: the instructions for all turns, the conversation so far for the next one.
  const lastBlock = messages.at(-1)?.content.at(-1);
  if (lastBlock) lastBlock.cache_control = cache;
  return {
    model: model.id,
    max_tokens: maxTokens,
    stream: true,
    ...(context.systemPrompt.trim()
      ? { system: [{ type: 'text', text: context.systemPrompt, cache_control: cache }] }
      : {}),
    messages,
    ...(context.tools.length > 0
      ? {
          tools: context.tools.map((tool) => ({ ...named(tool), input_schema: tool.parameters })),
          ...(options.toolChoice && { tool_choice: { type: options.toolChoice } }),
        }
      : {}),
    ...thinking(model, options, maxTokens),
  };
}

const named = ({ name, description }: { name: string; description: string }) => ({ name, description });

function anthropicMessages(model: Model, context: ModelContext) {
  const messages: { role: 'user' | 'assistant'; content: Block[] }[] = [];
  // Roles must alternate, so neighbours of one role become one message.
  const add = (role: 'user' | 'assistant', blocks: Block[]) => {
    const last = messages.at(-1);
    // An empty list adds nothing and opens no message. A user message, an answer that yields no
    // blocks and another user message therefore end up as one user message.
    if (last?.role === role) last.content.push(...blocks);
    else if (blocks.length > 0) messages.push({ role, content: blocks });
  };
  for (const message of pairToolResults(context.messages)) {
    if (message.role === 'assistant') add('assistant', assistantBlocks(message, model));
    else if (message.role === 'user') add('user', sendableContent(message.content, model).map(contentBlock));
    else
      add('user', [
        {
          type: 'tool_result',
          tool_use_id: callId(message.toolCallId),
          content: sendableContent(message.content, model).map(contentBlock),
          is_error: message.isError,
        },
      ]);
  }
  return messages;
}

/**
 * Two cases are enough, because `sendableContent` has already dropped blank texts and put a text
 * in place of each image the model cannot take.
 */
function contentBlock(part: ReturnType<typeof sendableContent>[number]): Block {
  if (part.type === 'text') return { type: 'text', text: part.text };
  return { type: 'image', source: { type: 'base64', media_type: part.mimeType, data: part.data } };
}

function assistantBlocks(message: AssistantMessage, model: Model): Block[] {
  // Signed thinking is good only for the model that signed it.
  const ownThinking = message.model === model.id && message.provider === model.provider && message.api === model.api;
  const blocks = message.content.flatMap((part): Block[] => {
    if (part.type === 'thinking') return ownThinking ? thinkingBlocks(part, model) : [];
    if (part.type === 'toolCall') {
      // The id goes through `callId` here and in the `tool_result`, so both sides change alike:
      // `call|1` becomes `call_1` in each and the pair still matches.
      return [{ type: 'tool_use', id: callId(part.id), name: part.name, input: part.arguments }];
    }
    return part.type === 'text' && part.text.trim() ? [{ type: 'text', text: part.text }] : [];
  });
  // An answer of thinking alone is refused.
  return blocks.some((block) => block.type === 'text' || block.type === 'tool_use') ? blocks : [];
}

function thinkingBlocks({ thinking, signature, redacted }: ThinkingContent, model: Model): Block[] {
  // For redacted thinking the `signature` field holds the data to send back, and the readable text
  // is left out.
  if (redacted) return [{ type: 'redacted_thinking', data: signature }];
  const takesUnsigned = model.compat.allowEmptySignature || model.compat.requiresReasoningContentOnAssistantMessages;
  return signature || takesUnsigned ? [{ type: 'thinking', thinking, signature: signature ?? '' }] : [];
}

/** Other protocols allow more characters in the id of a call. */
const callId = (id: string): string => id.replace(/[^\w-]/g, '_');

/**
 * No level gives no field at all, while `off` disables thinking expressly. Adaptive models get the
 * level as an effort and no budget. For the others a budget of 1,000 is below the smallest and
 * sends no field, while 2,000 is sent as it is.
 */
function thinking(model: Model, options: StreamOptions, maxTokens: number): Record<string, unknown> {
  const level = thinkingLevelFor(model, options.thinkingLevel);
  if (!level) return {};
  if (level === 'off') return { thinking: { type: 'disabled' } };
  if (model.compat.forceAdaptiveThinking) return { thinking: { type: 'adaptive' }, output_config: { effort: level } };
  const budget = thinkingBudget(level, options, maxTokens);
  return budget < smallestThinkingBudget ? {} : { thinking: { type: 'enabled', budget_tokens: budget } };
}
