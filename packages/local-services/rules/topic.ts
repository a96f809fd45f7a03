import { type Goal, wantedIn } from './goal.js';
import type { Language } from './languages/language.js';
import type { Task } from './task.js';

/** How long a film is says nothing about what is in it. */
const length =
  /,?\s*(?:\b(?:de|of|von)\s+)?(?<![\p{L}\d])\d+[\s-]*(?:s|sec|min|seconds?|minutes?|sekunden?|minuten?|secondes?|segundos?|minutos?)(?!\p{L})-?\s*/iu;
const around = /^[\s"“„«「]+|[\s.,!?。，！？"”“»」]+$/g;
const name = /["“„«「][^"“”„«»「」]+["”“»」]/;

/** Leaves out the punctuation around the words. A name within them keeps its quotation marks. */
function bare(words: string): string {
  const others = words.replace(name, '').replace(around, '');
  return others && name.test(words) ? words.trim().replace(/[.,!?。，！？]+$/, '') : words.replace(around, '');
}

/** What the words are about, without the punctuation around it. Whoever says "it" names nothing. */
export function topicIn(words: string, language: Language, goal?: Goal): string | undefined {
  const { topics, grammar } = language;
  const isFilm = goal === 'film' || goal === 'clip';
  const said = wantedIn(words, language) || words;
  const wanted = isFilm ? said.replace(length, ' ') : said;
  const own = isFilm ? topics.film : goal && goal in topics ? topics[goal as keyof typeof topics] : [];
  for (const topic of [...own, ...(goal === 'picture' ? [] : topics.any)]) {
    const [found] = topic.exec(wanted)?.groups?.topic?.split('\n').map(bare) ?? [];
    if (found) return grammar.pronoun.test(found) ? undefined : found;
  }
  return undefined;
}

/** The subject of the words, or else all that was said of the thing: "a logo for my coffee shop". */
export function subjectIn(words: string, language: Language, goal?: Goal): string | undefined {
  const topic = topicIn(words, language, goal);
  if (topic) return topic;
  const subject = bare((wantedIn(words, language) || words).replace(language.grammar.asking, ''));
  return subject && !language.grammar.pronoun.test(subject) ? subject : undefined;
}

/** What the task is about by the latest words that tell it, or by what was spoken of before. */
export function topicOf({ events, language, about }: Task, goal?: Goal): string | undefined {
  const topics = events.flatMap((event) => ('said' in event ? (topicIn(event.said, language, goal) ?? []) : []));
  return topics.at(-1) ?? about;
}

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
