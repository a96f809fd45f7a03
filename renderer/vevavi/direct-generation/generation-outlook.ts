import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { cardsForModel } from '../../../shared/generation/cards-for-model.js';
import type { DirectModel } from '../../../shared/generation/direct-model.js';
import {
  type GenerationMedia,
  generationArguments,
  longestArguments,
  mediaForModel,
} from '../../../shared/generation/generation-arguments.js';
import { promptForModel } from '../../../shared/generation/prompt-references.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { MessageValues } from '../../app/locale/translate.js';
import { isTextCard, wordsOfCard } from './direct-generation-model.js';

interface GenerationOrder {
  model: DirectModel;
  /** The prompt as it was written. */
  written: string;
  parameters: Readonly<Record<string, string>>;
  node: VevaviNode;
  references: readonly VevaviNode[];
}

/** What would become of an order, said before it is sent: that it is refused, what is left out, or what it takes. */
export function generationOutlook(order: GenerationOrder): {
  key: MessageKey;
  values?: MessageValues;
  isRefused?: boolean;
} {
  const { model, parameters, references } = order;
  if (references.length > commandLimits.directReferences) {
    return { key: 'directGeneration.tooManyReferences', isRefused: true };
  }
  const { items, media, prompt } = asModelReads(order);
  // Models that need no words change what they are given.
  if (model.promptRequired === false && media.length === 0) {
    return { key: 'directGeneration.nothingToChange', isRefused: true };
  }
  const options = model.options.map(({ name, defaultValue }) => ({ name, value: parameters[name] ?? defaultValue }));
  const { length } = new TextEncoder().encode(generationArguments(model, { prompt, media, options }).join('\0'));
  if (length > longestArguments) return { key: 'directGeneration.promptTooLong', isRefused: true };
  const pictures = items.filter(({ kind, assetRef }) => kind === 'image' && assetRef).length;
  if (model.acceptsImages && pictures > model.maxImages) {
    return { key: 'directGeneration.firstPictures', values: { count: model.maxImages, total: pictures } };
  }
  const leftOut = leftOutReferences(prompt, references, media);
  return leftOut
    ? { key: `directGeneration.without.${leftOut.kind}`, values: { count: leftOut.count } }
    : { key: 'directGeneration.requiresPower' };
}

/** What the model gets of the references, and the prompt that names them to it. */
function asModelReads({ model, written, node, references }: Omit<GenerationOrder, 'parameters'>) {
  const cards = cardsForModel(node, references).map(({ id, data: { title, items = [] } }) => ({ id, title, items }));
  const items = cards.flatMap((card) => card.items);
  const media = mediaForModel(model, items);
  return { items, media, prompt: promptForModel(written, { cards, media }) };
}

/** Most models see pictures alone. Nobody should pay for a film that has nothing to do with the one it refers to. */
function leftOutReferences(prompt: string, references: readonly VevaviNode[], media: readonly GenerationMedia[]) {
  const items = references.flatMap(({ data }) => data.items ?? []);
  const mediaLeftOut = (['video', 'audio'] as const).map((kind) => {
    const referenced = items.filter((item) => item.kind === kind && item.assetRef).length;
    return { kind, count: referenced - media.filter(({ flag }) => flag === `--${kind}`).length };
  });
  const texts = { kind: 'text' as const, count: references.filter((node) => isUnsaid(node, prompt)).length };
  return [...mediaLeftOut, texts].find(({ count }) => count > 0);
}

/** Models read a text only where the prompt repeats it. */
function isUnsaid(node: VevaviNode, prompt: string): boolean {
  const words = isTextCard(node) ? wordsOfCard(node) : undefined;
  return words !== undefined && (words === '' || !prompt.includes(words));
}

/** The references of which the model gets nothing: it takes the first ones alone, or none of their kind. */
export function unusedReferences(order: Omit<GenerationOrder, 'parameters'>): ReadonlySet<string> {
  const { media, prompt } = asModelReads(order);
  const taken = new Set(media.map(({ versionId }) => versionId));
  const isUnused = (reference: VevaviNode) => {
    const files = (reference.data.items ?? []).flatMap(({ assetRef }) => assetRef ?? []);
    return files.length ? !files.some(({ versionId }) => taken.has(versionId)) : isUnsaid(reference, prompt);
  };
  return new Set(order.references.filter(isUnused).map(({ id }) => id));
}
