import { shotNumberIn } from './film-shots.js';
import type { Goal, Wish } from './goal.js';
import type { Language } from './languages/language.js';
import { offerFor } from './small-talk.js';
import type { Task } from './task.js';
import { bare, blankIn, saidOf, subjectIn } from './topic.js';

const isPaid = (goal: Goal): goal is 'picture' | 'clip' => goal === 'picture' || goal === 'clip';
const clauseEnd = /(?<=[,;:.!?])\s+|(?<=[，、；：。！？])|\n/;
const somethingNew = /^(?:(?:an?|another|eine?[nrs]?|une?|una)\s|[一两几\d])/i;
/** "For our tea house, design", which stands first in Chinese. */
const forWhom = /^[给为把将][^，。]+?(?=[做画配拍写]|设计|制作|生成)/;

/**
 * The answer in place of a picture or clip, which cost points, unless somebody orders one in words that are all understood. Whoever
 * guesses sells something else than was asked for.
 */
export function doubtAbout(wishes: readonly Wish[], { language, pictures, about }: Task): string | undefined {
  const { say, code, grammar, smallTalk } = language;
  let subject = about;
  for (const { goal, said, isGiven } of wishes) {
    subject = subjectIn(said, language, goal) ?? subject;
    if (isGiven || !isPaid(goal) || shotNumberIn(said, language) !== undefined) continue;
    const work = workIn(said, goal, language);
    const clauses = saidOf(said, language, goal)
      .split(clauseEnd)
      .filter((clause) => !smallTalk.some(([talk]) => talk.test(clause)));
    const told = clauses.flatMap((clause) => {
      if (!isOrder(clause, work, language)) return clause;
      const rest = clause.replace(grammar.asking, '');
      // "Make a film of it" says nothing itself.
      return subject && (subject.includes(bare(rest)) || rest.includes(subject)) ? rest : [];
    });
    const seen = told.length > 0 ? told.join(' ') : (subject ?? '');
    const topic = seen.replace(
      new RegExp(`^(?:\\S+ ){0,3}?(?:${work.source})(?=\\s(?:of|about|for|with|showing)\\s)|${work.source}`, 'gi'),
      ' ',
    );
    if (!clauses.some((clause) => isOrder(clause, work, language)) || !/\p{L}{2}|\p{Script=Han}/u.test(topic))
      return say.unsure;
    const unknown = pictures.unknownIn(topic, code);
    if (unknown) return [say.noShape(unknown), offerFor(said, language, 'picture')].join(blankIn(language));
  }
  return undefined;
}

/** What names the thing that is to be made. "A ten-second loop" has no word for it. */
function workIn(said: string, goal: 'picture' | 'clip', { wishes }: Language): RegExp {
  if (goal === 'clip') return wishes.clip.test(said) ? wishes.clip : /^/;
  return new RegExp(`${wishes.picture.source}|${wishes.drawing.source}`, 'i');
}

/** Tells whether the words begin with what is to be made: "Draw a cat", "a poster for a tea house", but not "My cat's photo". */
function isOrder(words: string, work: RegExp, { grammar, code }: Language): boolean {
  const begun = words.replace(forWhom, '');
  const place = begun.search(work);
  // Japanese says last what is to be done.
  return place === 0 || (place > 0 && (code === 'ja' || grammar.asking.test(begun) || somethingNew.test(begun)));
}
