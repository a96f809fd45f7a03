import type { ReactFlowStoreApi } from '@xyflow/react';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { DrawnEdge, ProjectedNode } from '../../context/projected-node.js';
import { onCanvas, overlaps, placeOf } from '../../rules/rectangles.js';
import { isTuckedAway } from './far-view.js';

export type FlowStores = ReactFlowStoreApi<ProjectedNode, DrawnEdge>;

/** A card with its place on the canvas. */
export interface PlacedCard extends Rectangle {
  node: ProjectedNode;
}

/** A rectangle of the stage, in canvas coordinates. By default all that the user sees. */
export function vevaviArea({ viewportStore }: FlowStores, part?: Rectangle): Rectangle {
  const { transform, width, height } = viewportStore.getState();
  const [x, y, zoom] = transform;
  return onCanvas(part ?? { x: 0, y: 0, width, height }, { x, y, zoom });
}

/** All that the canvas shows, from below, without the members of collapsed groups. */
export function placedCards({ nodesStore }: FlowStores): PlacedCard[] {
  const placed: PlacedCard[] = [];
  for (const card of nodesStore.getState().nodeLookup.values()) {
    const node = card.internals.userNode;
    if (!isTuckedAway(node)) placed.push({ node, ...placeOf(card) });
  }
  return placed.sort((one, other) => layerOf(one) - layerOf(other));
}

const layerOf = ({ node }: PlacedCard) => node.data.layer ?? 0;

export function placedIn(stores: FlowStores, area: Rectangle): PlacedCard[] {
  return placedCards(stores).filter((card) => overlaps(card, area));
}

export const isCard = ({ node }: PlacedCard) => node.data.kind !== 'group';
