import type { ChatPart } from '../service-script.js';
import type { CardInput } from './application-blocks.js';
import { firstWords, madeCards } from './card-text.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { tools } from './tool-results.js';

const longestSentence = 200;

/** Says in a line each what the selected cards hold, on a card of its own if that was asked for. */
export function sumUp(task: Task): ChatPart[] {
  const { language, canvas, events } = task;
  const { say, wishes } = language;
  const cards = canvas.selection.length > 0 ? canvas.selection : canvas.target ? [canvas.target] : [];
  if (cards.length === 0) return [{ text: say.nothingSelected }];
  if (madeCards(task).length > 0) return [{ text: say.cardsDone(1) }];
  const lines = cards.map(describe).join('\n');
  const wantsCard = events.some((event) => 'said' in event && wishes.cards.test(event.said));
  const sourceNodeIds = cards.map(({ nodeId }) => nodeId);
  const card = { title: firstWords(say.summary(cards.length)), text: lines, sourceNodeIds };
  return (
    (wantsCard ? callTool(task, tools.createCard, card) : undefined) ?? [
      { text: `${say.summary(cards.length)}\n\n${lines}` },
    ]
  );
}

function describe({ title, description }: CardInput): string {
  const sentence = /^.*?(?:[.!?](?=\s|$)|[。！？]|$)/m.exec(description.trim())?.[0].slice(0, longestSentence) ?? '';
  return sentence && sentence !== title ? `- **${title}**: ${sentence}` : `- **${title}**`;
}
