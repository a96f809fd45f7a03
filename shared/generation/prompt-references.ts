import type { ArtifactItem } from '../contracts/assets.js';
import type { GenerationMedia } from './generation-arguments.js';

// A prompt names cards by tokens, each of which the editor draws as a chip. The card keeps the prompt as it was written; a
// model reads in each place which of its files is meant.

const separator = '\u2063';
const anyToken = /\u2063reference:([^\u2063]*)\u2063/g;

/** Tells a prompt that names cards from all others. */
export const namesReferences = /\u2063reference:|\[\^\d+\]/;

export function promptReferenceToken(nodeId: string): string {
  return `${separator}reference:${nodeId}${separator}`;
}

export function replaceReferenceTokens(text: string, replace: (nodeId: string, token: string) => string): string {
  return text.replace(anyToken, (token: string, nodeId: string) => replace(nodeId, token));
}

/** Names the copies of cards where the text named their originals. */
export function renameReferences(text: string, ids: ReadonlyMap<unknown, string>): string {
  return replaceReferenceTokens(text, (id, token) => (ids.has(id) ? promptReferenceToken(ids.get(id)!) : token));
}

/**
 * The prompt of a card as everybody reads it: it names those cards that lead to it, and no others. Earlier versions named
 * them by their number.
 */
export function readPrompt(stored: string, sourceIds: readonly string[]): string {
  const named = stored.replace(/\[\^(\d+)\]/g, (_, number) =>
    promptReferenceToken(sourceIds[Number(number) - 1] ?? ''),
  );
  return replaceReferenceTokens(named, (id, token) => (sourceIds.includes(id) ? token : ''));
}

/** The prompt as agents read it: each card by its id. */
export function promptForAgent(stored: string, sourceIds?: readonly string[]): string {
  return replaceReferenceTokens(sourceIds ? readPrompt(stored, sourceIds) : stored, (id) => `(card ${id})`);
}

const anyAgentName = /\(card ([\w-]+)\)|\[\^\d+\]/g;

/**
 * The prompt of an agent, which names cards as it reads them, or by their marks in the message of the user: `[^2]`. What
 * `nodeIdOf` does not know stays as it is.
 */
export function promptFromAgent(text: string, nodeIdOf: (mark: string) => string | undefined): string {
  return text.replace(anyAgentName, (name: string, named?: string) => {
    const nodeId = named ?? nodeIdOf(name);
    return nodeId === undefined ? name : promptReferenceToken(nodeId);
  });
}

/** The cards that the text names, in its order. */
export function referencesNamedIn(text: string): string[] {
  return [...new Set([...text.matchAll(anyToken)].map(([, id = '']) => id))];
}

/** A card whose files a model may get. */
export interface NamedCard {
  id: string;
  title: string;
  items: readonly Pick<ArtifactItem, 'kind' | 'assetRef'>[];
}

const mediaWords: Readonly<Partial<Record<ArtifactItem['kind'], readonly [chinese: string, english: string]>>> = {
  image: ['图片', 'image'],
  video: ['视频', 'video'],
  audio: ['音频', 'audio'],
};

/**
 * Names each card by its files, as "image 2", in the language of the prompt. `media` is what the model gets of `cards`, in
 * their order; a card of which it gets nothing is named by its title.
 */
export function promptForModel(
  written: string,
  { cards, media }: { cards: readonly NamedCard[]; media: readonly GenerationMedia[] },
): string {
  const isChinese = /\p{Script=Han}/u.test(replaceReferenceTokens(written, () => ''));
  const seen = new Map<string, number>();
  const nameOf = ({ kind, assetRef }: NamedCard['items'][number]) => {
    const words = mediaWords[kind];
    if (!words || !assetRef) return [];
    const number = (seen.get(kind) ?? 0) + 1;
    seen.set(kind, number);
    const isSent = number <= media.filter(({ flag }) => flag === `--${kind}`).length;
    return isSent ? [`${words[isChinese ? 0 : 1]} ${number}`] : [];
  };
  const names = new Map(
    cards.map(({ id, title, items }) => [id, items.flatMap(nameOf).join(isChinese ? '、' : ', ') || title]),
  );
  return replaceReferenceTokens(written, (id) => names.get(id) ?? '').trim();
}
