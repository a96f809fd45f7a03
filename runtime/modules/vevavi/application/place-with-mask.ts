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

/** The usual distance between a source and what is made from it, so that the mask stands right below the source. */
const gapBesideMask = 64;
/** Room for the name of a mask below the level of the picture that is made with it. */
const gapAboveMask = 32;
/** Between a mask and other cards. */
const leastGap = 16;

/** The picture that is made with a mask has the shape of its source, and first stands there as a draft. */
function sizeOfResult({ data }: VevaviNode): Size & { belowPicture: number } {
  const draft = estimateVevaviNodeSize({ kind: 'instruction', data: draftNodeData({ requestedKind: 'image' }) });
  const { cardWidth, cardHeight } = vevaviAssetGridGeometry(data.items ?? []) ?? { cardWidth: 0, cardHeight: 0 };
  return {
    width: Math.max(draft.width, cardWidth),
    height: Math.max(draft.height, cardHeight),
    belowPicture: cardHeight + gapAboveMask,
  };
}

/**
 * A mask lies to the lower left of what is made with it, clear of the line from the source to that: below the source, if there
 * is room. Between cards that are there it would be in the way.
 */
export function placeOfMask(deps: MaskPlacement, vevaviId: string, sourceId: string, mask: Size): Point {
  const { documents, host } = deps;
  const source = documents.findNodeRecord(vevaviId, sourceId)!;
  const { width, height, belowPicture } = sizeOfResult(source);
  const across = mask.width + gapBesideMask;
  const next = host.nextVevaviNodePosition(vevaviId, [sourceId], { width, height });
  const place = { x: next.x - across, y: next.y + belowPicture };
  if (isFree(deps, vevaviId, grownBy(leastGap, { ...mask, ...place }), source.groupId)) return place;
  const both = { width: across + width, height: Math.max(height, belowPicture + mask.height) };
  const { x, y } = host.nextVevaviNodePosition(vevaviId, [sourceId], both);
  return { x, y: y + belowPicture };
}

/** The place that was kept for the first card that is made with the mask, unless something has come there since. */
export function placeBesideMask(
  deps: MaskPlacement,
  vevaviId: string,
  source: VevaviNode,
  mask: VevaviNode,
): Point | undefined {
  const { width, height, belowPicture } = sizeOfResult(source);
  const { x, y } = mask.position;
  const place = { x: x + estimateVevaviNodeSize(mask).width + gapBesideMask, y: y - belowPicture };
  return isFree(deps, vevaviId, { width, height, ...place }, mask.groupId) ? place : undefined;
}

function isFree({ documents, host }: MaskPlacement, vevaviId: string, place: Rectangle, groupId?: string): boolean {
  const nodes = documents.listActiveDocumentNodes(vevaviId);
  const sizes = host.measuredVevaviNodeSizes(vevaviId, nodes);
  return nodes.every((node) => {
    const { id, x, y } = node;
    const overlap = overlapOf(place, { x, y, ...resolveVevaviNodeSize(node, sizes) });
    return overlap === (id === groupId ? place.width * place.height : 0);
  });
}
