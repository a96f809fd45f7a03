import { misleadingChinese, nouns, nounWords, readPrompt, settings } from './read-prompt.js';
import { impossible } from './revise-wish.js';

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
/** A phrase ends in what it names: "a house plan" is no house. */
const thingAtEnd = new RegExp(`(?:${things})[季上下里中边旁的吧吗啊呀哦坐站躺趴睡跑飞走游停]*[\\s\\d'()-]*$`, 'i');
const look = new RegExp(
  patternsOf(({ kind }) => kind !== 'number'),
  'i',
);
const work =
  /(?:\b(?:picture|image|photo|illustration|drawing|painting|portrait|logo|icon|poster|flyer|banner|invitation|comic|cartoon|sticker|wallpaper|avatar|cover)s?\b|的(?:图[片案]?|照片|插[图画]|海报|头像|壁纸|贴纸))/;
/** How somebody is in a picture, whether or not it shows just that. */
const posture = '(?:sit|stand|sleep|lie|fl(?:y|ie)|run|swim|rest|wait|look)s?\\b|[坐站躺趴睡跑飞走游停]';
/** Is seen in no picture by itself: "a", "一只", "sits". */
const nothing = new RegExp(
  String.raw`^\P{L}*(?:(?:an?|the|my|our|your|two|three|four|five|me|short|small|little|nice|simple)\b\s*)*(?:[一两二三四五六七八九十几]+\p{Script=Han})?(?:${posture}|${work.source})?[吧吗啊呀哦]?\P{L}*$`,
  'iu',
);
/** Whatever lives stands together in the table. */
const living = nouns.slice(
  nouns.findIndex(({ shape }) => shape === 'astronaut'),
  nouns.findIndex(({ shape }) => shape === 'hat'),
);
/** "A dog sleeping" is a dog, but "a moon landing" is no moon. */
const doing = String.raw`(?<=\b(?:${living.flatMap(({ words }) => words).join('|')})s? )\w{3,}ing|(?<!\b(?:an?|the|my|our) )\w{3,}ing(?= \w)`;
const phraseEnd = new RegExp(
  String.raw`[,.;:!?，。；：！？、\n]|送?给|和|(?=正在|(?<!正)在|正(?!在))|\b(?:in front|next|above|below|inside|across|and|but|of|for|with|in|on|at|to|by|from|about|between|under|over|near|around|behind|beside|through|who|that|which|as|${doing})\b`,
  'i',
);

const change =
  /\b(?:change|replace|swap|turn|add|put|give(?! me| us)|paint|remove|delete|erase|blur|instead)\b|[改换]成|加上|去掉/i;
/** What surrounds the names of things and looks where somebody wants them changed. */
const aroundThings = [
  work,
  /\b(?:make|convert|give|place|colou?r|let|get rid of|back ?ground|transparent|style|version|variation)s?\b/,
  /\b(?:it|him|her|them|an?|the|this|that|its|his|some|more|bit|little|much|all|different|another|new|please|can|could|you|i|want|be|look|now|and|but)\b/,
  /\b(?:in|into|on|onto|to|with|by|for|next to|behind|beside|under|above|near|of|as|at)\b(?= )/,
  /请|帮我|能不能|可以|[把将给让它改换变弄调成为再加添戴穿放新画色]|去掉|[删去移][掉除]|模糊|虚化|透明|背景|图片|照片|海报|画面|颜色|光线|风格|再来|另一|[这那个只条顶张幅件棵朵座点些片场位艘头匹辆束在上下里中边旁面的了吧吗和到天儿]/,
].map(({ source }) => source);
const understood = new RegExp([things, patternsOf(() => true), change.source, ...aroundThings].join('|'), 'gi');

/** Tells whether all words of a change are understood, so that none of them may mean something else. */
const isUnderstood = (words: string): boolean => !/\p{L}/u.test(words.replace(understood, ' '));

