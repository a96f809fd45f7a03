import { shotNumberIn } from './film-shots.js';
import { type Goal, isWork, type Wish, type Work, wantedIn } from './goal.js';
import type { Language } from './languages/language.js';
import { offerFor } from './small-talk.js';
import type { Task } from './task.js';
import { bare, blankIn, saidOf, subjectIn } from './topic.js';

const isPaid = (goal: Goal): goal is 'picture' | 'clip' => goal === 'picture' || goal === 'clip';
const clauseEnd = /(?<=[,;:.!?])\s+|(?<=[，、；：。！？])|\n/;
const somethingNew = /^(?:animate\s|(?:an?|another|some|eine?[nrs]?|une?|una)\s|(?:改成)?[一两几\d])/i;
/** "Make a film of it" */
export const refersBack = /\b(?:it|this|that|them|these)\b|[它这]|^做成/i;
/** "For our tea house, design", which stands first in Chinese. */
const forWhom = /^[给为把将](?<whom>[^，。]+?)(?=[做画配拍写讲想变转]|设计|制作|生成|策划)/;

/** What can be put in order and summed up. "Organize my life" means nothing on the canvas. */
const onCanvas =
  /(?<!\p{L})(?:canvas|vevavi|board|cards?|notes?|nodes?|pictures?|images?|it|this|th[eo]se|them|everything|all|selection|leinwand|karten?|notizen|bilder|alles|diese\p{L}*|canevas|toile|cartes?|tout|lienzo|tarjetas?|todo|est[ao]s?)(?!\p{L})|画布|节点|卡片|图|这|它|选中|全部|キャンバス|カード|これ/iu;

/** The clauses of a wish but for those that only greet or thank. */
const clausesOf = ({ goal, said }: Wish, language: Language): string[] =>
  saidOf(said, language, goal)
    .split(clauseEnd)
    .filter((clause) => /\p{L}/u.test(clause) && !language.smallTalk.some(([talk]) => talk.test(clause)));

/** Tells whether the words order a work, and don't only speak of one: "The music is too loud", "My website is down". */
export function isOrdered(wish: Wish, language: Language): boolean {
  const { goal, said, isGiven } = wish;
  if (goal === 'arrange' || goal === 'summary') {
    // "Tidy up", "整理一下"
    const rest = wantedIn(said, language).replace(language.grammar.asking, '').replace(language.wishes[goal], '');
    return onCanvas.test(said) || rest.replace(/\P{L}/gu, '').length <= 3;
  }
  if (isGiven || !isWork(goal) || shotNumberIn(said, language)) return true;
  const work = workIn(said, goal, language);
  return [...clausesOf(wish, language), said].some((clause) => isOrder(clause, work, language));
}

/**
 * The answer in place of a picture or clip, which cost points, unless somebody orders one in words that are all understood. Whoever
 * guesses sells something else than was asked for.
 */
export function doubtAbout(wishes: readonly Wish[], { language, pictures, about, canvas }: Task): string | undefined {
  const { say, code, grammar } = language;
  let subject = about;
  for (const wish of wishes) {
    const { goal, said, isGiven } = wish;
    const named = subjectIn(said, language, goal);
    subject = named ?? subject;
    if (isGiven || !isPaid(goal) || shotNumberIn(said, language) !== undefined) continue;
    // "Animate this"
    if (goal === 'clip' && !named && canvas.selection.some((card) => card.pictures.length > 0)) continue;
    const work = workIn(said, goal, language);
    const clauses = clausesOf(wish, language);
    const orders = clauses.filter((clause) => isOrder(clause, work, language));
    // "Make a film of it" says nothing itself.
    const told = clauses.filter((clause) => !orders.includes(clause) || !refersBack.test(clause));
    const ofWork = `^(?:\\S+ ){0,3}?(?:${work.source})(?=\\s(?:of|about|for|with|showing)\\s)|${work.source}`;
    const topic = [
      told.map((clause) => clause.replace(grammar.asking, '')).join(' '),
      subject,
      goal === 'clip' ? about : '',
    ]
      .map((text = '') =>
        (grammar.pronoun.test(bare(text)) ? '' : text).replace(new RegExp(ofWork, 'i'), blankIn(language)),
      )
      .find((text) => /\p{L}{3}|\p{Script=Han}/u.test(text));
    // A second sentence about the robot would be lost: "It should hold an umbrella."
    const isTold = (clause: string) => subject?.includes(bare(clause)) || (subject && clause.includes(subject));
    const isWhole = clauses.every(
      (clause) => orders.includes(clause) || (isTold(clause) && !grammar.question.test(clause)),
    );
    if (!isWhole || orders.length === 0 || !topic) return say.unsure();
    const unknown = pictures.unknownIn(topic, code);
    if (unknown)
      return [say.noShape(unknown.replace(/ {2,}/g, ' … ')), offerFor(said, { language, pictures })].join(
        blankIn(language),
      );
  }
  return undefined;
}

/** What names the thing that is to be made, if anything does, or else the making: "Draw a cat". */
const workIn = (said: string, goal: Work, { wishes, writings }: Language): RegExp =>
  [wishes[goal], goal === 'film' ? wishes.clip : wishes.drawing, ...writings.map(([kind]) => kind)].find((work) =>
    work.test(said),
  ) ?? /^/;

/** "Can you read my poem?" wants something else done with it, and "The poem is good" nothing. */
const otherVerb =
  /^\p{L}+ (?:the|this|that|these|my|our|your|das|die|den|mein\w*|le|la|les|mon|ma|el|la|mi)\s|^把|^(?:\S+ ){1,3}(?:is|are|was|were|ist|sind|est|sont|es|son)\s/iu;
/** "Slogan ideas for a bike shop", but not "My ideas for the shop" */
const another = '(?:(?!(?:the|this|that|these|my|your|our|i|no|der|die|das|mein\\w*|le|la|mon|ma|el|mi)\\s)\\S+\\s)?';
const japaneseWish = /(?:(?<!止め|消し|読ん|見|聞い)[てで]|ください|下さい|たい|しい|お願い(?:します)?)\P{L}*$/u;

/** Tells whether the words begin with what is to be made: "Draw a cat", "a poster for a tea house", but not "My cat's photo". */
function isOrder(words: string, work: RegExp, { grammar, code }: Language): boolean {
  const said = words.replace(forWhom, '');
  const [asked = ''] = grammar.asking.exec(said) ?? [];
  // What is wanted stands before what it is about, but in Chinese behind it.
  const begun = blankIn({ code }) ? asked + said.slice(asked.length).replace(grammar.about, '') : said;
  if (new RegExp(`^(?:${work.source})(?:\\P{L}*$|[，：]|\\sfor\\s)`, 'iu').test(begun)) return true;
  if (begun !== said && new RegExp(`^${another}(?:${work.source})\\P{L}*$`, 'iu').test(begun)) return true;
  const wanted = begun.slice(asked.length);
  // "Make the music softer" wants no other music.
  const isThere =
    new RegExp(`^(?:the|die|das|den|la|le|el)\\s(?:${work.source})\\s\\p{L}`, 'iu').test(wanted) ||
    new RegExp(`^(?:my|our|this)\\s(?:${work.source})\\s`, 'iu').test(said.slice(asked.length));
  if (!work.test(begun) || otherVerb.test(wanted) || isThere) return false;
  // Japanese says last what is to be done.
  if (code === 'ja')
    return japaneseWish.test(words) || words.search(new RegExp(`(?:${work.source})\\P{L}*$`, 'iu')) >= 0;
  return asked !== '' || somethingNew.test(begun);
}
