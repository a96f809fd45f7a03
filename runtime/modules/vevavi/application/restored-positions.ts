import type { Point } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { positionWithinVevavi } from '../domain/vevavi-position.js';
import { placementGap } from '../layout/vevavi-fragment-placement.js';

/**
 * Where nodes go that come back, by id: to where they were, as with undo. One card that lies exactly on another is moved a
 * little, because nobody would see that there are two.
 */
export function restoredPositions(
  active: readonly VevaviDocumentNode[],
  restored: readonly VevaviDocumentNode[],
): ReadonlyMap<string, Point> {
  const corners = new Set(active.filter(isContentNode).map(cornerOf));
  return new Map(
    restored.map((node) => {
      let { x, y } = node;
      if (isContentNode(node)) {
        while (corners.has(cornerOf({ x, y }))) {
          x += placementGap;
          y += placementGap;
        }
        corners.add(cornerOf({ x, y }));
      }
      return [node.id, positionWithinVevavi({ x, y })];
    }),
  );
}

const cornerOf = ({ x, y }: Point) => `${Math.round(x)},${Math.round(y)}`;
