import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { farthestCoordinate, wholeCoordinate } from '../domain/vevavi-position.js';
import { resolveVevaviNodeSize, type VevaviNodeSizes } from './vevavi-node-size.js';

export const REFINEMENT_GRID_SIZE = 24;

/**
 * Rounded down, so that the last line times 24 does not pass farthestCoordinate.
 */
const farthestGridLine = Math.floor(farthestCoordinate / REFINEMENT_GRID_SIZE);

export function snapToGrid(coordinate: number): number {
  const line = wholeCoordinate(coordinate / REFINEMENT_GRID_SIZE);
  // The line number is limited before it is multiplied, so the result stays a multiple of 24.
  return Math.max(-farthestGridLine, Math.min(farthestGridLine, line)) * REFINEMENT_GRID_SIZE;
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
