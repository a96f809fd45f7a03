import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';

/** A canvas as the agent thinks of it: cards with content, what leads from one to another, and groups of them. */
export interface InspectedGraph {
  nodes: VevaviNode[];
  groups: VevaviNode[];
  edges: VevaviEdge[];
  /** The sources of a node in the order of the edges. */
  sourcesOf(nodeId: string): readonly string[];
  outgoingCount(nodeId: string): number;
  /** The cards that once had these revisions. */
  ownersOf(revisionIds: readonly string[]): string[];
}

export function inspectGraph(allNodes: readonly VevaviNode[], allEdges: readonly VevaviEdge[]): InspectedGraph {
  const nodes = allNodes.filter(isContentNode);
  const edges = projectVevaviContentEdges(allNodes, allEdges);
  const sources = new Map<string, string[]>(nodes.map(({ id }) => [id, []]));
  const outgoing = new Map<string, number>();
  for (const { source, target } of edges) {
    sources.get(target)!.push(source);
    outgoing.set(source, (outgoing.get(source) ?? 0) + 1);
  }
  const owners = new Map(nodes.flatMap(({ id, file }) => (file?.revisions ?? []).map((revision) => [revision.id, id])));
  return {
    nodes,
    groups: allNodes.filter(({ kind }) => kind === 'group'),
    edges,
    sourcesOf: (nodeId) => sources.get(nodeId) ?? [],
    outgoingCount: (nodeId) => outgoing.get(nodeId) ?? 0,
    ownersOf: (revisionIds) => revisionIds.flatMap((id) => owners.get(id) ?? []),
  };
}

/** How many parts of the canvas have nothing to do with one another. A group holds its members together. */
export function connectedComponents({ nodes, groups, edges }: InspectedGraph): number {
  const parents = new Map([...nodes, ...groups].map(({ id }) => [id, id]));
  const rootOf = (id: string): string => {
    let root = id;
    while (parents.get(root) !== root) {
      // Each step shortens the way for the next walk.
      parents.set(root, parents.get(parents.get(root)!)!);
      root = parents.get(root)!;
    }
    return root;
  };
  let components = parents.size;
  const join = (left: string, right: string) => {
    const [from, to] = [rootOf(left), rootOf(right)];
    if (from === to) return;
    parents.set(from, to);
    components -= 1;
  };
  for (const { source, target } of edges) join(source, target);
  for (const { id, groupId } of nodes) if (groupId !== undefined && parents.has(groupId)) join(id, groupId);
  return components;
}
