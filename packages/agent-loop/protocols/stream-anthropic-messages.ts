/*
 * Builds one request in Anthropic's messages format and hands it to `streamAnswer` with a callback
 * that turns each event into calls on the answer writer. The only state between events is `call`,
 * the place of the tool call being streamed: `readEvent` takes it and answers its next value. It
 * is set when a `tool_use` block starts, survives the deltas and is dropped when the block stops,
 * so pieces of arguments reach the right call. Reported errors and refusals leave the callback as
 * exceptions.
 */
import type { AssistantMessageStream } from '../assistant-message-stream.js';
import type { Model, ModelContext, StreamOptions } from '../model.js';
import type { AnswerWriter } from './answer-writer.js';
import { anthropicRequest } from './anthropic-request.js';
import { streamAnswer } from './stream-answer.js';

interface AnthropicUsage {
  input_tokens?: number | null;
  output_tokens?: number | null;
  cache_read_input_tokens?: number | null;
  cache_creation_input_tokens?: number | null;
}

/** The events of the protocol that matter here. */
interface AnthropicEvent {
  type?: string;
  message?: { usage?: AnthropicUsage };
  usage?: AnthropicUsage;
  content_block?: { type: string; id?: string; name?: string; text?: string; thinking?: string; data?: string };
  delta?: {
    type?: string;
    text?: string;
    thinking?: string;
    signature?: string;
    partial_json?: string;
    stop_reason?: string | null;
  };
  error?: unknown;
}

/** One call in the Anthropic-messages protocol, without retries. */
export function streamAnthropicMessages(
  model: Model,
  context: ModelContext,
  options: StreamOptions = {},
): AssistantMessageStream {
  const request = {
    url: `${model.baseUrl.replace(/\/+$/, '')}/v1/messages`,
    headers: {
      'anthropic-version': '2023-06-01',
      ...(options.apiKey ? { 'x-api-key': options.apiKey } : {}),
    },
    body: anthropicRequest(model, context, options),
  };
  // Belongs to this one request, so answers streamed at the same time cannot mix up their tool
  // calls.
  let call: number | undefined;
  return streamAnswer(model, request, options, (event, answer) => {
    call = readEvent(event as AnthropicEvent, answer, call);
  });
}

/** Answers the place of the tool call whose arguments may follow. */
function readEvent(event: AnthropicEvent, answer: AnswerWriter, call: number | undefined): number | undefined {
  switch (event.type) {
    case 'message_start':
      countTokens(event.message?.usage, answer);
      return undefined;
    case 'content_block_start':
      return startBlock(event.content_block, answer);
    case 'content_block_delta':
      answer.text(event.delta?.text ?? '');
      answer.thinking(event.delta?.thinking ?? '');
      answer.signThinking(event.delta?.signature ?? '');
      // Compared with `undefined` because a place is a number, and 0 would fail a plain truth
      // test.
      if (call !== undefined) answer.toolCallArguments(call, event.delta?.partial_json ?? '');
      return call;
    case 'content_block_stop':
      answer.endBlocks();
      return undefined;
    case 'message_delta':
      countTokens(event.usage, answer);
      endMessage(event.delta?.stop_reason, answer);
      return undefined;
    case 'message_stop':
      answer.end();
      return undefined;
    case 'error':
      throw new Error(`The model service reported an error: ${JSON.stringify(event.error ?? event)}`);
    default:
      // An event of another type, such as a ping between two pieces of arguments, must not close
      // the open call.
      return call;
  }
}

function startBlock(block: AnthropicEvent['content_block'], answer: AnswerWriter): number | undefined {
  // The arguments are not read here: they follow as `partial_json` deltas, for which the place is
  // answered.
  if (block?.type === 'tool_use') return answer.startToolCall(block.id ?? '', block.name ?? '');
  if (block?.type === 'redacted_thinking') answer.redactedThinking(block.data ?? '');
  answer.text(block?.text ?? '');
  answer.thinking(block?.thinking ?? '');
  return undefined;
}

function endMessage(reason: string | null | undefined, answer: AnswerWriter): void {
  // Without a reason the answer stays open, and `message_stop` ends it.
  if (!reason) return;
  if (reason === 'refusal') throw new Error('The model refused to answer');
  answer.end(reason === 'max_tokens' || reason === 'model_context_window_exceeded' ? 'length' : undefined);
}

/**
 * Runs at `message_start` and again at `message_delta`. A count that the event lacks is passed on
 * as `undefined` or null, not as 0.
 */
function countTokens(usage: AnthropicUsage | undefined, answer: AnswerWriter): void {
  answer.countTokens({
    input: usage?.input_tokens,
    output: usage?.output_tokens,
    cacheRead: usage?.cache_read_input_tokens,
    cacheWrite: usage?.cache_creation_input_tokens,
  });
}
