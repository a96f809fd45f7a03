/*
 * Joins a card to the card of some work, as its input or its output, and places it on the matching
 * side. The place and the relation are worked out first; a single mutation then reads, plans and
 * writes both, refits the groups of the moved card and returns what has changed in geometry and
 * edges.
 */
import { type GroupRefitDeps, groupIdsOf, refitVevaviGroups } from '../vevavi/application/refit-vevavi-groups.js';
import { readVevaviGraph, shownEdgeChanges } from '../vevavi/application/shown-edge-changes.js';
import { vevaviGeometryChanges } from '../vevavi/application/vevavi-geometry-changes.js';
import type { MutateVevavi } from '../vevavi/application/vevavi-mutation-coordinator.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';

export interface OperationConnectionDeps extends GroupRefitDeps {
  mutateVevavi: MutateVevavi;
  host: GroupRefitDeps['host'] & Pick<VevaviHost, 'insertEdge'>;
}

export interface OperationConnection {
  vevaviId: string;
  /** The card of the work. */
  operation: VevaviDocumentNode;
  nodeId: string;
  side: 'input' | 'output';
  reason: string;
}

const apart = 400;

/** Puts a card beside that of the work, below those that stand there, and joins the two. One change of the canvas. */
export function connectToOperation(
  deps: OperationConnectionDeps,
  { vevaviId, operation, nodeId, side, reason }: OperationConnection,
): void {
  const { documents, mutateVevavi, host } = deps;
  const isInput = side === 'input';
  const connected = documents
    .listNodeRelations(vevaviId, operation.id)
    .filter((relation) => (isInput ? relation.target : relation.source) === operation.id);
  // Inputs go to the left and outputs to the right, one step lower for each relation already on
  // that side. With the work at (1000, 200) and two inputs, a third lands at (600, 1000).
  const place = { x: operation.x + (isInput ? -apart : apart), y: operation.y + connected.length * apart };
  const relation = isInput ? { source: nodeId, target: operation.id } : { source: operation.id, target: nodeId };
  mutateVevavi({
    vevaviId,
    read: () => ({
      nodes: documents.findDocumentNodes(vevaviId, [operation.id, nodeId]),
      edges: documents.listDocumentEdges(vevaviId),
    }),
    plan(document) {
      const { additions, ...plan } = document.connectRelations([relation]);
      const { changes: moves, toRevision } = document.moveNodes([{ nodeId, ...place }]);
      // Each plan comes with a revision of its own, and the one mutation takes the higher.
      return { ...plan, additions, moves, toRevision: Math.max(plan.toRevision, toRevision) };
    },
    reason,
    write({ additions, moves }, { before: { nodes } }) {
      // Read before any edge goes in, because shownEdgeChanges compares this graph with the edges
      // as they are afterwards.
      const before = readVevaviGraph(documents, vevaviId);
      for (const { source, target } of additions) host.insertEdge(vevaviId, source, target);
      documents.updateNodePositions(vevaviId, moves);
      // Runs once the positions are stored, so that the groups are fitted to where the card now
      // stands.
      const { changedNodeIds } = refitVevaviGroups(
        deps,
        vevaviId,
        groupIdsOf(nodes.filter(({ id }) => id === nodeId)),
        { nodeIds: [nodeId] },
      );
      return [
        ...vevaviGeometryChanges(documents, vevaviId, [nodeId, ...changedNodeIds]),
        ...shownEdgeChanges(before, { ...before, edges: documents.listDocumentEdges(vevaviId) }),
      ];
    },
  });
}
