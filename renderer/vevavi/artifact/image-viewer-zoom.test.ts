/*
 * Checks the arithmetic of the picture viewer without any DOM. Most cases share one 4000 × 3000
 * picture on a 1048 × 848 stage, which leaves 1000 × 800 once the margin of 48 is taken off. Where
 * nothing may change, `toBe` asks for the very same object and not just an equal one.
 */
import { expect, test } from 'vitest';
import { type ImageView, imageViewerZoom } from './image-viewer-zoom.js';

const { initial, effectiveScale, zoom, move, moveToEdge, centre, rotate } = imageViewerZoom;
const large = { width: 4_000, height: 3_000, stageWidth: 1_048, stageHeight: 848 };
const turned = rotate(initial);

// Upright, 1000 / 4000 = 0.25 is tighter than 800 / 3000. On its side, 800 / 4000 = 0.2 decides. A
// stage 20 wide counts as 1 pixel of room, and 1 / 4000 is raised to the lower limit of 0.05.
test.each([
  ['fits into the stage', initial, large, 0.25],
  ['fits lying on its side', turned, large, 0.2],
  ['is not blown up', initial, { ...large, width: 200, height: 100 }, 1],
  ['shows as it is while its size is unknown', initial, { ...large, width: 0, height: 0 }, 1],
  ['stays visible in a stage without room', initial, { ...large, stageWidth: 20 }, 0.05],
  ['has its own size', centre(initial, 'actual'), large, 1],
] as const)('a picture %s', (_, view, sizes, scale) => {
  expect(effectiveScale(view, sizes)).toBeCloseTo(scale);
});

test('zooming keeps what lies under the pointer there', () => {
  const point = { x: 300, y: -120 };
  const onPicture = (view: ImageView) => {
    const scale = effectiveScale(view, large);
    return [(point.x - view.offsetX) / scale, (point.y - view.offsetY) / scale];
  };
  let view = move(initial, large, { x: 40, y: 7 });
  const before = onPicture(view);
  // The scale passes 0.3, 0.9, 0.36 and 0.3636, so no step meets a limit and the plain product
  // below holds.
  for (const factor of [1.2, 3, 0.4, 1.01]) view = zoom({ view, sizes: large, factor, point });
  const after = onPicture(view);
  expect(after[0]).toBeCloseTo(before[0]!);
  expect(after[1]).toBeCloseTo(before[1]!);
  expect(view.scale).toBeCloseTo(0.25 * 1.2 * 3 * 0.4 * 1.01);
});

test('steps go as far as the picture is out of sight, and bring back what was drawn away', () => {
  const steps = (view: ImageView, x: number, y: number) => {
    // Forty steps of 80 make 3200 pixels, more than the 1476 that can be out of sight on one side.
    for (let count = 0; count < 40; count += 1) view = moveToEdge(view, large, { x, y });
    return [view.offsetX, view.offsetY];
  };
  expect(moveToEdge(initial, large, { x: 80, y: -80 })).toBe(initial);
  const own = centre(initial, 'actual');
  expect(steps(own, 80, -80)).toEqual([(4_000 - 1_048) / 2, -(3_000 - 848) / 2]);
  expect(steps(centre(turned, 'actual'), -80, 0)).toEqual([-(3_000 - 1_048) / 2, 0]);
  const drawnAway = move(initial, large, { x: 500, y: 0 });
  expect(moveToEdge(drawnAway, large, { x: 80, y: 0 })).toBe(drawnAway);
  // The fitted picture is 1000 wide, 48 less than the stage, so the room back is -24 + 500 = 476
  // and the whole step of 80 fits.
  expect(moveToEdge(drawnAway, large, { x: -80, y: 0 }).offsetX).toBe(420);
});

test.each([
  [8, 1.2],
  [0.05, 1 / 1.2],
])('zooming beyond %d changes nothing, not even the place', (scale, factor) => {
  const view: ImageView = { ...initial, mode: 'custom', scale, offsetX: 5 };
  expect(zoom({ view, sizes: large, factor, point: { x: 90, y: 90 } })).toBe(view);
});

test('four quarter turns lead back to the start', () => {
  const moved = move(turned, large, { x: 9, y: 9 });
  expect(rotate(moved)).toEqual({ ...initial, rotation: 180 });
  expect(rotate(rotate(rotate(turned)))).toEqual(initial);
});
