import { textMember } from '../http/service-route.js';
import type { TaskEvent } from './task.js';
import { resultsOf, tools } from './tool-results.js';

export interface CardText {
  title: string;
  text: string;
}

/** The beginning of a phrase that the cut has gone through: "A paper boat drifts | through an old". */
const openPhrase =
  /(?:\s+(?:an?|the|his|her|its|their|my|our|and|or|of|for|with|who|that|which|in|into|on|at|to|from|by|through|about|these|those|der|die|das|dem|den|ein|eine[mnrs]?|und|oder|für|mit|von|vom|zu[mr]?|im|auf|über|durch|les?|la|une?|des?|du|et|ou|pour|avec|qui|que|dans|sur|el|los|las|una?|del?|y|o|para|con|en|por))+(?:\s+\S+){0,2}$/i;

export const firstWords = (text: string): string => {
  const [line = ''] = text.trim().split('\n');
  if (line.length <= 40) return line;
  const cut = line
    .slice(0, 40)
    .replace(/\s+\S*$/, '')
    .replace(openPhrase, '');
  return /\p{ASCII}$/u.test(cut) ? `${cut} …` : `${cut}…`;
};

/** The cards that were made in these events. */
export const madeCards = (task: { events: readonly TaskEvent[] }) =>
  resultsOf(task, tools.createCard).map(({ arguments: card, result }) => ({
    title: textMember(card, 'title') ?? '',
    text: textMember(card, 'text') ?? '',
    nodeId: textMember(result, 'nodeId') ?? '',
  }));
