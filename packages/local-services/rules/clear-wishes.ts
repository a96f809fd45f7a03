import { knownIn } from '../media/illustrator/unknown-words.js';
import { shotNumberIn } from './film-shots.js';
import { type Goal, goalIn, isWork, names, plainly, type Wish, type Work, wantedIn } from './goal.js';
import type { Language } from './languages/english.js';
import { numeral } from './numbers.js';
import { offerFor } from './small-talk.js';
import type { Task } from './task.js';
import { bare, blankIn, saidOf, subjectIn } from './topic.js';

export const isPaid = (goal?: Goal): goal is 'picture' | 'clip' => goal === 'picture' || goal === 'clip';
const clauseEnd = /(?<=[,;:.!?])\s+|(?<=[，、；：。！？])|\n/;
/** "A", "three", "一". */
const article = `(?:${numeral}|(?:an?|another|some|ein|un|des)(?!\\p{L}))`;
const somethingNew = new RegExp(`^(?:(?:animate|storyboard)\\s|让(?!我)|(?:改成)?${article})`, 'iu');
/** "Make a film of it" */
export const refersBack = /\b(?:it|this|that|them|these)\b|[它这]|^做成/i;
/** "For our tea house, design", which stands first in Chinese. */
const forWhom = /^(?:请|我想)?[给为把将][^，。]+?(?=[做画配拍写讲想变转]|设计|制作|生成|策划)/;

/**
 * How verbs of making begin. Whoever only wants to see, find or get a picture may mean one that is there, unless it is "a" picture.
 */
const making =
  /\b(?:mak|turn|design|gener|draw|paint|sketch|illustrat|do |add|mach|erstell|gestalt|erzeug|zeichn|mal|fai|cr[eé]|génèr|dessin|pein|ha[zc]|dise|dib|pint|writ|compos|collect)|[做变转拍绘画配搞弄整写讲加策生创制设]/i;

/** What can be put in order and summed up. "Organize my life" means nothing on the canvas. */
const onCanvas =
  /(?:canvas|vevavi|board|(?:card|note|node|picture|image)s?|it|this|th[eo]se|them|everything|all|selection|leinwand|karten|alles|diese|canevas|cartes|tout|lienzo|tarjetas|todo|est[ao]s)(?!\p{L})|画布|节点|卡片|图|这|它|选中|全部|キャンバス|カード|これ/iu;

/** The clauses of a wish but for those that only greet or thank. */
const clausesOf = ({ goal, said }: Wish, language: Language): string[] =>
  saidOf(said, language, goal)
    .split(clauseEnd)
    .filter(
      (clause) =>
        /\p{L}/u.test(clause) &&
        (!language.smallTalk.some(([talk]) => talk.test(clause)) || goalIn(clause, language) !== undefined),
    );

/** What a film can begin with: "the photo of my dog", but not "a photo studio". */
const aPicture =
  /^(?:\S+ ){0,2}(?:photo|picture|image|foto|bild|imagen)(?: (?:of|vo[mn]|d[eu][lrs]?)\b|$)|(?:照片|图片?|写真)$/i;

