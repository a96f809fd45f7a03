import type { PiRunContext } from './pi-run-context.js';

type Scoped = Pick<PiRunContext, 'nodeWork'>;

/** A run about one card writes to it unless the call names another one. */
export function scopedTarget({ nodeWork }: Scoped, targetNodeId?: string): string | undefined {
  return targetNodeId ?? nodeWork?.targetNodeId;
}

/** The cards that a run about one card takes as input. */
export function contextualSources({ nodeWork }: Scoped): string[] {
  return nodeWork?.references.map(({ nodeId }) => nodeId) ?? [];
}
