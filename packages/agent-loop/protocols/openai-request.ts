/*
 * Builds the JSON body of a streaming request in the OpenAI form, where `compat` decides which
 * fields and role names a service gets. The conversation is paired with its tool results and then
 * turned into messages one by one, and a single message may yield none. Images from tool results
 * are held back meanwhile and shown together, so that no user message comes between the results of
 * one turn.
 */
import { type AgentMessage, type AssistantMessage, type ImageContent, messageText, toolCallsOf } from '../messages.js';
import type { Model, ModelContext, StreamOptions } from '../model.js';
import { sendableContent } from './sendable-content.js';
import { thinkingLevelFor } from './thinking-request.js';
import { pairToolResults } from './tool-results.js';

type RequestMessage = Record<string, unknown>;

/** The request body of the OpenAI-completions protocol. */
export function openAIRequest(model: Model, context: ModelContext, options: StreamOptions): Record<string, unknown> {
  const { compat } = model;
  // A service without support gets no effort at all. `off` is left out below too, so it looks the
  // same in the request as no level.
  const effort = compat.supportsReasoningEffort ? thinkingLevelFor(model, options.thinkingLevel) : undefined;
  const systemRole = compat.supportsDeveloperRole && model.reasoning ? 'developer' : 'system';
  return {
    model: model.id,
    [compat.maxTokensField]: options.maxTokens ?? model.maxTokens,
    stream: true,
    stream_options: { include_usage: true },
    ...(compat.supportsStore ? { store: false } : {}),
    ...(effort && effort !== 'off' ? { reasoning_effort: effort } : {}),
    messages: [
      ...(context.systemPrompt.trim() ? [{ role: systemRole, content: context.systemPrompt }] : []),
      ...requestMessages(model, context.messages),
    ],
    ...(context.tools.length > 0
      ? {
          tools: context.tools.map(({ name, description, parameters }) => ({
            type: 'function',
            function: { name, description, parameters },
          })),
          ...(options.toolChoice && { tool_choice: options.toolChoice }),
        }
      : {}),
  };
}

function requestMessages(model: Model, conversation: readonly AgentMessage[]): RequestMessage[] {
  const messages: RequestMessage[] = [];
  // Tool results hold only text here. Their images follow in a user message once all results of the turn stand.
  let images: ImageContent[] = [];
  // Emptying the list makes sure that images are shown once. Two results with an image each,
  // followed by a question, give two tool messages, one user message with the caption and both
  // images, and then the question.
  const showImages = () => {
    if (images.length === 0) return;
    const caption = { type: 'text', text: 'Images from the tool results above:' };
    messages.push({ role: 'user', content: [caption, ...images.map(imagePart)] });
    images = [];
  };
  for (const message of pairToolResults(conversation)) {
    if (message.role === 'toolResult') {
      const parts = sendableContent(message.content, model);
      images.push(...parts.filter((part) => part.type === 'image'));
      const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
      // A result with nothing but images has no text to send, so a placeholder fills the content.
      messages.push({ role: 'tool', tool_call_id: message.toolCallId, content: text || '(no text)' });
      continue;
    }
    // This has to run before the next message is added, or the images would stand after it, away
    // from their results.
    showImages();
    if (message.role === 'assistant') messages.push(...assistantMessage(message, model));
    else messages.push(...userMessage(sendableContent(message.content, model)));
  }
  // A conversation often ends with tool results, and then no later message would bring out their
  // images.
  showImages();
  return messages;
}

function userMessage(parts: ReturnType<typeof sendableContent>): RequestMessage[] {
  if (parts.length === 0) return [];
  // Texts alone are sent as one string. The list form is used only when an image is among the
  // parts.
  if (parts.every((part) => part.type === 'text')) {
    return [{ role: 'user', content: parts.map((part) => part.text).join('\n') }];
  }
  return [{ role: 'user', content: parts.map((part) => (part.type === 'text' ? { ...part } : imagePart(part))) }];
}

const imagePart = ({ mimeType, data }: ImageContent) => ({
  type: 'image_url',
  image_url: { url: `data:${mimeType};base64,${data}` },
});

function assistantMessage(message: AssistantMessage, model: Model): RequestMessage[] {
  const text = messageText(message);
  const calls = toolCallsOf(message).map((call) => ({
    id: call.id,
    type: 'function',
    function: { name: call.name, arguments: JSON.stringify(call.arguments) },
  }));
  // An answer with neither text nor calls is left out, even if it holds thinking.
  if (!text.trim() && calls.length === 0) return [];
  const thinking = message.content.flatMap((part) => (part.type === 'thinking' ? [part.thinking] : [])).join('\n');
  return [
    {
      role: 'assistant',
      content: text || null,
      ...(model.compat.requiresReasoningContentOnAssistantMessages ? { reasoning_content: thinking } : {}),
      ...(calls.length > 0 ? { tool_calls: calls } : {}),
    },
  ];
}
