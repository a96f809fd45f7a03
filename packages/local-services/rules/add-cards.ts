/*
 * Makes the wanted cards one call at a time. Each turn reads the whole list from the user's words
 * again and calls the tool for the first card not made yet; without a call it answers in words.
 */
import type { ChatPart } from '../service-script.js';
import { type CardText, firstWords, madeCards } from './card-text.js';
import { contentIn } from './goal.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { tools } from './tool-results.js';
import { topicIn } from './topic.js';

/** "Add three cards: milk, eggs, bread" */
const severalCards =
  /^[^:：]*(?:[2-9二两三四五]|\b(?:cards|notes|karten|notizen|cartes|tarjetas|notas)\b)[^:：]*[:：]/i;

export function addCards(task: Task): ChatPart[] {
  const wanted = wordsIn(task.events).flatMap((words) => cardsIn(words, task));
  const made = madeCards(task);
  // Cards are told apart by text alone, so a text wanted twice gives one card.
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
  // Commas separate cards only if the words before the colon speak of several; otherwise only line
  // breaks do.
  const parts = content.split(severalCards.test(words) ? /[\n;,；，、]/ : /\n/).map((part) => part.trim());
  return parts.filter(Boolean).map((text) => ({ title: firstWords(text), text }));
}
