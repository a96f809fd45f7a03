/*
 * Shortens text to a one-line title and reads back, from a task's events, the cards its tool calls
 * made.
 */
import { textMember } from '../http/service-route.js';
import type { TaskEvent } from './task.js';
import { resultsOf, tools } from './tool-results.js';

export interface CardText {
  title: string;
  text: string;
}

export const firstWords = (text: string): string => {
  const [line = ''] = text.trim().split('\n');
  if (line.length <= 40) return line;
  // Drops the last, perhaps cut, word; a line without spaces, such as a Chinese one, keeps its 40
  // characters.
  const cut = line.slice(0, 40).replace(/\s+\S*$/, '');
  return /\p{ASCII}$/u.test(cut) ? `${cut} …` : `${cut}…`;
};

/** The cards that were made in these events. */
export const madeCards = (task: { events: readonly TaskEvent[] }) =>
  resultsOf(task, tools.createCard).map(({ arguments: card, result }) => ({
    title: textMember(card, 'title') ?? '',
    text: textMember(card, 'text') ?? '',
    nodeId: textMember(result, 'nodeId') ?? '',
  }));
