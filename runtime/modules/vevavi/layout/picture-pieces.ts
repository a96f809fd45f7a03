import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { ImageTransformCrop } from '../../../../shared/contracts/image-transform.js';
import { vevaviAssetGridGeometry } from '../../../../shared/vevavi/vevavi-node-geometry.js';

const pieceGap = 48;

/** Cards for the pieces of one picture, side by side as they lie in it. The corner of all of them is the origin. */
export function pieceCards(pieces: readonly ImageTransformCrop[]): Rectangle[] {
  const sizes = pieces.map(({ width, height }) => {
    const { cardWidth, cardHeight } = vevaviAssetGridGeometry([{ id: '', width, height }])!;
    return { width: cardWidth, height: cardHeight };
  });
  const columns = lineStarts(pieces.map(({ left }, index) => [left, sizes[index]!.width]));
  const rows = lineStarts(pieces.map(({ top }, index) => [top, sizes[index]!.height]));
  return pieces.map(({ left, top }, index) => ({ x: columns.get(left)!, y: rows.get(top)!, ...sizes[index]! }));
}

/**
 * Where the cards of each column or row begin, by where it begins in the picture: behind the longest one before them.
 */
function lineStarts(cards: readonly (readonly [start: number, length: number])[]): Map<number, number> {
  const lengths = new Map<number, number>();
  for (const [start, length] of cards) lengths.set(start, Math.max(length, lengths.get(start) ?? 0));
  const starts = new Map<number, number>();
  let next = 0;
  for (const [start, length] of [...lengths].sort(([one], [other]) => one - other)) {
    starts.set(start, next);
    next += length + pieceGap;
  }
  return starts;
}
