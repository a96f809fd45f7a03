import type { ChatPart } from '../service-script.js';
import { type CardText, firstWords, madeCards } from './card-text.js';
import { contentIn, topicIn } from './goal.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

/** "Add three cards: milk, eggs, bread" */
const severalCards =
  /^[^:：]*(?:[2-9二两三四五]|\b(?:cards|notes|karten|notizen|cartes|tarjetas|notas)\b)[^:：]*[:：]/i;

export function addCards(task: Task): ChatPart[] {
  const wanted = task.events.flatMap((event) => ('said' in event ? cardsIn(event.said, task) : []));
  const made = madeCards(task);
  const next = wanted.find(({ text }) => !made.some((card) => card.text === text));
  const { say } = task.language;
  const call = next && callTool(task, tools.createCard, { ...next });
  return call ?? [{ text: made.length > 0 ? say.cardsDone(made.length) : (next?.text ?? say.newCard) }];
}

function cardsIn(words: string, { language }: Task): CardText[] {
  const content = contentIn(words);
  if (!content) {
    const text = topicIn(words, language) ?? language.say.newCard;
    return [{ title: firstWords(text), text }];
  }
  const parts = content.split(severalCards.test(words) ? /[\n;,；，、]/ : /\n/).map((part) => part.trim());
  return parts.filter(Boolean).map((text) => ({ title: firstWords(text), text }));
}

/** Writes into the card whose conversation this is, or onto a new one: the words given, or an outline of the topic. */
export function writeText(task: Task): ChatPart[] {
  const [words = ''] = task.events.flatMap((event) => ('said' in event ? [event.said] : []));
  const { language, canvas } = task;
  const topic = topicIn(words, language) ?? firstWords(words);
  const outline = language.ideas(topic).map(([title, text]) => `## ${title}\n\n${text}`);
  const text = contentIn(words) ?? outline.join('\n\n');
  const tool = canvas.target ? tools.fillCard : tools.createCard;
  if (resultsOf(task, tool).length > 0) return [{ text: language.say.cardsDone(1) }];
  return callTool(task, tool, { targetNodeId: canvas.target?.nodeId, title: topic, text }) ?? [{ text }];
}
