/*
 * Checks where cards land that are put down at a given point of a board of 1,000 by 800, mostly by
 * comparing rectangles. Photos are made from a count and a point, arranged around that point, and
 * then placed among taken rectangles; copies and titles go in as ready boxes. Most checks leave
 * the exact place open and limit the distance to the hand, the overlap or the number of cards in
 * sight; exact places are expected where nothing should move or where steps are fixed. Tests that
 * put things down repeatedly feed each result back as taken, so their order matters.
 */
import { expect, it } from 'vitest';
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { type AroundHand, assetArrangements, freeBesideBars, placesAtHand } from './places-at-hand.js';
import { boundsOf, middleOf, movedAround, overlapOf } from './rectangles.js';

type Box = [x: number, y: number, width: number, height: number];
const box = ([x, y, width, height]: Box): Rectangle => ({ x, y, width, height });

const view = box([0, 0, 1_000, 800]);
/** Each has a card of 165 x 110. */
const photos = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `${at}`, width: 3, height: 2 }));
const drop = (count: number, hand: Point, around: AroundHand) =>
  placesAtHand(assetArrangements(photos(count), hand), around);
/**
 * Counts the cards of each row from the top edges. Two cards share a row if their y is exactly
 * equal, so a rounding difference within a row would show up as an extra row.
 */
const rowsOf = (cards: readonly Rectangle[]) => {
  const tops = [...new Set(cards.map(({ y }) => y))];
  return tops.map((top) => cards.filter(({ y }) => y === top).length);
};

// The last two columns are the expected cards per row and the farthest the middle of the block may
// be from the hand. The limits follow from the boxes: between 290 and 710 there are 420 units, too
// few for three photos (495), hence two rows of two. For the card at 350 to 470, a photo around
// 500 begins at 417.5 and clears it by moving 52.5, within the 70 allowed.
it.each<[string, count: number, hand: [number, number], taken: Box[], rows: number[], farthest: number]>([
  ['where the hand lets them go', 3, [500, 400], [[0, 0, 1_000, 300]], [3], 1],
  ['just beside a card, too', 1, [500, 400], [[592, 300, 300, 300]], [1], 1],
  [
    'in rows that fit the room',
    4,
    [500, 400],
    [
      [0, 0, 290, 800],
      [710, 0, 290, 800],
    ],
    [2, 2],
    1,
  ],
  ['below one another in a narrow strip', 3, [900, 400], [[0, 0, 780, 800]], [1, 1, 1], 20],
  ['wholly in view', 6, [950, 200], [], [2, 2, 2], 150],
  ['in free room that is close', 1, [500, 400], [[350, 300, 120, 300]], [1], 70],
  ['on top rather than far away', 1, [500, 400], [[350, 200, 300, 400]], [1], 1],
  ['on top where all is taken', 3, [500, 400], [[0, 0, 1_000, 800]], [3], 1],
  ['on top and still in view', 2, [10, 10], [[0, 0, 1_000, 800]], [2], 220],
  ['so that a smaller card stays in sight', 1, [500, 400], [[450, 380, 100, 40]], [1], 80],
])('lays photos %s', (_case, count, [x, y], taken, rows, farthest) => {
  const cards = drop(count, { x, y }, { taken: taken.map(box), view });
  expect(rowsOf(cards)).toEqual(rows);
  const middle = middleOf(boundsOf(cards));
  expect(Math.hypot(middle.x - x, middle.y - y)).toBeLessThanOrEqual(farthest);
  // The common area equals the area of the block itself when the whole block is in view.
  expect(overlapOf(boundsOf(cards), view)).toBe(boundsOf(cards).width * boundsOf(cards).height);
  for (const other of taken.map(box)) {
    // Cards may cover part of what is there, but no single one may hide all of it. The box of 100
    // by 40 around the hand would vanish under a photo of 165 by 110, so that photo has to move.
    expect(cards.every((card) => overlapOf(card, other) < other.width * other.height)).toBe(true);
  }
});

// In the second case the copies already end at 1,020. At 24 to the right, 106 of their 150 units
// are still in sight; at 48 it would be 82, and the steps turn to the left instead.
it.each<[string, [number, number], [number, number][]]>([
  [
    'down to the right',
    [300, 300],
    [
      [0, 0],
      [24, 24],
      [48, 48],
      [72, 72],
    ],
  ],
  [
    'to the other side where the view ends',
    [870, 300],
    [
      [0, 0],
      [24, 24],
      [-24, 24],
      [-48, 48],
    ],
  ],
])('lays what is put again in the same place on by even steps, %s', (_case, [x, y], steps) => {
  const copies = [box([x, y, 150, 90]), box([x, y + 120, 150, 90])];
  // The whole view counts as taken, so no free room can draw the copies away from their steps.
  const taken = [view];
  for (const [right, down] of steps) {
    const cards = placesAtHand([copies], { taken, view });
    expect(cards).toEqual(copies.map((card) => ({ ...card, x: card.x + right, y: card.y + down })));
    taken.push(...cards);
  }
});

