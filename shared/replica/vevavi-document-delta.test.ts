/*
 * Pins down what `applyVevaviDocumentDelta` makes of a canvas: which deltas it passes over or
 * refuses, what changes do to nodes, trash, edges and count, and how a whole replacement is
 * checked. Most cases start from one shared `canvas` at revision 4, hand changes to `apply`, and
 * compare the `outline` or single members of the result. A call that wrote into that canvas would
 * disturb the cases after it. Identity is tested besides content, because unchanged parts have to
 * stay the same objects.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { ActiveVevavi, VevaviEdge, VevaviNode } from '../contracts/vevavi.js';
import type { VevaviChange } from '../contracts/vevavi-document.js';
import { applyVevaviDocumentDelta, VevaviDocumentDeltaGapError } from './vevavi-document-delta.js';

/**
 * `more` is spread last and replaces whole members: a `data` given there drops the default title.
 */
const node = (id: string, kind: VevaviNode['kind'] = 'artifact', more: Partial<VevaviNode> = {}): VevaviNode => ({
  id,
  kind,
  position: { x: 0, y: 0 },
  data: { title: id },
  ...more,
});
const edge = (source: string, target: string): VevaviEdge => ({ id: `${source}-${target}`, source, target });
const trashedAt = '2026-01-02T00:00:00.000Z';
const ids = (entries: readonly { id: string }[]) => entries.map(({ id }) => id).join(' ');

/** Nodes a, b, c and a group; d in the trash; a leads to b, b to c. */
const canvas = {
  id: 'canvas',
  title: 'Canvas',
  documentRevision: 4,
  nodeCount: 3,
  nodes: [node('group', 'group'), node('a'), node('b'), node('c')],
  trash: [node('d', 'artifact', { trashedAt })],
  edges: [edge('a', 'b'), edge('b', 'c')],
  vevaviView: { background: 'dots' },
  vevaviHistory: { undoAvailable: false, redoAvailable: false, entries: [] },
} as unknown as ActiveVevavi;

/**
 * Wraps the changes into a delta that fits `before`, for the shared canvas from revision 4 to 5.
 * The revision checks thus pass, and what a case shows comes from its changes alone.
 */
function apply(changes: VevaviChange[], before = canvas): ActiveVevavi {
  const { id: vevaviId, documentRevision: fromRevision } = before;
  return applyVevaviDocumentDelta(before, { vevaviId, fromRevision, toRevision: fromRevision + 1, changes })!;
}

/** The canvas in one line: nodes | trash | edges | content nodes. */
const outline = (after: ActiveVevavi) =>
  [ids(after.nodes), ids(after.trash), ids(after.edges), after.nodeCount].join(' | ');

describe('the stream of a canvas', () => {
  // Looping over these `changes` would throw a TypeError, so a case that passes shows that id and
  // revisions alone decided.
  const delta = (fromRevision: number, toRevision: number, vevaviId = 'canvas') => ({
    vevaviId,
    fromRevision,
    toRevision,
    changes: undefined as never, // must not even be read
  });

  it('gives the same canvas back for a delta that is known or for another canvas', () => {
    expect(applyVevaviDocumentDelta(canvas, delta(3, 4))).toBe(canvas);
    // The id is compared first: a step from 4 to 9 would be refused for this canvas, but does not
    // matter when it is meant for another.
    expect(applyVevaviDocumentDelta(canvas, delta(4, 9, 'other'))).toBe(canvas);
    expect(applyVevaviDocumentDelta(undefined, delta(4, 5))).toBeUndefined();
  });

  it('names a gap', () => {
    const gap = new VevaviDocumentDeltaGapError(4, 5);
    expect(gap).toMatchObject({ name: 'VevaviDocumentDeltaGapError', expectedRevision: 4, receivedRevision: 5 });
    expect(gap.message).toBe('Vevavi delta revision gap: expected 4, received 5');
    expect(() => applyVevaviDocumentDelta(canvas, delta(5, 6))).toThrow(gap);
  });

  // The first pair skips a revision. The other two go up by one, but from a negative number and
  // from a fraction, and are refused all the same.
  it.each([
    [4, 6],
    [-1, 0],
    [0.5, 1.5],
  ])('refuses the step from %d to %d', (from, to) => {
    const message = 'Vevavi document delta revision must advance by exactly one';
    expect(() => applyVevaviDocumentDelta(canvas, delta(from, to))).toThrow(new Error(message));
  });
});

