import { expect, it } from 'vitest';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { tidyInPlace } from './tidy-in-place.js';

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
  const { positions } = tidyInPlace({ nodes, edges: [], measuredSizes }, left);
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
    'leaves a card where it is rather than lay it on one that is not selected',
    {
      pictures: [
        ['a', 0, 0],
        ['b', 60, 140],
        ['c', 20, 280],
      ],
      others: [['other', -95, 140]],
    },
    { c: [0, 280] },
  ],
])('%s', (_, canvas, expected) => expect(moves(canvas)).toEqual(expected));
