import { type Goal, wantedIn } from './goal.js';
import type { Language } from './languages/language.js';
import type { Task } from './task.js';

/** How long a film is says nothing about what is in it. */
const length =
  /的?(?:\d+|[一两二三四五六七八九十半]+) ?(?:分钟|秒钟)的?|,?\s*(?:\b(?:de|of|von)\s+)?(?<![\p{L}\d])\d+[\s-]*(?:s|sec|min|seconds?|minutes?|sekunden?|minuten?|secondes?|segundos?|minutos?)(?!\p{L})-?\s*/iu;
const around = /^[\s"“„«「]+|[\s.,!?。，！？"”“»」]+$/g;
const name = /["“„«「][^"“”„«»「」]+["”“»」]/;

/** Leaves out the punctuation around the words. A name within them keeps its quotation marks. */
function bare(words: string): string {
  const others = words.replace(name, '').replace(around, '');
  return others && name.test(words) ? words.trim().replace(/[.,!?。，！？]+$/, '') : words.replace(around, '');
}

/** What the words are about. Whoever says "it" names nothing. */
export function topicIn(words: string, language: Language, goal?: Goal): string | undefined {
  const object = objectIn(words, language, goal);
  return object && !language.grammar.pronoun.test(object) ? object : undefined;
}

/** What the words say they are about, which may be "it", without the punctuation around it. */
function objectIn(words: string, language: Language, goal?: Goal): string | undefined {
  const { topics } = language;
  const isFilm = goal === 'film' || goal === 'clip';
  const said = wantedIn(words, language) || words;
  const wanted = isFilm ? said.replace(length, ' ') : said;
  const own = isFilm ? topics.film : goal && goal in topics ? topics[goal as keyof typeof topics] : [];
  for (const topic of [...own, ...(goal === 'picture' ? [] : topics.any)]) {
    const [found] = topic.exec(wanted)?.groups?.topic?.split('\n').map(bare) ?? [];
    if (found) return found;
  }
  return undefined;
}

/** The subject of the words, or else all that was said of the thing: "a logo for my coffee shop". */
export function subjectIn(words: string, language: Language, goal?: Goal): string | undefined {
  const subject =
    objectIn(words, language, goal) ?? bare((wantedIn(words, language) || words).replace(language.grammar.asking, ''));
  return subject && !language.grammar.pronoun.test(subject) ? subject : undefined;
}

/** What the task is about by the latest words that tell it, or by what was spoken of before. */
export function topicOf({ events, language, about }: Task, goal?: Goal): string | undefined {
  const topics = events.flatMap((event) => ('said' in event ? (topicIn(event.said, language, goal) ?? []) : []));
  return topics.at(-1) ?? about;
}

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
