import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { NewVevaviNode } from '../domain/vevavi-document.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';

export function nodeBounds(node: NewVevaviNode): Rectangle {
  const { x, y, width, height } = node;
  const size = width !== undefined && height !== undefined ? { width, height } : resolveVevaviNodeSize(node);
  return { x, y, ...size };
}
