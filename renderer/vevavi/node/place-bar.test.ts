/*
 * Gives placeBars and placeBar made-up rectangles, mostly on a stage of 1000 by 800, and checks
 * where the bars of a card come to lie. The scenes are plain numbers, so the expected places
 * follow from the constants of place-bar.ts and change with them. Many tests hand the result of
 * one call to the next as `stood`, together with `since`, because the place of a bar depends on
 * where it was before. A negative margin in `overlaps` lets two rectangles share that many pixels,
 * and a positive one asks whether they lie that close together.
 */
import { expect, test } from 'vitest';
import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';
import { type BarPlace, foldedBar, type PlacedBars, placeBar, placeBars, promptRoom } from './place-bar.js';

const stage = { width: 1_000, height: 800 };
const tools = { side: 'top', bar: { width: 350, height: 40 } } as const;
const line = { side: 'bottom', bar: { width: 240, height: 40 } } as const;
const opened = { side: 'bottom', bar: { width: 432, height: 144 } } as const;
const at = (x: number, y: number, width = 200, height = 200) => ({ x, y, width, height });
/**
 * With nothing in `stood` there is no earlier place to keep, so bars are placed from the scene
 * alone.
 */
const afresh = { stood: {}, since: 'moved' } as const;
/** The cards around one at (400, 300), so close together that nothing fits between them. */
const around = [
  at(190, 90),
  at(400, 90),
  at(610, 90),
  at(190, 300),
  at(610, 300),
  at(190, 510),
  at(400, 510),
  at(610, 510),
];

// Tools of 350 by 40 above the card at (400, 300) get x = 400 + (200 - 350) / 2 = 325 and, with a
// title of 17 and a distance of 16, y = 300 - 17 - 16 - 40 = 227. Where another card ends at x =
// 390, they have to keep 8 pixels from it, and the first step along the card that does so begins
// at 400. Where the next row begins at 555, the distance of 16 would bring the line to 556, so it
// takes the distance of 4 and stands at 504.
test.each<[string, Omit<BarPlace, 'stage'>, Partial<Point>]>([
  ['above its card', { ...tools, card: at(400, 300) }, { x: 325, y: 227 }],
  ['below its card', { ...line, card: at(400, 300) }, { x: 380, y: 516 }],
  ['within the stage', { ...line, card: at(0, 300) }, { x: 8, y: 516 }],
  ['out of sight as soon as its card is', { ...line, card: at(1_000, 300) }, { x: -240, y: 516 }],
  [
    'a little aside where another card begins',
    { ...tools, card: at(400, 300), others: [at(190, 90, 200, 190)] },
    { x: 400, y: 227 },
  ],
  [
    'closer to its card where the next row begins',
    { ...line, card: at(400, 300), others: [at(100, 555, 800)] },
    { x: 380, y: 504 },
  ],
  [
    'as a button at its card, where a bar would seem to be for another one',
    { ...tools, card: at(400, 100), others: [at(100, 310, 800), at(610, 100, 390, 130), at(0, 100, 390)] },
    { x: 605, y: 229 },
  ],
  ['opened below its card', { ...opened, card: at(400, 300), others: around.slice(0, 5) }, { x: 284, y: 516 }],
  [
    'opened above its card, where another is below',
    { ...opened, card: at(400, 300), others: [at(0, 520, 1_000)] },
    { x: 284, y: 123 },
  ],
  [
    'opened beside its card, where others are above and below',
    { ...opened, card: at(250, 300), others: [at(0, 80, 1_000), at(0, 520, 1_000)] },
    { x: 482, y: 328 },
  ],
  [
    'opened on other cards rather than on those from which its own is made',
    { ...opened, card: at(400, 300), others: [at(0, 90, 1_000), { ...at(0, 510, 1_000), weight: 2 }] },
    { y: 123 },
  ],
  ['over a card that fills the stage', { ...opened, card: at(0, 0, 1_000, 800) }, { x: 284, y: 640 }],
])('a bar stands %s', (_name, place, expected) => {
  const { bar, side } = place;
  const name = side === 'top' ? 'tools' : 'prompt';
  // The rows spread `opened`, which keeps the same `bar` object, so identity tells them apart. A
  // copy with equal numbers would be placed as a bar that nobody has called.
  const isOpened = bar === opened.bar;
  // The open prompt is 432 wide, so in the middle below the card at x = 400 it begins at 400 + 100
  // - 216 = 284. Over the card that fills the stage, its y is held at 800 - 16 - 144 = 640.
  const placed = isOpened
    ? placeBar({ stage, ...place })
    : placeBars({ stage, ...place }, { [name]: bar }, afresh)[name];
  expect(placed).toMatchObject(expected);
});

