import { expect, test } from 'vitest';
import { overlaps } from '../rules/rectangles.js';
import { type BarPlace, foldedBar, placeBar, placeBars, promptRoom } from './place-bar.js';

const stage = { width: 1_000, height: 800 };
const tools = { side: 'top', bar: { width: 350, height: 40 } } as const;
const line = { side: 'bottom', bar: { width: 240, height: 40 } } as const;
const opened = { side: 'bottom', bar: { width: 432, height: 144 } } as const;
const at = (x: number, y: number, width = 200, height = 200) => ({ x, y, width, height });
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

test.each<[string, Omit<BarPlace, 'stage'>, { x: number; y: number }]>([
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
  [
    'opened at its card, over others where it hides least',
    { ...opened, card: at(400, 300), others: [...around.slice(0, 6), at(400, 560), at(610, 560)] },
    { x: 560, y: 516 },
  ],
  [
    'opened over other cards before it hides those from which its own is made',
    { ...opened, card: at(400, 300), others: [at(180, 90, 640), { ...at(180, 510, 640), weight: 2 }] },
    { x: 8, y: 123 },
  ],
  [
    'opened as far off as there is room, rather than over those from which its own is made',
    {
      ...opened,
      card: at(400, 100),
      others: [{ ...at(180, 330, 640, 135), weight: 2 }, at(0, 90, 380), at(620, 90, 380)],
    },
    { x: 284, y: 468 },
  ],
  [
    'opened where its line was pressed',
    { ...opened, card: at(400, 300), opensAt: at(380, 227, 240, 40) },
    { x: 284, y: 123 },
  ],
  [
    'opened where its line was pressed, also if that stood far from its card',
    { ...opened, card: at(400, 100), opensAt: at(380, 744, 240, 40) },
    { x: 284, y: 640 },
  ],
  ['over a card that fills the stage', { ...opened, card: at(0, 0, 1_000, 800) }, { x: 284, y: 640 }],
])('a bar stands %s', (_name, place, expected) => {
  const { bar, side } = place;
  const name = side === 'top' ? 'tools' : 'prompt';
  const isOpened = bar === opened.bar;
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
  expect(
    Object.fromEntries(bars.map(([of, { at, isFolded }]) => [of, `${isFolded ? 'button' : 'line'} at ${at.of}`])),
  ).toEqual(stands);
  expect(others.filter((one) => bars.some(([, bar]) => overlaps(one, bar, -3)))).toEqual([]);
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
  expect(steps.slice(0, 3)).toEqual([4, 8, 12]);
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
  const { prompt } = placeBars({ card: text, stage, others }, { prompt: foldedBar }, afresh);
  expect(prompt!.width).toBeLessThanOrEqual(foldedBar.width);
  expect(overlaps(prompt!, text, -margin)).toBe(false);
  expect(prompt!.x + prompt!.width).toBeLessThan(stage.width);
});

test.each([0.45, 0.36])('in a storyboard seen at %d the button of a text hides neither words nor grips', (zoom) => {
  const scaled = (x: number, y: number, height: number) => at(x * zoom, y * zoom, 300 * zoom, height * zoom);
  const columns = [480, 804, 1_128, 1_452];
  const pictures = [400, 718, 1_036].flatMap((y) => columns.map((x) => scaled(x, y, 169)));
  const texts = [596, 914].flatMap((y) => columns.map((x) => scaled(x, y, 88)));
  for (const text of texts) {
    const others = [...pictures, ...texts.filter((one) => one !== text)];
    const { prompt } = placeBars({ card: text, stage, others }, { prompt: line.bar }, afresh);
    const [right, bottom, middle] = [text.x + text.width, text.y + text.height, text.y + text.height / 2];
    const grips = [text.x, right].flatMap((x) => [text.y, middle, bottom].map((y) => at(x - 4, y - 4, 8, 8)));
    expect(grips.filter((grip) => overlaps(grip, prompt!))).toEqual([]);
    expect(overlaps(prompt!, text, -margin)).toBe(false);
    expect(others.filter((other) => overlaps(other, prompt!, -margin))).toEqual([]);
  }
});

test('the tools of a card make room for one that comes below them', () => {
  const sizes = { tools: tools.bar };
  const scene = { card: at(634, 300, 45, 59), stage };
  const stood = placeBars(scene, sizes, afresh);
  const { x, y } = stood.tools!;
  const beside = at(x, y + 40, 60, 60);
  expect(placeBars({ ...scene, others: [beside] }, sizes, { stood, since: 'still' })).toEqual(stood);
  const others = [at(x + 100, y, 63, 42)];
  const next = placeBars({ ...scene, others }, sizes, { stood, since: 'still' });
  expect(overlaps(next.tools!, others[0]!, -1)).toBe(false);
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
  expect(overlaps(grown, placeBars({ card: grown, stage }, sizes, { stood, since: 'still' }).prompt!)).toBe(false);
});

