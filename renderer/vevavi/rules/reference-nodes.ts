import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import type { Translate } from '../../app/locale/translate.js';
import { nodeTitle } from './node-title.js';

/** The sources of a card: distinct, without itself, in the order of their edges. */
export function referenceNodes(nodeId: string, nodes: VevaviNode[], edges: VevaviEdge[]): VevaviNode[] {
  const sourceIds = new Set(edges.filter(({ source, target }) => target === nodeId && source !== nodeId).map(sourceOf));
  if (!sourceIds.size) return [];
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  return [...sourceIds].flatMap((id) => nodesById.get(id) ?? []);
}

const sourceOf = ({ source }: VevaviEdge) => source;

/** The cards that may become further sources of a card without closing a circle. */
export function connectableTargetNodes(input: {
  nodeId: string;
  nodes: VevaviNode[];
  edges: VevaviEdge[];
  referenceNodes: VevaviNode[];
}): VevaviNode[] {
  const excluded = reachableNodeIds(input.nodeId, input.edges);
  for (const { id } of input.referenceNodes) excluded.add(id);
  return input.nodes.filter((node) => isContentNode(node) && !excluded.has(node.id));
}

/** Along the edges, with the card itself. */
function reachableNodeIds(nodeId: string, edges: VevaviEdge[]): Set<string> {
  const targets = listsByKey(edges.map(({ source, target }) => [source, target]));
  const reached = new Set([nodeId]);
  // The set grows while it is walked through.
  for (const id of reached) for (const target of targets.get(id) ?? []) reached.add(target);
  return reached;
}

/** Groups only hold cards together: as an input each stands for its members. */
export function withGroupMembers(nodeIds: string[], nodes: VevaviNode[]): string[] {
  const groupIds = new Set(nodes.filter(({ kind }) => kind === 'group').map(({ id }) => id));
  const membersOf = (groupId: string) =>
    nodes.filter((node) => node.groupId === groupId && node.kind !== 'group').map(({ id }) => id);
  return [...new Set(nodeIds.flatMap((id) => (groupIds.has(id) ? membersOf(id) : id)))];
}

/** A group among them stands for its members. */
export function withoutGroupMembers(nodeIds: string[], nodes: VevaviNode[] = []): string[] {
  const named = new Set(nodeIds);
  const groupOf = new Map(nodes.map(({ id, groupId = '' }) => [id, groupId]));
  return nodeIds.filter((id) => !named.has(groupOf.get(id) ?? ''));
}

/** Titles that older records gave to every imported file. */
export const placeholderNodeTitles: ReadonlySet<string> = new Set([
  '本地文件',
  'Local file',
  '工作区文件',
  'Workspace file',
]);

export function referenceDisplayTitle(node: VevaviNode, translate: Translate): string {
  const { title, items = [] } = node.data;
  const trimmed = title.trim();
  if (trimmed && !placeholderNodeTitles.has(trimmed)) return trimmed;
  const fileName = items.find(({ name }) => name.trim())?.name.trim();
  return fileName || nodeTitle(node, translate);
}
