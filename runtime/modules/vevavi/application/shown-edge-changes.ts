import type { VevaviEdge, VevaviNode } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { projectVevaviContentEdges } from '../domain/project-vevavi-content-edges.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';

/** Active nodes, and the stored relations. */
export interface VevaviGraph {
  nodes: readonly Pick<VevaviNode, 'id' | 'kind'>[];
  edges: readonly VevaviEdge[];
}

export function readVevaviGraph(
  documents: Pick<VevaviDocumentRepository, 'listActiveNodeKinds' | 'listDocumentEdges'>,
  vevaviId: string,
): VevaviGraph {
  return { nodes: documents.listActiveNodeKinds(vevaviId), edges: documents.listDocumentEdges(vevaviId) };
}

/**
 * How the relations that pages show have changed. Pages connect straight through cards of agent work, so the stored
 * relations of a node that comes back would tell them nothing. Those that went with one of their nodes are left out.
 */
export function shownEdgeChanges(before: VevaviGraph, after: VevaviGraph): VevaviChange[] {
  const nodeIds = idsOf(after.nodes);
  const known = ({ source, target }: VevaviEdge) => nodeIds.has(source) && nodeIds.has(target);
  const earlier = byTarget(projectVevaviContentEdges(before.nodes, before.edges).filter(known));
  const present = byTarget(projectVevaviContentEdges(after.nodes, after.edges));
  const removed: VevaviEdge[] = [];
  const added: VevaviEdge[] = [];
  // Their order counts: whatever follows the first difference is told anew.
  for (const target of new Set([...earlier.keys(), ...present.keys()])) {
    const [was, is] = [earlier.get(target) ?? [], present.get(target) ?? []];
    const same = was.findIndex(({ id }, place) => is[place]?.id !== id);
    const from = same < 0 ? was.length : same;
    removed.push(...was.slice(from));
    added.push(...is.slice(from));
  }
  return [
    ...(removed.length > 0 ? [{ type: 'edges.removed' as const, edgeIds: removed.map(({ id }) => id) }] : []),
    ...added.map((edge) => ({ type: 'edge.upsert' as const, edge })),
  ];
}

/**
 * Nodes that come back stand where they stood before: on top of those that came before them, and below the later ones.
 * Pages know only the nodes that they show, and would put these last.
 */
export function inTheirPlaces(
  changes: readonly VevaviChange[],
  before: VevaviGraph,
  after: VevaviGraph,
): VevaviChange[] {
  const shownIds = idsOf(before.nodes.filter(({ kind }) => kind !== 'operation'));
  const successors = new Map<string, string>();
  let successor: string | undefined;
  for (const { id } of after.nodes.toReversed()) {
    if (shownIds.has(id)) successor = id;
    else if (successor) successors.set(id, successor);
  }
  return changes.map((change) => {
    const beforeNodeId = 'type' in change && change.type === 'node.upsert' ? successors.get(change.node.id) : undefined;
    return beforeNodeId ? { ...change, beforeNodeId } : change;
  });
}

const byTarget = (edges: readonly VevaviEdge[]) => listsByKey(edges.map((edge) => [edge.target, edge]));

type IdSet = ReadonlySet<string>;

function idsOf(entries: readonly { id: string }[]): IdSet {
  return new Set(entries.map(({ id }) => id));
}
