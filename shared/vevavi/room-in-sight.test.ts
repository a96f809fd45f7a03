/*
 * Checks where a new card lands in a view that others partly fill. Most cases ask `find`, which
 * keeps distances and may return nothing; the last asks `leastCovered`, which weighs overlap
 * against distance. Expected places depend on the cell size: in the view of 1,000 by 700 they lie
 * whole steps of 7 pixels from the wished one.
 */
import { expect, it } from 'vitest';
import type { Rectangle } from '../contracts/foundation.js';
import { type NewCard, RoomInSight } from './room-in-sight.js';

type Box = [x: number, y: number, width: number, height: number];
const rectangle = ([x, y, width, height]: Box): Rectangle => ({ x, y, width, height });

const draft: NewCard = { width: 151, height: 151, hasPrompt: true };
const note: NewCard = { width: 220, height: 151 };
const photos = [0, 209, 418, 627, 836].map((x): Box => [x, 0, 165, 110]);
/** All is taken but 340 x 270 at the right. */
const narrowGap: Box[] = [
  [0, 0, 660, 700],
  [660, 0, 340, 130],
  [660, 400, 340, 300],
];

// In the third row the prompt goes beside the card: 382 + 151 + 32 + 432 = 997 still fits in
// 1,000, one step further right would not.
it.each<[string, cards: Box[], card: NewCard, place?: [x: number, y: number]]>([
  ['at the wished place', photos, draft, [424, 274]],
  ['in line with the wished place where another card lies there', [[400, 250, 165, 110]], note, [424, 414]],
  ['at the end of a low strip, so that the prompt has room beside it', [[0, 0, 1_000, 440]], draft, [382, 491]],
  ['in a gap that is in line with no card', narrowGap, note, [718, 197]],
  ['where the card fits if the prompt fits nowhere', [[0, 0, 740, 700]], draft, [795, 274]],
  ['nowhere in a full view', [[0, 0, 850, 700]], draft],
  ['nowhere if it is larger than the view', [], { width: 1_001, height: 100 }],
])('finds room %s', (_case, cards, card, place) => {
  const sight = { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 };
  const found = new RoomInSight(sight, cards.map(rectangle)).find([{ x: 424, y: 274 }], card);
  // Without a place `found` stays undefined, which equals the fourth entry that a row leaves out.
  expect(found && [found.x, found.y]).toEqual(place);
});

it('knows that a prompt takes more of the canvas when one sees that from far away', () => {
  const wished = [{ x: 1_130, y: 600 }];
  const find = (zoom: number) =>
    new RoomInSight({ visibleBounds: { x: 0, y: 0, width: 2_000, height: 1_400 }, zoom }, [
      rectangle([0, 0, 1_080, 1_400]),
    ]).find(wished, draft);
  expect(find(1)!.x).toBeLessThan(1_250);
  // The prompt's sizes double here: beside the card it would end at 1,130 + 151 + 64 + 864 =
  // 2,209, outside the view, so the card moves right until a centred prompt clears 1,080.
  expect(find(0.5)!.x).toBeGreaterThan(1_400);
});

it('lays a card in a full view rather a little farther away than over the edges of others', () => {
  const sight = { visibleBounds: { x: 0, y: 0, width: 1_000, height: 700 }, zoom: 1 };
  const others = [rectangle([0, 0, 434, 700]), rectangle([560, 0, 440, 370]), rectangle([600, 370, 400, 330])];
  const place = new RoomInSight(sight, others).leastCovered({ x: 424, y: 280 }, { width: 140, height: 140 });
  // Moving down about 112 pixels costs less than the 120 that touching another card adds.
  expect(place!.y).toBeGreaterThanOrEqual(370);
});