/** Tells whether the words order a work, and don't only speak of one: "The music is too loud", "My website is down". */
export function isOrdered(wish: Wish, language: Language): boolean {
  const { goal, said, isGiven } = wish;
  if (goal === 'arrange' || goal === 'summary') {
    // "Tidy up", "整理一下"
    const rest = wantedIn(said, language).replace(language.grammar.asking, '').replace(language.wishes[goal], '');
    return onCanvas.test(said) || rest.length <= 3;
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
  const { say, code } = language;
  let subject = about;
  for (const wish of wishes) {
    const { goal, said, isGiven } = wish;
    const named = subjectIn(said, language, goal);
    subject = named ?? subject;
    if (!isGiven && isPaid(goal) && isOpen(said, language)) return say.unsure();
    const part = partOf(wishes, subject, { language, pictures });
    if (!isOrdered(wish, language)) return say.unsure(part);
    if (isGiven || !isPaid(goal) || shotNumberIn(said, language) !== undefined) continue;
    // "Animate this", "Turn the photo of my dog into a film"
    if (goal === 'clip' && (!named || aPicture.test(named))) {
      if (canvas.selection.some((card) => card.pictures.length > 0)) continue;
      if (named) return say.selectPicture;
    }
    const work = workIn(said, goal, language);
    const clauses = clausesOf(wish, language);
    const orders = clauses.filter((clause) => isPlainOrder(clause, work, language));
    // "A business card | for a fox"
    const ofWork = `^(?:\\S+ ){0,3}?(?:${work.source})(?= )|${work.source}`;
    const topic = [subject, goal === 'clip' ? about : '']
      .map((text = '') => text.replace(new RegExp(ofWork, 'i'), blankIn(language)))
      .find((text) => /\p{L}{3}|\p{Script=Han}/u.test(text));
    // A second sentence about the robot would be lost: "It should hold an umbrella."
    const isTold = (clause: string) => subject?.includes(bare(clause)) || clause.includes(subject ?? '?');
    const isWhole = clauses.every((clause) => orders.includes(clause) || isTold(clause));
    // "Whenever you have time, draw a cat"
    const isLate = blankIn(language) && !orders.includes(clauses[0]!) && subject?.includes(bare(orders[0] ?? ''));
    if (!isWhole || isLate || orders.length === 0 || !topic) return say.unsure(part);
    // 再画一张夜晚的 leaves out who is there.
    const isPart = orders.some((clause) => /的\P{L}*$/u.test(clause));
    const unknown = isPart ? bare(topic) : pictures.unknownIn(topic, code);
    if (unknown)
      return [say.noShape(unknown.replace(/ {2,}/g, ' … ')), part ?? offerFor(said, { language, pictures })].join(
        blankIn(language),
      );
    // A model draws everything, but "Draw a line under it" wants no picture, and 来一张发票 neither.
    const isUnnamed =
      (named && work === language.wishes.drawing) ||
      /^[^画]+[张幅]$/.test(said.match(new RegExp(work, 'gi'))?.at(-1) ?? '');
    if (isUnnamed && /en|zh/.test(code) && knownIn(topic).length === 0) return part ?? say.unsure();
  }
  return undefined;
}

/** Offers what can be made of the subject, or only of what is known of it, where a single picture or clip may be wanted. */
function partOf(
  [wish, ...others]: readonly Wish[],
  subject: string | undefined,
  { language, pictures }: Pick<Task, 'language' | 'pictures'>,
): string | undefined {
  if (!wish || !subject || !isPaid(wish.goal) || others.length > 0) return undefined;
  const work = workIn(wish.said, wish.goal, language);
  if (!clausesOf(wish, language).some((clause) => partsOf(clause, work, language))) return undefined;
  if (!pictures.unknownIn(subject, language.code)) return offerFor(wish.said, { language, pictures });
  const known = pictures.knownIn(subject, language.code);
  return known.length > 0 ? language.say.drawKnown(known) : undefined;
}

/** What names the thing that is to be made, if anything does, or else the making: "Draw a cat". */
const workIn = (said: string, goal: Work, { wishes, writings }: Language): RegExp =>
  [wishes[goal], wishes.clip, wishes.drawing, ...writings.map(([kind]) => kind)].find((work) => work.test(said)) ?? /^/;

const polite = /can|could|will|would|kannst|könntest|peux|pouvez|puedes|podrías|能|可以|[好行]吗/i;
/** Other times, conditions, and one for each of several things. */
const notNow =
  /^\P{L}*(?:(?:when|after|wenn|quand|cuando|si)(?!\p{L})|等|明[天年日](?!是)|下[个次]|あとで|来[週月年])|(?<!\p{L})(?:if|once|unless|until|as soon as|later|each|every|(?:one|some) ?day|not (?:now|yet)|falls|sobald|später)(?!\p{L})|如果|假如|万一|要[是等]|以后|改天|每一?[个张]|もし|れば|たら/iu;

/** Tells whether the words ask about a work, or wish for it at another time: "How long does a picture take", "If it rains, …" */
const isOpen = (said: string, { grammar }: Language): boolean =>
  said
    .replace(names, '')
    .split(clauseEnd)
    .some((clause) => {
      const [asked = ''] = grammar.asking.exec(clause) ?? [];
      // "Can you draw a cat?" is an order, but "Can you tell me what it costs?" is none.
      const isPolite = polite.test(asked + (/..吗/.exec(clause) ?? ''));
      const order = isPolite ? clause.replace(/(?:好|行|可以)?吗?\P{L}*$/u, '') : clause;
      const rests = [plainly(order), order.slice(isPolite ? asked.length : 0)];
      return rests.some((rest) => grammar.question.test(rest)) || notNow.test(clause);
    });

/** What stands between a work and the end of an order for it: を描いてください. */
const japaneseMaking =
  '(?:(?:[をが]|だけ)[\\d一二三四五]*[枚個つ本]?(?:作|描|書|考え|出|追加|デザイン|生成|お願い|[欲ほ]し|ください)|(?<=[描書え画])[いして])(?!る)\\p{Script=Hiragana}*';
/** What may be drawn without naming a picture: "Draw a cat". "Draw conclusions" is no order for one. */
const drawable = new RegExp(`^(?:${article}|(?:the|my|our|me|it|this|es)(?!\\p{L}))`, 'iu');

/** A clause in parts, "Can you make me | a poster | for a tea house", unless it speaks of something that is there: "My cat's photo". */
function partsOf(clause: string, work: RegExp, { grammar, code }: Language) {
  const said = clause.replace(forWhom, '');
  const [asked = ''] = grammar.asking.exec(said) ?? [];
  // What is wanted stands before what it is about, but in Chinese behind it.
  const wanted = blankIn({ code }) ? said.slice(asked.length).replace(grammar.about, '') : said.slice(asked.length);
  if (!work.test(asked + wanted)) return undefined;
  // "A list from this picture"
  const isThere = new RegExp(
    `^(?:.+\\s)${asked ? '' : '?'}(?:the|this|these|my|das|die|le|la|el)\\s(?:${work.source})`,
    'iu',
  );
  return isThere.test(wanted) ? undefined : { asked, wanted };
}

/** Tells whether the clause orders what it names, in whatever words. Where that costs nothing, a guess does no harm. */
function isOrder(clause: string, work: RegExp, language: Language): boolean {
  const parts = partsOf(clause, work, language);
  if (!parts) return false;
  const { asked, wanted } = parts;
  if (language.code === 'ja') return isJapaneseOrder(clause, work);
  return (
    making.test(asked) ||
    somethingNew.test(wanted) ||
    /[个些点张幅段部份封首篇句条支](?:图|关于|$)/.test(asked) ||
    new RegExp(`^(?:${work.source})(?:\\P{L}*$|[，：]|\\sfor\\s)`, 'iu').test(wanted)
  );
}

/** Tells whether the clause is an order and nothing else: a thing to be drawn, "画一只猫", or a work by its name, "a poster | for a tea house". */
function isPlainOrder(clause: string, work: RegExp, language: Language): boolean {
  const parts = partsOf(clause, work, language);
  if (!parts) return false;
  const { asked, wanted } = parts;
  const { code, wishes } = language;
  // "A poster is fine, too" says something of one.
  if (!making.test(asked) && / (?:is|are|was|were|would) /.test(clause)) return false;
  if (code === 'ja') return isJapaneseOrder(clause, work);
  if (!blankIn({ code })) {
    const endsInWork = new RegExp(`(?:${work.source})(?:出来|[吗吧])?\\P{L}*$`, 'iu');
    return endsInWork.test(clause) || (asked + wanted).search(work) < asked.length;
  }
  // "A cute cat sticker", "un vídeo corto", "ein Bild davon"
  const isNamed = new RegExp(
    `^(?:\\S+\\s){0,4}(?:${work.source})${code === 'en' ? '' : '(?:\\s\\p{L}+)?'}\\P{L}*$`,
    'iu',
  );
  return isNamed.test(wanted) || (wishes.drawing.test(asked) && drawable.test(wanted));
}

/** Japanese says last what is to be done. */
const isJapaneseOrder = (clause: string, work: RegExp): boolean =>
  new RegExp(`(?:${work.source})(?:${japaneseMaking})?\\P{L}*$`, 'iu').test(clause);
