/*
 * Turns a stored canvas into a checked, indexed copy and gives the rules their ways of looking
 * things up in it. Reading refuses nodes and edges that cannot be worked with, copies the rest and
 * builds two maps over the same copies, so a node found by id is the very object in the list. The
 * lookups differ in how they treat the trash: a held node may be in it, an active one may not.
 * Those lookups answer undefined for a miss, while the requiring ones throw.
 */
import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviEdge, VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import type { AggregateRevision } from '../../../kernel/aggregate-revision.js';
import { relationKey } from './relation-graph.js';
import { isFinitePoint } from './vevavi-position.js';

export interface VevaviDocumentNode extends Partial<Size> {
  id: string;
  kind: VevaviNodeKind;
  groupId?: string;
  x: number;
  y: number;
  currentRevisionId?: string;
  /** Present while the node is in the trash. */
  trashedAt?: string;
  filePath?: string;
  data: VevaviNodeData;
}

export interface StoredVevaviDocument {
  id: string;
  revision: AggregateRevision;
  nodes: readonly VevaviDocumentNode[];
  edges?: readonly VevaviEdge[];
}

/** What the rules read. Nobody changes it. */
export interface VevaviDocumentState {
  id: string;
  revision: AggregateRevision;
  nodes: readonly VevaviDocumentNode[];
  nodesById: ReadonlyMap<string, VevaviDocumentNode>;
  edges: readonly VevaviEdge[];
  edgesByRelation: ReadonlyMap<string, VevaviEdge>;
}

/** Takes what is stored as it is, apart from what the rules could not work with. An edge may name a node not given. */
export function readVevaviDocument({ id, revision, nodes, edges = [] }: StoredVevaviDocument): VevaviDocumentState {
  const documentId = id.trim();
  if (!documentId) throw new Error('Vevavi Document id must not be empty');
  // Nodes are checked before edges, and both before duplicates are looked for, so input with
  // several faults gets a predictable message.
  for (const node of nodes) checkNode(node);
  for (const edge of edges) {
    if (!edge.id.trim() || !edge.source.trim() || !edge.target.trim()) {
      throw new Error('Vevavi Document Edge identity must not be empty');
    }
  }
  // The copy goes one level into data. Nested values there, such as lists, are still shared with
  // the caller.
  const ownNodes = nodes.map((node) => ({ ...node, data: { ...node.data } }));
  const ownEdges = edges.map((edge) => ({ ...edge }));
  const nodesById = new Map(ownNodes.map((node) => [node.id, node]));
  // Equal ids collapse in the map: two nodes named a give size 1, less than 2. Ids are compared as
  // stored, without trimming.
  if (nodesById.size < nodes.length) throw new Error('Vevavi Document Node identity is duplicated');
  if (new Set(edges.map((edge) => edge.id)).size < edges.length) {
    throw new Error('Vevavi Document Edge identity is duplicated');
  }
  // Edges with different ids still clash when relationKey gives them the same key.
  const edgesByRelation = new Map(ownEdges.map((edge) => [relationKey(edge), edge]));
  if (edgesByRelation.size < edges.length) throw new Error('Vevavi Document Edge relation is duplicated');
  return { id: documentId, revision, nodes: ownNodes, nodesById, edges: ownEdges, edgesByRelation };
}

function checkNode(node: VevaviDocumentNode): void {
  if (!node.id.trim()) throw new Error('Vevavi Document Node id must not be empty');
  if (!isFinitePoint(node)) throw new Error(`Node ${node.id} has an invalid existing position`);
  if (!isAbsentOrPositive(node.width) || !isAbsentOrPositive(node.height)) {
    throw new Error(`Node ${node.id} has invalid existing dimensions`);
  }
}

function isAbsentOrPositive(length: number | undefined): boolean {
  // Zero, negative, NaN and infinite lengths fail; undefined passes, because a node may have no
  // size yet.
  return length === undefined || (Number.isFinite(length) && length > 0);
}

export function heldNode({ nodesById }: VevaviDocumentState, nodeId: string): VevaviDocumentNode | undefined {
  return nodesById.get(nodeId);
}

/** Undefined also for a node in the trash. */
export function activeNode({ nodesById }: VevaviDocumentState, nodeId: string): VevaviDocumentNode | undefined {
  const node = nodesById.get(nodeId);
  // A missing node and a trashed one give the same answer, so callers cannot tell them apart here.
  return node?.trashedAt ? undefined : node;
}

export function activeGroup(state: VevaviDocumentState, groupId: string): VevaviDocumentNode | undefined {
  const node = activeNode(state, groupId);
  return node?.kind === 'group' ? node : undefined;
}

export function requireNode(state: VevaviDocumentState, nodeId: string): VevaviDocumentNode {
  const node = heldNode(state, nodeId);
  if (!node) throw new Error(`Vevavi Node does not exist or does not belong to the current Session: ${nodeId}`);
  return node;
}

/** The nodes in the order asked for. The message of a refusal names all that are missing. */
export function requireNodes(
  nodeIds: readonly string[],
  find: (nodeId: string) => VevaviDocumentNode | undefined,
): VevaviDocumentNode[] {
  // The lookup runs here and again below, so find must answer the same both times.
  const missing = nodeIds.filter((nodeId) => !find(nodeId));
  if (missing.length > 0) {
    throw new Error(`Vevavi Nodes do not exist or do not belong to the current Session: ${missing.join(', ')}`);
  }
  return nodeIds.map((nodeId) => find(nodeId)!);
}

/** Trimmed, each once, without empty ones. */
export function distinctIds(ids: readonly string[]): string[] {
  // Trimming comes before the Set, so that " group " and "group" become one id. The first
  // occurrence decides the place.
  return [...new Set(ids.map((id) => id.trim()))].filter((id) => id !== '');
}
