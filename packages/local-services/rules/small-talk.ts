import { isOrdered } from './clear-wishes.js';
import { goalIn, helpFor, wantedIn } from './goal.js';
import type { Language, Offer } from './languages/english.js';
import { choiceIn } from './numbers.js';
import type { Task } from './task.js';
import { topicIn } from './topic.js';

/** "No, thanks" refuses what was offered; more words have more to say. */
const longestNo = 12;
/** Whoever says more than thanks or hello wants something. */
const longestTalk = 50;
/** What can be offered, and what names it. */
const namesOf = { picture: ['picture', 'drawing'], board: ['board'], film: ['film', 'clip'] } as const;
const offers = Object.keys(namesOf) as Offer[];
const names = (words: string, offer: Offer, { wishes }: Language): boolean =>
  namesOf[offer].some((wish) => wishes[wish].test(words));

/** The answer to questions, and to what people say besides. `undefined` when the words want something. */
export function replyTo(words: string, language: Language): string | undefined {
  const help = helpFor(words, language);
  if (help || goalIn(words, language)) return help;
  const { smallTalk, grammar, say } = language;
  if (grammar.refusal.test(words) && words.trim().length <= longestNo) return say.declined;
  const [, reply] = words.length > longestTalk ? [] : (smallTalk.find(([subject]) => subject.test(words)) ?? []);
  return reply ?? (grammar.question.test(words) ? say.noAnswer : undefined);
}

/** Says what could be done with words that are no clear wish, but for what they refuse and what no picture would show. */
export function offerFor(words: string, { language, pictures }: Pick<Task, 'language' | 'pictures'>): string {
  const { say, code } = language;
  const wanted = wantedIn(words, language);
  const refused = words.replace(wanted, '');
  // "A fox | wearing a raincoat" shows a fox.
  const unknown = pictures.unknownIn(wanted, code);
  const isSeen = !unknown || pictures.knownIn(wanted.split(unknown)[0] ?? '', code).length > 0;
  const open = offers
    .filter((offer) => !names(refused, offer, language))
    .filter((offer) => offer !== 'picture' || isSeen)
    .map((offer) => say.offers[offer]);
  return say.offer(new Intl.ListFormat(code, { type: 'disjunction' }).format(open));
}

/**
 * Which of the things that the answer has offered the user takes with these words: "ideas", "the first". Whoever says what it is to
 * be about, wants something new.
 */
export function chosenOffer(answer: string, words: string, language: Language): Offer | undefined {
  const { say, grammar, wishes } = language;
  const offered = offers.filter((offer) => answer.includes(say.offers[offer]));
  const goal = goalIn(words, language);
  if (!goal) return offered[(choiceIn(wantedIn(words, language)) ?? 0) - 1];
  // "I already have a picture" takes none.
  if (goal === 'change' || !(isOrdered({ goal, said: words }, language) || grammar.pronoun.test(words)))
    return undefined;
  // "A logo" is no picture of what was spoken of.
  const isNamed = (offer: Offer) =>
    namesOf[offer].some((wish) => say.offers[offer].includes(wishes[wish].exec(words)?.[0].toLowerCase() ?? '?'));
  return topicIn(words, language) ? undefined : offered.find(isNamed);
}