test.each(['moving', 'moved', 'still'] as const)(
  'the tools of a card out of sight are so, too: the view is %s',
  (since) => {
    const sizes = { tools: tools.bar };
    const stood = placeBars({ card: at(400, 300), stage }, sizes, afresh);
    const scene = { card: at(400, -500), stage };
    const gone = placeBars(scene, sizes, { stood, since });
    expect(gone.tools!.x + gone.tools!.width).toBeLessThanOrEqual(0);
    expect(placeBars(scene, sizes, { stood: gone, since: 'still' })).toEqual(gone);
  },
);

test('the bars of a card stay while others come beside it, and a prompt opens where it is pressed', () => {
  const sizes = { prompt: { width: 240, height: 40 }, tools: { width: 280, height: 40 } };
  const open = { ...sizes, prompt: { ...opened.bar, isOpened: true } };
  const scene = { card: at(400, 300), stage };
  const first = placeBars(scene, sizes, afresh);
  expect(first).toMatchObject({ prompt: { x: 380, y: 516 }, tools: { x: 360, y: 227 } });
  const crowded = { ...scene, others: [at(400, 27), at(400, 556)] };
  expect(placeBars(crowded, sizes, { stood: first, since: 'still' })).toEqual(first);
  const pressed = placeBars(crowded, open, { stood: first, since: 'still' });
  expect(pressed).toMatchObject({ prompt: { x: 284, y: 504 }, tools: first.tools });
  expect(placeBars(crowded, open, { stood: pressed, since: 'still' })).toEqual(pressed);
  const closer = { ...scene, others: [at(400, 60), at(400, 520)] };
  const next = placeBars(closer, sizes, { stood: first, since: 'still' });
  expect(closer.others.filter((other) => overlaps(other, next.prompt!) || overlaps(other, next.tools!))).toEqual([]);

  // Where only the line would have room, it stands elsewhere from the beginning.
  expect(placeBars({ ...scene, card: at(400, 460) }, sizes, afresh).prompt?.y).toBe(339);
});

test('a prompt opened in a row of drafts leaves the middles of the others free', () => {
  const column = [-70, 123, 316, 509, 702];
  const rows = [at(0, 138, 180, 101), at(0, 282, 220, 85), at(0, 453, 151, 151), at(0, 667, 180, 101)];
  const cards = rows.flatMap((row) => column.map((x) => ({ ...row, x })));
  const open = { prompt: { ...opened.bar, isOpened: true } };
  for (const card of cards.slice(10, 15)) {
    const others = cards.filter((other) => other !== card);
    const { prompt } = placeBars({ card, others, stage: { width: 850, height: 900 } }, open, afresh);
    const middles = others.map(({ x, y, width, height }) => at(x + width / 2, y + height / 2, 0, 0));
    expect(middles.filter((middle) => overlaps(middle, prompt!))).toEqual([]);
  }
});

/** Boards on which somebody has called for a prompt or a tool, as they lay on the screen. */
const boards = {
  'a draft above a group': {
    card: at(259, 90, 76, 76),
    others: [
      at(45, 206, 200, 28),
      ...[64, 188, 326].flatMap((x) => [
        at(x, 236, 77, 58),
        at(x, 305, 67, 21),
        at(x, 393, 77, 58),
        at(x, 470, 67, 21),
      ]),
      ...[209, 291, 373].map((y) => at(502, y, 89, 51)),
      ...[209, 317, 438].map((y) => at(637, y, 110, 80)),
    ],
    bar: { width: 432, height: 144 },
  },
  'a picture at the head of its column, with its line above its tools': {
    card: at(450, 233, 68, 39),
    others: [
      ...[290, 345, 402].map((y) => at(450, y, 67, 38)),
      ...[234, 290, 345].map((y) => at(541, y, 67, 38)),
      ...[238, 320, 410].map((y) => at(664, y, 83, 60)),
      ...[135, 229, 334].flatMap((x) => [at(x, 246, 58, 44), at(x, 298, 50, 16), at(x, 364, 58, 44)]),
      at(545, 477, 83, 85),
      ...[228, 297, 367].flatMap((x) => [at(x, 526, 61, 41), at(x, 586, 61, 41)]),
      ...[451, 525, 600].map((x) => at(x, 586, 51, 51)),
    ],
    bar: { width: 432, height: 160 },
    line: { width: 242, height: 42 },
  },
  'the crop of a picture above the open map of the canvas': {
    card: at(47, 540, 108, 60),
    others: [at(170, 80, 105, 85), ...[72, 162, 251].map((y) => at(697, y, 108, 60))],
    bar: { width: 432, height: 303 },
    map: at(16, 665, 220, 133),
  },
};

