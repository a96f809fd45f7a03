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
