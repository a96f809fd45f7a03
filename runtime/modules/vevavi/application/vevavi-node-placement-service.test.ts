import { expect, it } from 'vitest';
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { FixtureNode } from '../../../testing/vevavi-fixture.js';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import { VevaviNodePlacementService } from './vevavi-node-placement-service.js';

const card = (id: string, x: number, y: number, height = 100): FixtureNode => ({
  id,
  x,
  y,
  data: { width: 300, height },
});
const [a, b] = [card('a', 0, 100), card('b', 0, 201)];
const frame: FixtureNode = { id: 'group', kind: 'group', x: 350, y: 0, data: { width: 2_000, height: 300 } };

function nextPlace(nodes: FixtureNode[], edges: string[], sourceNodeIds?: string | string[], view?: Rectangle) {
  const { addNodes, documents, vevaviId, sessionId, ...canvas } = openVevaviGeometry();
  if (nodes.length > 0) addNodes(...nodes);
  for (const id of edges) {
    const [source = '', target = ''] = id.split('→');
    documents.insertEdgeIfMissing({ id, vevaviId, source, target });
  }
  const placement = new VevaviNodePlacementService({ ...canvas, documents });
  if (view) placement.see(sessionId, { visibleBounds: view, zoom: 1 });
  return placement.next(sessionId, sourceNodeIds);
}

it.each<[string, FixtureNode[], string[], string | string[] | undefined, [x: number, y: number]]>([
  ['on an empty canvas', [], [], ['gone'], [170, 140]],
  ['right of everything', [card('a', 0, 0), card('b', -500, 700)], [], undefined, [364, 0]],
  ['below a full row', [card('a', 0, 0), card('b', 396, 0), card('c', 792, 0, 150)], [], undefined, [0, 198]],
  ['in the last row', [card('a', 0, 0), card('b', 900, 0), card('c', 0, 200)], [], undefined, [364, 200]],
  ['right of its source', [a, card('far', 900, 0)], [], 'a', [364, 100]],
  ['level with the middle of its sources', [a, b], [], ['a', 'b', 'a'], [364, 151]],
  ['below what has the same source', [a, card('c', 500, 40, 200)], ['a→c'], ['a'], [500, 288]],
  ['beside a long column with the same source', [a, card('c', 500, 40, 1_000)], ['a→c'], ['a'], [864, 40]],
  [
    'in the last column with the same source',
    [a, card('c', 500, 40, 1_000), card('d', 864, 40)],
    ['a→c', 'a→d'],
    ['a'],
    [864, 188],
  ],
  ['beside what has a further source', [a, b, card('c', 500, 0)], ['a→c', 'b→c'], ['a'], [364, 100]],
  ['beside what has fewer sources', [a, b, card('c', 500, 0)], ['a→c'], ['a', 'b'], [364, 151]],
  ['right of everything when its source is a group', [a, { id: 'group', kind: 'group' }], [], 'group', [364, 100]],
  ['right of a group that is alone', [{ id: 'group', kind: 'group', y: 7 }], [], [], [364, 7]],
  ['clear of a card beside its source', [a, card('c', 450, 100)], [], 'a', [364, 248]],
  ['clear of a group beside its source', [a, frame], [], 'a', [364, 348]],
])('places a new node %s', (_case, nodes, edges, sourceNodeIds, [x, y]) => {
  expect(nextPlace(nodes, edges, sourceNodeIds)).toEqual({ x, y });
});

const row = [card('a', 0, 0), card('b', 364, 0)];

it.each<
  [string, FixtureNode[], string[], view: [x: number, y: number, width: number, height: number], [number, number]]
