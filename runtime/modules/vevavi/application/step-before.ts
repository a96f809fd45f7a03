import { isDeepStrictEqual } from 'node:util';
import { cardMembersOf } from '../../../../shared/contracts/card-data.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import {
  isFilledBy,
  isInPlace,
  type VevaviHistoryDifference,
  type VevaviHistoryNode,
  type VevaviRows,
} from '../domain/vevavi-history-difference.js';

/**
 * The newest step as it would be, had it come before the one below it. So undo takes back that one first, and each leads to
 * what it would have led to. Undefined where they depend on each other. `arrived` has the rows that the newest step has left,
 * and the relations of both.
 */
export function stepBefore(
  below: VevaviHistoryDifference,
  newest: VevaviHistoryDifference,
  arrived: VevaviRows,
): VevaviHistoryDifference | undefined {
  const touched = new Map(below.nodes.map((node) => [node.id, node]));
  const added = new Set([...below.addedNodeIds, ...below.addedEdgeIds]);
  const isOnGround = (id: string) => {
    const groupId = arrived.nodes.get(id)?.groupId ?? '';
    return touched.has(groupId) || added.has(groupId);
  };
  const isToKnownCard = (id: string) => !newest.addedNodeIds.includes(arrived.edges.get(id)?.target ?? '');
  // The place of a card that was filled has only changed with its size.
  const cards = newest.nodes.map((node) => {
    const { x, y } = arrived.nodes.get(node.id) ?? node;
    return isFilledBy(newest, node) ? { ...node, x, y } : node;
  });
  const isGone = (id: string) => arrived.nodes.get(id)?.trashedAt !== undefined;
  const relations = [...below.edges, ...below.addedEdgeIds.flatMap((id) => arrived.edges.get(id) ?? [])];
  const changed = [...cards, ...newest.edges];
  const laid = cards.filter((node) => !isInPlace(node, arrived.nodes.get(node.id))).map(({ id }) => id);
  if (changed.some(({ id }) => added.has(id))) return undefined;
  if ([...newest.addedNodeIds, ...laid].some(isOnGround)) return undefined;
  // A relation that undo brings back could close a circle with a new one, or be the same.
  if (below.edges.length > 0 && newest.addedEdgeIds.some(isToKnownCard)) return undefined;
  // Nobody would see undo take back a relation of a card that has gone.
  if (relations.some(({ source, target }) => isGone(source) || isGone(target))) return undefined;
  const nodes = cards.map((node) => {
    const earlier = touched.get(node.id);
    if (!earlier) return node;
    // One of them has laid the card elsewhere, the other has filled it, and undo keeps these apart.
    const isFilled =
      newest.rewrittenTexts[node.id] !== undefined &&
      isDeepStrictEqual(placeOf(node), placeOf(arrived.nodes.get(node.id)));
    return isFilled && isDeepStrictEqual(contentOf(earlier), contentOf(node)) ? earlier : undefined;
  });
  return nodes.includes(undefined) ? undefined : { ...newest, nodes: nodes.filter((node) => node !== undefined) };
}

const membersOfCard = new Set(cardMembersOf('card'));

function placeOf(node: VevaviHistoryNode | undefined) {
  return node && [node.x, node.y, node.groupId, node.trashedAt, membersOf(node, true)];
}

function contentOf(node: VevaviHistoryNode) {
  return [node.kind, node.filePath, node.currentRevisionId, node.trashedAt, membersOf(node, false)];
}

function membersOf({ dataJson }: VevaviHistoryNode, isOfCard: boolean) {
  return Object.fromEntries(
    Object.entries(parseJson(dataJson) ?? {}).filter(([name]) => membersOfCard.has(name) === isOfCard),
  );
}
