import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { overlapOf } from '../layout/rectangles.js';
import { asDrawn, boundsOf, isOpenGroup, layerOf } from './lay-on-top.js';

/**
 * A collapsed group remembers the cards that were seen on its frame without being members. When it is opened, they are seen
 * there again, but what has come there since lies under the group.
 */
interface FoldingGroupData extends VevaviNodeData {
  cardsOnFrame?: readonly string[];
}

/** What the group holds once it is collapsed. */
export function collapsedData(group: VevaviDocumentNode, nodes: readonly VevaviDocumentNode[]): FoldingGroupData {
  const isSeen = (node: VevaviDocumentNode) =>
    node.groupId !== group.id && !isOpenGroup(node) && layerOf(node) >= layerOf(group) && liesOnFrame(node, group);
  const seen = asDrawn(nodes).filter(isSeen);
  const cardsOnFrame = seen.length > 0 ? seen.map(({ id }) => id) : undefined;
  return { ...group.data, collapsed: true, openLayer: undefined, cardsOnFrame };
}

/** What the group holds once it is open. */
export function openData({ data }: VevaviDocumentNode): FoldingGroupData {
  return { ...data, collapsed: false, openLayer: undefined, cardsOnFrame: undefined };
}

/** The remembered cards that still lie where these collapsed groups open, each with the id of its group. */
export function cardsSeenAgain(
  groups: readonly VevaviDocumentNode[],
  nodes: readonly VevaviDocumentNode[],
): Map<string, string> {
  const groupIds = new Set(groups.map(({ id }) => id));
  return new Map(
    groups.flatMap((group) => {
      const { cardsOnFrame } = group.data as FoldingGroupData;
      // Anybody may have written the project folder from which it comes.
      const remembered = new Set(Array.isArray(cardsOnFrame) ? cardsOnFrame : []);
      const open = { ...group, data: openData(group) };
      return nodes
        .filter((node) => remembered.has(node.id) && !groupIds.has(node.groupId ?? '') && liesOnFrame(node, open))
        .map(({ id }) => [id, group.id] as const);
    }),
  );
}

const liesOnFrame = (node: VevaviDocumentNode, group: VevaviDocumentNode) =>
  overlapOf(boundsOf(node), boundsOf(group)) > 0;
