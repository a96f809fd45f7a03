/*
 * Pins down where `tidyInPlace` puts cards, with fixed layouts and with random ones. Most tests
 * write cards as short tuples, which `nodesOf` turns into nodes. `moves` lays those out and gives
 * back the cards whose place has changed, so an empty object means that all stayed. The tests with
 * groups, group contents or a room call `tidyInPlace` directly, because those go into its second
 * argument. Where the exact numbers don't matter, a test compares places with one another instead.
 * The last test generates layouts and checks rules that hold for all of them.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { overlapOf } from './rectangles.js';
import { tidyInPlace } from './tidy-in-place.js';
import { resolveVevaviNodeSize } from './vevavi-node-size.js';

/** Name, place and size. */
type Card = [id: string, x: number, y: number, width?: number, height?: number];

/**
 * The nodes are artifacts, and `linedCard` counts an artifact that is no group as having its name
 * above it. So gaps between rows in these tests include the question of room for names, unless a
 * test changes the kind.
 */
function nodesOf(cards: readonly Card[]): VevaviNode[] {
  // Cards without a size get 150 by 100, and the numbers in the tables build on that: starts of 0
  // and 190 mean a gap of 40, tops of 0 and 140 also one of 40.
  return cards.map(([id, x, y, width = 150, height = 100]) => ({
    id,
    kind: 'artifact',
    position: { x, y },
    data: { title: '', width, height },
  }));
}

/** The cards that move, and to where. */
function moves(cards: readonly Card[], scope?: 'nodes') {
  // Places are looked up by id, so the ids within one list of cards must differ. A second card of
  // the same id would replace the place of the first, and the comparison below would go wrong.
  const places = new Map(cards.map(([id, x, y]) => [id, [x, y]]));
  // Without edges and without a second argument, the order by relations is never reached here.
  // With the scope `nodes` all the cards count as selected and are first tried as a single line;
  // with `undefined` they are laid out as with nothing selected.
  const { positions } = tidyInPlace({ nodes: nodesOf(cards), edges: [], options: { scope } });
  // Two arrays are never equal by `!==`, so both places are compared as text such as `190,12`.
  // That also makes 0 and -0 the same place.
  const moved = positions.filter(({ nodeId, x, y }) => `${places.get(nodeId)}` !== `${[x, y]}`);
  // Keyed by id, the result can be compared with an expected object whose entries stand in any
  // order. A card that moves although no test names it shows up as an extra key.
  return Object.fromEntries(moved.map(({ nodeId, x, y }) => [nodeId, [x, y]]));
}

/**
 * Gives cards of the default size that share one top, in the order in which the names are written.
 * Names that are whole numbers, such as `1`, would be listed first by JavaScript whatever their
 * place, and the order of cards can matter to the layout.
 */
const row = (y: number, starts: Record<string, number>): Card[] => Object.entries(starts).map(([id, x]) => [id, x, y]);

// Layouts that count as tidy already, so not a single card may move. Their gaps are exact: in the
// mosaic it is 6 everywhere, as in 400 + 6 = 406 and 406 + 197 + 6 = 609. In the parts with gaps
// of their own, 20 within a part and 90 before the next one both have to survive.
it.each<[string, Card[]]>([
  [
    'rows as files arrive, also with the last one in the middle',
    [...row(0, { a: 0, b: 190, c: 380 }), ...row(140, { d: 95, e: 285 })],
  ],
  [
    'a tight mosaic of several sizes',
    [
      ['hero', 0, 0, 400, 300],
      ['a', 406, 0, 197, 147],
      ['b', 609, 0, 130, 147],
      ['c', 406, 153, 120, 147],
      ['d', 532, 153, 207, 147],
      ['e', 0, 306, 240, 160],
      ['f', 246, 306, 240, 190],
      ['g', 492, 306, 247, 160],
    ],
  ],
  [
    'parts with gaps of their own, with clear distances between them',
    [
      ...row(0, { a: 0, b: 170, c: 340, d: 580, e: 750 }),
      ...row(0, { f: 1_100, g: 1_314 }),
      ...row(164, { h: 1_100, i: 1_314 }),
      ['note', 1_940, 90, 220, 44],
    ],
  ],
  [
    'columns whose cards have other heights',
    [
      ['a', 0, 0, 150, 100],
      ['b', 0, 120, 150, 180],
      ['c', 0, 320, 150, 90],
      ['d', 170, 0, 150, 170],
      ['e', 170, 190, 150, 80],
      ['f', 170, 290, 150, 140],
    ],
  ],
  [
    'parts that stand exactly in a row beside one that reaches higher',
    [
      ['higher', -8, -66, 303, 590],
      ['a', 319, 34, 305, 397],
      ['b', 648, 34, 300, 421],
    ],
  ],
])('leaves %s', (_, cards) => expect(moves(cards)).toEqual({}));

