import { getViewportForBounds } from '@xyflow/react';
import type { Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { onScreen, overlaps } from '../rules/rectangles.js';

/** What stays free around the cards, in pixels of the stage. */
export interface FreeEdges {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** The room is tried in so many steps to the right of the map and above it. */
const steps = 4;
const gap = 12;

/**
 * How much to leave free around the whole canvas so that none of these cards on it comes under the open map: they go aside or
 * become smaller, as little as they must.
 */
export function edgesBesideMap(
  { whole, cards }: { whole: Rectangle; cards: readonly Rectangle[] },
  {
    stage,
    map,
    edges,
    minZoom,
    maxZoom,
  }: { stage: Size; map: Rectangle; edges: FreeEdges; minZoom: number; maxZoom: number },
): FreeEdges {
  const besideMap = Math.max(0, map.x + map.width + gap - edges.left);
  const aboveMap = Math.max(0, stage.height - map.y + gap - edges.bottom);
  const parts = Array.from({ length: steps + 1 }, (_, step) => step / steps);
  const tries = parts.flatMap((aside) =>
    parts.map((up) => {
      const free = { ...edges, left: edges.left + aside * besideMap, bottom: edges.bottom + up * aboveMap };
      const view = getViewportForBounds(whole, stage.width, stage.height, minZoom, maxZoom, inPixels(free));
      return { free, view, way: aside + up };
    }),
  );
  const isClear = ({ view }: (typeof tries)[number]) =>
    cards.every((card) => !overlaps(onScreen(card, view), map, gap / 2));
  const [best] = tries.filter(isClear).sort((one, other) => other.view.zoom - one.view.zoom || one.way - other.way);
  return best?.free ?? edges;
}

/** The edges in the words of the graph view. */
export const inPixels = ({ left, right, top, bottom }: FreeEdges) =>
  ({ left: `${left}px`, right: `${right}px`, top: `${top}px`, bottom: `${bottom}px` }) as const;
