import type { AspectRatio } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { transformableImageItem } from '../rules/node-content.js';

export const aspectRatios: readonly AspectRatio[] = ['1:1', '2:3', '3:2', '4:3', '3:4', '16:9', '9:16', '21:9'];

/** The shape that keeps most of a card's picture: an edited one should not come back as a square. */
export function closestAspectRatio(source: VevaviNode | undefined): AspectRatio {
  const { width = 0, height = 0 } = (source && transformableImageItem(source)) ?? {};
  if (!width || !height) return '1:1';
  const distance = (ratio: AspectRatio) => {
    const [wide = 1, high = 1] = ratio.split(':').map(Number);
    return Math.abs(Math.log((width / height) * (high / wide)));
  };
  return aspectRatios.reduce((closest, ratio) => (distance(ratio) < distance(closest) ? ratio : closest));
}