// Expected are just the cards that move; all others must keep their place to the pixel. Where a
// name needs room, a card that ends at 100 is followed by one at 132. A card laid between two
// takes its place by its left edge: `between` at 250 comes after the one at 174, gets 348, and
// pushes `c` on to 522, a step of 174 each time.
it.each<[string, Card[], Record<string, [number, number]>]>([
  [
    'straightens rows, with the gap that people see there, from the upper left corner',
    [...row(0, { a: 0, c: 400 }), ['b', 190, 12], ['d', 14, 150], ['e', 195, 140]],
    { b: [195, 0], c: [390, 0], d: [0, 140] },
  ],
  [
    'straightens cards that are a little lower, and leaves the distance of those that are set apart',
    [...row(0, { a: 0, c: 340, d: 580 }), ['b', 170, 6], ['e', 750, 1]],
    { b: [170, 0], e: [750, 0] },
  ],
  [
    'leaves room for names between rows',
    [
      ['a', 0, 0],
      ['b', 0, 104],
      ['c', 154, 0],
    ],
    { b: [0, 132] },
  ],
  [
    'leaves room for names also between rows at one distance',
    [0, 118, 236].flatMap((y) => row(y, { [`a${y}`]: 0, [`b${y}`]: 174 })),
    { a118: [0, 132], b118: [174, 132], a236: [0, 264], b236: [174, 264] },
  ],
  [
    'moves only the card that lies over another one, as far as is usual there',
    [...row(0, { a: 0, b: 174, c: 348 }), ['over', 440, 40]],
    { over: [522, 0] },
  ],
  [
    'makes room in a row for a card that was laid between two',
    [...row(0, { a: 0, b: 174, c: 348 }), ['between', 250, 8]],
    { between: [348, 0], c: [522, 0] },
  ],
  [
    'puts the one card back that is out of place in a mosaic',
    [
      ['hero', 0, 0, 400, 300],
      ['a', 406, 0, 197, 147],
      ['b', 609, 0, 130, 147],
      ['c', 418, 162, 120, 147],
      ['d', 532, 153, 207, 147],
      ['e', 0, 306, 240, 160],
      ['f', 246, 306, 240, 190],
      ['g', 492, 306, 247, 160],
    ],
    { c: [406, 153] },
  ],
  [
    'makes a grid of pictures of several sizes that roughly form one',
    [
      ['a', 0, 8, 155, 117],
      ['b', 204, 0, 117, 155],
      ['c', 371, 12, 155, 117],
      ['d', 22, 199, 117, 155],
      ['e', 190, 215, 155, 117],
      ['f', 401, 207, 155, 117],
    ],
    { a: [0, 0], b: [181, 0], c: [362, 0], d: [0, 199], e: [181, 199], f: [362, 199] },
  ],
  [
    'evens all gaps of a row that was laid loosely',
    [
      ['a', 35, 95, 141, 200],
      ['b', 225, 118, 141, 200],
      ['c', 440, 80, 141, 200],
      ['d', 600, 110, 141, 200],
    ],
    { a: [35, 80], b: [225, 80], c: [415, 80], d: [605, 80] },
  ],
  [
    'keeps large photos in their column beside parts of several widths',
    [
      ['jumpers', -19, 32, 719, 292],
      ['scarves', -19, 362, 748, 277],
      ['wool', -167, 623, 780, 405],
      ['sea', 774, 32, 291, 437],
      ['window', 774, 507, 291, 437],
      ['sea text', 1_089, 58, 220, 84],
      ['window text', 1_089, 544, 220, 64],
      ['window note', 1_089, 668, 116, 44],
    ],
    { wool: [-19, 677], 'sea text': [1_078, 32], 'window text': [1_078, 544], 'window note': [1_078, 646] },
  ],
  [
    'brings results into the rows of what stands beside them',
    [
      ['place', 0, 0, 220, 93],
      ['meeting', 285, 0, 220, 112],
      ['parting', 664, 0, 220, 93],
      ['tone', 0, 196, 220, 151],
      ['script', 285, 196, 504, 85],
      ...[8, 211].flatMap((y): Card[] => [
        [`result ${y}`, 947, y, 117, 155],
        [`next ${y}`, 1_127, y, 117, 155],
      ]),
    ],
    { 'result 8': [947, 0], 'next 8': [1_127, 0], 'result 211': [947, 196], 'next 211': [1_127, 196] },
  ],
  [
    'keeps the gaps of a row far above others whose columns it does not share',
    [
      ...[60, 241, 422, 603].map((x): Card => [`variant ${x}`, x, 0, 117, 155]),
      ...[0, 248, 496, 744].flatMap((x): Card[] => [
        [`page ${x}`, x, 400],
        [`next ${x}`, x, 540],
      ]),
    ],
    {},
  ],
  [
    'brings a card that stands in no line to the row beside it',
    [...row(0, { a: 0, b: 174, c: 348 }), ...row(400, { d: 0, e: 174, f: 348 }), ['draft', 700, 62, 150, 150]],
    { draft: [700, 0] },
  ],
  [
    'brings a headline to the column below it, and leaves the even row',
    [
      ['headline', 192, -83, 132, 48],
      ['a', 0, 0, 135, 135],
      ['b', 230, 0, 135, 135],
      ['c', 460, 0, 155, 117],
    ],
    { headline: [230, -83] },
  ],
  [
    'puts the displaced photo of two back between its neighbours',
    [
      ['a', 0, 0, 112, 149],
      ['displaced', 168, 9, 149, 112],
      ['c', 391, 0, 149, 112],
      ['d', 0, 191, 158, 106],
      ['e', 200, 191, 133, 125],
      ['f', 391, 191, 130, 130],
    ],
    { displaced: [200, 0] },
  ],
  [
    'brings a photo back to a column of which the rows share the others, also from farther away',
    [...row(0, { a: 0, c: 400, d: 600 }), ['b', 135, 0], ...row(140, { e: 0, f: 200, g: 400, h: 600 })],
    { b: [200, 0] },
  ],
  [
    'leaves an even row below a column that one of its cards nearly shares',
    [...row(396, { a: 0, b: 174, c: 348 }), ['first', 372, 0], ['second', 372, 132], ['third', 372, 264]],
    {},
  ],
  [
    'brings an indented row into the columns on which three others agree',
    [
      ...row(0, { a: 50, b: 220, c: 366 }),
      ...[140, 280, 420].flatMap((y) => row(y, { [`d${y}`]: 0, [`e${y}`]: 194, [`f${y}`]: 388 })),
    ],
    { a: [0, 0], b: [194, 0], c: [388, 0] },
  ],
  [
    'makes a grid of photos that lie on one another, although two of them touch by chance',
    [
      ['title', 9, 0, 220, 72],
      ['a', 0, 113, 155, 117],
      ['b', 90, 133, 135, 135],
      ['c', 400, 113, 117, 155],
      ['d', 0, 375, 165, 110],
      ['e', 88, 395, 139, 130],
      ['f', 227, 455, 180, 101],
      ['beside', 540, 130, 220, 64],
      ['below', 387, 495, 187, 44],
    ],
    {
      title: [0, 0],
      b: [201, 113],
      c: [376, 113],
      beside: [529, 113],
      e: [201, 375],
      f: [376, 375],
      below: [376, 517],
    },
  ],
  [
    'makes a row of two new pictures under a mosaic',
    [
      ['hero', 35, 90, 220, 330],
      ['a', 262, 90, 165, 110],
      ['b', 262, 222, 165, 110],
      ['c', 262, 354, 165, 110],
      ['d', 433, 90, 165, 110],
      ['e', 433, 220, 165, 110],
      ['f', 433, 352, 135, 135],
      ['g', 605, 90, 110, 165],
      ['h', 605, 275, 110, 165],
      ['new 1', 42, 452, 135, 135],
      ['new 2', 185, 470, 135, 135],
    ],
    { b: [262, 220], c: [262, 352], 'new 1': [35, 482], 'new 2': [176, 482] },
  ],
  [
    'makes a grid of photos that were dropped in three rows, roughly',
    [
      ['a', 248, 95, 165, 110],
      ['b', 431, 113, 135, 135],
      ['c', 610, 113, 117, 155],
      ['d', 805, 78, 110, 165],
      ['e', 245, 338, 110, 165],
      ['f', 460, 395, 120, 150],
      ['g', 648, 385, 165, 110],
      ['h', 840, 425, 120, 150],
      ['i', 212, 613, 165, 110],
      ['j', 421, 613, 135, 135],
      ['k', 600, 613, 117, 155],
    ],
    {
      a: [212, 78],
      b: [407, 78],
      c: [572, 78],
      d: [767, 78],
      e: [212, 281],
      f: [407, 281],
      g: [572, 281],
      h: [767, 281],
      i: [212, 484],
      j: [407, 484],
      k: [572, 484],
    },
  ],
  [
    'makes columns of two rows of files as they arrive, of which the second is in the middle',
    [
      ['a', 0, 0, 135, 135],
      ['b', 179, 0, 165, 110],
      ['c', 388, 0, 117, 155],
      ['d', 26, 199, 110, 165],
      ['e', 180, 199, 120, 150],
      ['f', 344, 199, 135, 135],
    ],
    { d: [0, 199], e: [179, 199], f: [388, 199] },
  ],
  [
    'moves a whole row down for the tall picture above some of it',
    [
      ['a', 19, 731, 165, 110],
      ['b', 200, 731, 165, 110],
      ['tall', 384, 725, 117, 155],
      ['c', 19, 879, 165, 110],
      ['d', 200, 879, 110, 165],
      ['e', 326, 871, 110, 165],
      ['f', 456, 892, 110, 165],
    ],
    { tall: [381, 731], c: [19, 918], d: [200, 918], e: [326, 918], f: [452, 918] },
  ],
])('%s', (_, cards, expected) => expect(moves(cards)).toEqual(expected));

