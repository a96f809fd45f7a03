import type { Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviNodeMove } from '../../../shared/contracts/vevavi.js';
import { RectangleGrid } from '../../../shared/vevavi/rectangle-grid.js';
import { nearestFreePosition, placementGap } from '../../modules/vevavi/layout/vevavi-fragment-placement.js';
import { resolveVevaviNodeSize } from '../../modules/vevavi/layout/vevavi-node-size.js';
import type { PiRunContext } from './pi-run-context.js';

/**
 * Where cards go that an agent moves or enlarges. It has planned that for the canvas of which it last heard, and the user may
 * have put cards there since: beside these, then. What it knows it may cover, such as a photo with its title.
 */
export function besideWhatCame(
  { services, vevaviId, knownCards }: Pick<PiRunContext, 'services' | 'vevaviId' | 'knownCards'>,
  wished: readonly (VevaviNodeMove & Partial<Size>)[],
): VevaviNodeMove[] {
  const nodes = services.vevaviDocuments.listActiveDocumentNodes(vevaviId).filter(isContentNode);
  const cameIds = knownCards.findPlacedByOthers(nodes);
  if (cameIds.size === 0) return [];
  const sizes = services.vevaviGeometryMeasurements.sizesFor(vevaviId, nodes);
  const places = new Map(wished.map((place) => [place.nodeId, place]));
  const cards = nodes.map((node): Rectangle => {
    const { x, y } = node;
    return { x, y, ...resolveVevaviNodeSize(node, sizes), ...places.get(node.id) };
  });
  const came = new RectangleGrid(cards.filter((_, number) => cameIds.has(nodes[number]!.id)));
  const occupied = new RectangleGrid(cards, placementGap);
  return cards.flatMap((card, number) => {
    const { id: nodeId } = nodes[number]!;
    if (!places.has(nodeId) || came.isFree(card)) return [];
    occupied.delete(number);
    const place = nearestFreePosition(card, card, occupied, placementGap);
    occupied.set(number, { ...card, ...place });
    return { nodeId, ...place };
  });
}
