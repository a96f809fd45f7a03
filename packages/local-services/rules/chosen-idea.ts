import { madeCards } from './card-text.js';
import type { Language } from './languages/english.js';
import { choiceIn } from './numbers.js';
import type { TaskEvent } from './task.js';
import { blankIn } from './topic.js';

/**
 * What the user wants to follow of the board that the last answer was about: "the second one" of the ideas for a tea house.
 */
export function chosenIdea(
  words: string,
  answer: string,
  events: readonly TaskEvent[],
  language: Language,
): string | undefined {
  const { ideas, say } = language;
  const titles = ideas('').map(([title]) => title);
  const count = titles.findIndex((_, index) => answer.includes(say.boardDone(index + 1))) + 1;
  if (count === 0) return undefined;
  const cards = madeCards({ events });
  const heading = cards.findLast(({ title, text }) => title === say.ideasAbout(text));
  const shown = cards.filter(({ title }) => titles.includes(title)).slice(-count);
  const named = shown.find(({ title }) => words.toLowerCase().includes(title.toLowerCase()));
  const idea = named ?? shown[(choiceIn(words) ?? 0) - 1];
  if (!heading || !idea) return undefined;
  const comma = blankIn(language) ? ', ' : '，';
  return heading.text + comma + idea.title.charAt(0).toLowerCase() + idea.title.slice(1);
}
