import type { ArtifactItem } from '../contracts/assets.js';
import type { DirectModel, GenerationOptionName } from './direct-model.js';

// How a card's order becomes a call of the CLI. Pages count on it too, to say beforehand what would be refused.

/** All arguments of a call together, with one byte between them. */
export const longestArguments = 4_096;

export interface GenerationMedia {
  flag: string;
  versionId: string;
}

/** The first files of each kind, as many as the model takes. */
export function mediaForModel(
  { acceptsImages, maxImages, acceptsVideos, maxVideos, acceptsAudios, maxAudios }: DirectModel,
  items: readonly Pick<ArtifactItem, 'kind' | 'assetRef'>[],
): GenerationMedia[] {
  const inputs = (kind: ArtifactItem['kind'], accepts = false, most = 0) =>
    items
      .flatMap((item) => (accepts && item.kind === kind && item.assetRef ? [item.assetRef] : []))
      .slice(0, most)
      .map(({ versionId }) => ({ flag: `--${kind}`, versionId }));
  return [
    ...inputs('image', acceptsImages, maxImages),
    ...inputs('video', acceptsVideos, maxVideos),
    ...inputs('audio', acceptsAudios, maxAudios),
  ];
}

/** Stands in the arguments for a file of the call. */
export const assetPlaceholder = (index: number) => `{{asset:${index}}}`;

export function generationArguments(
  { command, modelValue }: DirectModel,
  order: {
    prompt: string;
    media: readonly GenerationMedia[];
    options: readonly { name: GenerationOptionName; value: string }[];
  },
): string[] {
  const { prompt, media, options } = order;
  return [
    command,
    ...(prompt ? ['--prompt', prompt] : []),
    ...media.flatMap(({ flag }, index) => [flag, assetPlaceholder(index)]),
    ...(modelValue ? ['--model', modelValue] : []),
    ...options.flatMap(({ name, value }) => (value === 'none' ? [] : [`--${name}`, value])),
  ];
}
