/*
 * Checks the two layouts by dependency and the refinement, first on small canvases with places
 * worked out by hand, then on random ones. The helpers at the top build nodes and edges and reduce
 * a result to its places. The random part asks for what must hold on any canvas: cards at least 24
 * apart, no influence from the order of the edges, and no card off the plane. It also compares the
 * refinement with a slow, plain version of the same rules at the end.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import { isWithinVevavi, positionWithinVevavi } from '../domain/vevavi-position.js';
import {
  computeCompactVevaviLayout,
  computeVevaviLayout,
  type VevaviLayoutOptions,
  type VevaviLayoutResult,
} from './vevavi-layout.js';
import { refineVevaviLayout } from './vevavi-layout-refinement.js';
import { resolveVevaviNodeSize } from './vevavi-node-size.js';

/**
 * Only an instruction gets a size here, 300 by 160, and most of the expected numbers build on it.
 * The size of other kinds is left to resolveVevaviNodeSize; a source comes out as 280 by 58.
 */
const node = (
  id: string,
  x: number,
  y: number,
  kind: VevaviNodeKind = 'instruction',
  groupId?: string,
): VevaviNode => ({
  id,
  kind,
  position: { x, y },
  ...(groupId && { groupId }),
  data: { title: '', ...(kind === 'instruction' && { width: 300, height: 160 }) },
});
const edge = (source: string, target: string) => ({ id: `${source}>${target}`, source, target });
/**
 * Keyed by id, so a comparison of places says nothing about the order of the positions.
 */
const places = ({ positions }: VevaviLayoutResult) =>
  Object.fromEntries(positions.map(({ nodeId, x, y }) => [nodeId, [x, y]]));
const nothing = { positions: [], selectedNodeIds: [], componentCount: 0, bounds: { x: 0, y: 0, width: 0, height: 0 } };