const oneLine = { width: 350, height: 40 };

test('on a board with rows of pictures and their texts nothing lies over another card', () => {
  const columns = [270, 494, 718];
  const rows = [
    { y: 90, height: 116 },
    { y: 224, height: 60 },
    { y: 309, height: 116 },
    { y: 444, height: 60 },
  ];
  // The gaps are 17 pixels between columns and 18 to 25 between rows, too narrow for a bar 40
  // high.
  const cards = rows.flatMap(({ y, height }) => columns.map((x) => at(x, y, 207, height)));
  for (const card of cards) {
    const others = cards.filter((other) => other !== card);
    const placed = placeBars({ card, others, stage }, { tools: oneLine, prompt: oneLine }, afresh);
    const bars = [placed.tools!, placed.prompt!];
    expect(overlaps(bars[0]!, bars[1]!)).toBe(false);
    expect(others.filter((one) => bars.some((bar) => overlaps(one, bar, -3)))).toEqual([]);
    expect(bars.every((bar) => overlaps(card, bar, 60))).toBe(true);
  }
});

/** What lies at a selected card, as somebody has met it. */
const met = {
  'what waits at a card lies beside the row above it': {
    card: at(413, 584, 137, 76),
    others: [at(266, 387, 88, 134), at(371, 387, 88, 134), at(231, 567, 136, 85), at(413, 679, 118, 105)],
    sizes: { prompt: { width: 318, height: 89 } },
    stands: { prompt: 'line at card' },
  },
  'a small picture keeps its handles free of its buttons': {
    card: at(311, 563, 54, 40),
    others: [118, 214, 311, 409, 506].flatMap((x) => [
      at(x, 458, 53, 57),
      at(x, 524, 76, 22),
      ...(x === 311 ? [] : [at(x, 546, 53, 57)]),
      at(x, 612, 76, 23),
      at(x, 652, 76, 40),
    ]),
    sizes: { tools: tools.bar, prompt: line.bar },
    stands: { tools: 'button at card', prompt: 'button at card' },
  },
  'between pictures close together neither has room': {
    card: at(453, 92, 100, 66),
    others: [
      at(335, 76, 100, 83),
      at(581, 76, 100, 83),
      at(337, 172, 100, 82),
      at(457, 170, 100, 82),
      at(581, 173, 100, 82),
    ],
    sizes: { tools: tools.bar, prompt: line.bar },
    stands: { tools: 'button at card', prompt: 'button at card' },
  },
  'the view is full of cards': {
    card: at(400, 300),
    others: [...around, at(190, 720, 620, 80), at(0, 0, 189, 800), at(811, 0, 189, 800)],
    sizes: { tools: tools.bar },
    stands: { tools: 'button at card' },
  },
};