/** "Put the kids to bed" and "Paint the town red" mean no picture of a cat. */
function isAbout(prompt: string, words: string): boolean {
  const seen = readPrompt(prompt);
  const shapes = seen.subjects.map(({ shape }) => shape);
  const homes = nouns.flatMap(({ shape, place }) => (shapes.includes(shape) ? place : []));
  const places = [...seen.places, ...homes, ...(prompt ? ['sky'] : [])];
  return [
    ...words.matchAll(
      /(?:\bmake the \w+ (?:on|in|at) the |(?<!\b(?:on|in|at|to|into|by|under|near|from) )\bthe |把)(\w+|\p{Script=Han}+?(?=[改换变放去调弄加涂]))/giu,
    ),
  ].every(([, known = '']) => {
    const meant = readPrompt(known);
    return (
      meant.subjects.every(({ shape }) => shapes.includes(shape)) &&
      meant.places.every((place) => places.includes(place))
    );
  });
}

export const namesChange = (words: string): boolean => change.test(words) && isUnderstood(words);

/** Tells whether the words name a change, and nothing else, of a picture that was made from the prompt. */
export const isClearChange = (prompt: string, words: string): boolean =>
  isUnderstood(words) && !impossible.test(words) && isAbout(prompt, words);

/** Tells whether the words speak of something in the picture: "Give the cat a tiara". */
export function isAboutPicture(prompt: string, words: string): boolean {
  const shown = readPrompt(prompt).subjects.map(({ shape }) => shape);
  const isNamed = readPrompt(words).subjects.some(({ shape }) => shown.includes(shape));
  return !impossible.test(words) && (isNamed || /background|背景/i.test(words));
}

/** Pictures that somebody has already are in no new one. */
const existing = new RegExp(
  String.raw`\b(?:the|my|our|your|his|her|this|that|these|those) (?:\w+ )?${work.source}|[这那]|我.*[画拍]的`,
);

/** What no picture shows by itself needs no shape. "Without a roof" is another matter. */
const refused =
  /\b(?:no|without)(?: any)? (?:texts?|words|letters|writing|people|persons?|watermarks?)\b|(?:不要|没有|不带|无)(?:有?文?字|人物?|水印)/gi;

/** The first phrase of the words that nobody would find in a picture of them. */
export function unknownIn(words: string): string | undefined {
  const phrases = words
    .replace(refused, '')
    .split(phraseEnd)
    .filter((phrase) => existing.test(phrase) || /\p{L}{2}|\p{Script=Han}/u.test(phrase.replace(nothing, '')));
  const unknown = phrases.find(
    (phrase, index) =>
      existing.test(phrase) ||
      !isKnown(phrase.replace(misleadingChinese, ' ').replace(work, ' '), index === 0 && !work.test(phrase)),
  );
  const told = phrases.length > 0 ? unknown : words;
  return told?.replace(/^\P{L}+|["“”]|[的\P{L}]+$/gu, '') || told;
}

/** The things and places that a picture of the words shows, in this light and weather. Light alone is no picture. */
export function knownIn(words: string): readonly string[] {
  const { subjects, places } = readPrompt(words);
  const named = words.replace(misleadingChinese, ' ').match(new RegExp(things, 'gi')) ?? [];
  return subjects.length + places.length > 0 ? [...new Set(named)] : [];
}

function isKnown(phrase: string, isFirst: boolean): boolean {
  // Pictures hold no letters, show nobody's last summer, leave nothing out, and turn nothing into something else.
  if (
    /["“«「『《他她像昨]|去年|上次|没有|不[是要带]|或|把.*成|[变换改]成|\b(?:last|yesterday|without|no|not|never|or|into|like|than)\b/i.test(
      phrase,
    )
  )
    return false;
  // "One more, in the snow" leaves out who is there.
  if (isFirst && /^在[^的]*的$/.test(phrase)) return false;
  if (thingAtEnd.test(phrase) || (!isFirst && look.test(phrase))) return true;
  // "一只猫|在睡觉" is about a cat.
  return !isFirst && /^[在正]/.test(phrase);
}
