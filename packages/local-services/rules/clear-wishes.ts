import { type Goal, instructionIn, isKnownThing, refusesWork, secondsIn, type Wish, wantedIn } from './goal.js';
import type { Language } from './languages/language.js';
import { blankIn, topicIn } from './topic.js';

const clauseEnd = /(?<=[,;:.!?]\s|[，、；：。！？\n])/;
const listed = /[,，、;；]|\s(?:and|und|et|y)\s|[和及]/;
/** Stands for "Can you draw", after which nothing begins a question or tells of something that is there. */
const order = 'x ';
/** What may follow the work that is wanted. After another noun it is something else: "a picture book". */
const complement =
  /^(?:\P{L}*$|を|\P{L}*\d|\s*\P{L}*\s(?:an?|the|of|for|about|in|on|with|without|from|to|as|at|by|that|who|where|showing|please|für|von|vom|mit|ohne|über|im|auf|aus|zu[mr]?|eine[rs]?|daraus|d[eu]s?|d['’]\p{L}+|pour|avec|sur|sans|para|con|sobre|del|sin)(?!\p{L}))/iu;

/**
 * Tells whether nothing but these was wished for, in words that the rules understand to the last one. Only then are they worth points:
 * whoever guesses sells something else than was asked for.
 */
export function areClear(wishes: readonly Wish[], language: Language): boolean {
  const costs = wishes.some(({ goal }) => isPaid(goal));
  return !costs || wishes.every((wish) => isClear(wish, language));
}

const isPaid = (goal: Goal): goal is 'picture' | 'clip' => goal === 'picture' || goal === 'clip';

function isClear({ goal, said, isGiven }: Wish, language: Language): boolean {
  if (isGiven || !(isPaid(goal) || goal === 'text')) return true;
  const { grammar, wishes, writings } = language;
  const instruction = instructionIn(said);
  const words = wantedIn(instruction, language);
  const works = [wishes.picture, wishes.clip, wishes.board, wishes.page, ...writings.map(([kind]) => kind)];
  const named = words.split(listed).filter((part) => works.some((work) => work.test(part)));
  const topic = goal === 'clip' ? topicIn(said, language, goal) : undefined;
  const isWhole = !topic || said.includes(topic);
  const clauses = words.split(clauseEnd);
  // A clip is about one sentence and asked for in another; of a picture all is drawn that was said.
  const told = goal === 'clip' ? clauses : [words];
  if (isPaid(goal) && refusesWork(instruction, language)) return false;
  if (!isWhole || named.length > 1 || !told.every((clause) => isPlain(clause, grammar))) return false;
  return !isPaid(goal) || clauses.some((clause) => isOrdered(clause, goal, language));
}

function isPlain(clause: string, { asking, question, more }: Language['grammar']): boolean {
  const ordered = clause.replace(asking, order);
  const told = ordered === clause ? clause : ordered.replace(/[吗呢]?[?？]\s*$/, '');
  return !question.test(told) && !more.test(told);
}

/** Tells whether the clause names such a work as the thing that is wanted. */
function isOrdered(clause: string, goal: 'picture' | 'clip', language: Language): boolean {
  const { wishes, grammar } = language;
  if (goal === 'picture' ? wishes.drawing.test(clause) || isKnownThing(clause, language) : secondsIn(clause))
    return true;
  const asked = grammar.asking.exec(clause)?.[0].length ?? -1;
  // What is wanted stands before what it is about, but in Chinese and Japanese behind it.
  const [begin, about] = blankIn(language) ? [Math.max(0, asked), grammar.about] : [0, /$/];
  const thing = clause.slice(0, begin) + clause.slice(begin).replace(about, '');
  const work = [...thing.matchAll(new RegExp(wishes[goal], 'gi'))].at(-1);
  // "A flyer with the photos of yesterday"
  if (!work || wishes.picture.test(clause.slice(thing.length))) return false;
  return work.index <= asked || complement.test(thing.slice(work.index + work[0].length));
}