test.each(Object.entries(met))('%s', (_name, { card, others, sizes, stands }) => {
  const scene = { card, others, stage };
  const placed = placeBars(scene, sizes, afresh);
  const bars = Object.entries(placed);
  // Inside this arrow `at` is the standing of a bar and hides the helper of that name.
  expect(
    Object.fromEntries(bars.map(([of, { at, isFolded }]) => [of, `${isFolded ? 'button' : 'line'} at ${at?.of}`])),
  ).toEqual(stands);
  expect(others.filter((one) => bars.some(([, bar]) => overlaps(one, bar, -3)))).toEqual([]);
  // A result that is fed back has to come out unchanged, or bars would wander without a cause. For
  // 'moving' the earlier standing is taken without a check, while the other two go through
  // placeUncalled.
  for (const since of ['still', 'moving', 'moved'] as const) {
    expect(placeBars(scene, sizes, { stood: placed, since })).toEqual(placed);
  }
});

test('the line of a label that is nudged goes along, and leaves where it has no room', () => {
  const sizes = { prompt: line.bar };
  const label = at(300, 340, 85, 47);
  const others = [at(8, 90, 290, 650), at(300, 395, 350, 345), at(300, 90, 350, 238)];
  let stood = placeBars({ card: label, stage, others }, sizes, afresh);
  const first = stood.prompt!;
  const steps = [4, 8, 12, 40].map((up) => {
    stood = placeBars({ card: { ...label, y: label.y - up }, stage, others }, sizes, { stood, since: 'moved' });
    expect(others.filter((other) => overlaps(other, stood.prompt!, -1))).toEqual([]);
    return first.y - stood.prompt!.y;
  });
  // The standing is relative to the label, so the button first goes up by as much: from 364.5 to
  // 352.5 after 12. After 40 it would be at 324.5, more than a pixel over the upper card, and has
  // to look for another place. For that step only the overlap is checked.
  expect(steps.slice(0, 3)).toEqual([4, 8, 12]);
  // This card begins 5 pixels to the right of the label and fills most of the strip, so the button
  // loses its place there.
  const narrow = [...others, at(390, 328, 300, 60)];
  stood = placeBars({ card: label, stage, others: narrow }, sizes, { stood, since: 'moved' });
  expect(stood.prompt).toMatchObject({ isFolded: true });
});

/** Around the words of a text that is seen from afar. */
const margin = 5;

test.each([
  ['that lies on a picture', at(300, 340, 101, 47), [at(200, 100, 400, 500)]],
  ['of several lines', at(300, 340, 220, 120), []],
  ['at the edge of the stage', at(890, 340, 101, 47), []],
  [
    'between cards on all sides',
    at(300, 340, 69, 24),
    [at(200, 240, 270, 90), at(200, 372, 270, 90), at(200, 335, 90, 34), at(379, 335, 90, 34)],
  ],
])('the button of a text %s leaves its last letters in sight', (_, text, others) => {
  // A bar of this size is narrower than the 60 of the least line, so placeUncalled goes straight
  // to the places of buttons.
  const { prompt } = placeBars({ card: text, stage, others }, { prompt: foldedBar }, afresh);
  // Without room for the button of 28, one of 20 lies on the edge of the card, and both are
  // allowed here.
  expect(prompt!.width).toBeLessThanOrEqual(foldedBar.width);
  expect(overlaps(prompt!, text, -margin)).toBe(false);
  expect(prompt!.x + prompt!.width).toBeLessThan(stage.width);
});

test.each([
  [0.45, 0],
  [0.36, 3],
])('in a storyboard seen at %d the button of a text hides neither words nor grips', (zoom, uponOthers) => {
  const scaled = (x: number, y: number, height: number) => at(x * zoom, y * zoom, 300 * zoom, height * zoom);
  const columns = [480, 804, 1_128, 1_452];
  // The gap between a text and the picture below it is 718 - 596 - 88 = 34. At 0.45 that is 15.3
  // on the screen, so a button 20 high needs 4.7 of the empty edge of the text, which is 5 wide.
  // At 0.36 it is 12.2, and with those 5 used, 2.8 are still wanting. That is why 3 pixels upon
  // others are allowed there.
  const pictures = [400, 718, 1_036].flatMap((y) => columns.map((x) => scaled(x, y, 169)));
  const texts = [596, 914].flatMap((y) => columns.map((x) => scaled(x, y, 88)));
  for (const text of texts) {
    const others = [...pictures, ...texts.filter((one) => one !== text)];
    const { prompt } = placeBars({ card: text, stage, others }, { prompt: line.bar }, afresh);
    const [right, bottom, middle] = [text.x + text.width, text.y + text.height, text.y + text.height / 2];
    // Squares of 8 around the four corners and the middles of the left and right side, where one
    // resizes the text or draws a line.
    const grips = [text.x, right].flatMap((x) => [text.y, middle, bottom].map((y) => at(x - 4, y - 4, 8, 8)));
    expect(grips.filter((grip) => overlaps(grip, prompt!))).toEqual([]);
    expect(overlaps(prompt!, text, -margin)).toBe(false);
    expect(others.filter((other) => overlaps(other, prompt!, -uponOthers))).toEqual([]);
  }
});

