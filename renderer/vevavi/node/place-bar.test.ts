import { expect, test } from 'vitest';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import { type BarPlace, placeBar, placeBars } from './place-bar.js';

const stage = { width: 1_000, height: 800 };
const bar = { width: 420, height: 200 };
const at = (x: number, y: number, width = 200, height = 200) => ({ x, y, width, height });

/** The prompt of a picture, over photos, a note's file and a row of posters. */
const opened = { bar: { width: 432, height: 144 }, stage: { width: 890, height: 853 } };
const board = (x: number, y: number) =>
  [
    ...[at(-102, 57), at(70, 57), at(242, 57), at(414, 57), at(-102, 228), at(70, 228), at(371, 230), at(553, 220)],
    ...[at(243, 335), at(58, 651), at(356, 651), at(531, 651), at(702, 651)],
  ].map((photo) => ({ x: photo.x + x, y: photo.y + y, width: 134, height: 101 }));

test.each<[string, Partial<BarPlace> & Pick<BarPlace, 'card'>, { x: number; y: number }]>([
  ['below its card', { card: at(400, 200) }, { x: 290, y: 416 }],
  ['within the stage', { card: at(0, 200) }, { x: 8, y: 416 }],
  ['above where there is no room below', { card: at(400, 500) }, { x: 290, y: 264 }],
  ['above what is there already', { card: at(400, 500), above: 56 }, { x: 290, y: 208 }],
  ['beside a tall card', { card: at(100, 100, 200, 600) }, { x: 332, y: 300 }],
  ['out of sight as soon as its card is', { card: at(1_000, 200) }, { x: -420, y: 416 }],
  [
    'beside its card where the other bar stands below',
    { card: at(100, 70), side: 'top', taken: at(8, 286, 420, 200) },
    { x: 332, y: 70 },
  ],
  ['above its card where another lies below', { card: at(400, 300), others: [at(400, 520)] }, { x: 290, y: 64 }],
  ['at the lower edge where it fits nowhere else', { card: at(100, 250, 800, 300) }, { x: 290, y: 584 }],
  [
    'on top of another bar at the lower edge',
    {
      card: at(100, 90, 800, 350),
      bar: { width: 420, height: 40 },
      taken: at(270, 744, 722, 40),
      others: [at(0, 420, 1_000)],
    },
    { x: 290, y: 696 },
  ],
  [
    'at the lower edge, partly over another card, before it hides its own',
    { card: at(400, 210, 200, 150), others: [at(280, 380, 440, 150), at(590, 640, 200, 100)] },
    { x: 270, y: 584 },
  ],
  [
    'over other cards before it hides those from which its own is made',
    {
      card: at(400, 300),
      others: [
        ...[at(100, 90), at(290, 90), at(510, 90), at(710, 90), at(20, 300), at(640, 300)],
        ...[at(200, 580), at(480, 580), at(760, 580)].map((source) => ({ ...source, weight: 2 })),
      ],
    },
    { x: 290, y: 64 },
  ],
  [
    'in the only free corner, however far away',
    { card: at(20, 550), others: [at(20, 90, 450, 400), at(240, 550), at(460, 550), at(680, 550), at(500, 330, 400)] },
    { x: 572, y: 64 },
  ],
  [
    'clear of the grips of a card near the edge of the stage',
    { card: at(370, 90), others: [at(370, 310)] },
    { x: 290, y: 584 },
  ],
  [
    'below a note, a little over the next card, before it hides pictures elsewhere',
    { ...opened, card: at(55, 449, 190, 38), others: board(157, 78) },
    { x: 8, y: 503 },
  ],
  [
    'above a poster, where its line was',
    { ...opened, card: at(221, 638, 101, 134), above: 56, stood: 1, others: board(0, 0) },
    { x: 55.5, y: 402 },
  ],
  [
    'beside a new card among others',
    { ...opened, card: at(655, 473, 130, 130), others: [...board(157, 78), at(55, 449, 190, 145)] },
    { x: 191, y: 466 },
  ],
  ['where it stood, as long as that is free', { card: at(400, 300), stood: 1 }, { x: 290, y: 64 }],
  [
    'elsewhere once a card has come there',
    { card: at(400, 300), stood: 1, others: [at(400, 100)] },
    { x: 290, y: 516 },
  ],
  ['where it has grown', { card: at(400, 500), stays: 0 }, { x: 290, y: 528 }],
  ['over a card that fills the stage', { card: at(0, 0, 1_000, 800) }, { x: 290, y: 584 }],
])('a bar stands %s', (_name, place, expected) => {
  expect(placeBar({ bar, stage, side: 'bottom', ...place })).toMatchObject(expected);
});

test('on a board with rows of pictures and their texts each next card can be clicked', () => {
  const columns = [270, 494, 718];
  const rows = [
    { y: 90, height: 116 },
    { y: 224, height: 60 },
    { y: 309, height: 116 },
    { y: 444, height: 60 },
  ];
  const cards = rows.flatMap(({ y, height }) => columns.map((x) => at(x, y, 207, height)));
  const oneLine = { width: 350, height: 40 };
  const holds = ({ x, y, width, height }: Rectangle, card: Rectangle) => {
    const middle = { x: card.x + card.width / 2, y: card.y + card.height / 2 };
    return middle.x > x && middle.x < x + width && middle.y > y && middle.y < y + height;
  };
  for (const side of ['top', 'bottom'] as const) {
    for (const card of cards) {
      const others = cards.filter((other) => other !== card);
      const place = { ...placeBar({ card, others, side, stage, bar: oneLine }), ...oneLine };
      expect(cards.filter((each) => holds(place, each))).toEqual([]);
    }
  }
});

test('the bars of a card stay while others come beside it, and a prompt opens where it is pressed', () => {
  const sizes = { prompt: { width: 240, height: 40 }, tools: { width: 280, height: 40 } };
  const open = { ...sizes, prompt: { width: 432, height: 144 } };
  const scene = { card: at(400, 300), stage };
  const first = placeBars(scene, sizes, { stood: {}, since: 'moved' });
  expect(first).toMatchObject({ prompt: { x: 380, y: 516 }, tools: { x: 360, y: 224 } });
  const crowded = { ...scene, others: [at(400, 60), at(400, 520)] };
  expect(placeBars(crowded, sizes, { stood: first, since: 'still' })).toEqual(first);
  const opened = placeBars(crowded, open, { stood: first, since: 'still' });
  expect(opened).toMatchObject({ prompt: { x: 284, y: 516 }, tools: first.tools });
  expect(placeBars(crowded, open, { stood: opened, since: 'still' })).toEqual(opened);
  expect(placeBars(crowded, sizes, { stood: first, since: 'moved' }).prompt).not.toMatchObject({ x: 380, y: 516 });

  // Where only the line would have room, it stands elsewhere from the beginning.
  expect(placeBars({ ...scene, card: at(400, 460) }, sizes, { stood: {}, since: 'moved' }).prompt?.y).toBe(328);
});
