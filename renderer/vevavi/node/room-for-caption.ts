import { type InternalNode, useNodesStore, useShallow } from '@xyflow/react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../shared/vevavi/rectangle-grid.js';
import type { ProjectedNode } from '../context/projected-node.js';
import { placeOf } from '../rules/rectangles.js';

/** Below this the titles of cards cannot be read any more, and those of groups have the room. */
export const leastTitledZoom = 0.5;
/** The largest that a caption gets on the canvas, with its distance to the card. */
const mostHeight = 28.05;
/** A shorter piece of a title says nothing. */
const leastWidth = 32;

/** What other cards leave free above a card. Nothing is said of cards below which any caption has room. */
export interface CaptionRoom {
  height: number;
  /** How far a caption goes that is higher: up to the card in its way. */
  width: number;
}

type PlacedCard = Rectangle & { id: string };

/** Finds the cards whose captions would lie on others. */
export function captionRooms(cards: readonly PlacedCard[]): Map<string, CaptionRoom> {
  const grid = new RectangleGrid(cards);
  const rooms = new Map<string, CaptionRoom>();
  for (const card of cards) {
    const above = grid
      .numbersAt({ ...card, y: card.y - mostHeight, height: mostHeight })
      .map((number) => cards[number]!)
      .filter((other) => other !== card);
    if (above.length === 0) continue;
    const height = Math.min(...above.map((other) => card.y - other.y - other.height));
    const width = Math.min(...above.map((other) => other.x - card.x));
    rooms.set(card.id, { height: Math.max(0, height), width: width < leastWidth ? 0 : width });
  }
  return rooms;
}

type Lookup = ReadonlyMap<string, InternalNode<ProjectedNode>>;

/** Found once for all cards of a canvas, each time that they have changed. */
const known = new WeakMap<Lookup, { nodes: readonly ProjectedNode[]; rooms: Map<string, CaptionRoom> }>();

function roomsIn(nodes: readonly ProjectedNode[], lookup: Lookup): Map<string, CaptionRoom> {
  const last = known.get(lookup);
  // What is in the hand lies on top, with its caption, until it has found its place.
  if (last && (last.nodes === nodes || nodes.some(({ dragging }) => dragging))) return last.rooms;
  const rooms = captionRooms(
    [...lookup.values()].flatMap((node) => {
      const isGround = node.data.kind === 'group' && !node.data.collapsed;
      return isGround || lookup.get(node.parentId ?? '')?.data.collapsed ? [] : { id: node.id, ...placeOf(node) };
    }),
  );
  known.set(lookup, { nodes, rooms });
  return rooms;
}

/** The room above a card, where other cards leave too little for any caption. */
export const useCaptionRoom = (nodeId: string): CaptionRoom | undefined =>
  useNodesStore(
    useShallow(({ nodes, nodeLookup }) =>
      roomsIn(nodes as ProjectedNode[], nodeLookup as unknown as Lookup).get(nodeId),
    ),
  );