test('the tools of a card make room for one that comes below them', () => {
  const sizes = { tools: tools.bar };
  const scene = { card: at(634, 300, 45, 59), stage };
  const stood = placeBars(scene, sizes, afresh);
  const { x, y } = stood.tools!;
  // This card touches the lower edge of the tools without lying under them. For a view that is
  // 'still', that is enough to stay: the 8 pixels to other cards are asked for only when a place
  // is chosen anew or the card has moved.
  const beside = at(x, y + 40, 60, 60);
  expect(placeBars({ ...scene, others: [beside] }, sizes, { stood, since: 'still' })).toEqual(stood);
  const others = [at(x + 100, y, 63, 42)];
  const next = placeBars({ ...scene, others }, sizes, { stood, since: 'still' });
  expect(overlaps(next.tools!, others[0]!, -1)).toBe(false);
  // The new place has to hold as well, or the tools would go back and forth between two.
  expect(placeBars({ ...scene, others }, sizes, { stood: next, since: 'still' })).toEqual(next);
});

test('the line of a card that grows in its place leaves the card free', () => {
  const sizes = { prompt: line.bar };
  const grown = at(100, 300, 700, 300);
  const stood = placeBars(
    { card: at(400, 300), stage, others: [at(300, 500, 400, 240), at(300, 64, 400, 200)] },
    sizes,
    afresh,
  );
  expect(overlaps(grown, stood.prompt!)).toBe(true);
  // The earlier standing is worked out again for the grown card before it is checked, so it is
  // never compared with the old rectangle. Without other cards around, a place clear of the card
  // can be found.
  expect(overlaps(grown, placeBars({ card: grown, stage }, sizes, { stood, since: 'still' }).prompt!)).toBe(false);
});

test.each(['moving', 'moved', 'still'] as const)(
  'the tools of a card out of sight are so, too: the view is %s',
  (since) => {
    const sizes = { tools: tools.bar };
    const stood = placeBars({ card: at(400, 300), stage }, sizes, afresh);
    const scene = { card: at(400, -500), stage };
    // Whether the card is in view is decided before `since` is looked at, so the tools go to x =
    // -350 in the three cases alike. The standing is kept, which makes the second call give the
    // same.
    const gone = placeBars(scene, sizes, { stood, since });
    expect(gone.tools!.x + gone.tools!.width).toBeLessThanOrEqual(0);
    expect(placeBars(scene, sizes, { stood: gone, since: 'still' })).toEqual(gone);
  },
);

