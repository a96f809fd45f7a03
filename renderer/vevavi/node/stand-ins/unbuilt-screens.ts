import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import type { VevaviContext } from '../../context/vevavi-context.js';

/** Screens that are still to be built. Nothing offers to open them: take a name out when its screen is mounted. */
export const unbuiltScreens: ReadonlySet<'viewer' | 'camera-angle' | 'mask'> = new Set([
  'viewer',
  'camera-angle',
  'mask',
]);

/** Holds the place of `openNode` in `artifact/artifact-actions.ts`. */
export function openNode(_context: VevaviContext, _node: VevaviNode, _historyOnly = false): void {}