/**
 * Two short rows that several cases below extend. The first two cards are the upper row and the
 * last two the lower one, which is why a case can slice the list at 2 to add cards to either.
 * `nodesOf` builds new nodes from the tuples, so sharing them carries nothing from one case to the
 * next.
 */
const corner: Card[] = [
  ['a', 19, 731, 165, 110],
  ['b', 200, 731, 165, 110],
  ['c', 19, 879, 165, 110],
  ['d', 200, 879, 110, 165],
];
// The same kind of table, but with the cards selected, where more is put in line. A hole closes to
// the gap that the rest of the row has: `c` ends at 512 and `d` begins at 556, a gap of 44, so `c`
// goes to 154 + 44 = 198. A card between two rows joins the nearer one: a top of 799 is 68 from
// 731 but 80 from 879.
it.each<[string, Card[], Record<string, [number, number]>]>([
  [
    'closes a hole in a row',
    [
      ['a', 19, 416, 135, 185],
      ['c', 377, 416, 135, 185],
      ['d', 556, 416, 135, 185],
    ],
    { c: [198, 416], d: [377, 416] },
  ],
  [
    'takes a card into the row beside which it was laid',
    [
      ...corner.slice(0, 2),
      ['e', 379, 731, 165, 110],
      ['f', 558, 731, 165, 110],
      ...corner.slice(2),
      ['g', 324, 879, 135, 135],
      ['new', 560, 915, 135, 185],
    ],
    { g: [379, 879], new: [558, 879] },
  ],
  [
    'gives a card that was laid over another one a place in their row',
    [
      ['a', 30, 512, 135, 185],
      ['b', 235, 512, 135, 185],
      ['c', 440, 512, 135, 185],
      ['new', 203, 458, 165, 110],
    ],
    { new: [203, 512], b: [406, 512], c: [579, 512] },
  ],
  ['takes a card between two rows into the nearer one', [...corner, ['new', 511, 799, 117, 155]], { new: [381, 731] }],
  [
    'makes rows of what was laid loosely',
    [
      ['a', 60, 150, 120, 150],
      ['b', 230, 230, 135, 135],
      ['c', 400, 135, 165, 110],
      ['d', 600, 175, 110, 165],
      ['e', 40, 460, 165, 110],
      ['f', 285, 405, 110, 165],
      ['g', 505, 470, 165, 110],
    ],
    {
      a: [40, 135],
      b: [195, 135],
      c: [365, 135],
      d: [565, 135],
      e: [40, 405],
      f: [240, 405],
      g: [385, 405],
    },
  ],
  [
    'leaves no hole in a row for the sake of columns',
    [
      ['a', 60, 182, 120, 150],
      ['b', 200, 150, 135, 135],
      ['c', 320, 260, 165, 110],
      ['d', 560, 180, 110, 165],
      ['e', 40, 460, 165, 110],
      ['f', 340, 455, 110, 165],
      ['g', 500, 470, 165, 110],
    ],
    {
      a: [40, 180],
      b: [210, 180],
      c: [395, 180],
      d: [610, 180],
      e: [40, 455],
      f: [255, 455],
      g: [415, 455],
    },
  ],
  [
    'makes rows of stairs',
    [...corner, ['e', 511, 799, 117, 155], ['f', 326, 975, 110, 165], ['g', 452, 992, 110, 165]],
    { c: [19, 918], d: [200, 918], e: [381, 731], f: [326, 918], g: [452, 918] },
  ],
  [
    'leaves columns whose cards have other heights',
    [
      ['a', 0, 0, 150, 100],
      ['b', 0, 144, 150, 180],
      ['c', 0, 368, 150, 90],
      ['d', 194, 0, 150, 170],
      ['e', 194, 214, 150, 80],
      ['f', 194, 338, 150, 140],
    ],
    {},
  ],
  [
    'leaves a distance that is no hole',
    [...row(0, { a: 0, b: 170, c: 340, d: 580, e: 750 }), ...row(140, { f: 0, g: 170, h: 340, i: 580, j: 750 })],
    {},
  ],
  [
    'makes a row of two that stand far apart, one lower than the other',
    [
      ['a', 0, 0],
      ['b', 900, 300],
    ],
    { b: [900, 0] },
  ],
  [
    'makes a column of three that stand anywhere below one another',
    [
      ['a', 334, 0, 220, 84],
      ['b', 334, 170, 117, 44],
      ['c', 0, 323, 160, 44],
    ],
    { c: [334, 300] },
  ],
  [
    'moves no row up between the cards of the one above it',
    [
      ['above', 900, 0, 100, 240],
      ['a', 0, 300, 100, 150],
      ['tall', 280, 300, 100, 240],
      ...row(300, { b: 600, c: 900 }).map(([id, x, y]): Card => [id, x, y, 100, 100]),
      ['d', -13, 600, 240, 150],
      ['e', 300, 600, 100, 150],
    ],
    { above: [887, 0], a: [-13, 300], tall: [287, 300], b: [587, 300], c: [887, 300], e: [427, 600] },
  ],
  [
    'makes the gaps of a row equal',
    [
      ['a', 0, 0, 120],
      ['b', 261, 0, 120],
      ['c', 445, 0, 120],
    ],
    { b: [184, 0], c: [368, 0] },
  ],
])('%s among selected cards', (_, cards, expected) => expect(moves(cards, 'nodes')).toEqual(expected));

