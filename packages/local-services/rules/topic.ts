import { contentIn, endOfLast, type Goal, shotCount, wantedIn } from './goal.js';
import type { Language } from './languages/english.js';
import { numeral } from './numbers.js';
import type { Task } from './task.js';

/** How long, how wide and where a film is, and of how many shots, says nothing about what is in it. */
const form = new RegExp(
  [
    new RegExp(
      String.raw`(?:[,，、]?\s*(?:\b(?:with|in|of|and|mit|und|de|en|avec|et|con|y)\b|分成?|一?共|总共|要?有|用))?\s*${shotCount.source}的?\s*`,
      'u',
    ),
    /\s*(?:大概|大约|时长)?(?:\d+|[一两二三四五六七八九十半]+) ?(?:分[钟半]|秒钟?|分)(?:左右|くらい[で。]*)?[的の]?\s*/u,
    new RegExp(
      String.raw`\s*(?:\b(?:about|environ|etwa|unos) )?(?:\b(?:of|von|de|d['’]) ?)?(?:${numeral}|(?<!\p{L})(?:an?|un|dos))[\s-]*(?:s|min|sec|(?:min[uü]t|se[ck]on|se[gk][uü]n)\p{L}*)(?!\p{L})(?: lang\p{L}*)?-?\s*`,
      'u',
    ),
    /(?:\s*(?:[竖横][屏版]|縦型|横型|\bformato?))?\s*\d+:\d+的?\s*/u,
    /\s*\b(?:for|on|für|auf|pour|sur|para|en) (?:instagram|tiktok|youtube|facebook)\b/u,
    /[发放][在到](?:抖音|小红书|朋友圈|视频号)上?|(?:抖音|小红书|朋友圈)(?=的?(?:短?视频|短片|广告))/u,
  ]
    .map(({ source }) => source)
    .join('|'),
  'giu',
);
/** Where a sentence ends, or a colon announces the next. "9:16" and "4. Juni" hold no end. */
export const ends = /[。！？；：\n]|(?<!\d)[.:](?=\s|$)|[!?;](?=\s|$)/;
/** Particles, measures and articles, which are left over where something was taken out. */
const nothing = /^(?:[的地得了吧呢个支段条部片张成の、\s]|an?\b|the\b|eine?\b|une?\b|una?\b|short\b)*$|风格$/i;
/** "A spot for our tea house: a woman waits in the rain" tells of the woman. */
const toldAfterColon = /^[^.!?。！？\n]*?(?:：|(?<!\d):(?=\s))\s*(?<topic>[^.!?。！？\n]{6,})/;
const around = /^[\s，,、"“„«「]+|[\s.,!?。，、！？"”“»」]+$/g;
const beforeWork =
  /^(?:更?(?:长|短|有趣|好笑|温暖)的)?(?:.{0,4}关于)?(?<topic>.+?)(?:海报)?(?:的|について|に関する|のための|の)*(?:短い?)?$/;
