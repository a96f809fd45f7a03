import type { AssistantMessageStream } from '../assistant-message-stream.js';
import type { Model, ModelContext, StreamOptions } from '../model.js';
import type { AnswerWriter } from './answer-writer.js';
import { openAIRequest } from './openai-request.js';
import { streamAnswer } from './stream-answer.js';

/** The members of the protocol's chunks that matter here. */
interface CompletionChunk {
  choices?: {
    delta?: {
      content?: string | null;
      /** Two names are in use for the model's thinking. */
      reasoning_content?: string | null;
      reasoning?: string | null;
      tool_calls?: ToolCallDelta[] | null;
    };
    finish_reason?: string | null;
  }[];
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    prompt_tokens_details?: { cached_tokens?: number | null } | null;
  } | null;
  error?: unknown;
}

interface ToolCallDelta {
  index?: number;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | null };
}

/** One call in the OpenAI-completions protocol, without retries. */
export function streamOpenAICompletions(
  model: Model,
  context: ModelContext,
  options: StreamOptions = {},
): AssistantMessageStream {
  const request = {
    url: `${model.baseUrl.replace(/\/+$/, '')}/chat/completions`,
    headers: options.apiKey ? { authorization: `Bearer ${options.apiKey}` } : ({} as Record<string, string>),
    body: openAIRequest(model, context, options),
  };
  const calls = new ToolCallPlaces();
  return streamAnswer(model, request, options, (chunk, answer) => {
    if (chunk === '[DONE]') answer.end();
    else readChunk(chunk as CompletionChunk, answer, calls);
  });
}

function readChunk(chunk: CompletionChunk, answer: AnswerWriter, calls: ToolCallPlaces): void {
  if (chunk.error) throw new Error(`The model service reported an error: ${JSON.stringify(chunk.error)}`);
  const choice = chunk.choices?.[0];
  answer.thinking(choice?.delta?.reasoning_content ?? choice?.delta?.reasoning ?? '');
  answer.text(choice?.delta?.content ?? '');
  for (const delta of choice?.delta?.tool_calls ?? []) {
    answer.toolCallArguments(calls.placeOf(delta, answer), delta.function?.arguments ?? '');
  }
  if (chunk.usage) {
    // The prompt's count includes what the service still had.
    const cached = chunk.usage.prompt_tokens_details?.cached_tokens ?? 0;
    const input = (chunk.usage.prompt_tokens ?? 0) - cached;
    answer.countTokens({ input, output: chunk.usage.completion_tokens, cacheRead: cached });
  }
  if (choice?.finish_reason === 'content_filter') throw new Error('The model service withheld the answer');
  if (choice?.finish_reason) answer.end(choice.finish_reason === 'length' ? 'length' : undefined);
}

/**
 * Finds the call that a delta belongs to. Services number their calls, but some send no number, or the same one for every
 * call; then a new id begins a new call.
 */
class ToolCallPlaces {
  readonly #calls = new Map<number, { id?: string | null; place: number }>();

  placeOf(delta: ToolCallDelta, answer: AnswerWriter): number {
    const index = delta.index ?? 0;
    const known = this.#calls.get(index);
    if (known && (!delta.id || delta.id === known.id)) return known.place;
    const place = answer.startToolCall(delta.id ?? '', delta.function?.name ?? '');
    this.#calls.set(index, { id: delta.id, place });
    return place;
  }
}
