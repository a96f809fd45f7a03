/*
 * Chooses which rule answers a chat request and turns the result into answer pieces. Pictures and
 * conversations to condense are looked for first, and the general chat rules take whatever is
 * left.
 */
import type { PictureMaker } from '../media/picture-maker.js';
import { answerByRules } from '../rules/chat-rules.js';
import { condense } from '../rules/condense.js';
import { describePicture, judgePicture } from '../rules/judge-picture.js';
import type { ChatPart } from '../service-script.js';
import { piecesOf } from './answer-pieces.js';
import type { ChatRequest } from './chat-request.js';
import { catalogOf } from './model-catalog.js';
import type { ChatModel } from './model-gateway.js';

/** Answers by simple rules, whichever model is asked. */
export const ruleModel = (pictures: PictureMaker): ChatModel => ({
  async catalog(language) {
    const name = language.startsWith('zh') ? '简单规则' : 'Simple rules';
    return catalogOf([{ id: 'simple-rules', name }], 'anthropic-messages');
  },
  answer: async (request) => piecesOf(await answer(request, pictures)),
});

async function answer(request: ChatRequest, pictures: PictureMaker): Promise<ChatPart[]> {
  const last = request.turns.at(-1);
  // An empty conversation ends up here too, as does one whose last turn is a tool result.
  if (last?.role !== 'user' || request.tools.length > 0) return answerByRules(request, pictures);
  const [picture] = last.pictures;
  // Only the first picture counts, and the schema chooses the JSON form without shaping it.
  if (picture && request.answerSchema) return [{ text: JSON.stringify(await judgePicture(picture)) }];
  if (picture) return [{ text: await describePicture(picture) }];
  const summary = condense(last.text);
  // An empty result from `condense` hands the text on to the chat rules.
  return summary ? [{ text: summary }] : answerByRules(request, pictures);
}
