/*
 * Fits whole canvases into a stage with the map open and checks that no card comes under the map
 * and that the view shrinks no further than the row allows.
 */
import { getViewportForBounds } from '@xyflow/react';
import { expect, test } from 'vitest';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { boundsOf } from '../../../shared/vevavi/bounds-of.js';
import { onScreen, overlaps } from '../rules/rectangles.js';
import { edgesBesideMap, inPixels } from './room-beside-map.js';

const stage = { width: 850, height: 900 };
/**
 * With these edges, up to 204 pixels more can be kept free on the left and 136 at the bottom,
 * tried in quarters.
 */
const map = { x: 16, y: 704, width: 220, height: 132 };
const edges = { left: 44, right: 44, top: 84, bottom: 72 };
const zooms = { minZoom: 0.05, maxZoom: 0.96 };
const card = (x: number, y: number): Rectangle => ({ x, y, width: 200, height: 150 });

test.each([
  ['stays as it is where none lies in its corner', [card(0, 0), card(1_000, 0), card(1_000, 900)], 1],
  ['goes aside without becoming smaller where there is room', [card(0, 0), card(0, 900)], 1],
  ['becomes only as small as it must', [card(0, 0), card(900, 0), card(0, 900), card(900, 900)], 0.75],
])('a whole canvas beside the open map %s', (_, cards, leastOfZoom) => {
  const whole = boundsOf(cards);
  const viewWith = (free: typeof edges) =>
    getViewportForBounds(whole, stage.width, stage.height, zooms.minZoom, zooms.maxZoom, inPixels(free));
  const view = viewWith(edgesBesideMap({ whole, cards }, { stage, map, edges, ...zooms }));
  expect(cards.some((one) => overlaps(onScreen(one, view), map))).toBe(false);
  // Compared with the zoom that the usual edges give: 1 means that the cards only went aside, 0.75
  // that they may lose a quarter.
  expect(view.zoom / viewWith(edges).zoom).toBeGreaterThanOrEqual(leastOfZoom);
});
