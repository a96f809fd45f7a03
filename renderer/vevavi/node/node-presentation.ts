import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';

/** Pictures and other files lie bare on the canvas; what is written or at work gets a sheet of its own. */
export type NodePresentation = 'assets' | 'instruction' | 'operation' | 'summary';

export function nodePresentation(kind: VevaviNode['kind'], items: readonly ArtifactItem[] = []): NodePresentation {
  if (kind === 'instruction' || kind === 'operation') return kind;
  return kind !== 'group' && items.length > 0 ? 'assets' : 'summary';
}