// In the last scene the line could stand below its card, but a prompt opened there would cover the
// card. It therefore stands 8 above the tools: these are at 460 - 17 - 16 - 40 = 387, and 387 - 8
// - 40 = 339.
test('the bars of a card stay while others come beside it, also while its prompt is open', () => {
  const sizes = { prompt: { width: 240, height: 40 }, tools: { width: 280, height: 40 } };
  const open = { ...sizes, prompt: { ...opened.bar, isOpened: true } };
  const scene = { card: at(400, 300), stage };
  const first = placeBars(scene, sizes, afresh);
  expect(first).toMatchObject({ prompt: { x: 380, y: 516 }, tools: { x: 360, y: 227 } });
  // One card ends at 227, where the tools begin, and the other begins at 556, where the line ends.
  // Touching is not overlapping, so both bars may stay.
  const crowded = { ...scene, others: [at(400, 27), at(400, 556)] };
  expect(placeBars(crowded, sizes, { stood: first, since: 'still' })).toEqual(first);
  // The opened prompt grows downwards over the lower card from where its line was pressed, and the
  // tools need not move for it.
  const pressed = placeBars(crowded, open, { stood: first, since: 'still' });
  expect(pressed).toMatchObject({ prompt: { y: 516 }, tools: first.tools });
  expect(placeBars(crowded, open, { stood: pressed, since: 'still' })).toEqual(pressed);
  // Now the cards reach under both bars, by 33 pixels above and 36 below.
  const closer = { ...scene, others: [at(400, 60), at(400, 520)] };
  const next = placeBars(closer, sizes, { stood: first, since: 'still' });
  expect(closer.others.filter((other) => overlaps(other, next.prompt!) || overlaps(other, next.tools!))).toEqual([]);

  // Where only the line would have room, it stands elsewhere from the beginning.
  expect(placeBars({ ...scene, card: at(400, 460) }, sizes, afresh).prompt?.y).toBe(339);
});

/** A storyboard as it lies on the stage at this zoom: rows of pictures, each with its text below. */
function storyboard(zoom: number): Rectangle[] {
  // The board is 3 * 324 + 300 = 1272 wide and 602 high. Taking off half of each, 636 and 301,
  // keeps its middle at (500, 400), the middle of the stage, at whatever zoom.
  const columns = [0, 1, 2, 3].map((column) => 500 + (column * 324 - 636) * zoom);
  const rows = [
    { y: 0, height: 169 },
    { y: 196, height: 88 },
    { y: 318, height: 169 },
    { y: 514, height: 88 },
  ];
  return rows.flatMap(({ y, height }) => columns.map((x) => at(x, 400 + (y - 301) * zoom, 300 * zoom, height * zoom)));
}

/** How far the edges move that move furthest. */
function wayOf(from: Rectangle, to: Rectangle): number {
  // Both edges of a direction are compared, so a change of size counts as movement even where the
  // upper left corner stays.
  const [x, y] = [from.x - to.x, from.y - to.y];
  const [right, bottom] = [x + from.width - to.width, y + from.height - to.height];
  return Math.max(Math.abs(x), Math.abs(right)) + Math.max(Math.abs(y), Math.abs(bottom));
}

