import type { VevaviNode, VevaviNodeDraft } from '../../../../shared/contracts/vevavi.js';
import { vevaviAssetGridGeometry } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { estimateVevaviNodeSize } from '../layout/vevavi-node-size.js';

/**
 * What a tool makes from a picture that somebody has enlarged is shown at the same scale, so that it can take the place of
 * that. Pieces of a split picture lie beside each other at their first sizes.
 */
export function draftAtScale<Draft extends VevaviNodeDraft>(draft: Draft, source: VevaviNode | undefined): Draft {
  const { shape, imageTransform } = draft;
  const [picture, ...others] = source?.data.items ?? [];
  const first = picture && vevaviAssetGridGeometry([picture]);
  if (!shape || !source || !first || !picture.width || others.length > 0 || imageTransform?.mode === 'split')
    return draft;
  const { width } = estimateVevaviNodeSize(source);
  if (width <= first.cardWidth) return draft;
  // These change the pixels and not what the picture shows.
  const isWhole = imageTransform?.mode === 'resize' || imageTransform?.mode === 'upscale';
  const cardWidth = Math.round(isWhole ? width : (shape.width / picture.width) * width);
  return { ...draft, shape: { ...shape, cardWidth: Math.max(1, cardWidth) } };
}
