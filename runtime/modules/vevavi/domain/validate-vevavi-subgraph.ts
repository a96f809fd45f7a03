/*
 * Checks a batch of nodes and relations that is to join a document. importSubgraph limits the
 * sizes, has createNodes build the nodes, and hands these to validateVevaviSubgraph, which looks
 * up groups and endpoints in the batch alone. The first breach throws, so nothing is answered for
 * a batch that is only partly sound. Cycles are looked for last, when the endpoints are known to
 * exist.
 */
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { hasCycle, relationKey } from './relation-graph.js';
import type { VevaviDocumentNode, VevaviDocumentState } from './vevavi-document-state.js';
import { createNodes, type NewVevaviNode } from './vevavi-node-rules.js';

const mostNodes = 2_000;
const mostRelations = 5_000;

/** Nodes that arrive together with their relations and groups. They can only refer to one another. */
export function importSubgraph(
  state: VevaviDocumentState,
  nodes: readonly NewVevaviNode[],
  relations: readonly VevaviRelation[],
): { nodes: readonly VevaviDocumentNode[]; relations: readonly VevaviRelation[] } {
  if (nodes.length < 1 || nodes.length > mostNodes) throw new Error('Vevavi subgraph must contain 1–2000 nodes');
  if (relations.length > mostRelations) throw new Error('Vevavi subgraph must contain at most 5000 relations');
  const { nodes: created } = createNodes(state, nodes);
  return { nodes: created, relations: validateVevaviSubgraph(created, relations) };
}

type SubgraphNode = Pick<NewVevaviNode, 'id' | 'kind' | 'groupId'>;

/** Answers the relations with trimmed ids. What repeats itself is refused here: an imported file is not a wish. */
export function validateVevaviSubgraph(
  nodes: readonly SubgraphNode[],
  relations: readonly VevaviRelation[],
): readonly VevaviRelation[] {
  // Filled before any node is checked, so a node may name a group that comes later in the list.
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  for (const node of nodes) checkNode(node, nodesById);
  const checked = new Map<string, VevaviRelation>();
  for (const { source, target } of relations) {
    const relation = Object.freeze({ source: source.trim(), target: target.trim() });
    checkRelation(relation, nodesById);
    // Made from the trimmed ids, so 'a>b' and 'a> b' count as the same pair.
    const key = relationKey(relation);
    if (checked.has(key)) throw new Error('Vevavi subgraph contains a duplicated relation');
    checked.set(key, relation);
  }
  const accepted = Object.freeze([...checked.values()]);
  // With d>a, a>b, b>c and c>a, hasCycle can take away only d>a; three relations are left, and the
  // batch is refused.
  if (hasCycle(accepted)) throw new Error('Vevavi subgraph relations cannot form a dependency cycle');
  return accepted;
}

function checkNode(node: SubgraphNode, nodesById: ReadonlyMap<string, SubgraphNode>): void {
  if (node.kind === 'operation') throw new Error('Vevavi subgraph cannot contain execution-history Nodes');
  const groupId = node.groupId?.trim();
  if (!groupId) return;
  if (node.kind === 'group') throw new Error('Vevavi subgraph does not support nested Groups');
  if (nodesById.get(groupId)?.kind !== 'group') {
    throw new Error(`Vevavi subgraph Node ${node.id} has an invalid Group reference`);
  }
}

function checkRelation({ source, target }: VevaviRelation, nodesById: ReadonlyMap<string, SubgraphNode>): void {
  const from = nodesById.get(source);
  const to = nodesById.get(target);
  // Has to come first, as the checks below read the kind of both nodes.
  if (!source || !target || !from || !to) throw new Error('Vevavi subgraph contains a dangling relation');
  if (source === target) throw new Error('Vevavi subgraph Node cannot connect to itself');
  if (from.kind === 'group' || to.kind === 'group') {
    throw new Error('Vevavi Group cannot be a subgraph relation endpoint');
  }
}
