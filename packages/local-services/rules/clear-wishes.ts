import { instructionIn, type Wish, wantedIn, wishOfPage } from './goal.js';
import type { Language } from './languages/language.js';
import { topicIn } from './topic.js';

const sentenceEnd = /(?<=[.!?]\s|[。！？\n])/;
const listed = /[,，、;；]|\s(?:and|und|et|y)\s|[和及]/;
/** Stands for "Can you draw", after which nothing begins a question or tells of something that is there. */
const order = 'x ';

/**
 * Tells whether nothing but these was wished for, in words that the rules understand to the last one. Only then are they worth points:
 * whoever guesses sells something else than was asked for.
 */
export function areClear(wishes: readonly Wish[], language: Language): boolean {
  const costs = wishes.some(({ goal }) => goal === 'picture' || goal === 'clip');
  return !costs || wishes.every((wish) => isClear(wish, language));
}

function isClear({ goal, said, isGiven }: Wish, language: Language): boolean {
  if (isGiven || wishOfPage(said)) return true;
  const { grammar, wishes, writings } = language;
  const words = wantedIn(instructionIn(said), language);
  const works = [wishes.picture, wishes.clip, wishes.board, wishes.page, ...writings.map(([kind]) => kind)];
  const named = words.split(listed).filter((part) => works.some((work) => work.test(part)));
  const topic = goal === 'clip' ? topicIn(said, language, goal) : undefined;
  const isWhole = !topic || said.includes(topic);
  return isWhole && named.length < 2 && words.split(sentenceEnd).every((sentence) => isPlain(sentence, grammar));
}

function isPlain(sentence: string, { asking, question, more }: Language['grammar']): boolean {
  const ordered = sentence.replace(asking, order);
  const told = ordered === sentence ? sentence : ordered.replace(/[吗呢]?[?？]\s*$/, '');
  return !question.test(told) && !more.test(told);
}
