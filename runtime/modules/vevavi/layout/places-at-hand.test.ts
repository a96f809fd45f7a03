import { expect, it } from 'vitest';
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { type AroundHand, assetArrangements, placesAtHand } from './places-at-hand.js';
import { boundsOf, overlapOf } from './rectangles.js';

type Box = [x: number, y: number, width: number, height: number];
const box = ([x, y, width, height]: Box): Rectangle => ({ x, y, width, height });

const view = box([0, 0, 1_000, 800]);
/** Each has a card of 165 x 110. */
const photos = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `${at}`, width: 3, height: 2 }));
const drop = (count: number, hand: Point, around: AroundHand) =>
  placesAtHand(assetArrangements(photos(count), hand), around);
const rowsOf = (cards: readonly Rectangle[]) => {
  const tops = [...new Set(cards.map(({ y }) => y))];
  return tops.map((top) => cards.filter(({ y }) => y === top).length);
};
const middleOf = (cards: readonly Rectangle[]) => {
  const { x, y, width, height } = boundsOf(cards);
  return { x: x + width / 2, y: y + height / 2 };
};

it.each<[string, count: number, hand: [number, number], taken: Box[], rows: number[], farthest: number]>([
  ['where the hand lets them go', 3, [500, 400], [[0, 0, 1_000, 300]], [3], 1],
  ['just beside a card, too', 1, [500, 400], [[590, 300, 300, 300]], [1], 1],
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
  ['beside what they would hide', 1, [500, 400], [[450, 350, 165, 110]], [1], 190],
  ['on top where all is taken', 6, [500, 400], [[0, 0, 1_000, 800]], [3, 3], 1],
  ['over the edge of others rather than upon them', 6, [750, 200], [[0, 0, 700, 560]], [3, 3], 500],
  ['on top and still in view', 2, [10, 10], [[0, 0, 1_000, 800]], [2], 220],
])('lays photos %s', (_case, count, [x, y], taken, rows, farthest) => {
  const cards = drop(count, { x, y }, { taken: taken.map(box), view });
  expect(rowsOf(cards)).toEqual(rows);
  const middle = middleOf(cards);
  expect(Math.hypot(middle.x - x, middle.y - y)).toBeLessThanOrEqual(farthest);
  expect(overlapOf(boundsOf(cards), view)).toBe(boundsOf(cards).width * boundsOf(cards).height);
});

it('lays a second photo not exactly on the first', () => {
  const taken = [view];
  for (let count = 0; count < 3; count += 1) taken.push(...drop(1, { x: 500, y: 400 }, { taken, view }));
  expect(new Set(taken.map(({ x, y }) => `${x} ${y}`)).size).toBe(4);
});

it('lays more than anybody can see at once beside all others', () => {
  const taken = [box([300, 300, 300, 200])];
  const cards = drop(100, { x: 500, y: 400 }, { taken, view });
  expect(cards.every((card) => overlapOf(card, taken[0]!) === 0)).toBe(true);
});

/** A group with two photos in a row, and room for nearly a third. */
const group = { frame: box([100, 100, 600, 210]), room: box([138, 154, 524, 118]) };
const members: Box[] = [
  [138, 154, 165, 110],
  [347, 154, 165, 110],
];

it.each<[string, count: number, hand: [number, number], others: Box[], isInFrame: boolean, farthest: number]>([
  ['that has room', 1, [430, 209], [], true, 1],
  ['that has to grow by a few pixels', 1, [610, 209], members, false, 20],
  ['that has to grow by a row', 2, [430, 209], members, false, 200],
])('puts photos into a group %s', (_case, count, [x, y], others, isInFrame, farthest) => {
  const taken = others.map(box);
  const cards = drop(count, { x, y }, { taken, view, group });
  const middle = middleOf(cards);
  expect(Math.hypot(middle.x - x, middle.y - y)).toBeLessThanOrEqual(farthest);
  expect(cards.every((card) => taken.every((other) => overlapOf(card, other) === 0))).toBe(true);
  const block = boundsOf(cards);
  expect(overlapOf(block, group.room) === block.width * block.height).toBe(isInFrame);
});

it('lets a group grow under nothing that lies beside it', () => {
  const beside: Box[] = [
    [720, 0, 200, 800],
    [0, 0, 90, 800],
    [0, 300, 1_000, 100],
    [0, 0, 1_000, 90],
  ];
  const [card] = drop(1, { x: 430, y: 209 }, { taken: [...members, ...beside].map(box), view, group });
  expect(overlapOf(card!, group.room)).toBe(165 * 110);
});