describe('changes of a canvas', () => {
  // The outline before each row is `group a b c | d | a-b b-c | 3`, as the group is listed but not
  // counted. The operation d is not added, yet leaves the trash. Trashed nodes follow in canvas
  // order, not in that of the ids: `c a x` gives `d a c`, and the unknown x is ignored. A node
  // that returns without `beforeNodeId` goes to the end, as b does in the last row.
  it.each<[string, VevaviChange[], string]>([
    ['adds a node', [{ type: 'node.upsert', node: node('e') }], 'group a b c e | d | a-b b-c | 4'],
    ['adds a group uncounted', [{ type: 'node.upsert', node: node('g', 'group') }], 'group a b c g | d | a-b b-c | 3'],
    ['adds no operation', [{ type: 'node.upsert', node: node('d', 'operation') }], 'group a b c |  | a-b b-c | 3'],
    ['brings a node back from the trash', [{ type: 'node.upsert', node: node('d') }], 'group a b c d |  | a-b b-c | 4'],
    [
      'puts nodes that come back where they stood',
      [
        { type: 'node.upsert', node: node('d'), beforeNodeId: 'b' },
        { type: 'node.upsert', node: node('e'), beforeNodeId: 'b' },
        { type: 'node.upsert', node: node('f'), beforeNodeId: 'x' },
      ],
      'group a d e b c f |  | a-b b-c | 6',
    ],
    ['trashes nodes', [{ type: 'nodes.trashed', nodeIds: ['c', 'a', 'x'], trashedAt }], 'group b | d a c |  | 1'],
    [
      'keeps groups out of the trash',
      [{ type: 'nodes.trashed', nodeIds: ['group'], trashedAt }],
      'a b c | d | a-b b-c | 3',
    ],
    ['removes nodes for good', [{ type: 'nodes.removed', nodeIds: ['a', 'd', 'group'] }], 'b c |  | b-c | 2'],
    ['connects nodes', [{ type: 'edge.upsert', edge: edge('a', 'c') }], 'group a b c | d | a-b b-c a-c | 3'],
    ['confirms a relation', [{ type: 'edge.upsert', edge: edge('a', 'b') }], 'group a b c | d | a-b b-c | 3'],
    ['removes relations', [{ type: 'edges.removed', edgeIds: ['a-b', 'x'] }], 'group a b c | d | b-c | 3'],
    [
      'drops a relation that leads nowhere, but waits for its node until the end',
      [
        { type: 'edge.upsert', edge: edge('a', 'd') },
        { type: 'edge.upsert', edge: edge('a', 'e') },
        { type: 'node.upsert', node: node('e') },
      ],
      'group a b c e | d | a-b b-c a-e | 4',
    ],
    [
      'forgets the relations of a node that was away in between',
      [
        { type: 'nodes.trashed', nodeIds: ['b'], trashedAt },
        { type: 'node.upsert', node: node('b') },
      ],
      'group a c b | d |  | 3',
    ],
  ])('%s', (_, changes, expected) => {
    // Loose edges go only after the last change of a delta: a-e stays because e still arrives,
    // while a-d goes because d is only in the trash.
    expect(outline(apply(changes))).toBe(expected);
  });

  it('keeps what is in the trash in sight, but nobody can save it from there', () => {
    const item = { id: 'i', name: 'a.png', kind: 'image', previewUrl: '/a' } as const;
    const data = { title: 'a', items: [{ ...item, exportToken: 'token', downloadable: true as const }] };
    const before = apply([{ type: 'node.upsert', node: node('e', 'artifact', { data }) }]);
    const { trash } = apply([{ type: 'nodes.trashed', nodeIds: ['e'], trashedAt }], before);
    expect(trash.at(-1)?.data.items).toEqual([item]);
  });

  // Node a gets a width without a height, and so no size. For b the patch lies over `dataSize`:
  // `data.height` becomes 9 while `size.height` stays 200. Node c is told what it has already, and
  // x does not exist.
  it('moves, resizes and patches a node and leaves all others the same objects', () => {
    const after = apply([
      { nodeId: 'a', x: 5, y: 6, width: 7 },
      {
        nodeId: 'b',
        x: 1,
        y: 2,
        width: 300,
        height: 200,
        dataSize: { width: 300, height: 200 },
        dataPatch: { set: { height: 9 } },
      },
      { nodeId: 'c', x: 0, y: 0, dataPatch: { set: { title: 'c' } } },
      { nodeId: 'x', x: 1, y: 1 },
    ]);
    expect(after.nodes[1]).toEqual(node('a', 'artifact', { position: { x: 5, y: 6 } }));
    expect(after.nodes[2]).toEqual({
      ...node('b'),
      position: { x: 1, y: 2 },
      size: { width: 300, height: 200 },
      data: { title: 'b', width: 300, height: 9 },
    });
    expect(after.nodes[0]).toBe(canvas.nodes[0]);
    expect(after.nodes[3]).toBe(canvas.nodes[3]);
    // When no node differs, even the list is the old one.
    expect(apply([{ nodeId: 'a', x: 0, y: 0 }]).nodes).toBe(canvas.nodes);
    expect(after.nodes[1]!.data).toBe(canvas.nodes[1]!.data);
    expect(after.trash).toBe(canvas.trash);
    expect(after.edges).toBe(canvas.edges);
  });

  it('replaces a node where it stands', () => {
    const after = apply([{ type: 'node.upsert', node: node('a', 'artifact', { groupId: 'group' }) }]);
    expect(outline(after)).toBe(outline(canvas));
    expect(after.nodes[1]!.groupId).toBe('group');
  });

  it('never counts below zero, and counts itself where no number came', () => {
    const changes: VevaviChange[] = [{ type: 'nodes.removed', nodeIds: ['a', 'b'] }];
    // Two content nodes leave a count of 1, which would give -1.
    expect(apply(changes, { ...canvas, nodeCount: 1 }).nodeCount).toBe(0);
    // Without a number the three content nodes are counted before the removal: 3 - 2 = 1.
    expect(apply(changes, { ...canvas, nodeCount: undefined as never }).nodeCount).toBe(1);
  });

  it('drops relations that led nowhere from the start', () => {
    const loose = { ...canvas, edges: [edge('a', 'x'), edge('a', 'b')] };
    // A mere move, yet the edges are checked, because this list did not come out of an earlier
    // delta.
    expect(ids(apply([{ nodeId: 'a', x: 1, y: 1 }], loose).edges)).toBe('a-b');
  });

  it.each<[string, VevaviChange]>([
    [
      'Vevavi node.upsert must not contain a trashed Node',
      { type: 'node.upsert', node: node('a', 'artifact', { trashedAt }) },
    ],
    [
      'Vevavi Edge identity is bound to a different relation',
      { type: 'edge.upsert', edge: { ...edge('a', 'b'), target: 'c' } },
    ],
    [
      'Vevavi History replacement is invalid',
      { type: 'history.replaced', vevaviHistory: { undoAvailable: true } as never },
    ],
    ['Vevavi document change is unknown: node.painted', { type: 'node.painted' } as never],
  ])('refuses with "%s"', (message, change) => {
    // A valid move comes first, so the draft has already changed when the second change is
    // refused.
    expect(() => apply([{ nodeId: 'a', x: 9, y: 9 }, change])).toThrow(new Error(message));
  });
});

