import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { ImageTransformCrop } from '../../../../shared/contracts/image-transform.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { vevaviAssetGridGeometry } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { CanvasInSight, Wish } from './canvas-in-sight.js';
import { placesAtHand } from './places-at-hand.js';
import { boundsOf, movedTo } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { groupBounds, openGroups } from './vevavi-group-frames.js';

/** How much of all pieces together may be out of sight on each side. They come where that is least. */
const partsOutOfSight = [0, 1 / 48, 1 / 24, 1 / 12, 1 / 6, 1 / 3, 1 / 2, 2 / 3, 5 / 6];

/** One of the pieces that a picture is split into. */
export interface PicturePiece {
  pieces: readonly ImageTransformCrop[];
  index: number;
  /** The card of the first piece. The others lie beside it as they do in the picture. */
  firstNodeId: string;
}

/**
 * The first piece moves to where all of them have room, and the others follow it, wherever they come to lie. Nothing when its
 * card is gone.
 */
export function placeOfPiece(canvas: CanvasInSight, { pieces, index, firstNodeId }: PicturePiece): Point | undefined {
  const first = canvas.cards.find(({ id }) => id === firstNodeId);
  if (!first) return undefined;
  const corners = pieceCards(pieces);
  const lying = movedTo({ x: first.x - corners[0]!.x, y: first.y - corners[0]!.y }, corners);
  const taken = canvas.taken(first.groupId);
  if (index > 0) return first.groupId ? placesAtHand([[lying[index]!]], { taken })[0] : lying[index];
  // Out of its group it would not go by itself.
  if (first.groupId) return canvas.nodes.find(({ id }) => id === firstNodeId);
  const others = canvas.without(firstNodeId);
  const block = boundsOf(lying);
  const wish: Wish = { places: [block], card: { ...block, isByUser: true }, near: [first] };
  // Rather on the frame around their source than out of sight.
  const around = openGroups(canvas.groups).findLast((group) => liesInFrame(first, groupBounds(group)));
  const wishes = around ? [wish, { ...wish, near: [{ ...first, groupId: around.id }] }] : [wish];
  for (const part of partsOutOfSight) {
    const canvasThere = others.withMoreInSight(part, block);
    for (const wished of wishes) {
      const room = canvasThere.roomBeside(wished);
      if (room) return room;
    }
  }
  // Rather out of sight than upon other cards.
  return others.nearestRoom(wish);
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
