/*
 * Lets a model server that speaks the OpenAI-completions protocol answer the chat. A request is
 * translated into that protocol and sent with streaming on, and the events that come back are read
 * as `AnswerPiece`s, which the gateway writes out in the client's own protocol. Failures before
 * the first piece become a `ModelRefusal` with a status; a stream that ends too early throws
 * `BrokenConnection` while the pieces are being read. The list of models is fetched anew for each
 * catalog and each answer, so nothing is kept between requests.
 */
import { createParser } from 'eventsource-parser';
import { BrokenConnection } from '../http/broken-connection.js';
import { isRecord, textMember } from '../http/service-route.js';
import type { AnswerPiece } from './answer-pieces.js';
import { type ChatRequest, type ChatTurn, parseRecord, records } from './chat-request.js';
import { catalogOf } from './model-catalog.js';
import { type ChatModel, ModelRefusal } from './model-gateway.js';

/** What a server says of a key that is missing or wrong. Passed on, it would be about the user's account with Ambrel. */
const keyRefusals: readonly number[] = [401, 402, 403];

/** The reason in the answer of a server that refuses. */
function reasonIn(answer: string): string {
  // Tries `error.message`, then `error` as a plain string, then the whole answer.
  // `{"error":{"message":"No such key"}}` gives "No such key", and a page that is not JSON is
  // quoted in full.
  const error = parseRecord(answer)?.error;
  return textMember(error, 'message') ?? (typeof error === 'string' ? error : answer);
}

/** Passes chat on to an OpenAI-compatible model server, whose own models stand in the catalog then. */
export function forwardedModel(baseUrl: string, key = process.env.AMBREL_FORWARD_CHAT_KEY): ChatModel {
  const base = baseUrl.replace(/\/+$/, '');
  // An empty key counts as none: no header is sent, rather than a `Bearer` without a value.
  const authorization = key ? { authorization: `Bearer ${key}` } : undefined;
  const request = async (path: string, options?: RequestInit) => {
    try {
      return await fetch(base + path, { ...options, headers: { ...options?.headers, ...authorization } });
    } catch (error) {
      // When a connection fails, Node's `fetch` says only "fetch failed" and keeps the real reason
      // in `cause`, so that is preferred.
      const { message, cause } = error as Error;
      throw new ModelRefusal(503, `The model server at ${base} does not answer: ${cause ?? message}`);
    }
  };
  const listModels = async (): Promise<string[]> => {
    const response = await request('/models');
    // A refusal gives an empty list instead of an error, so a server without this path can still
    // be used for chat.
    const list = response.ok ? parseRecord(await response.text()) : undefined;
    return records(list?.data).flatMap((model) => textMember(model, 'id') ?? []);
  };

  return {
    async catalog() {
      const ids = await listModels();
      // A server that does not list its models still answers, whichever is asked.
      const models =
        ids.length > 0 ? ids.map((id) => ({ id, name: id })) : [{ id: 'default', name: new URL(base).host }];
      return catalogOf(models, 'openai-completions');
    },
    async answer(chat, gone) {
      const models = await listModels();
      // With `own-model` listed, a request for `kimi-k3` goes to `own-model`. If nothing is
      // listed, the name is passed on as the client gave it.
      const model = models.includes(chat.model) ? chat.model : (models[0] ?? chat.model);
      const response = await request('/chat/completions', {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(openAIRequest({ ...chat, model })),
        signal: gone,
      });
      if (!response.ok || !response.body) {
        const { status } = response;
        const words = `The model server at ${base} refused: ${reasonIn(await response.text())}`;
        // Other statuses, such as 429, keep their meaning for the client and pass through
        // unchanged.
        if (!keyRefusals.includes(status)) throw new ModelRefusal(status, words);
        // The application would only say that a service is unavailable. Whoever talks to the agent can read what to do.
        if (chat.stream)
          return [{ text: `${words}\n\nGive it a key with \`AMBREL_FORWARD_CHAT_KEY\`, then start again.` }];
        throw new ModelRefusal(502, words);
      }
      // The generator reads nothing until someone iterates it, so an error in the stream appears
      // there and not in this method.
      return readPieces(response.body);
    },
  };
}