describe('the layout by dependency', () => {
  // d stands above the others and has no edge, so it forms a part of its own and comes first. The
  // edge from c to elsewhere names no node and must change nothing.
  const nodes = [node('a', 0, 500), node('b', 400, 500), node('c', 800, 500), node('d', 0, 0)];
  const chain = [edge('a', 'b'), edge('b', 'c'), edge('c', 'elsewhere')];

  it('puts layers beside one another and parts below one another', () => {
    // Columns are 300 + 180 = 480 apart, and the second part begins at 160 + 180 = 340. The
    // compact gaps below make that 300 + 96 = 396 and 160 + 128 = 288.
    const layout = computeVevaviLayout({ nodes, edges: chain });
    expect(layout).toEqual({
      positions: [
        { nodeId: 'd', x: 0, y: 0 },
        { nodeId: 'a', x: 0, y: 340 },
        { nodeId: 'b', x: 480, y: 340 },
        { nodeId: 'c', x: 960, y: 340 },
      ],
      selectedNodeIds: ['a', 'b', 'c', 'd'],
      componentCount: 2,
      bounds: { x: 0, y: 0, width: 1_260, height: 500 },
    });
    expect(places(computeCompactVevaviLayout({ nodes, edges: chain }))).toEqual({
      d: [0, 0],
      a: [0, 288],
      b: [396, 288],
      c: [792, 288],
    });
  });

  it('puts many parts into rows, and leaves them there', () => {
    // Single notes are 300 + 128 = 428 apart in a row. The part of a and b follows note 6 in the
    // last row, with b at 428 + 300 + 96 = 824.
    const notes = Array.from({ length: 7 }, (_, index) => node(`note ${index}`, 0, 200 * index));
    const many = [...notes, node('a', 0, 1_400), node('b', 400, 1_400)];
    const layout = computeCompactVevaviLayout({ nodes: many, edges: [edge('a', 'b')] });
    expect(layout.positions.map(({ nodeId, x, y }) => [nodeId, x, y])).toEqual([
      ['note 0', 0, 0],
      ['note 1', 428, 0],
      ['note 2', 856, 0],
      ['note 3', 0, 288],
      ['note 4', 428, 288],
      ['note 5', 856, 288],
      ['note 6', 0, 576],
      ['a', 428, 576],
      ['b', 824, 576],
    ]);
    // A second run from the new places must change nothing. In the last row all cards have the
    // same y, and by id a would come before note 6, so their earlier places have to count too.
    const placed = layout.positions.map(({ nodeId, x, y }) => node(nodeId, x, y));
    expect(computeCompactVevaviLayout({ nodes: placed, edges: [edge('a', 'b')] }).positions).toEqual(layout.positions);
  });

  it('puts cards from one row below one another in its order', () => {
    // The ids run against the row on purpose: sorted by id, x would be on top. Cards of one layer
    // with equal y follow their x instead, 160 + 72 = 232 apart.
    const row = [node('source', 0, 0), node('z', 400, 0), node('y', 800, 0), node('x', 1_200, 0)];
    const edges = ['z', 'y', 'x'].map((id) => edge('source', id));
    expect(places(computeVevaviLayout({ nodes: row, edges }))).toMatchObject({
      z: [480, 0],
      y: [480, 232],
      x: [480, 464],
    });
  });

  it('can run from top to bottom', () => {
    const options = { direction: 'vertical' } as const;
    // Now the parts stand side by side. All of a to d except b and c begin at x 0, so the id puts
    // the part of a before d, which lands at 300 + 180 = 480.
    expect(places(computeVevaviLayout({ nodes, edges: chain, options }))).toEqual({
      a: [0, 0],
      b: [0, 340],
      c: [0, 680],
      d: [480, 0],
    });
  });

  it.each<[string, VevaviLayoutOptions, number, number]>([
    ['at least 24', { columnGap: 10, componentGap: -1 }, 324, 184],
    ['at most 600', { columnGap: 1_000, componentGap: 1_000 }, 900, 760],
    ['a number', { columnGap: '50' as never, componentGap: Number.NaN }, 480, 340],
  ])('keeps a gap that is %s', (_, options, x, y) => {
    // The place of b shows both gaps at once: x is 300 plus the column gap, and y is 160 plus the
    // component gap, because d lies above. A string or NaN falls back to the default of 180.
    expect(places(computeVevaviLayout({ nodes, edges: chain, options })).b).toEqual([x, y]);
  });

  it('gives the nodes of a cycle one layer, and others that of the longest way to them', () => {
    // a and b lead to each other and share the first layer, where b is on top because of its
    // smaller y. The edge from c to itself must not push c any further.
    const ring = [node('a', 0, 9), node('b', 0, 0), node('c', 0, 0)];
    const edges = [edge('a', 'b'), edge('b', 'a'), edge('a', 'c'), edge('c', 'c')];
    expect(places(computeVevaviLayout({ nodes: ring, edges }))).toEqual({ b: [0, 0], a: [0, 232], c: [480, 0] });

    // d can be reached from a directly, but the way through b or c is longer, so it stands in the
    // third layer at 2 * 480. c comes above b because its y is 5 and not 9.
    const diamond = [node('a', 0, 0), node('b', 0, 9), node('c', 0, 5), node('d', 0, 0)];
    const sides = [edge('a', 'd'), edge('a', 'b'), edge('a', 'c'), edge('b', 'd'), edge('c', 'd')];
    expect(places(computeVevaviLayout({ nodes: diamond, edges: sides }))).toEqual({
      a: [0, 0],
      c: [480, 0],
      b: [480, 232],
      d: [960, 0],
    });
  });

  it.each([
    [10, 0],
    [12, 24],
    [-12, 0],
    [-13, -24],
  ])('puts the corner of the compact layout onto the grid: %d to %d', (from, to) => {
    // Half a cell rounds up: 12 / 24 is 0.5 and gives 24, while -12 / 24 is -0.5 and gives 0. The
    // y of 5 goes to 0 in each case.
    const { positions, bounds } = computeCompactVevaviLayout({ nodes: [node('a', from, 5)], edges: [] });
    expect(positions).toEqual([{ nodeId: 'a', x: to, y: 0 }]);
    expect(bounds).toEqual({ x: to, y: 0, width: 300, height: 160 });
  });

  describe('places', () => {
    const grouped = [
      node('g', 0, 0, 'group'),
      node('a', 0, 0, 'source', 'g'),
      node('b', 0, 0, 'source'),
      node('run', 0, 0, 'operation'),
      node('c', 0, 0, 'source'),
    ];
    // a and b are joined only through run, so an operation has to count as a link. The edge from g
    // to c joins nothing, because groups are left out before the parts are found.
    const edges = [edge('a', 'run'), edge('run', 'b'), edge('g', 'c')];

    it.each<[VevaviLayoutOptions | undefined, string[]]>([
      [undefined, ['a', 'b', 'run', 'c']],
      [{ scope: 'all', nodeIds: ['a'] }, ['a', 'b', 'run', 'c']],
      [{ scope: 'nodes', nodeIds: ['c', 'g', 'x'] }, ['a', 'c']],
      [{ scope: 'connected', nodeIds: ['b'] }, ['a', 'b', 'run']],
      [{ scope: 'connected', nodeIds: ['x'] }, []],
      [{ scope: 'nodes' }, []],
    ])('with %j %j', (options, selected) => {
      // The ids come back in document order, whatever order they were asked for. The group g
      // stands for its member a, the unknown x is ignored, and the scope all pays no heed to
      // nodeIds.
      expect(computeVevaviLayout({ nodes: grouped, edges, options }).selectedNodeIds).toEqual(selected);
    });

    it('nothing when nothing is selected', () => {
      const input = { nodes: grouped, edges, options: { scope: 'nodes' } } as const;
      expect([computeVevaviLayout(input), computeCompactVevaviLayout(input), refineVevaviLayout(input)]).toEqual([
        nothing,
        nothing,
        nothing,
      ]);
    });
  });

  it('copes with a chain of thousands', () => {
    // The chain is a single part with 5,000 layers, deep enough to be a risk for a recursive
    // search.
    const ids = Array.from({ length: 5_000 }, (_, at) => `n${at}`);
    const long = { nodes: ids.map((id) => node(id, 0, 0)), edges: ids.slice(1).map((id, at) => edge(ids[at]!, id)) };
    // Columns are 480 apart and rows 340. 5,000 cards at 209 to a row need 24 rows, and the gap
    // after the last column and the last row is taken off.
    const { positions, bounds } = computeVevaviLayout(long);
    // 209 begin on the canvas; the others follow in rows below.
    expect(bounds).toEqual({ x: 0, y: 0, width: 209 * 480 - 180, height: 24 * 340 - 180 });
    // Index 209 is the first card of the second row.
    expect(positions[209]).toEqual({ nodeId: 'n209', x: 0, y: 340 });
  });
});

