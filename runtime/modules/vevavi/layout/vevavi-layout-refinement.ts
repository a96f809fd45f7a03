/*
 * Rounds the selected cards to the grid one at a time and moves a card away from whatever already
 * has its place. The cards that stay are entered in a RectangleGrid first; then the selected ones
 * are snapped, pushed by pushedAside and entered in turn, so a card placed earlier does not give
 * way to a later one. Where pushing fails, the card goes behind the others, and if that leaves the
 * canvas, nearestFreePosition supplies the place.
 */
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { isWithinVevavi, wholeCoordinate } from '../domain/vevavi-position.js';
import { nearestFreePosition } from './vevavi-fragment-placement.js';
import {
  compareStableId,
  type VevaviLayoutInput,
  type VevaviLayoutResult,
  vevaviLayoutResult,
} from './vevavi-layout.js';
import { type LayoutAxes, layoutAxes, snapToGrid, type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';
import { selectVevaviLayoutNodes } from './vevavi-layout-selection.js';

const REFINEMENT_COLLISION_GAP = 24;

/** Leaves an arrangement as it is, but puts the cards onto the grid and out of one another's way. */
export function refineVevaviLayout(input: VevaviLayoutInput): VevaviLayoutResult {
  const { nodes, edges, options = {}, measuredSizes } = input;
  const axes = layoutAxes[options.direction === 'vertical' ? 'vertical' : 'horizontal'];
  const selected = selectVevaviLayoutNodes(nodes, edges, options).filter(isContentNode);
  const selectedIds = new Set(selected.map((node) => node.id));

  const occupied = new RectangleGrid([], REFINEMENT_COLLISION_GAP);
  let count = 0;
  let end = -Infinity;
  const occupy = (card: VevaviCard) => {
    // The first coordinate across the layers that is clear of all cards entered so far, gap
    // included.
    end = Math.max(end, card[axes.across] + card[axes.breadth] + REFINEMENT_COLLISION_GAP);
    occupied.set(count, card);
    count += 1;
  };
  for (const node of nodes) {
    // Content cards outside the selection keep their place, but the selected ones must go round
    // them.
    if (!isContentNode(node) || selectedIds.has(node.id)) continue;
    const { x, y, ...card } = vevaviCard(node, measuredSizes);
    occupy({ ...card, x: wholeCoordinate(x), y: wholeCoordinate(y) });
  }
  // Sorted by the places before snapping. The upper card comes first and has first claim to its
  // spot; equal places are decided by id, not by document order.
  const refined = selected
    .map((node) => vevaviCard(node, measuredSizes))
    .sort((one, other) => one.y - other.y || one.x - other.x || compareStableId(one, other))
    .map((card) => {
      const snapped = { ...card, x: snapToGrid(card.x), y: snapToGrid(card.y) };
      const place = { ...card, ...pushedAside(snapped, occupied, axes, 4 * nodes.length) };
      // Where pushing led nowhere, the card goes behind everything.
      if (!occupied.isFree(place)) place[axes.across] = end;
      const placed = isWithinVevavi(place)
        ? place
        : { ...place, ...nearestFreePosition(place, place, occupied, REFINEMENT_COLLISION_GAP) };
      occupy(placed);
      return placed;
    });
  // These ids are in the order of placing, not in document order.
  const nodeIds = refined.map((card) => card.nodeId);
  return vevaviLayoutResult(refined, nodeIds, graphComponents(nodeIds, edges).length);
}

/** Out of one collision after the other, until there is none or the moves are used up. */
function pushedAside(card: VevaviCard, occupied: RectangleGrid, axes: LayoutAxes, mostMoves: number): Point {
  // places[n] is where the card stands after n moves.
  const places: Point[] = [card];
  const movesTo = new Map<string, number>();
  for (let moves = 0; moves < mostMoves; moves += 1) {
    const { x, y } = places[moves]!;
    const place = { ...card, x, y };
    const [blocking] = occupied.overlapping(place);
    if (!blocking) return { x, y };
    // The grid does not change during the search, so a place seen before leads to the same moves
    // again. Seen after 2 moves and again after 5, with 20 allowed, the circle is 3 long, 18 % 3
    // is 0, and the card ends at places[2]. It may still collide there, which the caller checks.
    const firstMoves = movesTo.get(`${x},${y}`);
    // Pushed round in a circle. Where the last move would end can be told without making them all.
    if (firstMoves !== undefined) return places[firstMoves + ((mostMoves - firstMoves) % (moves - firstMoves))]!;
    movesTo.set(`${x},${y}`, moves);
    places.push(nearestNonOverlappingRect(place, blocking, axes));
  }
  return places[mostMoves]!;
}

/** `blocking` has the gap around it already. */
function nearestNonOverlappingRect(card: Rectangle, blocking: Rectangle, { across }: LayoutAxes): Point {
  const ways = [
    { x: card.x, y: blocking.y - card.height, isAcross: across === 'y' },
    { x: card.x, y: blocking.y + blocking.height, isAcross: across === 'y' },
    { x: blocking.x - card.width, y: card.y, isAcross: across === 'x' },
    { x: blocking.x + blocking.width, y: card.y, isAcross: across === 'x' },
  ];
  const distance = ({ x, y }: Point) => Math.abs(x - card.x) + Math.abs(y - card.y);
  // On equal distance the way across the layers wins, then the smaller x, then the smaller y: of
  // two 280 by 58 cards at 0, 0 the second goes up to y -82, not down to 82.
  ways.sort(
    (one, other) =>
      distance(one) - distance(other) ||
      Number(other.isAcross) - Number(one.isAcross) ||
      one.x - other.x ||
      one.y - other.y,
  );
  // If no way stays on the canvas, the shortest is taken all the same, and the caller deals with
  // it.
  const { x, y } = ways.find(isWithinVevavi) ?? ways[0]!;
  return { x, y };
}
