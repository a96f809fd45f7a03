import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';

/** A drawn edge. It may stand for several stored ones. */
export interface DisplayEdge {
  id: string;
  source: string;
  target: string;
  /** True when at least one stored edge ends inside a collapsed group and is drawn to the group. */
  proxy: boolean;
  originalEdgeIds: string[];
}

export function collapsedGroupProxyEdges(nodes: VevaviNode[], edges: VevaviEdge[]): DisplayEdge[] {
  const collapsedGroupIds = new Set(
    nodes.filter(({ kind, data }) => kind === 'group' && data.collapsed).map(({ id }) => id),
  );
  const drawnEnds = new Map(
    nodes.filter(({ groupId = '' }) => collapsedGroupIds.has(groupId)).map(({ id, groupId = '' }) => [id, groupId]),
  );
  const drawn = new Map<string, DisplayEdge>();
  for (const { id, ...ends } of edges) {
    const source = drawnEnds.get(ends.source) ?? ends.source;
    const target = drawnEnds.get(ends.target) ?? ends.target;
    if (source === target) continue;
    const proxy = source !== ends.source || target !== ends.target;
    const key = `group-proxy:${source}:${target}`;
    const same = drawn.get(key);
    if (same) {
      same.proxy ||= proxy;
      same.originalEdgeIds.push(id);
    } else drawn.set(key, { id: proxy ? key : id, source, target, proxy, originalEdgeIds: [id] });
  }
  return [...drawn.values()];
}
