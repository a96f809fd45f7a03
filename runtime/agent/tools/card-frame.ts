import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { heightForWholeText, resolveVevaviNodeSize } from '../../modules/vevavi/layout/vevavi-node-size.js';
import type { Services } from '../../store/store-services.js';

interface CanvasOfCall {
  services: Services<'vevaviDocuments' | 'vevaviGeometryMeasurements'>;
  vevaviId: string;
}

/** What a model needs to arrange a card that it cannot see. Without it, it would have to read the canvas first. */
export function cardFrame(
  { services, vevaviId }: CanvasOfCall,
  nodeId: string,
): { frame?: Rectangle; heightForWholeText?: number } {
  const node = services.vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId);
  if (!node) return {};
  const size = resolveVevaviNodeSize(node, services.vevaviGeometryMeasurements.sizesFor(vevaviId, [node]));
  return { frame: { x: node.x, y: node.y, ...size }, ...unseenText(node) };
}

/** Only where the card cuts its text. */
export function unseenText(node: Parameters<typeof heightForWholeText>[0]): { heightForWholeText?: number } {
  const height = heightForWholeText(node);
  return height === undefined ? {} : { heightForWholeText: height };
}
