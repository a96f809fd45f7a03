import { expect, test } from 'vitest';
import { type BarPlace, placeBar } from './place-bar.js';

const stage = { width: 1_000, height: 800 };
const bar = { width: 420, height: 200 };
const at = (x: number, y: number, width = 200, height = 200) => ({ x, y, width, height });

test.each<[string, Partial<BarPlace> & Pick<BarPlace, 'card'>, ReturnType<typeof placeBar>]>([
  ['below its card', { card: at(400, 200) }, { x: 290, y: 416 }],
  ['within the stage', { card: at(0, 200) }, { x: 8, y: 416 }],
  ['above where there is no room below', { card: at(400, 500) }, { x: 290, y: 264 }],
  ['above what is there already', { card: at(400, 500), above: 56 }, { x: 290, y: 208 }],
  ['beside a tall card', { card: at(100, 100, 200, 600) }, { x: 316, y: 300 }],
  ['along with a card out of sight', { card: at(2_000, 200) }, { x: 1_890, y: 416 }],
  ['below once the card has made room', { card: at(100, 250, 800, 350) }, { x: 290, y: 528, lift: 88 }],
  [
    'beside its card where the other bar stands below',
    { card: at(100, 70), side: 'top', taken: at(8, 286, 420, 200) },
    { x: 316, y: 70 },
  ],
  [
    'where it covers nothing that the card is made from',
    { card: at(400, 300), sources: [at(180, 300, 200, 400)] },
    { x: 290, y: 64 },
  ],
  [
    'below a taller card that this one is made from',
    { card: at(400, 100), sources: [at(180, 100, 200, 350)] },
    { x: 290, y: 466 },
  ],
  [
    'over a source where there is no other room',
    { card: at(400, 300), sources: [at(0, 0, 1_000, 800)] },
    { x: 290, y: 516 },
  ],
  ['still below when it has grown there', { card: at(400, 500), stays: 'below' }, { x: 290, y: 528, lift: 188 }],
  ['still above when it has grown there', { card: at(400, 250), stays: 'above' }, { x: 290, y: 64, lift: -50 }],
  ['over a card that fills the stage', { card: at(0, 0, 1_000, 800) }, { x: 290, y: 528 }],
])('a bar stands %s', (_name, place, expected) => {
  expect(placeBar({ bar, stage, side: 'bottom', ...place })).toEqual(expected);
});
