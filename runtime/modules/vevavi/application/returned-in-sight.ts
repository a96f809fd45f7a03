import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { isInPlace, type VevaviHistoryNode, type VevaviRows } from '../domain/vevavi-history-difference.js';
import { isHidden } from '../layout/places-at-hand.js';
import { overlapOf } from '../layout/rectangles.js';
import { placementGap } from '../layout/vevavi-fragment-placement.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { nodeBounds } from './node-bounds.js';

export interface ReturnDeps {
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes'>;
  nodeRevisions: Pick<NodeRevisionRepository, 'find'>;
}

/** A card of which another one covers more than this looks as if it had not come back. */
const mostCovered = 0.5;

/**
 * Undo leaves what was paid for, which may have come since to where a card was before. That card then comes back on top and a
 * little aside, so that both can be seen: who thinks that one is lost would pay for it again. Upon all others, it lies exactly
 * as it did.
 */
export function returnedInSight(
  { documents, nodeRevisions }: ReturnDeps,
  vevaviId: string,
  { present, next, since }: { present: VevaviRows; next: VevaviRows; since: string },
): VevaviRows {
  const returning = [...next.nodes.values()].filter(
    (node) => isContentNode(node) && !node.trashedAt && !isInPlace(node, present.nodes.get(node.id)),
  );
  if (returning.length === 0) return next;
  const returningIds = new Set(returning.map(({ id }) => id));
  const standing = documents
    .listActiveDocumentNodes(vevaviId)
    .filter((node) => isContentNode(node) && !returningIds.has(node.id) && !next.nodes.get(node.id)?.trashedAt);
  const places = standing.map(nodeBounds);
  const grid = new RectangleGrid(places);
  const hasCome = ({ id, currentRevisionId }: VevaviDocumentNode) => {
    const { recipe, createdAt = '' } = (currentRevisionId && nodeRevisions.find(id, currentRevisionId)) || {};
    return createdAt > since && isRecord(recipe) && recipe.externalExecutionId !== undefined;
  };
  const paidAt = (card: Rectangle) => grid.numbersAt(card).filter((number) => hasCome(standing[number]!));
  const hidesAny = (card: Rectangle) =>
    paidAt(card).some((number) => isHidden(overlapOf(card, places[number]!), places[number]!));

  const nodes = new Map(next.nodes);
  for (const node of returning) {
    const data = readData(node);
    let card: Rectangle = { ...nodeBounds({ ...node, data }) };
    const area = card.width * card.height;
    const ground = paidAt(card).filter((number) => overlapOf(card, places[number]!) > mostCovered * area);
    if (ground.length === 0) continue;
    while (hidesAny(card)) card = { ...card, x: card.x + placementGap, y: card.y + placementGap };
    const layer = Math.max(data.layer ?? 0, ...ground.map((number) => (standing[number]!.data.layer ?? 0) + 1));
    nodes.set(node.id, { ...node, x: card.x, y: card.y, dataJson: JSON.stringify({ ...data, layer }) });
  }
  return { ...next, nodes };
}

function readData({ dataJson }: VevaviHistoryNode): VevaviNodeData {
  const data = parseJson(dataJson);
  return { title: '', ...(isRecord(data) && data) };
}
