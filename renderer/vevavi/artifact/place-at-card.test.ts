import { expect, test } from 'vitest';
import type { VevaviContext } from '../context/vevavi-context.js';
import { placeAtCard } from './place-at-card.js';

const card = (id: string, x: number, y: number) => ({
  id,
  data: { kind: 'instruction' },
  measured: { width: 145, height: 145 },
  internals: { positionAbsolute: { x, y } },
});

/** What the canvas has at its upper and lower edge. */
const bars = 52;

test('a text that is written above its card or below it grows as far as the bars of the canvas', () => {
  const around = [100, 300, 500].map((x) => card(`${x}`, x, 400));
  for (const [y, others] of [
    [270, around],
    [80, []],
  ] as const) {
    const nodes = [card('text', 350, y), ...others];
    const flow = {
      getNodes: () => nodes,
      getInternalNode: (id: string) => nodes.find((node) => node.id === id),
      getEdges: () => [],
      getViewport: () => ({ x: 0, y: 0, zoom: 1 }),
    };
    const stage = { current: { getBoundingClientRect: () => ({ left: 200, top: 0, width: 800, height: 860 }) } };
    const place = placeAtCard({ flow, stage } as unknown as VevaviContext, 'text', { width: 380, height: 170 })!;
    expect(place.growsUp).toBe(others.length > 0);
    const room = place.growsUp ? place.y + 170 - bars : 860 - bars - place.y;
    expect(place.maxHeight).toBeLessThan(room);
    expect(place.maxHeight).toBeGreaterThanOrEqual(170);
  }
});