test.each(Object.entries(boards))('what is opened for %s is close to it and covers nothing', (_name, board) => {
  const { bar, ...scene } = { stage: { width: 790, height: 862 }, ...board };
  const { line } = { line: undefined, ...board };
  const sizes = { prompt: { ...bar, isOpened: true }, ...(line && { tools: tools.bar }) };
  const stood = line ? placeBars(scene, { prompt: line, tools: tools.bar }, afresh) : {};
  const placed = placeBars(scene, sizes, { stood, since: 'still' });
  const { map } = { map: undefined, ...board };
  for (const one of Object.values(placed)) {
    expect([board.card, ...board.others, ...(map ? [map] : [])].filter((each) => overlaps(each, one, -3))).toEqual([]);
  }
  expect(overlaps(board.card, placed.prompt!, 40)).toBe(true);
  if (placed.tools) expect(overlaps(placed.tools, placed.prompt!)).toBe(false);
  expect(placeBars(scene, sizes, { stood: placed, since: 'still' })).toEqual(placed);
});

test('the question about an order, and the prompt after it, come where the prompt stood', () => {
  const scene = {
    card: at(619, 208, 106, 106),
    stage: { width: 790, height: 860 },
    others: boards['a draft above a group'].others,
  };
  const form = { prompt: { width: 432, height: 144, isOpened: true } };
  const question = { prompt: { width: 432, height: 162, isOpened: true } };
  const status = { prompt: { width: 300, height: 40, isOfOrder: true } };
  let stood = placeBars(scene, form, afresh);
  const { x, y } = stood.prompt!;
  for (const sizes of [status, question, status, form, question, form]) {
    stood = placeBars(scene, sizes, { stood, since: 'still' });
    if (sizes !== status) expect(stood.prompt).toMatchObject({ x, y });
  }
});

test('the line that somebody writes above a card stays where it is when the text becomes shorter', () => {
  const scene = { card: at(400, 500), stage, others: [at(0, 710, 1_000, 90)] };
  const open = (height: number) => ({ prompt: { width: 432, height, isOpened: true } });
  const first = placeBars(scene, open(144), afresh);
  const long = placeBars(scene, open(210), { stood: first, since: 'still' });
  expect(long.prompt!.y + 210).toBe(first.prompt!.y + 144);
  const short = placeBars(scene, open(144), { stood: long, since: 'still' });
  expect(short.prompt!.y).toBe(long.prompt!.y);
  const panned = { ...scene, card: at(400, 520) };
  expect(placeBars(panned, open(144), { stood: short, since: 'moving' }).prompt!.y).toBe(long.prompt!.y + 20);
});

test('an open prompt goes along with its card, and changes its side once where the view ends', () => {
  const sizes = { prompt: { ...opened.bar, isOpened: true }, tools: tools.bar };
  const scene = { stage, others: [at(60, 100, 150, 120)] };
  let stood = placeBars({ ...scene, card: at(400, 250) }, sizes, afresh);
  const pan = (from: number, to: number) => {
    const distances = new Set<number>();
    const sides = new Set<boolean>();
    for (let y = from; y !== to; y += Math.sign(to - from) * 10) {
      const card = at(400, y);
      stood = placeBars({ ...scene, card }, sizes, { stood, since: 'moving' });
      distances.add(Math.round(stood.prompt!.y - y));
      sides.add(stood.prompt!.y < y);
      expect(overlaps(card, stood.prompt!)).toBe(false);
      expect(overlaps(stood.tools!, stood.prompt!)).toBe(false);
    }
    const rested = placeBars({ ...scene, card: at(400, to) }, sizes, { stood, since: 'rests' });
    expect(rested.prompt!.y - to).toBeCloseTo([...distances].at(-1)!);
    return { distances: distances.size, sides: [...sides] };
  };
  expect(pan(250, 400)).toEqual({ distances: 1, sides: [false] });
  expect(pan(400, 600).sides).toEqual([false, true]);
  expect(pan(600, 300)).toEqual({ distances: 1, sides: [true] });

  // Beside the controls of the view there would be room for a moment.
  stood = placeBars({ ...scene, card: at(150, 250) }, sizes, afresh);
  const places = new Set<number>();
  for (let y = 250; y < 600; y += 10) {
    stood = placeBars({ ...scene, card: at(150, y) }, sizes, { stood, since: 'moving' });
    places.add(Math.round(stood.prompt!.x));
  }
  expect(places.size).toBeLessThanOrEqual(2);
});

test('a prompt opens below its card, where its line was pressed, beside the controls of the view', () => {
  const small = { width: 690, height: 800 };
  const scene = {
    card: at(310, 455, 115, 152),
    stage: small,
    others: [at(100, 318, 152, 132), at(416, 183, 115, 169)],
  };
  const line = placeBars(scene, { prompt: { width: 242, height: 42 } }, afresh);
  const bar = { width: Math.min(432, promptRoom(small)), height: 161, isOpened: true };
  const { prompt } = placeBars(scene, { prompt: bar }, { stood: line, since: 'still' });
  expect(prompt!.y).toBeGreaterThan(607);
  expect(prompt!.y + 161).toBeLessThan(800);
  expect(overlaps(prompt!, { x: 15, y: 744, width: 248, height: 40 })).toBe(false);
});
