import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { NewVevaviNode } from '../domain/vevavi-document.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';

/** The node itself where it knows its size, as nearly all of thousands do. */
export function nodeBounds(node: NewVevaviNode): Readonly<Rectangle> {
  return hasSize(node) ? node : { x: node.x, y: node.y, ...resolveVevaviNodeSize(node) };
}

const hasSize = (node: NewVevaviNode): node is NewVevaviNode & Rectangle =>
  node.width !== undefined && node.height !== undefined;