describe('refinement', () => {
  const alone = { ...nothing, componentCount: 1 };

  it('puts a card onto the grid', () => {
    expect(refineVevaviLayout({ nodes: [node('a', 13, 37, 'source')], edges: [] })).toEqual({
      ...alone,
      positions: [{ nodeId: 'a', x: 24, y: 48 }],
      selectedNodeIds: ['a'],
      bounds: { x: 24, y: 48, width: 280, height: 58 },
    });
  });

  it.each<[string, VevaviNode[], VevaviLayoutOptions, Record<string, number[]>]>([
    [
      'past one that was placed before',
      [node('b', 0, 0, 'source'), node('a', 0, 0, 'source')],
      {},
      { a: [0, 0], b: [0, -82] },
    ],
    [
      'past one that stays',
      [node('b', 0, 0, 'source'), node('a', 0, 0, 'source')],
      { scope: 'nodes', nodeIds: ['a'] },
      { a: [0, -82] },
    ],
    [
      'off the grid',
      [node('a', 13, 37, 'source'), node('b', 100, 48, 'source')],
      { scope: 'nodes', nodeIds: ['a'] },
      { a: [24, -34] },
    ],
    [
      'not past groups and operations',
      [node('a', 0, 0), node('g', 0, 0, 'group'), node('run', 0, 0, 'operation')],
      {},
      { a: [0, 0] },
    ],
    [
      'with its group',
      [node('a', 1, 1, 'source', 'g'), node('g', 0, 0, 'group')],
      { scope: 'nodes', nodeIds: ['g'] },
      { a: [0, 0] },
    ],
  ])('moves a card %s', (_, nodes, options, expected) => {
    // A source is 58 high, so one pushed up from a card at y 0 ends at 0 - 24 - 58 = -82, and from
    // one at 48 at -34. Pushing is not followed by another snap, so these places may be off the
    // grid.
    expect(places(refineVevaviLayout({ nodes, edges: [], options }))).toEqual(expected);
  });
});

