/*
 * Turns the parsed body of either chat protocol into one common `ChatRequest`, so that later code
 * need not know which protocol the client spoke. `readChatRequest` picks the branch: an Anthropic
 * message may become several turns, while an OpenAI message becomes one turn or part of the system
 * text. Reading is lenient: a member of the wrong type becomes an empty value or is dropped, and
 * the caller decides whether what remains is enough. `records` and `parseRecord` also serve the
 * code that reads a model server's answers.
 */
import { isRecord, textMember } from '../http/service-route.js';

export type ChatProtocol = 'anthropic-messages' | 'openai-completions';

export interface ToolCall {
  id: string;
  name: string;
  arguments: Record<string, unknown>;
}

/**
 * One step of the conversation. A tool turn points back through `callId` to the `id` of a call in
 * an earlier assistant turn.
 */
export type ChatTurn =
  | {
      role: 'user';
      text: string;
      /** `data:` addresses. */
      pictures: string[];
    }
  | { role: 'assistant'; text: string; calls: ToolCall[] }
  | {
      role: 'tool';
      callId: string;
      text: string;
      /** Left out where the protocol does not say. */
      isError?: boolean;
    };

export interface OfferedTool {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: Record<string, unknown>;
}

/** What a client asks, whichever protocol it speaks. */
export interface ChatRequest {
  model: string;
  /** Whether the answer is to come piece by piece. */
  stream: boolean;
  system: string;
  turns: ChatTurn[];
  tools: OfferedTool[];
  /** The JSON schema that the answer must follow, if one is asked for. */
  answerSchema?: Record<string, unknown>;
}

/**
 * A body that is not an object reads as one without messages, so it gives no turns, and the
 * gateway answers that with 400.
 */
export function readChatRequest(protocol: ChatProtocol, body: unknown): ChatRequest {
  const { messages: list, tools, system, stream, response_format } = isRecord(body) ? body : {};
  const messages = records(list);
  // Only the literal `true` asks for a stream; a missing member or the string "true" gives a whole
  // answer.
  const common = { model: textMember(body, 'model') ?? '', stream: stream === true };
  if (protocol === 'anthropic-messages') {
    return {
      ...common,
      system: textOf(system),
      turns: messages.flatMap(anthropicTurns),
      tools: records(tools).map((tool) => offeredTool(tool, tool.input_schema)),
    };
  }
  const isInstruction = ({ role }: Record<string, unknown>) => role === 'system' || role === 'developer';
  // This protocol keeps its instructions among the messages. They are gathered from wherever they
  // stand, joined by line breaks, and kept out of the turns so that they are not sent twice.
  const instructions = messages.filter(isInstruction);
  const format = isRecord(response_format) ? response_format.json_schema : undefined;
  return {
    ...common,
    system: instructions.map(({ content }) => textOf(content)).join('\n'),
    turns: messages.filter((message) => !isInstruction(message)).map(openAITurn),
    tools: records(tools).map(({ function: tool }) => offeredTool(tool, isRecord(tool) ? tool.parameters : undefined)),
    ...(isRecord(format) && isRecord(format.schema) ? { answerSchema: format.schema } : {}),
  };
}

/** One message of the protocol holds tool results and the user's words side by side. */
function anthropicTurns({ role, content }: Record<string, unknown>): ChatTurn[] {
  // Plain text is wrapped as a single block, so the filters below handle both forms of content
  // alike.
  const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : records(content);
  if (role === 'assistant') {
    const calls = blocks.filter(({ type }) => type === 'tool_use');
    return [
      {
        role,
        text: textOf(blocks),
        calls: calls.map((call) => ({
          id: String(call.id),
          name: String(call.name),
          arguments: isRecord(call.input) ? call.input : {},
        })),
      },
    ];
  }
  const results = blocks.filter(({ type }) => type === 'tool_result');
  // Pictures come from the message itself first, then from inside its tool results, because a tool
  // turn has no place for them. Sources other than base64 are passed over.
  const pictures = [...blocks, ...results.flatMap(({ content: shown }) => records(shown))].flatMap(({ source }) =>
    isRecord(source) && source.type === 'base64' ? [`data:${source.media_type};base64,${source.data}`] : [],
  );
  const texts = blocks.filter(({ type }) => type === 'text').map((part) => textMember(part, 'text') ?? '');
  // Pictures travel on the first user turn. Without this empty text, a message of pictures alone
  // would give no user turn and lose them.
  if (texts.length === 0 && pictures.length > 0) texts.push('');
  // Results go before texts, since they answer the calls of the assistant turn before them. A
  // result for t1 and the text "And now?" give a tool turn, then a user turn.
  return [
    ...results.map(
      ({ tool_use_id, content: shown, is_error }): ChatTurn => ({
        role: 'tool',
        callId: String(tool_use_id),
        text: textOf(shown),
        isError: is_error === true,
      }),
    ),
    // Each text is something that the user has said; the protocol allows no two messages of the user in a row.
    ...texts.map((text, index): ChatTurn => ({ role: 'user', text, pictures: index === 0 ? pictures : [] })),
  ];
}

/**
 * A role other than tool or assistant is read as the user's.
 */
function openAITurn(message: Record<string, unknown>): ChatTurn {
  const text = textOf(message.content);
  if (message.role === 'tool') return { role: 'tool', callId: String(message.tool_call_id), text };
  if (message.role === 'assistant') {
    // Arguments arrive here as JSON text, not as an object. Text that does not parse to an object
    // gives empty arguments, and the call itself is kept.
    const calls = records(message.tool_calls).map((call) => ({
      id: String(call.id),
      name: textMember(call.function, 'name') ?? '',
      arguments: parseRecord(textMember(call.function, 'arguments')) ?? {},
    }));
    return { role: 'assistant', text, calls };
  }
  const pictures = records(message.content).flatMap(({ image_url }) => textMember(image_url, 'url') ?? []);
  return { role: 'user', text, pictures };
}

const offeredTool = (tool: unknown, parameters: unknown): OfferedTool => ({
  name: textMember(tool, 'name') ?? '',
  description: textMember(tool, 'description') ?? '',
  parameters: isRecord(parameters) ? parameters : {},
});

/**
 * Anything but an array counts as empty, and entries that are not objects are dropped, so callers
 * can destructure each entry without a check.
 */
export const records = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** The object in the text, if it holds one. */
export function parseRecord(text: string | undefined): Record<string, unknown> | undefined {
  try {
    // A missing text becomes the empty string, which `JSON.parse` rejects, so it ends in the same
    // `undefined` as broken JSON.
    const value: unknown = JSON.parse(text ?? '');
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** A text, or the texts among the parts. */
const textOf = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : records(content)
        .flatMap((part) => (part.type === 'text' ? [textMember(part, 'text') ?? ''] : []))
        .join('\n');
