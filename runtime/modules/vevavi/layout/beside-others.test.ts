/*
 * Runs `besideOthers` on small layouts and compares only the corners of the cards that come back.
 * Each case gives the places before and after alignment and the rectangles that stay. The cases
 * range from nothing in the way, through a common shift, to cards that keep their old place or
 * begin a new row.
 */
import { expect, it } from 'vitest';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { besideOthers } from './beside-others.js';

type Place = [x: number, y: number];
const sized = (x: number, y: number, width = 150, height = 100): Rectangle => ({ x, y, width, height });

// In the second case the row ends at 498 and the obstacle begins at 488, so going left takes 498 -
// 488 + 8 = 18. Going right would take 298, more than a third of the row's width of 498.
it.each<{ name: string; before: Place[]; after: Place[]; others: Rectangle[]; expected: Place[]; frame?: Rectangle }>([
  {
    name: 'leaves cards in line that come upon nothing',
    before: [
      [0, 0],
      [174, 20],
    ],
    after: [
      [0, 0],
      [174, 0],
    ],
    others: [sized(174, 108)],
    expected: [
      [0, 0],
      [174, 0],
    ],
  },
  {
    name: 'moves all aside together, the shorter way',
    before: [
      [0, 0],
      [160, 0],
      [300, 0],
    ],
    after: [
      [0, 0],
      [174, 0],
      [348, 0],
    ],
    others: [sized(488, -50, 150, 200)],
    expected: [
      [-18, 0],
      [156, 0],
      [330, 0],
    ],
  },
  {
    name: 'leaves the card where it stood that would come upon another one',
    before: [
      [0, 0],
      [174, 150],
    ],
    after: [
      [0, 0],
      [174, 0],
    ],
    others: [sized(174, -20), sized(-200, 0), sized(0, 110, 60, 30), sized(0, -110)],
    expected: [
      [0, 0],
      [174, 150],
    ],
  },
  {
    name: 'lets cards lie on the poster on which they lay',
    before: [
      [100, 100],
      [280, 130],
    ],
    after: [
      [100, 100],
      [274, 100],
    ],
    others: [sized(0, 0, 400, 600)],
    expected: [
      [100, 100],
      [274, 100],
    ],
  },
  {
    name: 'begins a new row with the card for which its row has no room',
    before: [
      [0, 0],
      [60, 10],
    ],
    after: [
      [0, 0],
      [174, 0],
    ],
    others: [sized(190, 0), sized(-170, 0)],
    expected: [
      [0, 0],
      [0, 132],
    ],
  },
  {
    name: 'lets no frame grow over cards that stay',
    before: [
      [0, 0],
      [100, 10],
    ],
    after: [
      [0, 0],
      [174, 0],
    ],
    others: [sized(310, 110)],
    expected: [
      [-22, 0],
      [152, 0],
    ],
    frame: sized(-38, -54, 320, 260),
  },
])('$name', ({ before, after, others, expected, frame }) => {
  // `before` and `after` are paired by index, so both lists need the same order and length.
  const cardsAt = (places: readonly Place[]) =>
    places.map(([x, y], at) => ({ nodeId: `${at}`, ...sized(x, y), frame }));
  // None counts as a frame, so a card's own frame has to keep off them too.
  const staying = others.map((other) => ({ ...other, isFrame: false }));
  // The callback ignores the cards it is given, which suits only cases where none are set apart as
  // crowded.
  const placed = besideOthers({ before: cardsAt(before), after: cardsAt(after) }, staying, () => cardsAt(after));
  expect(placed.map(({ x, y }) => [x, y])).toEqual(expected);
});
