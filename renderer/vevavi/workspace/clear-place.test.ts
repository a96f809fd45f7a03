/*
 * Lays notices of two sizes on a small stage and checks the corner chosen. The size shows only in
 * `x`: at the right side 504 means the wide one, 584 the narrow one.
 */
import { expect, test } from 'vitest';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { clearPlace } from './clear-place.js';

const stage = { width: 820, height: 900 };
const tools = [
  { x: 260, y: 12, width: 300, height: 40 },
  { x: 16, y: 844, width: 248, height: 40 },
];
const [notice, narrow] = [
  { width: 300, height: 44 },
  { width: 220, height: 64 },
];
const card = (x: number, y: number, width = 200, height = 150): Rectangle => ({ x, y, width, height });

test.each([
  ['below the tools while no card is there', [card(100, 300)], { x: 260, y: 64 }],
  ['narrower beside the tools', [card(0, 70, 820, 800)], { x: 584, y: 12 }],
  ['low on the canvas', [card(0, 0, 820, 300)], { x: 504, y: 840 }],
  ['where it covers least', [card(0, 0, 820, 850), card(0, 850, 500, 50)], { x: 504, y: 840 }],
  ['narrower on a narrow canvas', [], { x: 47, y: 64 }, { width: 314, height: 900 }],
])('a notice lies %s', (_where, cards, place, within = stage) => {
  // On the stage 314 wide, 300 plus two edges of 16 does not fit, so the narrow one is centred at
  // (314 - 220) / 2 = 47.
  expect(clearPlace([notice, narrow], { stage: within, tools: within === stage ? tools : [], cards })).toMatchObject(
    place,
  );
});