// The title is both the first card and the highest, so it would be the natural one to measure
// from. Six cards in exact rows weigh more than one that is off.
it('brings the first card back to the others, and not all others to it', () => {
  // The rows begin 132 apart, which leaves 32 between them. The title ends at 80, just 20 above
  // the first row, so it has to go up by 12 to -32 for the same gap.
  const rows = [...row(100, { a: 0, b: 174, c: 348 }), ...row(232, { d: 0, e: 174, f: 348 })];
  expect(moves([['title', 0, -20], ...rows])).toEqual({ title: [0, -32] });
});

// The tops fall from 447 to 503 over four photos, while the two photos below begin at 634 and 624.
// No single step is large, but the first and the fourth differ by 56.
it('makes one row of photos that falls a little from one to the next', () => {
  const cards = nodesOf([
    ['egret', -46, 447, 135, 135],
    ['bridge', 176, 485, 165, 110],
    ['map', 459, 498, 180, 100],
    ['station', 673, 503, 165, 110],
    ['boat', -46, 634, 179, 101],
    ['reeds', 176, 624, 117, 155],
  ]);
  // Positions are read by index here, so the cards of the upper row have to stay the first four in
  // the list above.
  const tops = tidyInPlace({ nodes: cards, edges: [] }).positions.map(({ y }) => y);
  // A set of size 1 means one shared top. Which top that is stays open, so a change in how it is
  // chosen does not break this test.
  expect([new Set(tops.slice(0, 4)).size, new Set(tops.slice(4)).size]).toEqual([1, 1]);
});

