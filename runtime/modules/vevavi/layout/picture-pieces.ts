import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { ImageTransformCrop } from '../../../../shared/contracts/image-transform.js';
import { vevaviAssetGridGeometry } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { CanvasInSight, Wish } from './canvas-in-sight.js';
import { placesAtHand } from './places-at-hand.js';
import { boundsOf, movedTo } from './rectangles.js';

const pieceGap = 48;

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
  // Rather partly out of sight than upon many cards.
  const room = others.roomBeside(wish) ?? others.withMoreInSight(2 / 3, block).roomBeside(wish);
  const view = canvas.sees(first) ? canvas.view : undefined;
  return room ?? placesAtHand([lying], { taken: others.taken(), view })[0];
}

/** Cards for the pieces of one picture, side by side as they lie in it. The corner of all of them is the origin. */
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
    next += length + pieceGap;
  }
  return starts;
}
