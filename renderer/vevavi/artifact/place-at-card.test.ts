/*
 * Runs placeAtCard on made-up canvases and checks where the text lands, how wide it is and which
 * way it grows. A test lays out cards, wraps them in a context and asks for a place without an
 * earlier one, so each call chooses its size afresh. The viewport is unmoved at zoom 1 and the
 * stage begins 200 pixels from the left of the window. Card coordinates therefore equal stage
 * coordinates, while a returned x is 200 larger and y is unchanged.
 */
import { expect, test } from 'vitest';
import type { VevaviContext } from '../context/vevavi-context.js';
import { placeAtCard } from './place-at-card.js';

/**
 * The cast on the width lets tests that spread this card put a number there. Left undefined,
 * placeAtCard counts the card as at least as wide as a new one.
 */
const card = (id: string, x: number, y: number) => ({
  id,
  data: { kind: 'instruction', width: undefined as number | undefined },
  measured: { width: 145, height: 145 },
  internals: { positionAbsolute: { x, y } },
});

const contextWith = (nodes: ReturnType<typeof card>[], width: number) => {
  const flow = {
    getNodes: () => nodes,
    getInternalNode: (id: string) => nodes.find((node) => node.id === id),
    getEdges: () => [],
    getViewport: () => ({ x: 0, y: 0, zoom: 1 }),
  };
  const stage = { current: { getBoundingClientRect: () => ({ left: 200, top: 0, width, height: 860 }) } };
  return { flow, stage } as unknown as VevaviContext;
};

/** What the canvas has at its upper and lower edge. */
const bars = 52;

test('a text that is written above its card or below it grows as far as the bars of the canvas', () => {
  const around = [100, 300, 500].map((x) => card(`${x}`, x, 400));
  // With the row at 400 the card at 270 has its lower side taken, so the text goes up. Alone at 80
  // it has little above it and grows down.
  for (const [y, others] of [
    [270, around],
    [80, []],
  ] as const) {
    const nodes = [card('text', 350, y), ...others];
    const place = placeAtCard(contextWith(nodes, 800), 'text', { width: 380, height: 170 })!;
    expect(place.growsUp).toBe(others.length > 0);
    const room = place.growsUp ? place.y - bars : 860 - bars - place.y;
    expect(place.maxHeight).toBeLessThan(room);
    // For a height of 170 the sizes tried are 300 and 170 high, as the lowest fallback of 175 is
    // not below 170.
    expect(place.maxHeight).toBeGreaterThanOrEqual(170);
  }
});

test('a text beside a high card is written on the canvas, and not over the conversation', () => {
  const high = {
    ...card('text', 300, 300),
    data: { kind: 'instruction', width: 185 },
    measured: { width: 185, height: 420 },
  };
  // The card ends at 485 of 850, which leaves 365: too little for 380, enough for the narrower
  // 320.
  const beside = placeAtCard(contextWith([high], 850), 'text', { width: 380, height: 400 })!;
  expect(beside.x).toBeGreaterThanOrEqual(200 + 300 + 185);
  expect(beside.x + beside.width).toBeLessThanOrEqual(200 + 850);
  // At 700 only 215 are left on the right and 300 on the left, so not even 320 fits beside the
  // card.
  const above = placeAtCard(contextWith([high], 700), 'text', { width: 380, height: 400 })!;
  expect(above).toMatchObject({ growsUp: true, width: 380 });
  expect(above.y).toBeLessThanOrEqual(300);
  expect(above.x + above.width).toBeLessThanOrEqual(200 + 700);
});

test('a new text is written clear of the pictures above it, and on the canvas also beside a large card', () => {
  const panel = { width: 380, height: 198 };
  const pictures = [card('1', 55, 200), card('2', 300, 210), card('3', 485, 190)];
  const draft = { ...card('text', 300, 390), measured: { width: 151, height: 151 } };
  const below = placeAtCard(contextWith([...pictures, draft], 690), 'text', panel)!;
  expect(below.growsUp).toBe(false);
  expect(below.y).toBeGreaterThan(390 + 151);

  // This card spans 70 to 448 of 690, so neither side takes a width of 320.
  const large = { ...card('text', 70, 285), measured: { width: 378, height: 378 } };
  const beside = placeAtCard(contextWith([...pictures, large], 690), 'text', panel)!;
  expect(beside.x + beside.width).toBeLessThanOrEqual(200 + 690);
  expect(beside.y).toBeGreaterThan(285 + 378);
});

test('a text without room above and below its card begins at that, however little of its own room it needs', () => {
  const sized = (id: string, x: number, y: number, width: number, height: number) => ({
    ...card(id, x, y),
    data: { kind: 'instruction', width },
    measured: { width, height },
  });
  const around = [
    sized('picture', 145, 247, 284, 159),
    sized('next picture', 452, 247, 284, 159),
    sized('next text', 452, 431, 284, 83),
    sized('notes', 130, 581, 284, 156),
    sized('film', 452, 581, 700, 400),
    sized('text above', 145, 135, 284, 83),
    sized('next text above', 452, 135, 284, 83),
    sized('bird', 310, 708, 111, 147),
    sized('last text', 759, 431, 284, 100),
  ];
  const text = sized('text', 145, 431, 284, 83);
  const place = placeAtCard(contextWith([...around, text], 850), 'text', { width: 380, height: 198 })!;
  // What grows up reports its lower edge, so the asked height is taken off to compare upper edges.
  const top = place.growsUp ? place.y - 198 : place.y;
  expect(place.bar.openedAt?.side).toBe('right');
  expect(top).toBeLessThan(431 + 83);
});