describe('any canvas', () => {
  // A narrow range compared with the card sizes, so that collisions are common.
  const coordinate = fc.integer({ min: -600, max: 600 });
  const card = fc.record({
    x: coordinate,
    y: coordinate,
    width: fc.integer({ min: 180, max: 1_500 }),
    height: fc.integer({ min: 96, max: 400 }),
    kind: fc.constantFrom<VevaviNodeKind>('instruction', 'source', 'operation', 'artifact'),
  });
  // There may be fewer than 14 cards, so edges and selected ids can name nodes that do not exist.
  // Edges can also repeat or lead back to their own node. Where selected is null, no scope is set
  // and all nodes take part.
  const canvas = fc
    .record({
      cards: fc.array(card, { maxLength: 14 }),
      pairs: fc.array(fc.tuple(fc.nat(13), fc.nat(13)), { maxLength: 20 }),
      direction: fc.constantFrom('horizontal', 'vertical'),
      selected: fc.option(fc.subarray(Array.from({ length: 14 }, (_, at) => `n${at}`))),
    })
    .map(({ cards, pairs, direction, selected }) => ({
      nodes: cards.map(({ x, y, width, height, kind }, at) => ({
        ...node(`n${at}`, x, y, kind),
        data: { title: '', width, height },
      })),
      edges: pairs.map(([source, target]) => edge(`n${source}`, `n${target}`)),
      options: { direction, ...(selected && { scope: 'nodes', nodeIds: selected }) } as VevaviLayoutOptions,
    }));
  type Canvas = typeof canvas extends fc.Arbitrary<infer T> ? T : never;

  /** Where the cards stand after the layout. */
  const cardsAfter = ({ nodes }: Canvas, { positions }: VevaviLayoutResult) =>
    positions.map(({ nodeId, x, y }) => ({ x, y, ...resolveVevaviNodeSize(nodes.find(({ id }) => id === nodeId)!) }));
  // The largest of the four distances from side to side. It is negative only if the cards overlap
  // on both axes; at x 0 and x 324 in one row, two cards 300 wide have a gap of 24.
  const gapBetween = (one: Rectangle, other: Rectangle) =>
    Math.max(
      other.x - one.x - one.width,
      one.x - other.x - other.width,
      other.y - one.y - one.height,
      one.y - other.y - other.height,
    );
  // With fewer than two cards there is no pair, Math.min gives Infinity, and the check passes.
  const smallestGap = (cards: Rectangle[]) =>
    Math.min(...cards.flatMap((one, at) => cards.slice(at + 1).map((other) => gapBetween(one, other))));

  it('is laid out without a card on another, whatever the order of its edges', async () => {
    await fc.assert(
      fc.property(canvas, (given) => {
        for (const layOut of [computeVevaviLayout, computeCompactVevaviLayout, refineVevaviLayout]) {
          const result = layOut(given);
          expect(smallestGap(cardsAfter(given, result))).toBeGreaterThanOrEqual(24);
          // The whole result is compared, including the order of the positions and the count of
          // parts.
          expect(layOut({ ...given, edges: given.edges.toReversed() })).toEqual(result);
        }
      }),
    );
  });

  it('stays on its plane, in the last corner too', async () => {
    const corner = 99_700;
    await fc.assert(
      fc.property(canvas, fc.constantFrom(-corner, corner), fc.constantFrom(-corner, corner), (given, right, down) => {
        // Moves the random canvas to one of the four corners. positionWithinVevavi keeps the
        // starting positions valid, so that only the layout can put a card outside.
        const nodes = given.nodes.map((node) => {
          const { x, y } = node.position;
          return { ...node, position: positionWithinVevavi({ x: x + right, y: y + down }) };
        });
        for (const layOut of [computeVevaviLayout, computeCompactVevaviLayout, refineVevaviLayout]) {
          const cards = cardsAfter(given, layOut({ ...given, nodes }));
          // Comparing the list with an empty one shows the offending cards when the test fails.
          expect(cards.filter((card) => !isWithinVevavi(card))).toEqual([]);
          expect(smallestGap(cards)).toBeGreaterThanOrEqual(24);
        }
      }),
    );
  });

  it('is refined exactly as by comparing every card with every other', async () => {
    await fc.assert(
      fc.property(canvas, (given) => {
        expect(places(refineVevaviLayout(given))).toEqual(refineByComparingAll(given));
      }),
      { numRuns: 300 },
    );
  });

  function refineByComparingAll({ nodes, options }: Canvas): Record<string, number[]> {
    const isVertical = options.direction === 'vertical';
    const rectangle = ({ id, position, ...rest }: VevaviNode) => ({
      id,
      ...position,
      ...resolveVevaviNodeSize({ id, ...rest }),
    });
    // Operations are left out as in the refinement; groups need no filter, since the canvas does
    // not produce them.
    const cards = nodes.filter(({ kind }) => kind !== 'operation').map(rectangle);
    const isSelected = ({ id }: { id: string }) => options.scope !== 'nodes' || options.nodeIds!.includes(id);
    // The cards that stay come first and the placed ones are added in turn, the order in which the
    // refinement enters them. Where several collide, the first in this list does the pushing, so
    // the order matters.
    const others: Rectangle[] = cards.filter((card) => !isSelected(card));
    const result: Record<string, number[]> = {};
    for (const card of cards.filter(isSelected).sort((a, b) => a.y - b.y || a.x - b.x || (a.id < b.id ? -1 : 1))) {
      // Adding 0 turns -0 into 0, which toEqual tells apart: Math.round(-0.5) * 24 is -0.
      let at: Rectangle = { ...card, x: Math.round(card.x / 24) * 24 + 0, y: Math.round(card.y / 24) * 24 + 0 };
      const blocking = () => others.find((other) => gapBetween(at, other) < 24);
      // Makes all the moves one by one, with no shortcut for circles, and so checks the one in the
      // refinement.
      for (let moves = 0; moves < 4 * nodes.length; moves += 1) {
        const other = blocking();
        if (!other) break;
        // These rectangles have no gap around them, so the 24 is added to each way here.
        const ways: (Point & { preferred: boolean })[] = [
          { x: other.x - at.width - 24, y: at.y, preferred: isVertical },
          { x: other.x + other.width + 24, y: at.y, preferred: isVertical },
          { x: at.x, y: other.y - at.height - 24, preferred: !isVertical },
          { x: at.x, y: other.y + other.height + 24, preferred: !isVertical },
        ];
        const far = (way: Point) => Math.abs(way.x - at.x) + Math.abs(way.y - at.y);
        // The same ties as in the refinement: the shorter way, then the preferred axis, then the
        // smaller x and y.
        ways.sort((a, b) => far(a) - far(b) || +b.preferred - +a.preferred || a.x - b.x || a.y - b.y);
        at = { ...at, x: ways[0]!.x, y: ways[0]!.y };
      }
      if (blocking()) {
        // Reached only when something still blocks, so others is not empty and Math.max gives a
        // finite number.
        if (isVertical) at.x = Math.max(...others.map((other) => other.x + other.width)) + 24;
        else at.y = Math.max(...others.map((other) => other.y + other.height)) + 24;
      }
      others.push(at);
      result[card.id] = [at.x, at.y];
    }
    return result;
  }
});
