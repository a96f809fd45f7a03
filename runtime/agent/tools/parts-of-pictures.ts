/*
 * Works out the moves that moved pictures pass on to their members, so that each keeps its offset
 * from its picture, and returns just these, without the moves it was given.
 */
import type { VevaviNodeMove } from '../../../shared/contracts/vevavi.js';
import { picturesAsBlocks } from '../../modules/vevavi/layout/pictures-as-blocks.js';
import type { PiRunContext } from './pi-run-context.js';

/** Where captions, and what lies on pictures, go with these, unless they have got places of their own. */
export function partsOfPictures(
  { services, vevaviId }: Pick<PiRunContext, 'services' | 'vevaviId'>,
  moves: readonly VevaviNodeMove[],
): VevaviNodeMove[] {
  const { nodes, edges } = services.vevaviStateReads.getVevavi(vevaviId, { includeStructureNodes: true });
  const measuredSizes = services.vevaviGeometryMeasurements.sizesFor(vevaviId, nodes);
  const { membersOf } = picturesAsBlocks({ nodes, edges, measuredSizes });
  const places = new Map(nodes.map(({ id, position }) => [id, position]));
  // A member with a move of its own is left out, so its chosen place is not overridden.
  const placedIds = new Set(moves.map(({ nodeId }) => nodeId));
  return moves.flatMap(({ nodeId: pictureId, x, y }) => {
    const picture = places.get(pictureId);
    const partIds = membersOf.get(pictureId)?.filter((id) => !placedIds.has(id)) ?? [];
    if (!picture) return [];
    return partIds.map((nodeId) => {
      const part = places.get(nodeId)!;
      // With a picture going from x 100 to 150, a part at 120 lands at 170.
      return { nodeId, x: part.x + x - picture.x, y: part.y + y - picture.y };
    });
  });
}
