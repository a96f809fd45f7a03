/*
 * Turns a chat request into the body of a streaming chat completion. The system text, if any,
 * comes first, followed by one message for each turn in the same order. Tools and an answer schema
 * appear in the body only when the request has them.
 */
import type { ChatRequest, ChatTurn } from './chat-request.js';

/** The request in the words of the OpenAI-completions protocol, whichever one it came in. */
export function openAIRequest({ model, system, turns, tools, answerSchema }: ChatRequest): object {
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
    if (turn.pictures.length === 0) return { role: 'user', content: turn.text };
    const pictures = turn.pictures.map((url) => ({ type: 'image_url', image_url: { url } }));
    return { role: 'user', content: [{ type: 'text', text: turn.text }, ...pictures] };
  }
  // The protocol carries arguments as a JSON string inside the JSON, so `{ size: 2 }` goes out as
  // `"{\"size\":2}"`.
  const tool_calls = turn.calls.map(({ id, name, arguments: args }) => ({
    id,
    type: 'function',
    function: { name, arguments: JSON.stringify(args) },
  }));
  // A turn that only calls tools has an empty text, which is sent as null.
  return { role: 'assistant', content: turn.text || null, ...(tool_calls.length > 0 ? { tool_calls } : {}) };
}
