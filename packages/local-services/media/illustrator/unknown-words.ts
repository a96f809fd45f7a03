import { misleadingChinese, nounWords, settings } from './read-prompt.js';

const patternsOf = (isMeant: (row: (typeof settings)[number]) => boolean) =>
  settings
    .filter(isMeant)
    .map(({ pattern }) => pattern.source)
    .join('|');
/** Such as a table, which is seen below a thing, but not drawn for itself. */
const backgrounds = ['studio', 'table', 'room', 'day'];
const things = [
  ...nounWords.map(({ pattern }) => pattern.source),
  patternsOf(({ kind, name }) => ['place', 'time', 'weather', 'season'].includes(kind) && !backgrounds.includes(name)),
].join('|');
const thing = new RegExp(things, 'i');
/** A phrase ends in what it names: "a house plan" is no house. */
const thingAtEnd = new RegExp(`(?:${things})[上下里中边旁的]*[\\s\\d'()-]*$`, 'i');
const thingBeforeVerb = new RegExp(
  `^(?:[一两三四五几]?\\p{L})?(?:.{1,6}的)?(?:${nounWords.map(({ pattern }) => pattern.source).join('|')})[在正和]`,
  'iu',
);
const styleAtEnd = new RegExp(`[\\u4e00-\\u9fff](?:${patternsOf(({ kind }) => kind === 'finish')})$`, 'i');
const look = new RegExp(
  patternsOf(({ kind, name }) => kind !== 'number' && name !== 'studio'),
  'i',
);
/** Is seen in no picture by itself. */
const nothing =
  /^\W*(?:an?|the|my|our|your|one|two|three|four|five|it|me|short|little|nice)(?: (?:short|little|nice))?\W*$/i;
const mostWords = 5;
const phraseEnd =
  /[,.;:!?，。；：！？、\n]|送?给|\b(?:and|but|or|of|for|with|without|in|on|at|to|by|from|about|between|under|over|near|around|behind|beside|through|who|that|which|as|into|(?<!\b(?:an?|the|my|our) )\w{3,}ing)\b/i;

/** The first phrase of the words that nobody would find in a picture of them. */
export function unknownIn(words: string): string | undefined {
  const phrases = words
    .split(phraseEnd)
    .filter((phrase) => /\p{L}{2}|\p{Script=Han}/u.test(phrase.replace(nothing, '')));
  const unknown = phrases.find((phrase, index) => !isKnown(phrase.replace(misleadingChinese, ' '), index === 0));
  return (phrases.length > 0 ? unknown : words)?.replace(/^\P{L}+|["“”]|[的\P{L}]+$/gu, '');
}

function isKnown(phrase: string, isFirst: boolean): boolean {
  // Pictures hold no letters.
  if (/["“«「『《]/.test(phrase) || / (?:is|are|was|were) /.test(phrase)) return false;
  // Whoever says more tells something.
  if (phrase.trim().split(' ').length > mostWords) return false;
  if (thingAtEnd.test(phrase) || (!isFirst && look.test(phrase))) return true;
  // "一只猫在睡觉" names a cat, but "一只猫的价格" does not.
  return thingBeforeVerb.test(phrase) || (thing.test(phrase) && styleAtEnd.test(phrase));
}
