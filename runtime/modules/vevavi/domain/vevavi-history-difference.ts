import type { VevaviEdge, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { parseJson } from '../../../../shared/values/parse-json.js';

/** A node as undo keeps it. */
export interface VevaviHistoryNode {
  id: string;
  kind: VevaviNodeKind;
  groupId?: string;
  x: number;
  y: number;
  width?: number;
  height?: number;
  filePath?: string;
  currentRevisionId?: string;
  trashedAt?: string;
  trashPath?: string;
  /** The node's data as stored: most readers copy it without reading it. */
  dataJson: string;
  /** Nodes have an order, too: later ones lie above earlier ones. */
  rowNumber?: number;
}

export interface VevaviHistoryEdge extends VevaviEdge {
  /** Relations have an order, which numbers the sources of a card. */
  rowNumber?: number;
}

/** Rows of a canvas, by id: all of them, or those that a change touches. */
export interface VevaviRows {
  nodes: ReadonlyMap<string, VevaviHistoryNode>;
  edges: ReadonlyMap<string, VevaviHistoryEdge>;
}

/** What a change has touched, as it is on its other side: before the change for undo, after it for redo. */
export interface VevaviHistoryDifference {
  nodes: VevaviHistoryNode[];
  /** The ids of nodes that the other side does not have. */
  addedNodeIds: string[];
  edges: VevaviHistoryEdge[];
  addedEdgeIds: string[];
  /**
   * The revisions on this side where the other side has another one, by node id; '' for a card that is empty here. Undo and
   * redo bring a text back only in place of these, never over what somebody wrote later.
   */
  rewrittenTexts: Readonly<Record<string, string>>;
  /** The nodes that this change has taken away because they had been added. */
  takenNodeIds?: readonly string[];
}

/** What leads from `present` back to `other`, when both have all that separates them. */
export function historyDifference(other: VevaviRows, present: VevaviRows): VevaviHistoryDifference {
  const nodes = [...other.nodes.values()].filter((node) => !isSameToUser(node, present.nodes.get(node.id)));
  const rewritten = nodes.flatMap(({ id, currentRevisionId }) => {
    const node = present.nodes.get(id);
    return node && node.currentRevisionId !== currentRevisionId ? [[id, node.currentRevisionId ?? ''] as const] : [];
  });
  return {
    nodes,
    addedNodeIds: [...present.nodes.keys()].filter((id) => !other.nodes.has(id)),
    edges: [...other.edges.values()].filter(({ id }) => !present.edges.has(id)),
    addedEdgeIds: [...present.edges.keys()].filter((id) => !other.edges.has(id)),
    rewrittenTexts: Object.fromEntries(rewritten),
  };
}

export function isEmptyDifference({ nodes, addedNodeIds, edges, addedEdgeIds }: VevaviHistoryDifference): boolean {
  return [nodes, addedNodeIds, edges, addedEdgeIds].every(({ length }) => length === 0);
}

/**
 * What undo leaves to redo, and redo to undo, when they have changed nothing: so the other one first takes back just that, and
 * nothing that was undone or redone before.
 */
export const unseenStep: VevaviHistoryDifference = {
  nodes: [],
  addedNodeIds: [],
  edges: [],
  addedEdgeIds: [],
  rewrittenTexts: {},
};

/** The change has left everything as it was that had been there. */
export function addsOnly({ nodes, edges }: VevaviHistoryDifference): boolean {
  return nodes.length === 0 && edges.length === 0;
}

/**
 * What the change has touched. New content counts apart from its card, because steps of undo and redo leave it there. But a
 * card has grown with another text, and they would not know.
 */
export function changedParts({
  nodes,
  edges,
  addedNodeIds,
  addedEdgeIds,
  rewrittenTexts,
}: VevaviHistoryDifference): string[] {
  const ofNodes = nodes.map(({ id, kind, currentRevisionId }) => {
    const hadText = kind === 'instruction' && currentRevisionId !== undefined;
    return rewrittenTexts[id] === undefined || hadText ? id : contentOf(id);
  });
  return [...ofNodes, ...addedNodeIds, ...edges.map(({ id }) => id), ...addedEdgeIds];
}

/**
 * What has to be as the step knows it, so that it leads where it would have led. The group counts of cards that it lays
 * there.
 */
export function neededParts(step: VevaviHistoryDifference, present: VevaviRows): string[] {
  const nodeIds = step.nodes.flatMap((node) => {
    const { id, groupId = id } = node;
    return isInPlace(node, present.nodes.get(id)) ? [id] : [id, groupId];
  });
  return [...nodeIds, ...changedParts(step)];
}

/** Whether the step has put the first content into the card. Its place may have changed with its size. */
export function isFilledBy(
  { rewrittenTexts }: Pick<VevaviHistoryDifference, 'rewrittenTexts'>,
  { id, currentRevisionId }: VevaviHistoryNode,
): boolean {
  return !currentRevisionId && Boolean(rewrittenTexts[id]);
}

/** Whether the card lies where the other state has it. */
export function isInPlace(node: VevaviHistoryNode, other: VevaviHistoryNode | undefined): boolean {
  return other !== undefined && placeMembers.every((member) => node[member] === other[member]);
}
const placeMembers = ['groupId', 'x', 'y', 'trashedAt'] as const;

const contentOf = (nodeId: string) => `content of ${nodeId}`;

const members = [
  'id',
  'kind',
  'groupId',
  'x',
  'y',
  'width',
  'height',
  'filePath',
  'currentRevisionId',
  'trashedAt',
  'trashPath',
  'dataJson',
] as const satisfies readonly (keyof VevaviHistoryNode)[];

export function isSameNode(node: VevaviHistoryNode, other: VevaviHistoryNode | undefined): boolean {
  return other !== undefined && members.every((member) => node[member] === other[member]);
}

/**
 * Whether at most that is different which nobody has chosen: the size at which a card was last drawn, and how many cards a
 * group has. What somebody has chosen is in the data.
 */
function isSameToUser(node: VevaviHistoryNode, other: VevaviHistoryNode | undefined): boolean {
  if (other === undefined) return false;
  const { width, height } = other;
  const isCounted = node.kind === 'group' && node.dataJson !== other.dataJson;
  const dataJson = isCounted && uncounted(node) === uncounted(other) ? other.dataJson : node.dataJson;
  return isSameNode({ ...node, width, height, dataJson }, other);
}

function uncounted({ dataJson }: VevaviHistoryNode): string {
  const data = parseJson(dataJson);
  return isRecord(data) ? JSON.stringify({ ...data, groupMemberCount: undefined }) : dataJson;
}

/** Whether at most its place is another one. */
export function isSameElsewhere(node: VevaviHistoryNode, other: VevaviHistoryNode): boolean {
  return members.every((member) => member === 'x' || member === 'y' || node[member] === other[member]);
}
