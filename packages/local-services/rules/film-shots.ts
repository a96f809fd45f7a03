import { records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { type CardText, madeCards } from './card-text.js';
import { contentIn } from './goal.js';
import type { Language } from './languages/language.js';
import { numberOf, ordinalOf } from './numbers.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

export interface FilmShot extends CardText {
  nodeId: string;
}

/** Which shot the words mean: "shot 3", "the third shot". */
export const shotNumberIn = (words: string, { film }: Language): number | undefined =>
  [...words.matchAll(film.shot)]
    .map(({ groups }) => numberOf(groups?.number) ?? ordinalOf(groups?.ordinal))
    .find((number) => number !== undefined);

/** The card of the shot that the words mean, as it was planned in this conversation. */
export function findShot({ history, language }: Task, words: string): FilmShot | undefined {
  const number = shotNumberIn(words, language);
  // Its pictures have the same name, and no text.
  return madeCards({ events: history }).findLast(({ title, text }) => text && title.startsWith(`${number} · `));
}

/** How the shot is to be filmed stands last on its card, slanted. */
const manner = /\s*\*[^*]+\*\s*$/;

/** Reads what the shot shows by now, because the user may have rewritten its card: the next call, or the text. */
export function readShot(task: Task, { nodeId, text }: FilmShot): ChatPart[] | string {
  const known = text.replace(manner, '');
  const [seen] = resultsOf(task, tools.inspect);
  if (!seen) return callTool(task, tools.inspect, { nodeIds: [nodeId] }) ?? known;
  const card = records(seen.result.nodes).find(({ id }) => id === nodeId);
  return textMember(card, 'description')?.replace(manner, '') || known;
}

/** "Replace shot 3 with a gull that steals a cap" rewrites its card. */
export function replaceShot(task: Task): ChatPart[] | undefined {
  const { events, language } = task;
  const [words = ''] = wordsIn(events);
  const shot = findShot(task, words);
  const seen = language.film.instead.exec(words)?.groups?.seen ?? contentIn(words);
  if (!shot || !seen) return undefined;
  if (resultsOf(task, tools.fillCard).length > 0) return [{ text: language.say.done }];
  const text = `${seen}${(manner.exec(shot.text)?.[0] ?? '').trimEnd()}`;
  return callTool(task, tools.fillCard, { targetNodeId: shot.nodeId, text });
}
