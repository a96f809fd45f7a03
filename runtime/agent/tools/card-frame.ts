import type { Rectangle } from '../../../shared/contracts/foundation.js';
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
