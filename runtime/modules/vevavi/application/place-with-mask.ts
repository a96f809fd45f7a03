import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { vevaviAssetGridGeometry } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { grownBy, overlapOf } from '../layout/rectangles.js';
import { estimateVevaviNodeSize, resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentHost } from '../ports/vevavi-document-host.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { draftNodeData } from './created-node-data.js';

interface MaskPlacement {
  documents: Pick<VevaviDocumentRepository, 'findNodeRecord' | 'listActiveDocumentNodes'>;
  host: Pick<VevaviDocumentHost, 'nextVevaviNodePosition' | 'measuredVevaviNodeSizes'>;
}

const gapBesideMask = 8;
/** Between a mask and other cards. */
const leastGap = 16;

/** The picture that is made with a mask has the shape of its source, and first stands there as a draft. */
function sizeOfResult({ data }: VevaviNode): Size {
  const draft = estimateVevaviNodeSize({ kind: 'instruction', data: draftNodeData({ requestedKind: 'image' }) });
  const picture = vevaviAssetGridGeometry(data.items ?? []);
  return {
    width: Math.max(draft.width, picture?.cardWidth ?? 0),
    height: Math.max(draft.height, picture?.cardHeight ?? 0),
  };
}

/** A mask lies at the lower left of what is made with it. Between cards that are there it would be in the way. */
export function placeOfMask(deps: MaskPlacement, vevaviId: string, sourceId: string, mask: Size): Point {
  const { documents, host } = deps;
  const { width, height } = sizeOfResult(documents.findNodeRecord(vevaviId, sourceId)!);
  const across = mask.width + gapBesideMask;
  const next = host.nextVevaviNodePosition(vevaviId, [sourceId], { width, height });
  const place = { x: next.x - across, y: next.y + height - mask.height };
  if (isFree(deps, vevaviId, grownBy(leastGap, { ...mask, ...place }))) return place;
  const { x, y } = host.nextVevaviNodePosition(vevaviId, [sourceId], { width: across + width, height });
  return { x, y: y + height - mask.height };
}

/** The place that was kept for the first card that is made with the mask, unless something has come there since. */
export function placeBesideMask(
  deps: MaskPlacement,
  vevaviId: string,
  source: VevaviNode,
  mask: VevaviNode,
): Point | undefined {
  const result = sizeOfResult(source);
  const { width, height } = estimateVevaviNodeSize(mask);
  const { x, y } = mask.position;
  const place = { x: x + width + gapBesideMask, y: y + height - result.height };
  return isFree(deps, vevaviId, { ...result, ...place }, mask.groupId) ? place : undefined;
}

function isFree({ documents, host }: MaskPlacement, vevaviId: string, place: Rectangle, groupId?: string): boolean {
  const nodes = documents.listActiveDocumentNodes(vevaviId);
  const sizes = host.measuredVevaviNodeSizes(vevaviId, nodes);
  return nodes.every((node) => {
    const { id, x, y } = node;
    return id === groupId || overlapOf(place, { x, y, ...resolveVevaviNodeSize(node, sizes) }) === 0;
  });
}
