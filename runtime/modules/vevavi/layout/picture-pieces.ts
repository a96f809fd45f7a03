import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { ImageTransformCrop } from '../../../../shared/contracts/image-transform.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { vevaviAssetGridGeometry } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { CanvasInSight } from './canvas-in-sight.js';
import { placesAtHand } from './places-at-hand.js';
import { boundsOf, movedTo } from './rectangles.js';
import { besideSource } from './results-beside-first.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { groupBounds, openGroups } from './vevavi-group-frames.js';

/** One of the pieces that a picture is split into. */
export interface PicturePiece {
  pieces: readonly ImageTransformCrop[];
  index: number;
  /** The card of the first piece. The others lie beside it as they do in the picture. */
  firstNodeId: string;
}

/**
 * The first piece moves to where all of them have room beside their source, and the others follow it, wherever they come to
 * lie. Nothing when its card is gone.
 */
export function placeOfPiece(
  canvas: CanvasInSight,
  { pieces, index, firstNodeId }: PicturePiece,
  sourceId = firstNodeId,
): Point | undefined {
  const first = canvas.cards.find(({ id }) => id === firstNodeId);
  if (!first) return undefined;
  const corners = pieceCards(pieces);
  const lying = movedTo({ x: first.x - corners[0]!.x, y: first.y - corners[0]!.y }, corners);
  const taken = canvas.taken(first.groupId);
  if (index > 0) return first.groupId ? placesAtHand([[lying[index]!]], { taken })[0] : lying[index];
  // Out of its group it would not go by itself.
  if (first.groupId) return canvas.nodes.find(({ id }) => id === firstNodeId);
  const source = canvas.cards.find(({ id }) => id === sourceId) ?? first;
  const around = openGroups(canvas.groups).findLast((group) => liesInFrame(source, groupBounds(group)));
  return besideSource(canvas.without(firstNodeId), { ...source, groupId: around?.id }, boundsOf(lying));
}

/**
 * Cards for the pieces of one picture, side by side as they lie in it, and close to one another: so they find room in sight more
 * often. The corner of all of them is the origin.
 */
function pieceCards(pieces: readonly ImageTransformCrop[]): Rectangle[] {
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
    next += length + placementGap;
  }
  return starts;
}
