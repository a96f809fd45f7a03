import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';

/** Tells pairs apart whatever their ids are made of. */
export function relationKey({ source, target }: VevaviRelation): string {
  return JSON.stringify([source, target]);
}

/** Each list in the order given. */
export function relationsBySource<R extends VevaviRelation>(relations: readonly R[]): Map<string, R[]> {
  const bySource = new Map<string, R[]>();
  for (const relation of relations) addRelation(bySource, relation);
  return bySource;
}

export function addRelation<R extends VevaviRelation>(bySource: Map<string, R[]>, relation: R): void {
  const known = bySource.get(relation.source);
  if (known) known.push(relation);
  else bySource.set(relation.source, [relation]);
}

export function isReachable(
  from: string,
  to: string,
  bySource: ReadonlyMap<string, readonly VevaviRelation[]>,
): boolean {
  const reached = new Set([from]);
  // The set grows while it is walked, and each node joins it once.
  for (const nodeId of reached) {
    if (nodeId === to) return true;
    for (const { target } of bySource.get(nodeId) ?? []) reached.add(target);
  }
  return false;
}

/** Takes away nodes that nothing leads to any more, with their relations; only those of a cycle, or behind one, stay. */
export function hasCycle(relations: readonly VevaviRelation[]): boolean {
  const bySource = relationsBySource(relations);
  const incoming = new Map<string, number>();
  for (const { target } of relations) incoming.set(target, (incoming.get(target) ?? 0) + 1);
  const free = [...bySource.keys()].filter((nodeId) => !incoming.has(nodeId));
  let left = relations.length;
  for (const nodeId of free) {
    for (const { target } of bySource.get(nodeId) ?? []) {
      left -= 1;
      const stillIncoming = incoming.get(target)! - 1;
      incoming.set(target, stillIncoming);
      if (stillIncoming === 0) free.push(target);
    }
  }
  return left > 0;
}
