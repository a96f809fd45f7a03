import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { NewVevaviNode } from '../domain/vevavi-document.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';

/** What other cards keep clear of. */
export function isCard({ kind }: NewVevaviNode): boolean {
  return kind !== 'group' && kind !== 'operation';
}

export function nodeBounds(node: NewVevaviNode): Rectangle {
  const { x, y, width, height } = node;
  const size = width !== undefined && height !== undefined ? { width, height } : resolveVevaviNodeSize(node);
  return { x, y, ...size };
}