// The same cards are laid out twice, because the outcome depends on the selection alone.
it('makes one row of selected cards that stand like stairs', () => {
  const stairs: Card[] = [
    ['a', 0, 70],
    ['b', 200, 0],
    ['c', 400, 140],
  ];
  // All go to the highest top, that of `b`, which is why `b` is not listed. The gaps are 50
  // already, so no `x` changes.
  expect(moves(stairs, 'nodes')).toEqual({ a: [0, 0], c: [400, 0] });
  // A single line is tried for selected cards only. Without a selection, nothing here is in enough
  // of a line to be moved.
  expect(moves(stairs)).toEqual({});
});

// Each list has the left edge, top and width of its lines; the height is 44 for all and is added
// below. The gaps differ clearly at the start: 19, 11, 24 and 12 in the first list, and 50, -10,
// 20 and 20 in the second, where one line covers the next.
it.each<[string, 'nodes' | undefined, [x: number, y: number, width: number][]]>([
  [
    'written line by line',
    undefined,
    [
      [412, 200, 97],
      [417, 263, 84],
      [408, 318, 97],
      [415, 386, 97],
      [420, 442, 97],
    ],
  ],
  [
    'written close, with one line over the next',
    undefined,
    [
      [0, 0, 97],
      [3, 94, 84],
      [0, 128, 97],
      [2, 192, 97],
      [0, 256, 97],
    ],
  ],
  [
    'selected, also when one gap is much wider',
    'nodes',
    [
      [540, 330, 68],
      [546, 384, 68],
      [540, 462, 68],
      [546, 518, 64],
    ],
  ],
])('makes the gaps of a list even that somebody has %s', (_, scope, list) => {
  const lines = nodesOf(list.map(([x, y, width], at) => [`${at}`, x, y, width, 44]));
  // For an instruction, `linedCard` asks `hasTitleAbove` whether there is a name above, while
  // other kinds of cards that are no groups have one in any case. So the kind must be changed for
  // the lines to be laid out as texts.
  const nodes = lines.map((node): VevaviNode => ({ ...node, kind: 'instruction' }));
  const { positions } = tidyInPlace({ nodes, edges: [], options: { scope } });
  expect(new Set(positions.map(({ x }) => x)).size).toBe(1);
  // After `slice(1)` the index `at` is that of the line before, so each gap runs from the bottom
  // of `positions[at]` to the top of the one after it.
  const gaps = positions.slice(1).map(({ y }, at) => y - positions[at]!.y - 44);
  // Gaps may differ by 2 pixels, since a height does not always divide into equal whole numbers.
  // Lines that still overlap give a negative gap and fail unless all gaps are like it.
  expect(Math.max(...gaps) - Math.min(...gaps)).toBeLessThanOrEqual(2);
});