>([
  ['to the right where that is in sight', [a], [], [0, 0, 700, 500], [364, 100]],
  ['below where the right is out of sight', [a], [], [0, 0, 500, 500], [0, 248]],
  ['to the left where the view ends below, too', [a], [], [-300, 0, 700, 300], [-284, 100]],
  ['above where nothing else is in sight', [a], [], [0, -200, 500, 450], [0, -108]],
  [
    'beside its source where the column of variants leaves the view',
    [a, card('c', 0, 248)],
    ['a→c'],
    [0, 0, 600, 500],
    [364, 100],
  ],
  ['clear of others in sight', [...row, card('c', 0, 148)], [], [0, 0, 700, 500], [364, 150]],
  ['as ever where no side is in sight', [a], [], [0, 0, 400, 240], [364, 100]],
])('places a card made from another one %s', (_case, nodes, edges, [x, y, width, height], place) => {
  const found = nextPlace(nodes, edges, 'a', { x, y, width, height });
  expect([found.x, found.y]).toEqual(place);
});

it('keeps several cards together where the user sees them', () => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(card('a', 0, 0), { ...card('first', 700, 0), data: { width: 100, height: 100 } });
  const placement = new VevaviNodePlacementService(canvas);
  placement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 800, height: 600 }, zoom: 1 });
  const size = { width: 100, height: 100 };
  const isRowInSight = ([left, right]: Point[]) =>
    left!.y === right!.y && left!.x >= 0 && left!.x < right!.x && right!.x + size.width <= 800;

  expect(placement.nextForResults(sessionId, [size, size], { sourceNodeIds: [], firstNodeId: 'first' })).toSatisfy(
    isRowInSight,
  );
  const droppedAtTheEdge = [-80, 70].map((x) => ({ x, y: 300, ...size }));
  expect(placement.clearOfHidden(sessionId, droppedAtTheEdge)).toSatisfy(isRowInSight);
  const droppedInSight = [80, 230].map((x) => ({ x, y: 300, ...size }));
  expect(placement.clearOfHidden(sessionId, droppedInSight)).toEqual(droppedInSight.map(({ x, y }) => ({ x, y })));
});

it('leads the view not far away where it is full', () => {
  const wall = card('wall', 0, 0, 900);
  const view = { x: 0, y: 0, width: 300, height: 300 };
  expect(nextPlace([wall, card('far', 9_000, 0)], [], [], view)).toEqual({ x: -268, y: 300 });
});

it('goes by the measured size of cards', () => {
  const { addNodes, measurements, measured, vevaviId, ...canvas } = openVevaviGeometry();
  addNodes(a);
  measurements.report(vevaviId, [measured('a', 800, 50)]);
  expect(new VevaviNodePlacementService({ ...canvas, measurements }).next(vevaviId)).toEqual({ x: 864, y: 100 });
});

const collapsed = { ...frame, data: { ...frame.data, collapsed: true } };

it.each<[string, FixtureNode[], [x: number, y: number]]>([
  ['stay where they cover nothing', [card('a', 0, 240)], [0, 0]],
  ['go just beside a card that they would hide', [card('a', 250, 90)], [0, -54]],
  ['go just beside a card whose title they would hide', [card('a', 0, 110)], [0, -34]],
  ['stay within an open group', [{ ...frame, x: 0 }], [0, 0]],
  ['do not lie across its frame', [{ ...frame, x: 250, y: 80 }], [0, -64]],
  ['go wholly into one in which they are put', [{ ...frame, x: 100, y: -20 }], [143, 39]],
  [
    'stay in it clear of its members',
    [
      { ...frame, x: -100, y: -100 },
      { ...card('a', 0, 0), groupId: 'group' },
    ],
    [364, 0],
  ],
  ['hide no collapsed group', [{ ...collapsed, x: 0, y: -100 }], [0, 124]],
  ['do not mind the members of a collapsed group', [collapsed, { ...card('a', 0, 0), groupId: 'group' }], [0, 0]],
])('cards that somebody brings %s', (_case, nodes, [x, y]) => {
  const { addNodes, sessionId, ...canvas } = openVevaviGeometry();
  addNodes(...nodes);
  const size = { width: 100, height: 100 };
  const dropped = [
    { x: 0, y: 0, ...size },
    { x: 200, y: 0, ...size },
  ];
  expect(new VevaviNodePlacementService(canvas).clearOfHidden(sessionId, dropped)).toEqual([
    { x, y },
    { x: x + 200, y },
  ]);
});