describe('a replaced document', () => {
  // A valid replacement: the count is 1 because g is a group, the edge ends at active nodes, and
  // only the trashed node has `trashedAt`. The refused cases below overwrite one member of it.
  const document = {
    type: 'document.replaced' as const,
    nodes: [node('a'), node('g', 'group')],
    trash: [node('b', 'artifact', { trashedAt })],
    edges: [edge('a', 'g')],
    nodeCount: 1,
    vevaviView: { background: 'plain' as const },
    vevaviHistory: { undoAvailable: true, redoAvailable: false, entries: [] },
  };

  it('takes the place of everything', () => {
    const { type, ...members } = document;
    // `type` belongs to the change, not to the canvas. `id` and `title` stay those of the old
    // canvas, as a replacement brings none.
    expect(apply([document])).toEqual({ ...canvas, ...members, documentRevision: 5 });
  });

  // The first check that fails names the error: `trash: [node('a')]` lacks `trashedAt` too, but
  // its repeated id is found earlier. The edge a-b fails because b lies in the trash.
  it.each<[string, Partial<typeof document>]>([
    ['nodeCount is invalid', { nodeCount: -1 }],
    ['contains duplicate Node identities', { trash: [node('a')] }],
    ['active and Trash state is invalid', { trash: [node('b')] }],
    ['active and Trash state is invalid', { nodes: [node('a', 'artifact', { trashedAt })] }],
    ['nodeCount does not match its content', { nodeCount: 2 }],
    ['Edge identity or endpoint is invalid', { edges: [edge('a', 'b')] }],
    ['Edge identity or endpoint is invalid', { edges: [edge('a', 'g'), edge('a', 'g')] }],
  ])('is refused when its %s', (message, change) => {
    expect(() => apply([{ ...document, ...change }])).toThrow(new Error(`Vevavi document replacement ${message}`));
  });
});

it('ends the same whether changes come in one delta or one by one', async () => {
  // Few ids, so that random changes often meet at the same node. Among them are d, which starts in
  // the trash, and e, which starts nowhere.
  const id = fc.constantFrom('a', 'b', 'c', 'd', 'e', 'group');
  const nodeIds = fc.uniqueArray(id, { maxLength: 3 });
  // Edge upserts are left out because there the two ways may differ: an edge to a node that
  // follows in the same delta is kept, but one by one it is dropped at the end of its own delta.
  const change = fc.oneof(
    id.map((of): VevaviChange => ({ type: 'node.upsert', node: node(of, of === 'group' ? 'group' : 'artifact') })),
    nodeIds.map((of): VevaviChange => ({ type: 'nodes.trashed', nodeIds: of, trashedAt })),
    nodeIds.map((of): VevaviChange => ({ type: 'nodes.removed', nodeIds: of })),
    fc.record({ nodeId: id, x: fc.integer(), y: fc.integer() }),
  );
  const untouched = structuredClone(canvas);
  await fc.assert(
    fc.property(fc.array(change, { maxLength: 12 }), (changes) => {
      const oneByOne = changes.reduce((before, next) => apply([next], before), canvas);
      // The revisions differ by design: three changes end at 7 one by one, but at 5 in one delta.
      expect({ ...apply(changes), documentRevision: 0 }).toEqual({ ...oneByOne, documentRevision: 0 });
    }),
  );
  expect(canvas).toEqual(untouched);
});