// The row of ideas has a step of 284, thus gaps of 64. Groups above begin at 468 and 506 stands
// near as well, close to the idea at 475 but not on it, and must not draw single ideas out of
// their step.
it('keeps the even gaps of a row beneath groups that stand a little beside its columns', () => {
  const groups: Card[] = [
    ['page 1', 579, 305, 303, 436],
    ['page 2', 6, 64, 450, 484],
    ['page 3', -10, 588, 432, 588],
    ['page 5', 468, 840, 329, 374],
  ];
  // The four ideas come first because the check below takes the first four positions. The groups
  // are nodes like the others and are marked as groups only by `groupIds`.
  const nodes = nodesOf([
    ...[191, 475, 759, 1_043].map((x, at): Card => [`idea ${at}`, x, 1_313, 220, 84]),
    ['opposite', 475, 1_445, 220, 84],
    ['subtitle', 506, 75, 206, 44],
    ['shed', 1_247, 679, 180, 100],
    ['boat', 1_341, 924, 117, 155],
    ['shot 1', 1_578, 359, 220, 112],
    ['shot 5', 1_578, 539, 220, 132],
    ['look', 1_578, 719, 220, 152],
    ...groups,
  ]);
  const { positions } = tidyInPlace({ nodes, edges: [] }, { groupIds: new Set(groups.map(([id]) => id)) });
  // Places are measured from the first idea, so the row may move as a whole but not change its
  // gaps.
  expect(positions.slice(0, 4).map(({ x }) => x - positions[0]!.x)).toEqual([0, 284, 568, 852]);
});

it('leaves cards in their exact rows and columns when one was laid on them, and gives that one a place in line', () => {
  const column: Card[] = [
    ['a', 40, 0],
    ['b', 40, 132],
    ['note', 214, 0, 100, 44],
  ];
  // The new card lies on `b`, which stays. It gets the next place in their column: `b` ends at
  // 232, and with the usual 32 that gives 264. Its left edge goes from 0 to 40.
  expect(moves([...column, ['new', 0, 170, 120, 140]], 'nodes')).toEqual({ new: [40, 264] });
  const pile: Card[] = [
    ['a', 0, 0, 120, 150],
    ['b', 144, 0, 120, 150],
    ['c', 81, 17, 110, 165],
    ['d', 101, -8, 165, 110],
  ];
  // Just who moves is checked, not where to. The two cards in a clean row, `a` and `b`, stay, and
  // both that were laid over them go. The ids come in the order of the cards.
  expect(Object.keys(moves(pile, 'nodes'))).toEqual(['c', 'd']);
  // In the row there would be no room without moving the cards above as well.
  const programme = [0, 1, 2].flatMap((at): Card[] => [
    [`left${at}`, 65, at * 150, 165, 110],
    [`monday${at}`, 242, at * 150, 190, 64],
    [`right${at}`, 473, at * 150, 165, 110],
    [`friday${at}`, 651, at * 150, 142, 64],
  ]);
  // The new card lies on `right2`, which begins at 300. Rows are 150 apart, so it goes below that
  // one, to 450 in the same column.
  expect(moves([...programme, ['new', 459, 351, 165, 110]], 'nodes')).toEqual({ new: [473, 450] });
});

it('makes level rows of two columns that were laid by hand, with notes beside the photos', () => {
  const plan: Card[] = [
    ['a', 32, 90, 110, 165],
    ['b', 38, 300, 110, 165],
    ['c', 36, 510, 165, 110],
    ['d', 450, 95, 110, 165],
    ['e', 440, 306, 165, 110],
    ['f', 455, 498, 165, 110],
    ['a1', 162, 96, 194, 44],
    ['a2', 158, 150, 129, 44],
    ['b1', 166, 310, 181, 44],
    ['c1', 220, 520, 181, 44],
    ['d1', 575, 100, 129, 44],
    ['e1', 622, 312, 129, 44],
    ['f1', 628, 505, 116, 44],
  ];
  const { positions } = tidyInPlace({ nodes: nodesOf(plan), edges: [] });
  const tops = positions.map(({ y }) => y);
  // The first three positions are the left photos and the next three the right ones, so this
  // compares them row by row. They began at 90 and 95, 300 and 306, 510 and 498. The notes follow
  // them in the list and are not compared.
  expect(tops.slice(0, 3)).toEqual(tops.slice(3, 6));
});

