import type { AspectRatio } from '../../../shared/contracts/foundation.js';
import { vevaviGenerationAspectRatios } from '../../../shared/contracts/image-generation-brief.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { transformableImageItem } from '../rules/node-content.js';

/** The shape that keeps most of a card's picture: an edited one should not come back as a square. */
export function closestAspectRatio(source: VevaviNode | undefined): AspectRatio {
  const { width = 0, height = 0 } = (source && transformableImageItem(source)) ?? {};
  if (!width || !height) return '1:1';
  const distance = (ratio: AspectRatio) => {
    const [wide = 1, high = 1] = ratio.split(':').map(Number);
    return Math.abs(Math.log((width / height) * (high / wide)));
  };
  return vevaviGenerationAspectRatios.reduce((closest, ratio) =>
    distance(ratio) < distance(closest) ? ratio : closest,
  );
}
