import type { ReactFlowStoreApi } from '@xyflow/react';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { DrawnEdge, ProjectedNode } from '../../context/projected-node.js';
import { overlaps } from '../../rules/rectangles.js';
import { isTuckedAway } from './far-view.js';

export type FlowStores = ReactFlowStoreApi<ProjectedNode, DrawnEdge>;

/** A card with its place on the canvas. */
export interface PlacedCard extends Rectangle {
  node: ProjectedNode;
}

/** A rectangle of the stage, in canvas coordinates. By default all that the user sees. */
export function vevaviArea({ viewportStore }: FlowStores, part?: Rectangle): Rectangle {
  const { transform, width, height } = viewportStore.getState();
  const [left, top, zoom] = transform;
  const { x, y, ...size } = part ?? { x: 0, y: 0, width, height };
  return { x: (x - left) / zoom, y: (y - top) / zoom, width: size.width / zoom, height: size.height / zoom };
}

/** All that the canvas shows, without the members of collapsed groups. Groups come first. */
export function placedCards({ nodesStore }: FlowStores): PlacedCard[] {
  const placed: PlacedCard[] = [];
  for (const { internals, measured } of nodesStore.getState().nodeLookup.values()) {
    const node = internals.userNode;
    const { width = 0, height = 0 } = measured;
    if (!isTuckedAway(node)) placed.push({ node, ...internals.positionAbsolute, width, height });
  }
  return placed;
}

export function placedIn(stores: FlowStores, area: Rectangle): PlacedCard[] {
  return placedCards(stores).filter((card) => overlaps(card, area));
}

export const isCard = ({ node }: PlacedCard) => node.data.kind !== 'group';
