import type { ChatPart } from '../service-script.js';
import { readCanvas } from './arrange-cards.js';
import { type CardText, madeCards } from './card-text.js';
import { secondsIn } from './goal.js';
import type { Language, Shot } from './languages/language.js';
import { type Frame, overlap } from './lay-out-cards.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { blankIn, capitalized, topicOf } from './topic.js';

const column = 284;
const shotsInRow = 4;
/** What the lengths of the shots come to as they are written. */
const usualSeconds = 30;
/** How long a film of so few shots can be. */
const shortest = 16;
const longest = 120;
const headSize = { height: 224, gapBelow: 64 };
const rowHeight = 196;

/** Look, script and shots of a short film: all cards at once, then their places at once. */
export function planFilm(task: Task): ChatPart[] {
  const { film } = task.language;
  const wanted = cardsOf(task);
  const made = madeCards(task);
  const missing = wanted.filter(({ title }) => !made.some((card) => card.title === title));
  const creation = callsOf(missing.map((card) => callTool(task, tools.createCard, { ...card })));
  if (creation.length > 0) return creation;
  if (made.length === 0) return [{ text: wanted.map(({ title, text }) => `**${title}**\n\n${text}`).join('\n\n') }];

  const ids = wanted.flatMap(({ title }) => made.find((card) => card.title === title)?.nodeId ?? []);
  const isArranged = resultsOf(task, tools.move).length > 0;
  const { cards, others, nextPage } = readCanvas(task, ids);
  if (!isArranged && nextPage !== undefined) {
    const reading = callTool(task, tools.inspect, { cursor: nextPage });
    if (reading) return reading;
  }
  const arrangement = isArranged ? [] : arrange(task, ids, cornerFor(cards, others));
  return arrangement.length > 0 ? arrangement : [{ text: film.done(wanted.length - 2, secondsOf(task)) }];
}

function cardsOf(task: Task): CardText[] {
  const { film } = task.language;
  const topic = topicOf(task, 'film') ?? task.language.say.anyTopic;
  const shots = inTime(shotsOf(topic, task.language), secondsOf(task)).map(([title, seen, made]) => ({
    title,
    seen: capitalized(seen),
    made,
  }));
  const script = shots.map(({ seen }, index) => `${index + 1}. ${seen}`).join('\n');
  return [
    { title: film.look, text: film.lookText(capitalized(topic)) },
    { title: film.script, text: script },
    ...shots.map(({ title, seen, made }, index) => ({
      title: `${index + 1} · ${title}`,
      text: `${seen}\n\n*${made}*`,
    })),
  ];
}

/** The first shot that shows the hero whole. */
const firstSight = 2;

/** What a story tells is seen from the first sight on, and its end in the last shots. */
function shotsOf(topic: string, language: Language): Shot[] {
  const { film } = language;
  const [beginning, hero = topic.split(/[，,]/)[0] ?? topic] = film.hero.exec(topic) ?? [];
  // It stood at the beginning of a sentence, and now stands within one.
  const isPhrase = beginning || /^(?:An?|Eine?|Une?|Una?) /.test(hero);
  const shots = film.shots(isPhrase ? hero.charAt(0).toLowerCase() + hero.slice(1) : hero);
  if (!beginning) return shots;
  const [first = '', ...later] = topic.split(film.next);
  const blank = blankIn(language);
  const full = (told: string) => told + (blank ? '.' : '。');
  const told = new Map([[firstSight, full(first)]]);
  for (const [index, part] of later.entries()) {
    told.set(shots.length - later.length + index, full(beginning + blank + part));
  }
  return shots.map(([title, seen, made], index) => [title, told.get(index) ?? seen, made]);
}

function secondsOf(task: Task): number {
  const wanted = wordsIn(task.events)
    .flatMap((words) => secondsIn(words) ?? [])
    .at(-1);
  return wanted && wanted >= shortest && wanted <= longest ? wanted : usualSeconds;
}

/** Each shot says last how long it is. Together they last as long as the film. */
function inTime(shots: readonly Shot[], seconds: number): Shot[] {
  let written = 0;
  let end = 0;
  return shots.map(([title, seen, made]) => {
    const inSeconds = made.replace(/\d+(?=\D*$)/, (length) => {
      written += Number(length);
      const begin = end;
      end = Math.round((written * seconds) / usualSeconds);
      return String(end - begin);
    });
    return [title, seen, inSeconds];
  });
}

/** Where the first card stands or, if the film would cover something there, to the right of everything. */
function cornerFor(cards: readonly Frame[], others: readonly Frame[]): { x: number; y: number } {
  const corner = { x: Math.min(...cards.map(({ x }) => x)), y: Math.min(...cards.map(({ y }) => y)) };
  if (!Number.isFinite(corner.x)) return { x: 0, y: 0 };
  const area = { ...corner, width: column * shotsInRow, height: headSize.height + headSize.gapBelow + 2 * rowHeight };
  const isFree = !others.some((other) => overlap(area, other));
  return isFree ? corner : { x: Math.max(...others.map(({ x, width }) => x + width)) + 96, y: corner.y };
}

function arrange(task: Task, [look = '', script = '', ...shots]: readonly string[], corner: { x: number; y: number }) {
  const { height, gapBelow } = headSize;
  const place = (nodeId: string, columnIndex: number, y = 0) => ({
    nodeId,
    x: corner.x + columnIndex * column,
    y: corner.y + y,
  });
  const positions = [
    place(look, 0),
    place(script, 1),
    ...shots.map((id, index) =>
      place(id, index % shotsInRow, height + gapBelow + Math.floor(index / shotsInRow) * rowHeight),
    ),
  ];
  const relations = shots.flatMap((target, index) =>
    index % shotsInRow === 0 ? [] : { source: shots[index - 1] ?? '', target },
  );
  return callsOf([
    callTool(task, tools.resize, { nodeId: look, width: 220, height }),
    callTool(task, tools.resize, { nodeId: script, width: 788, height }),
    callTool(task, tools.move, { positions }),
    callTool(task, tools.connect, { relations }),
  ]);
}

const callsOf = (calls: readonly (ChatPart[] | undefined)[]): ChatPart[] => calls.flatMap((call) => call ?? []);
