import { type InternalNode, useNodesStore, useShallow } from '@xyflow/react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { ProjectedNode } from '../context/projected-node.js';
import { overlaps, placeOf } from '../rules/rectangles.js';

/** Below this the titles of cards cannot be read any more, and those of groups have the room. */
export const leastTitledZoom = 0.5;
/** The largest that a caption gets on the canvas, with its distance to the card. */
const mostHeight = 28.05;
/** A shorter piece of a title says nothing. */
const leastWidth = 32;
/** Most cards lie in one or two of these rows. */
const rowHeight = 256;

/** What other cards leave free above a card. Nothing is said of cards below which any caption has room. */
export interface CaptionRoom {
  height: number;
  /** How far a caption goes that is higher: up to the card in its way. */
  width: number;
}

type PlacedCard = Rectangle & { id: string };

/** Finds the cards whose captions would lie on others. Each is compared only with those at its height. */
export function captionRooms(cards: readonly PlacedCard[]): Map<string, CaptionRoom> {
  const rows = new Map<number, PlacedCard[]>();
  for (const card of cards) {
    for (const row of rowsOf(card)) {
      const others = rows.get(row);
      if (others) others.push(card);
      else rows.set(row, [card]);
    }
  }
  const rooms = new Map<string, CaptionRoom>();
  for (const card of cards) {
    const caption = { ...card, y: card.y - mostHeight, height: mostHeight };
    let [height, width] = [Infinity, Infinity];
    for (const row of rowsOf(caption)) {
      for (const other of rows.get(row) ?? []) {
        if (other === card || !overlaps(other, caption)) continue;
        height = Math.min(height, card.y - other.y - other.height);
        width = Math.min(width, other.x - card.x);
      }
    }
    if (width < Infinity) rooms.set(card.id, { height: Math.max(0, height), width: width < leastWidth ? 0 : width });
  }
  return rooms;
}

function rowsOf({ y, height }: Rectangle): number[] {
  const first = Math.floor(y / rowHeight);
  return Array.from({ length: Math.floor((y + height) / rowHeight) - first + 1 }, (_, index) => first + index);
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