const name = /["“„«「][^"“”„«»「」]+["”“»」]/;

/** Leaves out the punctuation around the words. A name within them keeps its quotation marks. */
export function bare(words: string): string {
  const others = words.replace(name, '').replace(around, '');
  return others && name.test(words) ? words.trim().replace(/[.,!?。，！？]+$/, '') : words.replace(around, '');
}

/** What the words are about. Whoever says "it" names nothing. */
export function topicIn(words: string, language: Language, goal?: Goal): string | undefined {
  const object = objectIn(words, language, goal);
  return object && !language.grammar.pronoun.test(object) ? object : undefined;
}

/** What the words say they are about, which may be "it", without the punctuation around it. */
export function objectIn(words: string, language: Language, goal?: Goal): string | undefined {
  const { topics, grammar } = language;
  const works = worksOf(language, goal);
  const said = saidOf(words, language, goal);
  const sentences = said.split(ends).map((sentence) => sentence.trim().replace(grammar.asking, ''));
  const orders = sentences.filter((sentence) => works.some((work) => work.test(sentence)));
  const own = topics[(isFilm(goal) ? 'film' : goal) as keyof typeof topics];
  const find = (patterns: readonly RegExp[] | undefined, places: readonly string[]) =>
    patterns
      ?.flatMap((pattern) => places.map((place) => bare(pattern.exec(place)?.groups?.topic ?? '')))
      .find((found) => !nothing.test(found) && !grammar.refusal.test(found));
  if (goal === 'picture') return find(own, sentences);
  // "A film about a fox: a storyboard of six shots" tells of the fox.
  const isTold = isFilm(goal) && !works.some((work) => work.test(contentIn(said) ?? ''));
  // A story says "for" and "about", too.
  const found =
    find(topics.told, sentences) ??
    (isTold ? find([toldAfterColon], [said]) : undefined) ??
    find(own, orders) ??
    find(
      [blankIn(language) ? grammar.about : beforeWork],
      orders.map((order) => besideWork(order, works, language)),
    ) ??
    find(topics.any, orders.length > 0 ? orders : sentences) ??
    (orders.length === 0 ? find([grammar.about], sentences) : undefined);
  if ((found && !grammar.pronoun.test(found)) || orders.length === 0) return found;
  return storyIn(sentences, language, works) ?? found;
}

/** "A film | about a fox", "狐狸的 | 短片" */
function besideWork(order: string, works: readonly RegExp[], language: Language): string {
  if (blankIn(language)) return order.slice(Math.max(...works.map((work) => endOfLast(work, order))));
  const places = works.map((work) => order.search(work)).filter((place) => place >= 0);
  return order
    .slice(0, Math.min(...places))
    .split(/[，、]/)
    .at(-1)!
    .replace(language.grammar.asking, '');
}

export const isFilm = (goal?: Goal): boolean => goal === 'film' || goal === 'clip';

/** The words without what they refuse, and without the form of a film. */
export function saidOf(words: string, language: Language, goal?: Goal): string {
  const said = wantedIn(words, language) || words;
  if (!isFilm(goal)) return said;
  const parts = said.replace(form, blankIn(language)).split(/(?<=[,，、])/);
  return parts.filter((part) => /\p{L}/u.test(part) && !language.grammar.refusal.test(part)).join('');
}

/** What names a work that can have a story. */
function worksOf({ wishes, writings }: Language, goal?: Goal): readonly RegExp[] {
  if (isFilm(goal)) return [wishes.film, wishes.clip];
  if (goal === 'text') return [wishes.text, ...writings.map(([kind]) => kind)];
  return goal === 'page' || goal === 'board' ? [wishes[goal]] : [];
}

/** The longest sentence that is left without what names the work. */
function storyIn(sentences: readonly string[], language: Language, works: readonly RegExp[]): string | undefined {
  const shortest = blankIn(language) ? 10 : 6;
  return sentences
    .map((sentence) => {
      const parts = sentence.split(/(?<=[，,、])/);
      const others = parts.filter((part) => !works.some((work) => work.test(part)));
      if (others.length === parts.length) return bare(sentence);
      // Beside the work, a few words tell only how it is to be: "a film, funny".
      return bare(others.filter((part) => part.length >= shortest || name.test(part)).join(''));
    })
    .filter((told) => !nothing.test(told))
    .sort((one, other) => other.length - one.length)[0];
}

/** The subject of the words, or else all that was said of the thing: "a logo for my coffee shop". */
export function subjectIn(words: string, language: Language, goal?: Goal): string | undefined {
  const subject =
    objectIn(words, language, goal) ?? bare(saidOf(words, language, goal).replace(language.grammar.asking, ''));
  return subject && !language.grammar.pronoun.test(subject) ? subject : undefined;
}

/** What the task is about by the latest words that tell it, or by what was spoken of before. */
export function topicOf({ events, language, about }: Task, goal?: Goal): string | undefined {
  const topics = events.flatMap((event) => ('said' in event ? (topicIn(event.said, language, goal) ?? []) : []));
  return topics.at(-1) ?? about;
}

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** The text about this topic. */
export const withTopic = (text: string, topic: string): string =>
  text.replaceAll('{topic}', () => topic).replaceAll('{Topic}', () => capitalized(topic));

/** What stands between words, and between sentences. */
export const blankIn = ({ code }: Pick<Language, 'code'>): string => (code === 'zh' || code === 'ja' ? '' : ' ');
