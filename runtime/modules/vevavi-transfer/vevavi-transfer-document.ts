/*
 * Turns a canvas into a plain document for JSON, and such a document back into the nodes and edges
 * of a fragment. Reading checks form and counts first, then each node with its data, then group
 * references, then edges, and last the relations as a whole. The first failure throws, so a caller
 * gets a complete result or none. The kinds gathered from the nodes serve the checks of groups and
 * edges.
 */
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { id, number, oneOf, optional, record, type ValueTest } from '../../../shared/contracts/value-tests.js';
import type { VevaviEdge, VevaviTransferDocument } from '../../../shared/contracts/vevavi.js';
import { vevaviTransferLimits } from '../../../shared/contracts/vevavi-transfer-limits.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { sanitizedVevaviTransferData, writeTransferData } from './transfer-node-data.js';
import {
  checkRelations,
  type VevaviFragment,
  type VevaviFragmentNode,
  vevaviTransferKinds,
} from './vevavi-fragment.js';

/** A canvas as a file for any other one, without the files of its cards. */
export function writeTransferDocument(vevavi: {
  title: string;
  exportedAt: string;
  nodes: readonly VevaviDocumentNode[];
  edges: readonly VevaviEdge[];
}): VevaviTransferDocument {
  const { title, exportedAt, nodes, edges } = vevavi;
  // Groups and edges may point only at cards in this set; a reference to any other id would make
  // the reader refuse the whole document.
  const written = new Set(nodes.map((node) => node.id));
  return {
    format: 'ambrel-canvas',
    version: 1,
    exportedAt,
    title,
    nodes: nodes.map(({ id, kind, groupId, x, y, data }) => ({
      id,
      kind: kind as VevaviFragmentNode['kind'],
      // The group may be in the trash, and its members not.
      ...(groupId && written.has(groupId) && { groupId }),
      position: { x, y },
      data: writeTransferData(data),
    })),
    edges: edges.filter(({ source, target }) => written.has(source) && written.has(target)),
  };
}

const coordinate = number(-commandLimits.farthestPoint, commandLimits.farthestPoint);
/**
 * The data of a node is not tested here; the sanitizer judges it when the node is read.
 */
const transferNode = record({
  id: id(),
  kind: oneOf(...vevaviTransferKinds),
  groupId: optional(id()),
  position: record({ x: coordinate, y: coordinate }),
});
const isDocument = record({
  // Some releases have named the format after the canvas.
  format: oneOf('ambrel-canvas', 'ambrel-vevavi'),
  version: oneOf(1),
  nodes: Array.isArray,
  edges: Array.isArray,
}) as (value: unknown) => value is Pick<VevaviTransferDocument, 'nodes' | 'edges'>;

/** The file may come from anybody. */
export function readTransferDocument(value: unknown): Pick<VevaviFragment, 'nodes' | 'edges'> {
  if (!isDocument(value)) throw new Error('Vevavi JSON format or version is invalid');
  // Counted before any node is looked at, so an oversized list costs no work per card.
  if (value.nodes.length > vevaviTransferLimits.nodes || value.edges.length > vevaviTransferLimits.edges) {
    throw new DomainError('vevavi_file_too_large', 'Vevavi JSON has too many nodes or edges');
  }
  const kinds = new Map<string, string>();
  const nodes = value.nodes.map((node, index): VevaviFragmentNode => {
    if (!transferNode(node) || kinds.has(node.id)) throw new Error(`Vevavi JSON node ${index + 1} is invalid`);
    const { id: sourceNodeId, kind, groupId, position, data } = node;
    kinds.set(sourceNodeId, kind);
    return {
      sourceNodeId,
      kind,
      ...(groupId && { groupSourceNodeId: groupId }),
      position: { x: position.x, y: position.y },
      data: sanitizedVevaviTransferData(data),
    };
  });
  // Needs a pass of its own, since a member may be listed before its group. A group with a groupId
  // is refused, and with it nesting and a group inside itself.
  for (const { sourceNodeId, kind, groupSourceNodeId: groupId } of nodes) {
    if (groupId !== undefined && (kind === 'group' || kinds.get(groupId) !== 'group')) {
      throw new Error(`Vevavi JSON node ${sourceNodeId} has an invalid group reference`);
    }
  }
  const content = { nodes, edges: readEdges(value.edges, (nodeId) => kinds.has(nodeId as string)) };
  checkRelations(content);
  return content;
}

function readEdges(edges: readonly VevaviEdge[], isNode: ValueTest): VevaviFragment['edges'] {
  const isEdge = record({ source: isNode, target: isNode });
  const seen = new Set<string>();
  return edges.map((edge, index) => {
    if (!isEdge(edge) || edge.source === edge.target) throw new Error(`Vevavi JSON edge ${index + 1} is invalid`);
    // As JSON, the pair 'a,b' and 'c' stays distinct from 'a' and 'b,c', which a plain join with
    // commas would mix up. Direction counts: a to b and b to a are two keys, and a circle like
    // that is left to checkRelations.
    const key = JSON.stringify([edge.source, edge.target]);
    if (seen.has(key)) throw new Error(`Vevavi JSON edge ${index + 1} is duplicated`);
    seen.add(key);
    return { sourceNodeId: edge.source, targetNodeId: edge.target };
  });
}
