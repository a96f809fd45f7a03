import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import { overlapOf } from '../../modules/vevavi/layout/rectangles.js';
import { resolveVevaviNodeSize, type UnseenText, unseenText } from '../../modules/vevavi/layout/vevavi-node-size.js';
import type { Services } from '../../store/store-services.js';

interface CanvasOfCall {
  services: Services<'vevaviDocuments' | 'vevaviGeometryMeasurements'>;
  vevaviId: string;
}

/** What a model needs to arrange a card that it cannot see. Without it, it would have to read the canvas first. */
export function cardFrame({ services, vevaviId }: CanvasOfCall, nodeId: string): { frame?: Rectangle } & UnseenText {
  const node = services.vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId);
  if (!node) return {};
  const size = resolveVevaviNodeSize(node, services.vevaviGeometryMeasurements.sizesFor(vevaviId, [node]));
  return { frame: { x: node.x, y: node.y, ...size }, ...unseenText(node) };
}

/** Carries out a change of texts, and names the cards that have another size then, or do not show all that they say. */
export function withNewFrames<T extends object>(
  canvas: CanvasOfCall,
  nodeIds: readonly string[],
  change: () => T,
): T & { cards?: object[] } {
  const heights = nodeIds.map((nodeId) => cardFrame(canvas, nodeId).frame?.height);
  const result = change();
  const cards = nodeIds.flatMap((nodeId, index) => {
    const { frame, ...unseen } = cardFrame(canvas, nodeId);
    const isAsBefore = frame?.height === heights[index] && Object.keys(unseen).length === 0;
    return isAsBefore ? [] : { nodeId, frame, ...unseen };
  });
  return { ...result, ...(cards.length > 0 && { cards }) };
}

const mostOverlaps = 20;

/** The pairs of cards of which one lies on the other: whoever has placed these cannot see it. */
export function overlapsOf({ services, vevaviId }: CanvasOfCall, placedNodeIds: readonly string[]): [string, string][] {
  const nodes = services.vevaviDocuments.listActiveDocumentNodes(vevaviId).filter(isContentNode);
  const sizes = services.vevaviGeometryMeasurements.sizesFor(vevaviId, nodes);
  const cards = nodes.map((node) => {
    const { draft, width, height } = node.data;
    // What becomes of a draft has the size that was chosen for it.
    const size = draft && width && height ? { width, height } : resolveVevaviNodeSize(node, sizes);
    return { id: node.id, x: node.x, y: node.y, ...size };
  });
  const placed = new Set(placedNodeIds);
  const pairs = cards
    .filter(({ id }) => placed.has(id))
    .flatMap((card) =>
      cards.flatMap((other): [string, string][] => {
        const isOther = other.id !== card.id && !(placed.has(other.id) && other.id < card.id);
        return isOther && overlapOf(card, other) > 0 ? [[card.id, other.id]] : [];
      }),
    );
  return pairs.slice(0, mostOverlaps);
}
