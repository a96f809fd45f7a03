import type { VevaviNode } from './vevavi.js';

/** Whether the node has content of its own. Groups only hold cards together, and operations show the work of an agent. */
export function isContentNode({ kind }: Pick<VevaviNode, 'kind'>): boolean {
  return kind !== 'group' && kind !== 'operation';
}
