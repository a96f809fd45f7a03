import type { InternalNode, Viewport } from '@xyflow/react';
import type { Size } from '../../../shared/contracts/foundation.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import { onScreen, overlaps, placeOf } from '../rules/rectangles.js';
import { nodePresentation, saysItsTitle } from './node-presentation.js';
import { type BarPlace, titleHeight } from './place-bar.js';
import { leastTitledZoom } from './room-for-caption.js';

/** What the graph view has drawn. */
export interface DrawnCards {
  nodes: ReadonlyMap<string, InternalNode<ProjectedNode>>;
  edges: readonly DrawnEdge[];
}

/** What is clicked of a frame around cards. */
export const groupName: Size = { width: 200, height: 28 };
/** Enlarged, the name reaches a little out of the frame. */
const nameAbove = 4;
const edgeWidth = 12;

/** Where the user may click next. From its sources a card is made, so they are looked at with it. */
export function othersInView(
  { nodes, edges }: DrawnCards,
  { nodeId, viewport, stage }: { nodeId: string; viewport: Viewport; stage: Size },
): BarPlace['others'] {
  const lines = edges.filter(({ target }) => target === nodeId);
  return [...nodes.values()].flatMap((node) => {
    const place = onScreen(placeOf(node), viewport);
    const isHidden = node.id === nodeId || nodes.get(node.parentId ?? '')?.data.collapsed;
    if (isHidden || !overlaps(place, { x: 0, y: 0, ...stage })) return [];
    if (node.data.kind === 'group' && !node.data.collapsed) {
      // An edge is long enough to be taken hold of beside what somebody has opened.
      const lowerEdge = { ...place, y: place.y + place.height - edgeWidth, height: edgeWidth, weight: 0 };
      return [{ ...groupName, x: place.x, y: place.y - nameAbove }, lowerEdge];
    }
    const title = viewport.zoom < leastTitledZoom || saysItsTitle(node.data) ? 0 : titleHeight;
    return {
      ...place,
      y: place.y - title,
      height: place.height + title,
      weight: lines.some(({ source }) => source === node.id) ? 2 : 1,
      isPicture: nodePresentation(node.data.kind, node.data.items) === 'assets',
    };
  });
}
