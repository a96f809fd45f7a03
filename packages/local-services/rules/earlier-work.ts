import type { CardInput } from './application-blocks.js';
import { type CardText, firstWords, madeCards } from './card-text.js';
import { numberOf } from './numbers.js';
import type { Task } from './task.js';
import { resultsOf, tools } from './tool-results.js';

type Conversation = Pick<Task, 'history' | 'language'>;

/** The pictures that were generated in this conversation, each as the card on which it lies. */
export const picturesMade = ({ history }: Conversation, isPicture: (model: unknown) => boolean): CardInput[] =>
  resultsOf({ events: history }, tools.generate).flatMap(({ arguments: { args }, result }) => {
    const { nodeId, artifactVersionIds } = result;
    if (!Array.isArray(args) || !isPicture(args[0]) || !Array.isArray(artifactVersionIds)) return [];
    const prompt = String(args[args.indexOf('--prompt') + 1]);
    const pictures = artifactVersionIds.map(String).slice(0, 1);
    return [{ nodeId: String(nodeId), title: firstWords(prompt), description: prompt, pictures }];
  });

/** "Shot 1" is a card of the film that was planned in this conversation. */
export function findShot(
  { history, language }: Conversation,
  words: string,
): (CardText & { nodeId: string }) | undefined {
  const number = numberOf(language.film.shot.exec(words)?.groups?.number);
  return madeCards({ events: history }).findLast(({ title }) => title.startsWith(`${number} · `));
}
