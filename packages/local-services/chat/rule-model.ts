import { answerByRules } from '../rules/chat-rules.js';
import { piecesOf } from './answer-pieces.js';
import { localCatalog } from './model-catalog.js';
import type { ChatModel } from './model-gateway.js';

/** Answers by simple rules, whichever model is asked. */
export const ruleModel: ChatModel = {
  catalog: async () => localCatalog,
  answer: async (request) => piecesOf(answerByRules(request)),
};