// Expected are the groups that move; loose cards may go anywhere, so an empty object says nothing
// about them. In the case of the hole, `talk` ends at 352 and `poster` goes to 384, which leaves
// 32 above it and, as it then ends at 712, also 32 before `bookmarks` at 744.
it.each<{ name: string; groups: Card[]; loose?: Card[]; expected: Record<string, [number, number]> }>([
  {
    name: 'brings new groups into the column of those above them',
    groups: [
      ['shop', 20, 20, 855, 252],
      ['corner', 20, 300, 855, 252],
      ['goods', 27, 580, 896, 525],
      ['week', 27, 1135, 834, 480],
    ],
    expected: { goods: [20, 580], week: [20, 1135] },
  },
  {
    name: 'makes a row of groups that stand like stairs, with a loose card among them',
    groups: [
      ['shop', 0, 0, 900, 260],
      ['talk', 1_000, 0, 430, 260],
      ['film', 1_530, 0, 1_100, 600],
      ['corner', 0, 300, 900, 260],
      ['poster', 1_000, 300, 430, 260],
      ['goods', 0, 640, 900, 500],
      ['bookmarks', 1_000, 640, 668, 346],
      ['shots', 1_768, 640, 813, 275],
      ['week', 0, 1_180, 834, 780],
      ['evening', 1_000, 1_400, 864, 288],
      ['drinks', 1_964, 1_415, 488, 475],
    ],
    loose: [['shelf', 1_300, 1_060, 120, 150]],
    expected: { drinks: [1_964, 1_400] },
  },
  {
    name: 'puts a group into the hole above it that was laid over one of a row',
    groups: [
      ['corner', 27, 384, 921, 267],
      ['goods', 27, 744, 896, 525],
      ['talk', 1_057, 24, 430, 328],
      ['poster', 1_057, 547, 430, 328],
      ['film', 1_520, 24, 1_148, 636],
      ['bookmarks', 1_057, 744, 668, 346],
      ['shots', 1_758, 744, 813, 275],
      ['shop', 27, 24, 997, 267],
    ],
    expected: { poster: [1_057, 384] },
  },
  {
    name: 'brings a text to the row of a group, and no group to a text',
    groups: [
      ['people', 51, 35, 777, 247],
      ['memory', 51, 306, 464, 401],
    ],
    loose: [['foreword', 852, 0, 220, 84]],
    expected: {},
  },
  {
    name: 'moves a small note off the edge of a group, and no group for it',
    groups: [
      ['people', 51, 14, 777, 284],
      ['water', -84, 322, 415, 569],
      ['film', 51, 928, 1_306, 817],
      ['shop', 1_381, 928, 982, 619],
      ['years', 51, 1_769, 1_325, 333],
    ],
    loose: [
      ['title', 51, -54, 173, 44],
      ['note', -5, 1_955, 103, 44],
    ],
    expected: {},
  },
])('$name', ({ groups, loose = [], expected }) => {
  const nodes = nodesOf([...groups, ...loose]);
  const { positions } = tidyInPlace({ nodes, edges: [] }, { groupIds: new Set(groups.map(([id]) => id)) });
  const places = new Map<string, [number, number]>(positions.map(({ nodeId, x, y }) => [nodeId, [x, y]]));
  // Walks the groups instead of the positions, which keeps loose cards out of the result.
  const moved = groups.filter(([id, x, y]) => places.get(id)!.join() !== [x, y].join());
  expect(Object.fromEntries(moved.map(([id]) => [id, places.get(id)]))).toEqual(expected);
});

// The column on the left has gaps of 38 twice: 324 to 362 and 639 to 677. The two pages beside it
// overlap by 24, from 483 to 507, so something has to move, but not the column.
it('keeps the even gaps of a column of groups beside which others begin higher', () => {
  const nodes = nodesOf([
    ['jumpers', -19, 32, 719, 292],
    ['scarves', -19, 362, 748, 277],
    ['wool', -19, 677, 780, 405],
    ['page 1', 718, -22, 614, 529],
    ['page 2', 743, 483, 588, 529],
  ]);
  const { positions } = tidyInPlace({ nodes, edges: [] }, { groupIds: new Set(nodes.map(({ id }) => id)) });
  expect(positions.slice(0, 3).map(({ x, y }) => [x, y])).toEqual([
    [-19, 32],
    [-19, 362],
    [-19, 677],
  ]);
  // The pages began at 718 and 743. They have to share a left edge, wherever it is.
  expect(positions[3]!.x).toBe(positions[4]!.x);
});