test.each([1, 0.6, 0.4])(
  'what is opened in a storyboard seen at %d goes along with the hand that moves the view, and never leaps',
  (zoom) => {
    const stageEdges = { x: 0, y: 0, ...stage };
    // One full wave: from 0 to 1, through 0 to -1 and back, in small steps.
    const steps = Array.from({ length: 240 }, (_, step) => Math.sin((step / 120) * Math.PI));
    // The first hand zooms by factors from 0.4 to 2.5, the second moves the view sideways by up to
    // 900, and the third moves it aslant. These ways are long enough to take cards out of sight.
    const hands = [
      (step: number) => ({ factor: 2.5 ** step, x: 0, y: 0 }),
      (step: number) => ({ factor: 1, x: 900 * step, y: 0 }),
      (step: number) => ({ factor: 1, x: -500 * step, y: 700 * step }),
    ];
    for (const index of storyboard(zoom).keys()) {
      const seen = ({ factor, x, y }: Point & { factor: number }) => {
        const cards = storyboard(zoom * factor).map((card) => ({ ...card, x: card.x + x, y: card.y + y }));
        return { card: cards[index]!, others: cards.toSpliced(index, 1), stage };
      };
      const sizes = { prompt: { width: 432, height: index % 2 ? 144 : 207, isOpened: true }, tools: tools.bar };
      let scene = seen({ factor: 1, x: 0, y: 0 });
      // A card that is not wholly on the stage at the start may have its prompt pushed onto it, so
      // the checks below would not hold for it.
      if (coveredShare(scene.card, stageEdges) < 1) continue;
      const first = placeBars(scene, sizes, afresh);
      expect(overlaps(scene.card, first.prompt!)).toBe(false);
      // Below its card the prompt is 16 away, above it 17 + 16 = 33, and beside it 32. A margin of
      // 34 covers the four sides.
      expect(overlaps(scene.card, first.prompt!, 34)).toBe(true);
      for (const hand of hands) {
        let stood = first;
        for (const step of [...steps, 0]) {
          const [next, { prompt }] = [seen(hand(step)), stood];
          stood = placeBars(next, sizes, { stood, since: 'moving' });
          expect(coveredShare(stood.prompt!, stageEdges)).toBeCloseTo(1);
          // While its card is out of sight, an open prompt does not vanish as tools do. It waits
          // at the edge of the stage and is marked as waiting.
          expect(stood.prompt!.isWaiting ?? false).toBe(!overlaps(next.card, stageEdges));
          // The prompt may move up to twice as far as its card in one step, since it can be pushed
          // along an edge or round the controls. A change of side would be much more than that.
          expect(wayOf(prompt!, stood.prompt!)).toBeLessThan(2 * wayOf(scene.card, next.card) + 1);
          scene = next;
        }
        // While the view moves, the standing is handed on unchanged, so nothing adds up over 241
        // steps and the starting scene gives the first place again.
        expect(stood.prompt).toEqual(first.prompt);
      }
    }
  },
);

test('an open prompt leaves a card that it hides once the view rests, and stays where it has gone', () => {
  const sizes = { prompt: { ...opened.bar, isOpened: true }, tools: tools.bar };
  const seen = (y: number) => ({ stage, others: [at(60, 100, 150, 120)], card: at(400, y) });
  let stood = placeBars(seen(250), sizes, afresh);
  const rest = (y: number) => {
    // While moving, the prompt keeps its side even over its card. Only the second call, at rest,
    // may choose another.
    stood = placeBars(seen(y), sizes, { stood, since: 'moving' });
    stood = placeBars(seen(y), sizes, { stood, since: 'rests' });
    expect(coveredShare(seen(y).card, stood.prompt!)).toBeLessThan(0.5);
    expect(overlaps(stood.tools!, stood.prompt!)).toBe(false);
    return stood.prompt!.y < y ? 'above' : 'below';
  };
  // With the card at 500 the prompt would begin at 716 but is held at 640. It hides 60 of the 200
  // pixels of the card, which costs 1000 * 1.3 = 1300, less than the 1500 by which another place
  // has to be better.
  expect([250, 400, 500].map(rest)).toEqual(['below', 'below', 'below']);
  // At 580 it hides 140 of 200, which costs 1700, so it goes above, to 580 - 17 - 16 - 144 = 403.
  // It then stays above at 500 and 400, although there is room below again.
  expect([580, 500, 580, 400].map(rest)).toEqual(['above', 'above', 'above', 'above']);
  // Above a card at 100 it would be held at 64 and hide 108 of 200. That costs 1540, just enough
  // to send it back below.
  expect([100, 250].map(rest)).toEqual(['below', 'below']);
});

test('what is opened at a card keeps off the open map of the canvas', () => {
  const [card, map] = [at(47, 540, 108, 60), at(16, 665, 220, 133)];
  const sizes = { prompt: { width: 432, height: 303, isOpened: true } };
  const { prompt } = placeBars({ card, map, stage: { width: 790, height: 862 } }, sizes, afresh);
  // Lying under the map costs 2000 and lying on its own card at least 1000, far more than being at
  // a less usual side.
  expect([card, map].filter((one) => overlaps(one, prompt!))).toEqual([]);
});

