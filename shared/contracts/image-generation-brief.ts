import type { AspectRatio } from './foundation.js';
import { oneOf, optional, record } from './value-tests.js';

export const vevaviGenerationAspectRatios = [
  '1:1',
  '2:3',
  '3:2',
  '4:3',
  '3:4',
  '16:9',
  '9:16',
  '21:9',
] as const satisfies AspectRatio[];

export const aspectRatio = oneOf(...vevaviGenerationAspectRatios);

/** What a card says of the pictures that are to be made of it. It may come from a page, or from a file of anybody. */
export const isImageGenerationBrief = record({
  kind: oneOf('image'),
  aspectRatio,
  branchCount: oneOf(1, 2, 3, 4),
  quality: optional(oneOf('low', 'medium', 'high')),
  imageSize: optional(oneOf('1K', '2K', '4K')),
  background: optional(oneOf('auto', 'opaque', 'transparent')),
});