it('moves nothing far for cards that stand a pixel beside those in a group', () => {
  const nodes = nodesOf([
    ['text', -3, 357, 220, 132],
    ...[-2, 193, 416].map((x, at): Card => [`photo ${at}`, x, 828 + 4 * (at % 2)]),
    ['group', -38, 1_373, 300, 238],
  ]);
  // The defaults in the pattern are there for the type checker, which may treat an element of a
  // number array as missing. Both pairs are complete, so they are not used.
  const members = [
    [38, 54],
    [41, 154],
  ].map(([x = 0, y = 0]) => ({ x, y, width: 220, height: 64 }));
  // `isAll` also turns on the last steps, which look for loose cards and take back needless moves.
  // As there are no edges, it does not lead to the order by relations.
  const { positions } = tidyInPlace(
    { nodes, edges: [] },
    { isAll: true, groupIds: new Set(['group']), contents: new Map([['group', members]]) },
  );
  // Compares left edges only, so this limits how far anything goes sideways and leaves the
  // vertical moves open.
  expect(Math.max(...positions.map(({ x }, at) => Math.abs(x - nodes[at]!.position.x)))).toBeLessThan(30);
});

it('begins no row before the room in a group', () => {
  const cards = nodesOf([...row(60, { first: -50, a: 38, b: 212 }), ...row(192, { c: 38 })]);
  const { positions } = tidyInPlace({ nodes: cards, edges: [] }, { room: { x: 38, y: 60 } });
  // `first` is moved from -50 to the corner at 38 and the others of its row go on by 174, to 212
  // and 386. `c` goes from 38 to 212 too and so stays below `a`.
  expect(positions.map(({ x, y }) => [x, y])).toEqual([
    [38, 60],
    [212, 60],
    [386, 60],
    [212, 192],
  ]);
});

it('lays no card on another, moves none far without need, and finds in order what it has put in line', async () => {
  // Few lengths make equal sizes likely, so that both even rows and mixed ones come up. The
  // largest, 240, decides how the steps between cards below work out.
  const length = fc.constantFrom(100, 117, 155, 240);
  const near = fc.integer({ min: -20, max: 20 });
  const card = fc.record({ dx: near, dy: near, width: length, height: length });
  const cards = fc.array(card, { minLength: 1, maxLength: 14 });
  // Neighbours may come 40 nearer than the step. At 150, large cards overlap; at 280, two of 240
  // can just touch; at 300, at least 20 is left between them. At least one card is needed, as
  // `Math.max` of nothing would be -Infinity.
  await fc.assert(
    fc.property(cards, fc.constantFrom(150, 280, 300), fc.boolean(), (sized, pitch, isSelected) => {
      const align = (places: readonly Rectangle[]) => {
        const nodes = nodesOf(places.map(({ x, y, width, height }, at) => [`${at}`, x, y, width, height]));
        const { positions } = tidyInPlace({ nodes, edges: [], options: { scope: isSelected ? 'nodes' : 'all' } });
        // Takes the size that is resolved for the node, not the generated one, so that overlaps
        // are judged by it and a second run gets the same.
        return positions.map(({ x, y }, at) => ({ x, y, ...resolveVevaviNodeSize(nodes[at]!) }));
      };
      // Puts four cards in a row, each shifted by up to 20 either way. With a step of 300, the
      // card at index 6 goes to column 2 and row 1, near 600 and 300.
      const laid = sized.map(({ dx, dy, width, height }, at) => ({
        x: (at % 4) * pitch + dx,
        y: Math.floor(at / 4) * pitch + dy,
        width,
        height,
      }));
      const aligned = align(laid);
      // Compares each pair once and keeps the cards that lie on a later one, so a failure shows
      // which they are.
      expect(aligned.filter((one, at) => aligned.slice(at + 1).some((other) => overlapOf(one, other) > 0))).toEqual([]);
      // A second run on the result must change nothing. `whileTidier` is what this rests on: it
      // stops as soon as a turn no longer leaves fewer faults.
      expect(align(aligned)).toEqual(aligned);
      const isClear = pitch > 290;
      const farthest = Math.max(
        ...aligned.map(({ x, y }, at) => Math.abs(x - laid[at]!.x) + Math.abs(y - laid[at]!.y)),
      );
      // Distance is the sum of both axes, and the limit is 450 for the step of 300. With smaller
      // steps cards may overlap or touch, and making room can take them farther, so no limit is
      // set there.
      if (isClear) expect(farthest).toBeLessThan(1.5 * pitch);
    }),
    { numRuns: 300 },
  );
});
