import { namesChange } from '../media/illustrator/unknown-words.js';
import type { Language } from './languages/english.js';
import { company, music, spokenOrWritten } from './languages/film-company.js';
import { numberOf, numeral } from './numbers.js';
import type { Task } from './task.js';
import { resultsOf, tools } from './tool-results.js';

/** What a task is to reach on the canvas. */
export type Goal = Work | 'subtitles' | 'summary' | 'arrange' | 'change' | 'edit' | 'keep' | 'prompt';

/** What a sentence can name. Where two stand at the same place, the first of this list is meant. */
const works = ['page', 'film', 'clip', 'picture', 'cards', 'board', 'music'] as const;

export type Work = (typeof works)[number] | 'text';

export const isWork = (goal: Goal): goal is Work => goal === 'text' || (works as readonly Goal[]).includes(goal);

export interface Wish {
  goal: Goal;
  said: string;
  /** Chosen by the user in some other way than with these words. */
  isGiven?: boolean;
}

/** What stands behind a colon or between quotation marks is for the cards, word by word. */
const afterColon = /(?:：|(?<!\d):|:(?!\d))(?!\/\/)\s*(?<content>\S.*)$/s;
const quoted = /["“„«「『](?<content>.+?)["”“»」』]/s;

export const contentIn = (words: string): string | undefined =>
  (quoted.exec(words) ?? afterColon.exec(words))?.groups?.content?.trim();

/** Names and titles, which tell nothing of what is wanted: 《工作总结》 asks for no summary. */
export const names = /["“„«「『《].+?["”“»」』》]/gs;

/** What is to be done with the content. */
export const instructionIn = (words: string): string => words.replace(names, '').replace(afterColon, '');