it('lays a block where the hand is, in a gap as wide as that at the edge of the view, too', () => {
  const block = box([770, 300, 276, 200]);
  const original = box([480, 300, 284, 200]);
  // The original ends at 764, so a gap of 6 is enough for the block to stay.
  expect(placesAtHand([[block]], { taken: [original], view })).toEqual([block]);
  const [beside] = placesAtHand([[{ ...block, x: 762 }]], { taken: [original], view });
  expect([overlapOf(beside!, original), Math.abs(beside!.x - 762) < 20]).toEqual([0, true]);
  const [seen] = placesAtHand([[{ ...block, x: 980 }]], { taken: [original], view });
  // At 980 just 20 of the 276 units would show. Two thirds are 184, which at full height means a
  // left edge of 816.
  expect(overlapOf(seen!, view)).toBeCloseTo((2 / 3) * 276 * 200);
});

it('lays a row of copies close to the hand between the cards above and the bars at the lower edge', () => {
  // The taken cards below are this same row, begun at 206, 555. It is 513 by 110: around y 755 it
  // would reach down to 810, past the bar's upper edge at 804, while the cards above end at 665.
  const row = [box([0, 0, 165, 110]), box([203, 34, 131, 46]), box([447, 34, 66, 46])];
  const taken = [box([206, 555, 165, 110]), box([409, 589, 131, 46]), box([653, 589, 66, 46])];
  const around = { taken, view: box([200, 0, 790, 860]) };
  for (const [x, y, farthest] of [
    [463, 755, 16],
    [520, 760, 20],
    [600, 780, 40],
    [463, 845, 72],
  ] as const) {
    const cards = freeBesideBars([movedAround({ x, y }, row)], around, [box([216, 804, 246, 40])])!;
    const middle = middleOf(boundsOf(cards));
    expect(Math.hypot(middle.x - x, middle.y - y)).toBeLessThanOrEqual(farthest);
    expect(cards.every((card) => taken.every((other) => overlapOf(card, other) === 0))).toBe(true);
  }
});

it('lays a title right below its photo when the hand is there', () => {
  const title = box([400, 501, 220, 44]);
  expect(placesAtHand([[title]], { taken: [box([400, 340, 240, 160])], view })).toEqual([title]);
});

it('lays titles below one another that are put in one place', () => {
  const title = box([400, 380, 220, 44]);
  const titles: Rectangle[] = [];
  for (let count = 0; count < 3; count += 1) titles.push(...placesAtHand([[title]], { taken: titles, view }));
  expect(titles.flatMap((one) => titles.filter((other) => other !== one && overlapOf(one, other) > 0))).toEqual([]);
  // They rather go upwards than upon a photo below.
  const below = box([380, 460, 180, 100]);
  // Between the first title and the photo are 36 units, too few for a title 44 high.
  const [again] = placesAtHand([[title]], { taken: [title, below], view });
  expect([title, below].map((other) => overlapOf(again!, other))).toEqual([0, 0]);
  // On a photo, it stays where it is.
  const photo = box([400, 340, 240, 160]);
  expect(placesAtHand([[title]], { taken: [photo], view })).toEqual([title]);
});

it('lays titles apart that are put in one place on a photo', () => {
  const title = box([400, 380, 120, 44]);
  const titles: Rectangle[] = [];
  for (let count = 0; count < 5; count += 1) {
    titles.push(...placesAtHand([[title]], { taken: [box([300, 200, 400, 400]), ...titles], view }));
  }
  expect(titles[0]).toEqual(title);
  expect(titles.flatMap((one) => titles.filter((other) => other !== one && overlapOf(one, other) > 0))).toEqual([]);
});

it('lays a title where the hand is, at the edge of the view and of its group as well', () => {
  const title = box([880, 380, 220, 44]);
  const photo = box([950, 300, 300, 200]);
  // The title reaches from 880 to 1,100. The first group holds it whole, the second begins 58 to
  // the right of its left edge, and the third ends 100 before its right edge and 21 above its
  // lower one.
  for (const group of [box([300, 200, 1_000, 400]), box([938, 250, 324, 260]), box([700, 0, 300, 403])]) {
    expect(placesAtHand([[title]], { taken: [photo], view, group })).toEqual([title]);
  }
});

