/*
 * Checks where the handle goes around two stacked cards, first with exact places in the frame,
 * then within bounds where no free place is left.
 */
import { expect, test } from 'vitest';
import { placeSelectionHandle } from './place-selection-handle.js';

const at = (x: number, y: number, width = 200, height = 100) => ({ x, y, width, height });
/** Two cards one above the other, with their frame. */
const selected = [at(0, 0), at(0, 110)];
/**
 * The cards cover 200 by 210, and the frame lies 8 outside them on each side.
 */
const frame = at(-8, -8, 216, 226);

test.each([
  ['at the middle of the right side', [], { x: 215, y: 99 }],
  ['there as well beside a card that leaves it room', [at(240, 0, 200, 300)], { x: 215, y: 99 }],
  ['farther down where a card stands close', [at(216, 0, 200, 150)], { x: 216, y: 160.875 }],
  ['below where cards stand close on the right', [at(216, -50, 200, 400)], { x: 188, y: 219 }],
])('the handle of several cards stands %s', (_name, others, expected) => {
  expect(placeSelectionHandle({ frame, selected, others, enlarged: 1 })).toEqual(expected);
});

test('between cards on all sides the handle lies on the selected ones', () => {
  const others = [at(212, -50, 200, 400), at(-212, -50, 200, 400), at(0, -104), at(0, 228)];
  const { x, y } = placeSelectionHandle({ frame, selected, others, enlarged: 1 });
  const handle = at(frame.x + x, frame.y + y, 28, 28);
  expect(handle.x).toBeGreaterThan(0);
  // A card may lie 3 units under the handle unnoticed, so the bounds reach that far into the
  // neighbours: the right one starts at 212, the upper one ends at -4, the lower one starts at
  // 228.
  expect(handle.x + handle.width).toBeLessThanOrEqual(215);
  expect(handle.y).toBeGreaterThan(-7);
  expect(handle.y + handle.height).toBeLessThanOrEqual(231);
});
