import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { positionWithinVevavi } from '../domain/vevavi-position.js';
import { placementGap } from '../layout/vevavi-fragment-placement.js';
import { groupBounds, openGroups } from '../layout/vevavi-group-frames.js';
import { nodeBounds } from './node-bounds.js';

/**
 * Where nodes go that come back, by id: to where they were, as with undo, also half over others. But cards on whose place a group
 * has been laid since go together where there is room. One that lies exactly on another is moved a little, because nobody would
 * see that there are two.
 */
export function restoredPositions(
  active: readonly VevaviDocumentNode[],
  restored: readonly VevaviDocumentNode[],
  findRoom: (cards: Rectangle[]) => Point[],
): ReadonlyMap<string, Point> {
  const groupIds = new Set([...active, ...restored].flatMap(({ id, kind }) => (kind === 'group' ? id : [])));
  const frames = openGroups(active).map(groupBounds);
  // A card belongs to the group in whose frame it lies. One that does not was there before the frame.
  const displaced = restored.filter(
    (node) =>
      isContentNode(node) &&
      !groupIds.has(node.groupId ?? '') &&
      frames.some((frame) => liesInFrame(nodeBounds(node), frame)),
  );
  const room = displaced.length > 0 ? findRoom(displaced.map(nodeBounds)) : [];
  const places = new Map(displaced.map(({ id }, index) => [id, room[index]!]));

  const corners = new Set(active.filter(isContentNode).map(cornerOf));
  return new Map(
    restored.map((node) => {
      let { x, y } = places.get(node.id) ?? node;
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
