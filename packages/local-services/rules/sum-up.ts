import { records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { CardInput } from './application-blocks.js';
import { firstWords, madeCards } from './card-text.js';
import type { Language } from './languages/english.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

const longestSentence = 200;
/** More lines nobody reads. */
const mostCards = 40;

type Described = Pick<CardInput, 'nodeId' | 'title' | 'description'>;

/** "Analyze this canvas" means all of it, although its newest card is still selected. */
const wholeCanvas = /\b(?:canvas|vevavi|leinwand|canevas|lienzo)\b|画布|キャンバス/i;

/** Says in a line each what the selected cards hold, or else all of them, on a card of its own if that was asked for. */
export function sumUp(task: Task): ChatPart[] {
  const { language, canvas, events } = task;
  const { say, wishes } = language;
  const isWhole = wordsIn(events).some((words) => wholeCanvas.test(words));
  const chosen = canvas.selection.length > 0 ? canvas.selection : canvas.target ? [canvas.target] : [];
  const selected: Described[] = isWhole ? [] : chosen;
  const [seen] = resultsOf(task, tools.inspect);
  if (selected.length === 0 && !seen) {
    const look = callTool(task, tools.inspect, { limit: mostCards });
    if (look) return look;
  }
  const cards = selected.length > 0 ? selected : records(seen?.result.nodes).map(describedCard);
  if (cards.length === 0) return [{ text: say.emptyCanvas }];
  if (madeCards(task).length > 0) return [{ text: say.cardsDone(1) }];
  const lines = cards.map((card) => describe(card, language)).join('\n');
  const wantsCard = wordsIn(events).some((words) => wishes.cards.test(words));
  const sourceNodeIds = cards.map(({ nodeId }) => nodeId);
  const card = { title: firstWords(say.summary(cards.length)), text: lines, sourceNodeIds };
  const nextStep = selected.length > 0 ? [] : [say.nextStep];
  const text = [say.summary(cards.length), lines, ...nextStep].join('\n\n');
  return (wantsCard && callTool(task, tools.createCard, card)) || [{ text }];
}

const describedCard = (node: Record<string, unknown>): Described => ({
  nodeId: textMember(node, 'id') ?? '',
  title: textMember(node, 'title') ?? '',
  description: textMember(node, 'description') ?? '',
});

/** What begins a line of a list or heading, and what surrounds strong words. */
const marks = /^(?:\d+\.|#+|[-*])\s+|\*\*/gm;

function describe({ title, description }: Described, { colon }: Language): string {
  const text = description.trim().replace(marks, '');
  const sentence = /^.*?(?:[.!?](?=\s|$)|[。！？]|$)/m.exec(text)?.[0].slice(0, longestSentence) ?? '';
  return sentence && sentence !== title ? `- **${title}**${colon}${sentence}` : `- **${title}**`;
}
