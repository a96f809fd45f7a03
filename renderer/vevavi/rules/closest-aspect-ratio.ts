import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { transformableImageItem } from './node-content.js';

/**
 * The shape on offer that keeps most of the first picture on these cards: what is made from it should not come back upright,
 * or as a square. None where no picture knows its size.
 */
export function closestAspectRatio<Ratio extends string>(
  cards: readonly VevaviNode[],
  offered: readonly Ratio[],
): Ratio | undefined {
  const picture = cards.map(transformableImageItem).find((item) => item !== undefined);
  const { width, height } = picture ?? {};
  // "auto" is no shape.
  const shapes = offered.filter((ratio) => ratio.includes(':'));
  if (!width || !height || !shapes.length) return undefined;
  const distance = (ratio: Ratio) => {
    const [wide = 1, high = 1] = ratio.split(':').map(Number);
    return Math.abs(Math.log((width / height) * (high / wide)));
  };
  return shapes.reduce((closest, ratio) => (distance(ratio) < distance(closest) ? ratio : closest));
}