test('the question about an order, and the prompt after it, come where the prompt stood', () => {
  const scene = {
    card: at(619, 208, 106, 106),
    stage: { width: 790, height: 860 },
    others: [at(637, 317, 110, 80), at(502, 209, 89, 51)],
  };
  const form = { prompt: { width: 432, height: 144, isOpened: true } };
  const question = { prompt: { width: 432, height: 162, isOpened: true } };
  // The status is no open bar and may stand elsewhere. It carries `openedAt` along in its result,
  // and without that the next form would be placed afresh.
  const status = { prompt: { width: 300, height: 40, isOfOrder: true } };
  let stood = placeBars(scene, form, afresh);
  const { x, y } = stood.prompt!;
  for (const sizes of [status, question, status, form, question, form]) {
    stood = placeBars(scene, sizes, { stood, since: 'still' });
    if (sizes !== status) expect(stood.prompt).toMatchObject({ x, y });
  }
});

test('a prompt above its card stays at that while words come and go in it', () => {
  const scene = { card: at(400, 500), stage, others: [at(0, 710, 1_000, 90)] };
  let stood: PlacedBars = {};
  for (const height of [144, 210, 144]) {
    stood = placeBars(scene, { prompt: { width: 432, height, isOpened: true } }, { stood, since: 'still' });
    // The lower edge is what holds above a card: 500 - 17 - 16 = 467. With a height of 144 the
    // prompt begins at 323, and with 210 at 257.
    expect(stood.prompt!.y + height).toBe(467);
  }
});

test.each<[string, NonNullable<BarPlace['others']>[number], 'above' | 'below']>([
  ['there over a caption from which the picture is made', { ...at(298, 594, 220, 101), weight: 2 }, 'below'],
  ['there over the edge of the next row', { ...at(100, 620, 600, 300), isPicture: true }, 'below'],
  ['elsewhere if it would hide another picture there', { ...at(100, 594, 600, 101), isPicture: true }, 'above'],
])('a line that is pressed below its picture opens %s', (_name, below, side) => {
  const above = [at(236, 116, 180, 117), at(460, 116, 135, 152)].map((one) => ({ ...one, isPicture: true }));
  const scene = { card: at(350, 381, 117, 155), stage: { width: 850, height: 900 }, others: [...above, below] };
  const stood = placeBars(scene, { prompt: line.bar }, afresh);
  expect(stood.prompt!.y).toBeGreaterThan(536);
  // The prompt would reach from 552 to 696. The picture that begins at 620 is covered by less than
  // 0.3 and not in its middle, so it does not count as hidden. The one from 594 to 695 does, and
  // as the best place hides none, 1 is more than 1.5 * 0 and the prompt opens above.
  const { prompt } = placeBars(scene, { prompt: { ...opened.bar, isOpened: true } }, { stood, since: 'still' });
  expect(prompt!.y > 536 ? 'below' : 'above').toBe(side);
});

test('a prompt opens beside the controls of the view rather than on a picture where its line was pressed', () => {
  const small = { width: 690, height: 800 };
  const scene = {
    card: at(310, 455, 115, 152),
    stage: small,
    others: [at(100, 318, 152, 132), { ...at(416, 183, 115, 169), isPicture: true }],
  };
  const line = placeBars(scene, { prompt: { width: 242, height: 42 } }, afresh);
  // The room beside the controls is 690 - 8 - 270 = 412, which is at least 380, so the prompt is
  // 412 wide and not 432.
  const bar = { width: Math.min(432, promptRoom(small)), height: 161, isOpened: true };
  const { prompt } = placeBars(scene, { prompt: bar }, { stood: line, since: 'still' });
  // That width leaves x = 270 as the one place beside the controls. There the prompt may reach
  // down to 16 above the edge of the stage: its y is 607 + 16 = 623, and it ends at 784.
  expect(prompt!.y).toBeGreaterThan(607);
  expect(prompt!.y + 161).toBeLessThan(800);
  expect(overlaps(prompt!, { x: 15, y: 744, width: 248, height: 40 })).toBe(false);
});
