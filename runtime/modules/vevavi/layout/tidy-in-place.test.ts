import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { overlapOf } from './rectangles.js';
import { tidyInPlace } from './tidy-in-place.js';
import { vevaviCard } from './vevavi-layout-coordinates.js';
import { resolveVevaviNodeSize } from './vevavi-node-size.js';

type Place = [id: string, x: number, y: number];

/** The cards that move, and to where. Pictures are 150 wide and 100 high, notes 200 and 40. */
function moves({ pictures, notes = [], others = [] }: Record<'pictures', Place[]> & Partial<Record<string, Place[]>>) {
  const nodesOf = (kind: VevaviNode['kind'], places: Place[]): VevaviNode[] =>
    places.map(([id, x, y]) => ({ id, kind, position: { x, y }, data: { title: '' } }));
  const nodes = [...nodesOf('source', pictures), ...nodesOf('instruction', notes)];
  const left = nodesOf('source', others);
  const sizeOf = ({ kind }: VevaviNode) =>
    kind === 'source' ? { width: 150, height: 100 } : { width: 200, height: 40 };
  const measuredSizes = new Map([...nodes, ...left].map((node) => [node.id, sizeOf(node)]));
  const present = new Map(nodes.map(({ id, position }) => [id, position]));
  const { positions } = tidyInPlace(
    { nodes, edges: [], measuredSizes },
    left.map((node) => vevaviCard(node, measuredSizes)),
  );
  const moved = positions.filter(({ nodeId, x, y }) => present.get(nodeId)!.x !== x || present.get(nodeId)!.y !== y);
  return Object.fromEntries(moved.map(({ nodeId, x, y }) => [nodeId, [x, y]]));
}

it.each<[string, Parameters<typeof moves>[0], Record<string, [number, number]>]>([
  [
    'straightens rows and columns from the upper left corner',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 190, 12],
        ['c', 400, 0],
        ['d', 14, 150],
        ['e', 195, 140],
      ],
    },
    { b: [190, 0], c: [380, 0], d: [0, 140], e: [190, 140] },
  ],
  [
    'leaves rows that are tidy, also with the last one in the middle',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 190, 0],
        ['c', 380, 0],
        ['d', 95, 140],
        ['e', 285, 140],
      ],
    },
    {},
  ],
  [
    'makes one row of cards that stand like stairs',
    {
      pictures: [
        ['a', 0, 70],
        ['b', 200, 0],
        ['c', 400, 140],
      ],
    },
    { a: [0, 0], c: [400, 0] },
  ],
  [
    'leaves room for names between rows',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 0, 104],
        ['c', 154, 0],
      ],
    },
    { b: [0, 132] },
  ],
  [
    'takes a note beside pictures for one of their row',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 190, 0],
      ],
      notes: [['note', 380, 16]],
    },
    { note: [380, 0] },
  ],
  [
    'closes no gap in which another card stands',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 170, 5],
        ['c', 340, 0],
        ['d', 700, 0],
      ],
      others: [['other', 520, 0]],
    },
    { b: [170, 0] },
  ],
  [
    'keeps none out of line for one that is not selected, which can make way',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 60, 140],
        ['c', 20, 280],
      ],
      others: [['other', -95, 140]],
    },
    { b: [0, 140], c: [0, 280] },
  ],
])('%s', (_, canvas, expected) => expect(moves(canvas)).toEqual(expected));

it('lays no card on another, and finds in order what it has put in line', async () => {
  const length = fc.integer({ min: 100, max: 500 });
  const place = fc.integer({ min: 0, max: 2_000 });
  const card = fc.record({ x: place, y: place, width: length, height: length });
  await fc.assert(
    fc.property(fc.array(card, { minLength: 1, maxLength: 14 }), fc.boolean(), (cards, isAll) => {
      const align = (places: readonly Rectangle[]) => {
        const nodes = places.map(
          ({ x, y, width, height }, at): VevaviNode => ({
            id: `${at}`,
            kind: 'artifact',
            position: { x, y },
            data: { title: '', width, height },
          }),
        );
        const farAway = { x: 90_000, y: 90_000, width: 100, height: 100 };
        const { positions } = tidyInPlace({ nodes, edges: [] }, isAll ? [] : [farAway]);
        const moved = new Map(positions.map(({ nodeId, x, y }) => [nodeId, { x, y }]));
        return nodes.map((node) => ({ ...moved.get(node.id)!, ...resolveVevaviNodeSize(node) }));
      };
      const aligned = align(cards);
      expect(aligned.filter((one, at) => aligned.slice(at + 1).some((other) => overlapOf(one, other) > 0))).toEqual([]);
      expect(align(aligned)).toEqual(aligned);
    }),
    { numRuns: 300 },
  );
});
