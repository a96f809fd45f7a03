import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { wholeCoordinate } from '../domain/vevavi-position.js';
import { resolveVevaviNodeSize, type VevaviNodeSizes } from './vevavi-node-size.js';

export const REFINEMENT_GRID_SIZE = 24;

export function snapToGrid(coordinate: number): number {
  return wholeCoordinate(coordinate / REFINEMENT_GRID_SIZE) * REFINEMENT_GRID_SIZE;
}

/** A node with its size. */
export interface VevaviCard extends Rectangle {
  nodeId: string;
}

export function vevaviCard(node: VevaviNode, measuredSizes?: VevaviNodeSizes): VevaviCard {
  return { nodeId: node.id, ...node.position, ...resolveVevaviNodeSize(node, measuredSizes) };
}

/** Which way the layers follow one another, and which way the cards of a layer do. */
export const layoutAxes = {
  horizontal: { along: 'x', across: 'y', length: 'width', breadth: 'height' },
  vertical: { along: 'y', across: 'x', length: 'height', breadth: 'width' },
} as const;

export type LayoutAxes = (typeof layoutAxes)[keyof typeof layoutAxes];

export interface LayoutGaps {
  /** Between layers. */
  column: number;
  /** Between the cards of a layer. */
  row: number;
}

/** Puts the cards of each layer in a row that begins at the origin. `size` is the room they take across the layers. */
export function layoutComponent(
  layers: readonly (readonly VevaviCard[])[],
  origin: Point,
  { along, across, length, breadth }: LayoutAxes,
  gaps: LayoutGaps,
): { cards: VevaviCard[]; size: number } {
  const cards: VevaviCard[] = [];
  let size = 0;
  let start = origin[along];
  for (const layer of layers) {
    let next = origin[across];
    let thickness = 0;
    for (const card of layer) {
      cards.push({ ...card, [along]: start, [across]: next });
      next += card[breadth] + gaps.row;
      thickness = Math.max(thickness, card[length]);
    }
    start += thickness + gaps.column;
    size = Math.max(size, next - origin[across] - gaps.row);
  }
  return { cards, size };
}
