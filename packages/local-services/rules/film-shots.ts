import { records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { type CardText, madeCards } from './card-text.js';
import { contentIn } from './goal.js';
import type { Language } from './languages/english.js';
import { numberOf, ordinalOf } from './numbers.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { capitalized } from './topic.js';

interface FilmShot extends CardText {
  nodeId: string;
  /** How it is to be filmed, which stands last on its card, slanted. */
  manner: string;
}

const manner = /\s*\*[^*]+\*\s*$/;

/** Which shot the words mean: "shot 3", "the third shot". */
export const shotNumberIn = (words: string, { film }: Language): number | undefined =>
  [...words.matchAll(film.shot)]
    .map(({ groups }) => numberOf(groups?.number) ?? ordinalOf(groups?.ordinal))
    .find((number) => number !== undefined);

/**
 * The shot that the words mean, as its card reads by now: the user may have rewritten it. Or else the call that reads it,
 * or the answer that there is none.
 */
export function readShot(task: Task, words: string): FilmShot | ChatPart[] | undefined {
  const { history, language } = task;
  const number = shotNumberIn(words, language);
  if (number === undefined) return undefined;
  const beginning = `${number} · `;
  // Its pictures have the same name, and no text.
  const planned = madeCards({ events: history }).findLast(({ title, text }) => text && title.startsWith(beginning));
  const [seen] = resultsOf(task, tools.inspect);
  const wanted = planned ? { nodeIds: [planned.nodeId] } : { query: beginning.trim(), limit: 100 };
  const reading = seen ? undefined : callTool(task, tools.inspect, wanted);
  if (reading) return reading;
  const cards = records(seen?.result.nodes).map((node) => ({
    nodeId: textMember(node, 'id') ?? '',
    title: textMember(node, 'title') ?? '',
    text: textMember(node, 'description') ?? '',
  }));
  const isIt = (card: CardText & { nodeId: string }) =>
    planned ? card.nodeId === planned.nodeId : card.title.startsWith(beginning);
  const shot = cards.findLast((card) => card.text && isIt(card)) ?? planned;
  if (!shot) return [{ text: language.say.noShot(number) }];
  return { ...shot, text: shot.text.replace(manner, ''), manner: manner.exec(shot.text)?.[0].trim() ?? '' };
}

/** "Replace shot 3 with a gull that steals a cap" rewrites its card. */
export function replaceShot(task: Task): ChatPart[] | undefined {
  const { events, language } = task;
  const [words = ''] = wordsIn(events);
  const seen = language.film.instead.exec(words)?.groups?.seen ?? contentIn(words);
  const shot = seen ? readShot(task, words) : undefined;
  if (!shot || Array.isArray(shot)) return shot;
  if (resultsOf(task, tools.fillCard).length > 0) return [{ text: language.say.done }];
  const text = [capitalized(seen ?? ''), shot.manner].filter(Boolean).join('\n\n');
  return callTool(task, tools.fillCard, { targetNodeId: shot.nodeId, text });
}
