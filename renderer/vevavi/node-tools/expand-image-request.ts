/*
 * Works out how far a picture is to be extended beyond its borders. One function proposes the
 * typed fields from the source size; the other reads them back and returns either a problem or a
 * request, never both. It checks the source, then the size, then the placement, and the first
 * failure decides.
 */
import type { Size } from '../../../shared/contracts/foundation.js';
import type { ExpandImageRequest } from '../context/node-bar-inputs.js';
import { longestServiceSide } from '../rules/longest-service-side.js';
import { type Problem, pixels } from './image-transform-requests.js';

/** Numbers as they are typed. */
export interface ExpandImageSettings {
  width: string;
  height: string;
  placement: 'center' | 'custom';
  fillLeft: string;
  fillTop: string;
  batch: number;
}

const maxEdge = longestServiceSide;

/** Half as large again in one direction: to the sides as long as there is room. */
export function initialExpandImageSettings({ width = 0, height = 0 }: Partial<Size>): ExpandImageSettings {
  // At least 256 pixels are added, so the half counts only above 512: 400 becomes 656 and 1000
  // becomes 1500, unless the cap is lower.
  const larger = (length: number) => Math.min(maxEdge, Math.max(length + 256, Math.ceil(length * 1.5)));
  const growsWide = width < maxEdge;
  return {
    width: String(growsWide ? larger(width) : width),
    height: String(!growsWide && height < maxEdge ? larger(height) : height),
    placement: 'center',
    fillLeft: '0',
    fillTop: '0',
    batch: 1,
  };
}

export function expandImageRequest(
  settings: ExpandImageSettings,
  source: Partial<Size>,
): { problem: Problem; request?: undefined } | { problem?: undefined; request: ExpandImageRequest } {
  if (!source.width || !source.height) return { problem: { key: 'imageTools.problem.unknownSize' } };
  const { width: sourceWidth, height: sourceHeight } = source;
  // One side may already be at the cap while the other still grows; with both there, no larger
  // size is left.
  if (Math.max(sourceWidth, sourceHeight) > maxEdge || Math.min(sourceWidth, sourceHeight) >= maxEdge) {
    return { problem: { key: 'expandImage.problem.source', values: { edge: maxEdge } } };
  }
  const [width, height] = [pixels(settings.width), pixels(settings.height)];
  if (!width || !height) return { problem: { key: 'imageTools.problem.pixels' } };
  const contains = width >= sourceWidth && height >= sourceHeight && Math.max(width, height) <= maxEdge;
  if (!contains || (width === sourceWidth && height === sourceHeight)) {
    return {
      problem: {
        key: 'expandImage.problem.size',
        values: { width: sourceWidth, height: sourceHeight, edge: maxEdge },
      },
    };
  }
  const { batch } = settings;
  // The distances are not read for a centred picture, so bad text in them cannot block it.
  if (settings.placement === 'center') return { request: { width, height, batch } };
  const [fillLeft, fillTop] = [pixels(settings.fillLeft, 0), pixels(settings.fillTop, 0)];
  // Zero is a valid distance, hence the checks against undefined. A source 1000 wide in a width of
  // 1500 leaves at most 500 on its left.
  const isWithin =
    fillLeft !== undefined &&
    fillTop !== undefined &&
    fillLeft <= width - sourceWidth &&
    fillTop <= height - sourceHeight;
  if (!isWithin) return { problem: { key: 'expandImage.problem.placement' } };
  return { request: { width, height, fillLeft, fillTop, batch } };
}