/** What may stand before a wish: "Could you please", "请帮我". */
const politeness =
  /^[^\p{L}\d]*(?:(?:please|(?:can|could) you(?= \p{L}+ \p{L})|now|and|just|then|but|bitte|kannst du|könntest du|jetzt|und|dann|s['’]il te plaît,?|peux-tu|maintenant|et|puis|por favor,?|puedes|podrías|ahora|y|luego) |请|麻烦[你您]?|帮我|[你您]?(?:能不能|可不可以|可以))*/iu;

export const plainly = (words: string): string => words.replace(politeness, '');

/** The answer to a question about the application, which may name things that could be wanted: "How do I add a picture?" */
export const helpFor = (words: string, { help }: Language): string | undefined =>
  help.find(([question]) => question.test(plainly(instructionIn(words))))?.[1];

/** How the buttons, menus and dialogs of the application word what the user wants, in both of its languages. */
const wishesOfPages: readonly (readonly [wish: RegExp, goal: Goal])[] = [
  [/^Create a genuine new camera view|^为同一主体换一个真实的新机位/, 'edit'],
  [/\nApply this edit only within the black mask area|\n只在黑色蒙版区域内修改/, 'edit'],
  [/\nSettings: .+ result\(s\)\.$|\n设置：.+ 个结果。$/, 'edit'],
  [/^Add “.+” to the library$|^把“.+”存入素材库$/, 'keep'],
  [/^Analyze the selected image and write an English generation prompt|^分析选中的图片，写出一段英文提示词/, 'prompt'],
];

/** A single clip of a model is never longer. */
const longestClip = 15;
const duration =
  /(\d{1,3}|[一两二三四五六七八九十]+|(?<!\p{L})\p{Script=Latin}+?(?:-\p{Script=Latin}+?)?)[\s-]*(?:(min\b|minut|minüt|分(?!镜))|(?:(?<=\d[\s-]?)s\b|sec|sek|seg|秒))/giu;

export function secondsIn(words: string): number | undefined {
  const lengths = [...words.matchAll(duration)].map(
    ([, word, minutes]) => (numberOf(word) ?? Number(word)) * (minutes ? 60 : 1),
  );
  return lengths.find((length) => length > 0);
}

/** "Five shots", in contrast to "the fifth shot". */
export const shotCount = new RegExp(
  `(?<!第\\s*)(${numeral})(?:[\\s-]+(?:shots?|einstellungen|plans|planos)(?!\\p{L}|\\s*\\d)|\\s*[个格]?(?:分镜头?|镜头)|カット)`,
  'giu',
);

/** How many shots a film is to have. 一个分镜 is a whole storyboard. */
export const shotsIn = (words: string): number | undefined =>
  [...words.matchAll(shotCount)].map(([, word]) => numberOf(word) ?? Number(word)).find((count) => count > 1);

/** What the user wants, one after the other: "Paint a cat, then make a film of it" are two wishes. */
export const wishesIn = (words: string, language: Language): Wish[] =>
  worksIn(words, language).flatMap((wish) => [wish, ...companyOf(wish)]);

/** What a film is to have besides its pictures. What rules cannot do comes first, because what fails ends the answer. */
function companyOf({ goal, said }: Wish): Wish[] {
  if (goal !== 'film' && goal !== 'clip') return [];
  const wanted = (said.match(company) ?? []).join(' ');
  const subtitles: Wish[] = spokenOrWritten.test(wanted) ? [{ goal: 'subtitles', said: wanted, isGiven: true }] : [];
  return music.test(wanted) ? [...subtitles, { goal: 'music', said: wanted, isGiven: true }] : subtitles;
}

function worksIn(words: string, language: Language): Wish[] {
  const goal = goalIn(words, language);
  if (!goal) return [];
  let whole: Wish[] = [{ goal, said: words }];
  if (wishOfPage(words)) return [{ goal, said: words, isGiven: true }];
  const named = words.match(names) ?? [];
  const withNames = (said: string) => said.replace(/“(\d+)”/g, (_, index) => named[index] ?? '');
  let count = 0;
  const masked = words.replace(names, () => `“${count++}”`);
  const steps: Wish[] = [];
  let open = '';
  for (const part of wantedIn(masked, language).split(language.grammar.next)) {
    const said = `${open} ${part}`.trim();
    // "A boat sinks, then rises" names nothing to be made.
    const step = goalIn(said, language);
    const before = steps.at(-1);
    // "Draw a cat and make it blue" is one picture, and is paid for once.
    if (step === 'change' && (before?.goal === 'picture' || before?.goal === 'change')) {
      before.said += `, ${said}`;
      whole = [{ goal: before.goal, said: words }];
    } else if (step) steps.push({ goal: step, said });
    open = step ? '' : said;
  }
  // "Paint a man who wakes up and then sleeps" is one.
  return open || steps.length < 2 ? whole : steps.map((step) => ({ ...step, said: withNames(step.said) }));
}

/** What a dialog of the application has written, which may say more of the pictures than the user has. */
export const wishOfPage = (words: string): Goal | undefined => wishesOfPages.find(([wish]) => wish.test(words))?.[1];

/** "Add a card: sort the mail" is no wish to sort, so what surrounds the content counts first. */
export function goalIn(words: string, language: Language): Goal | undefined {
  const wished = wishOfPage(words);
  if (wished || helpFor(words, language)) return wished;
  const instruction = instructionIn(words);
  const goal = goalOfSentence(instruction, language);
  // "Shot 3: it begins to rain"
  if (!goal && instruction !== words && instruction.search(language.film.shot) >= 0) return 'change';
  // "Make it six shots", "make it a minute long"
  const mayBeFilm = goal === undefined || goal === 'change' || goal === 'clip';
  const hasShots = shotsIn(instruction) !== undefined;
  const isLong = goal !== undefined && (secondsIn(words) ?? 0) > longestClip;
  return mayBeFilm && (hasShots || isLong) ? 'film' : goal;
}

/** "A poster with this photo" is to show the photo, changed. */
const withPicture = /\b(?:with|using) th(?:is|ese) (?:photo|picture|image)|用[这那].{0,4}(?:图|照片)/i;

function goalOfSentence(words: string, language: Language): Goal | undefined {
  const { grammar, wishes } = language;
  const wanted = wantedIn(words, language);
  const goal = goalOfPart(wanted.replace(grammar.about, ''), language) ?? goalOfPart(wanted, language);
  if (goal) return goal === 'picture' && withPicture.test(words) ? 'change' : goal;
  if (wishes.text.test(wanted)) return 'text';
  return namesChange(wanted) ? 'change' : undefined;
}

/** The work that the words name. */
export function goalOfPart(part: string, { wishes, writings }: Language): Goal | undefined {
  const words = plainly(part);
  if (wishes.rewrite.test(words)) return 'change';
  if (wishes.summary.test(words)) return 'summary';
  if (wishes.arrange.test(words)) return 'arrange';
  const named = [
    ...works.map((work) => ({ work, end: endOfLast(wishes[work], words) })),
    ...writings.map(([kind]) => ({ work: 'text' as const, end: endOfLast(kind, words) })),
  ].reduce((one, other) => (other.end > one.end ? other : one));
  const work = named.end > 0 ? named.work : undefined;
  // "Turn the poem into a picture" changes no picture.
  const isOfText = work === 'picture' && writings.some(([kind]) => kind.test(words));
  if ((!work || work === 'picture') && !isOfText && wishes.change.test(words)) return 'change';
  if (work !== 'film' && wishes.drawing.test(words)) return 'picture';
  // "Write an invitation", but not "Draw a card, and write on it"
  const isWritten = work === 'picture' && wishes.text.test(words);
  return isWritten && words.search(wishes.text) < words.search(wishes.picture) ? 'text' : work;
}

export function endOfLast(pattern: RegExp, words: string): number {
  const matches = words.matchAll(new RegExp(pattern, `${pattern.flags.replace('g', '')}g`));
  return Math.max(0, ...[...matches].map(({ 0: match, index }) => index + match.length));
}

/** "No picture but a poem" has two, too. */
const clauses = /(?<=[,;.!?，；。！？、])|(?=\s(?:but|just|only|aber|nur|mais|juste|pero|solo)\s)|(?=只要|而是|但)/;

const refusesWork = (words: string, language: Language): boolean =>
  words.split(clauses).some((clause) => language.grammar.refusal.test(clause) && goalOfPart(clause, language));

/** How large a board is to be: "A mood board | with six pictures | for the film" orders no pictures. */
const sizeOfBoard = new RegExp(
  `(?:\\s(?:with|of|mit|avec|de|con)|[,，、]\\s*(?:要有?|一?共)?|用)\\s*${numeral}\\s*(?:(?:pictures|images|photos|cards|bildern?|fotos|imágenes)(?!\\p{L}| (?:of|von|de)(?!\\p{L}))|张(?:图片?|照片))`,
  'giu',
);

/**
 * The words without the clauses that refuse a work. Empty when nothing else was said. "No people, please" stays, because it tells
 * how a picture is to be.
 */
export function wantedIn(words: string, language: Language): string {
  const { grammar, wishes } = language;
  const wanted = words
    .split(clauses)
    .filter((clause) => !refusesWork(clause, language))
    .join('');
  const isFilm = wishes.film.test(wanted) || wishes.clip.test(wanted) || secondsIn(wanted) !== undefined;
  const alone = wishes.board.test(wanted) ? wanted.replace(sizeOfBoard, '') : wanted;
  return (isFilm ? alone.replace(company, '') : alone).replace(grammar.besides, '').trim();
}

/** Said in the middle of something else, these ask for one more thing or another wording. */
const addsOnly: ReadonlySet<Goal> = new Set(['cards', 'text', 'change']);

/** What is wanted by now, and the task from where it was said: another wish in between replaces the one before. */
export function currentWishes(task: Task): { wishes: Wish[]; task: Task } {
  let wishes: Wish[] = [];
  let start = 0;
  for (const [index, event] of task.events.entries()) {
    if (!('said' in event)) continue;
    const next = event.goal
      ? [{ goal: event.goal, said: event.said, isGiven: true }]
      : wishesIn(event.said, task.language);
    const [goal, before] = [next[0]?.goal, wishes[0]?.goal];
    // What was wanted may have been made by then, and paid for: "Make it blue" is a new wish.
    const isMade = wishes.length === 1 && resultsOf({ events: task.events.slice(start, index) }, tools.generate)[0];
    if (!goal || (!isMade && (goal === before || (before && addsOnly.has(goal))))) continue;
    wishes = next;
    start = index;
  }
  return { wishes, task: { ...task, events: task.events.slice(start) } };
}
