import type { ChatRequest } from '../chat/chat-request.js';
import type { ChatPart } from '../service-script.js';

export function answerByRules(_request: ChatRequest): ChatPart[] {
  return [{ text: 'Hello!' }];
}
