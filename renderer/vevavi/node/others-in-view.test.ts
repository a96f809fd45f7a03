/*
 * Checks that the rectangle othersInView gives for another card includes the row of its title only
 * where that is drawn above the card.
 */
import { expect, test } from 'vitest';
import { type DrawnCards, othersInView } from './others-in-view.js';

const stage = { width: 1_000, height: 800 };

test.each([
  [
    'a text whose name stands above it',
    { kind: 'instruction', title: 'First look', description: 'A lamp on the lake' },
    83,
  ],
  ['a text that begins with its name', { kind: 'instruction', title: 'First look', description: '# First look' }, 100],
  ['a picture', { kind: 'artifact', title: 'Lake', items: [{ kind: 'image' }] }, 83],
])('%s takes the room of both', (_name, data, top) => {
  const node = {
    id: 'a',
    data,
    measured: { width: 200, height: 100 },
    internals: { positionAbsolute: { x: 100, y: 100 } },
  };
  const drawn = { nodes: new Map([['a', node]]), edges: [] } as unknown as DrawnCards;
  const [other] = othersInView(drawn, { nodeId: 'b', viewport: { x: 0, y: 0, zoom: 1 }, stage })!;
  // The card reaches from 100 to 200. A title of 17 moves its upper edge to 83, and the lower one
  // stays.
  expect(other).toMatchObject({ y: top, height: 200 - top });
});