/**
 * Turns stream events into pieces, in the order in which they arrive. Events that are not JSON
 * objects, such as `[DONE]`, yield nothing.
 */
async function* readPieces(body: ReadableStream<Uint8Array>): AsyncGenerator<AnswerPiece> {
  let whole = false;
  let call: unknown;
  for await (const data of readEvents(body)) {
    const [choice] = records(parseRecord(data)?.choices);
    // Either sign is enough, because servers differ in whether they send the final mark. Once set,
    // it stays set for the events that follow.
    whole ||= data === '[DONE]' || Boolean(choice?.finish_reason);
    // Servers use one of two names for the same thing; if both are there, the first wins, so no
    // thought is told twice.
    const thinking = textMember(choice?.delta, 'reasoning_content') ?? textMember(choice?.delta, 'reasoning');
    if (thinking) yield { thinking };
    const text = textMember(choice?.delta, 'content');
    if (text) yield { text };
    for (const delta of isRecord(choice?.delta) ? records(choice.delta.tool_calls) : []) {
      const name = textMember(delta.function, 'name');
      // A call opens when a name comes with a new index. Index 0 with the name `look` yields the
      // call; a later delta with index 0 and only arguments adds to it. A name repeated under the
      // same index opens no second call.
      if (name && delta.index !== call) {
        call = delta.index;
        yield { call: { id: textMember(delta, 'id') ?? `call_${crypto.randomUUID()}`, name } };
      }
      const argumentText = textMember(delta.function, 'arguments');
      if (argumentText) yield { argumentText };
    }
  }
  // Half an answer must not look like a whole one.
  if (!whole) throw new BrokenConnection('The model server broke off');
}

async function* readEvents(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  let events: string[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(data) });
  const decoder = new TextDecoder();
  for await (const chunk of body) {
    // A character may be split between two chunks; `stream: true` holds its first bytes back until
    // the rest arrives.
    parser.feed(decoder.decode(chunk, { stream: true }));
    // `feed` calls `onEvent` before it returns, so the events of this chunk are complete here. The
    // fresh array afterwards keeps them from being yielded again with the next chunk.
    yield* events;
    events = [];
  }
}

/** The request in the words of the OpenAI-completions protocol, whichever one it came in. */
function openAIRequest({ model, system, turns, tools, answerSchema }: ChatRequest): object {
  const format = { type: 'json_schema', json_schema: { name: 'answer', schema: answerSchema } };
  return {
    model,
    stream: true,
    messages: [...(system ? [{ role: 'system', content: system }] : []), ...turns.map(message)],
    ...(tools.length > 0 ? { tools: tools.map((tool) => ({ type: 'function', function: tool })) } : {}),
    ...(answerSchema ? { response_format: format } : {}),
  };
}

function message(turn: ChatTurn): object {
  if (turn.role === 'tool') return { role: 'tool', tool_call_id: turn.callId, content: turn.text };
  if (turn.role === 'user') {
    // Text alone goes as a plain string, the form that the simplest servers also understand; only
    // pictures need the list of parts.
    if (turn.pictures.length === 0) return { role: 'user', content: turn.text };
    const pictures = turn.pictures.map((url) => ({ type: 'image_url', image_url: { url } }));
    return { role: 'user', content: [{ type: 'text', text: turn.text }, ...pictures] };
  }
  const tool_calls = turn.calls.map(({ id, name, arguments: args }) => ({
    id,
    type: 'function',
    function: { name, arguments: JSON.stringify(args) },
  }));
  // A turn that only calls tools has no text, which this protocol writes as `null`.
  return { role: 'assistant', content: turn.text || null, ...(tool_calls.length > 0 ? { tool_calls } : {}) };
}