it.each<[string, count: number, hand: [number, number], taken: Box[], rows: number[], seen: number]>([
  ['that are too many for the view, from its corner on', 40, [500, 400], [], [7, 7, 7, 7, 7, 5], 20],
  ['in the usual rows below others', 12, [500, 650], [[300, 300, 400, 200]], [4, 4, 4], 4],
  ['beside others when the hand is there', 20, [700, 400], [[0, 0, 400, 800]], [5, 5, 5, 5], 8],
  ['upon no other where the hand is on one', 8, [500, 400], [[300, 300, 400, 200]], [4, 4], 4],
  ['out of sight where the view is full', 5, [500, 400], [[0, 0, 1_000, 800]], [4, 1], 0],
])('lays many photos %s', (_case, count, [x, y], taken, rows, seen) => {
  const cards = drop(count, { x, y }, { taken: taken.map(box), view });
  expect(rowsOf(cards)).toEqual(rows);
  // Stricter than for a few photos: the bounds of the whole block must be clear, gaps between its
  // cards included.
  expect(taken.every((other) => overlapOf(boundsOf(cards), box(other)) === 0)).toBe(true);
  expect(cards.filter((card) => overlapOf(card, view) === card.width * card.height).length).toBeGreaterThanOrEqual(
    seen,
  );
});

it('lays many copies upon no other, also where the view is full', () => {
  const copies = [0, 1, 2, 3].map((at) => box([300 + at * 120, 350, 100, 100]));
  // The wall ends at the given height. With 690 it leaves a strip of 110 at the bottom of the
  // view, and with 2,000 nothing.
  const wall = (height: number) => ({ taken: [box([-2_000, -2_000, 5_000, 2_000 + height])], view });
  for (const [height, isSeen] of [
    [2_000, false],
    [690, true],
  ] as const) {
    const beside = placesAtHand([copies], wall(height));
    expect(overlapOf(boundsOf(beside), wall(height).taken[0]!)).toBe(0);
    expect(overlapOf(boundsOf(beside), view) > 0).toBe(isSeen);
    // The copies move as one block and keep their distances of 120.
    expect(beside.map(({ x, y }) => [x - beside[0]!.x, y - beside[0]!.y])).toEqual(
      [0, 120, 240, 360].map((x) => [x, 0]),
    );
  }
});

it('lays a photo so far below another one that its title has room, also where it is put closer', () => {
  const photo = (y: number) => box([300, y, 180, 100]);
  const [below] = placesAtHand([[photo(306)]], { taken: [photo(200)], view });
  // The upper photo ends at 300, so 20 units are kept for the title. Side by side, as at the end,
  // a gap of 4 will do.
  expect(below!.y).toBeGreaterThanOrEqual(320);
  const [above] = placesAtHand([[photo(92)]], { taken: [photo(200)], view });
  expect(above!.y).toBeLessThanOrEqual(80);
  expect(placesAtHand([[{ ...photo(200), x: 484 }]], { taken: [photo(200)], view })).toEqual([
    { ...photo(200), x: 484 },
  ]);
});

it('gives way to what lies in the group under the hand only within that', () => {
  const group = box([100, 100, 600, 210]);
  const member = box([138, 154, 165, 110]);
  const middles = (count: number, hand: Point) =>
    middleOf(boundsOf(drop(count, hand, { taken: [member], view, group })));
  // This photo sticks out of the group by 63 on the right and 35 below, yet stays, as it does not
  // touch the member.
  expect(middles(1, { x: 680.5, y: 290 })).toEqual({ x: 680.5, y: 290 });
  for (const [count, x, y] of [
    [1, 220, 300],
    [3, 400, 300],
    [5, 220, 209],
  ] as const) {
    // A rectangle without size tests just the middle, so the photos themselves may reach over the
    // frame.
    expect(liesInFrame({ ...middles(count, { x, y }), width: 0, height: 0 }, group)).toBe(true);
  }
});

// The boxes leave too little room right at the hand. In the last case 100 units lie between the
// group and the taken strip, less than the 110 a photo needs.
it.each<[string, count: number, hand: [number, number], groupHeight: number, taken: Box]>([
  ['below', 3, [500, 330], 300, [0, 500, 1_000, 200]],
  ['beside', 3, [740, 200], 300, [720, 0, 280, 800]],
  ['below, a little beyond the view,', 3, [500, 660], 620, [0, 0, 200, 600]],
  ['far below', 6, [500, 540], 450, [0, 550, 1_000, 60]],
])('lays photos %s a group rather than upon it when the hand is there', (_case, count, [x, y], height, taken) => {
  const group = box([300, 0, 400, height]);
  const around = { taken: [box(taken)], view: box([0, 0, 1_100, 700]), besideGroups: [group] };
  expect(overlapOf(boundsOf(drop(count, { x, y }, around)), group)).toBe(0);
});
