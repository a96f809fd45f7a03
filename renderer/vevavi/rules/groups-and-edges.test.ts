// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { collapsedGroupProxyEdges } from './collapsed-group-proxy-edges.js';
import { effectiveSelection } from './effective-selection.js';
import { upstreamGenerationDrafts } from './generation-nodes.js';
import {
  absoluteNodePositions,
  type DraggedNode,
  groupAssignmentIndex,
  groupAssignments,
  groupDropTarget,
  nodeMoveCommand,
} from './group-assignment.js';
import { connectableTargetNodes, referenceNodes, withGroupMembers } from './reference-nodes.js';

/**
 * Leaving out the position, or passing undefined to get at `groupId`, puts the card at the origin.
 */
const card = (id: string, position: Point = { x: 0, y: 0 }, groupId?: string) => sampleNode({ id, position, groupId });
const group = (id: string, position: Point, collapsed = false) =>
  sampleNode({ id, kind: 'group', position, data: { title: id, items: undefined, collapsed } });
/**
 * The id is the two ends joined, so A to B is `AB`, and naming the same pair twice gives two edges
 * with one id.
 */
const edge = (source: string, target: string): VevaviEdge => ({ id: `${source}${target}`, source, target });
const ids = (nodes: VevaviNode[]) => nodes.map(({ id }) => id);

// A and C are hidden in G. Their edges to B share direction and ends once G stands in for them, so
// AB and CB become one that keeps both ids. BA runs the other way and stays separate, and AC, with
// both ends inside, is dropped.
test('edges into a collapsed group are drawn to the group and merged', () => {
  const nodes = [group('G', { x: 0, y: 0 }, true), card('A', undefined, 'G'), card('C', undefined, 'G'), card('B')];
  expect(collapsedGroupProxyEdges(nodes, [edge('A', 'B'), edge('A', 'C'), edge('C', 'B'), edge('B', 'A')])).toEqual([
    { id: 'group-proxy:G:B', source: 'G', target: 'B', proxy: true, originalEdgeIds: ['AB', 'CB'] },
    { id: 'group-proxy:B:G', source: 'B', target: 'G', proxy: true, originalEdgeIds: ['BA'] },
  ]);
  // With the group open, the same edge keeps its own id and ends and is not marked as a proxy.
  const open = [group('G', { x: 0, y: 0 }), ...nodes.slice(1)];
  expect(collapsedGroupProxyEdges(open, [edge('A', 'B')])).toEqual([
    { id: 'AB', source: 'A', target: 'B', proxy: false, originalEdgeIds: ['AB'] },
  ]);
});

/**
 * `below` lies at the origin, so the place of `member` within its group and its place on the
 * canvas are the same numbers.
 */
const canvas = [
  group('below', { x: 0, y: 0 }),
  group('above', { x: 300, y: 0 }),
  group('closed', { x: 0, y: 500 }, true),
  card('free', { x: 2000, y: 2000 }),
  card('member', { x: 40, y: 60 }, 'below'),
];

/**
 * The fixed size puts the middle at x + 100 and y + 50, which is the point to work out when
 * reading the cases.
 */
const dragged = (id: string, x: number, y: number): DraggedNode => ({
  id,
  position: { x, y },
  measured: { width: 200, height: 100 },
});

// Undefined means that the drop changes no group, and a result without `groupId` means that the
// card leaves its own. At x = -90 the middle is at 10, inside `below`. At x = -110 it is at -10,
// just left of it.
test.each([
  ['into the group in which its middle lies', dragged('free', -90, -40), { nodeId: 'free', groupId: 'below' }],
  ['beside that', dragged('free', -110, -40), undefined],
  ['into the upper of two groups', dragged('free', 310, 160), { groupId: 'above' }],
  ['not into a collapsed group', dragged('free', -50, 500), undefined],
  ['out of its group', dragged('member', 900, 900), { nodeId: 'member' }],
  ['within its group', dragged('member', 9, 160), undefined],
  ['no group into a group', dragged('above', 0, 0), undefined],
] satisfies [string, DraggedNode, object | undefined][])('a drop %s', (_name, node, expected) => {
  const assignment = groupDropTarget(groupAssignmentIndex(canvas), node);
  if (expected) expect(assignment).toMatchObject(expected);
  else expect(assignment).toBeUndefined();
});

// Along x, `inner` spans 400 to 800, `outer` 0 to 1000 and `beside` 700 to 1300, so each overlaps
// another and the group a card already has must decide in the shared parts.
test('a card stays in its group, also where another one lies, until it is taken into that or out of its own', () => {
  const sized = (id: string, x: number, width: number) => {
    const { data, ...node } = group(id, { x, y: 0 });
    return { ...node, data: { ...data, width, height: 500 } };
  };
  const nodes = [
    sized('inner', 400, 400),
    sized('outer', 0, 1_000),
    sized('beside', 700, 600),
    card('a', { x: 450, y: 100 }, 'inner'),
    card('b', { x: 50, y: 100 }, 'outer'),
    card('c', { x: 800, y: 100 }, 'outer'),
  ];
  const index = groupAssignmentIndex(nodes);
  // `inner` comes first in the nodes but lies wholly within `outer`, so it has to be listed after
  // it.
  expect(index.targets.map(({ id }) => id)).toEqual(['outer', 'inner', 'beside']);
  const positions = new Map(nodes.map(({ id, position, groupId }) => [id, { position, groupId }]));
  /** Where a card comes that is moved to the right. */
  const groupAfter = (id: string, by: number) => {
    const { position, groupId } = positions.get(id)!;
    // Nodes are stored here with places on the canvas, while a dragged member is given relative to
    // its group: `a` moved by -200 is at 450 - 200 - 400 = -150.
    const x = position.x + by - positions.get(groupId!)!.position.x;
    const drop = groupDropTarget(index, dragged(id, x, position.y));
    // No drop keeps the old group. A drop without a group must come out as undefined, so falling
    // back with `??` would hide that the card has left.
    return drop ? drop.groupId : groupId;
  };
  // Moved by -200, `a` spans 250 to 450 and still touches `inner`, but its middle at 350 lies only
  // in `outer`, which takes it.
  expect([groupAfter('a', 12), groupAfter('a', -200), groupAfter('a', 5_000)]).toEqual(['inner', 'outer', undefined]);
  expect([groupAfter('b', 12), groupAfter('b', 300)]).toEqual(['outer', 'inner']);
  // Moved by 12, the middle of `c` is at 912, in both `outer` and `beside`, and it stays. Moved by
  // 300 it is at 1200, past the end of `outer`.
  expect([groupAfter('c', 12), groupAfter('c', 300)]).toEqual(['outer', 'beside']);
});

test('a card that has grown out of its group stays there until it is taken away', () => {
  const index = groupAssignmentIndex([canvas[0]!, card('member', { x: 40, y: -80 }, 'below')]);
  // Staying needs only contact, not the middle: at y = -99 the card reaches down to 1 and still
  // touches the group, at -101 it ends at -1 and leaves.
  expect([-70, -99, -101].map((y) => groupDropTarget(index, dragged('member', 40, y)))).toEqual([
    undefined,
    undefined,
    { nodeId: 'member' },
  ]);
});

test('a group that is dragged too keeps its members and takes in no other card', () => {
  // The second argument names what is being dragged. Without `below` in it, the middle of `free`
  // at (100, 50) would put that card into the group.
  const index = groupAssignmentIndex(canvas, [canvas[0]!, canvas[3]!]);
  expect(groupDropTarget(index, dragged('free', 0, 0))).toBeUndefined();
  expect(groupDropTarget(index, dragged('member', 900, 900))).toBeUndefined();
});

test('of several dragged cards, each goes into a group by its own middle, and all stay in theirs while they touch it', () => {
  const neighbour = card('neighbour', { x: 250, y: 60 }, 'below');
  const index = groupAssignmentIndex([canvas[0]!, ...canvas.slice(2), neighbour]);
  const free = [dragged('free', 100, 0), dragged('next', 360, 0)];
  // Both indexes leave out `above`, so that `below` is the only open group that can take a card in
  // or lose one.
  const withNext = groupAssignmentIndex([...canvas.slice(0, 1), ...canvas.slice(2), card('next')]);
  expect(groupAssignments(withNext, free)).toEqual([{ nodeId: 'free', groupId: 'below' }]);
  const moved = (by: number) => [dragged('member', 40 + by, 60), dragged('neighbour', 250 + by, 60)];
  // Moved by 80, `member` spans 120 to 320 and `neighbour` 330 to 530. Together they both stay,
  // while `neighbour` moved just as far alone leaves. At 180 it leaves even in company, and
  // `member` stays.
  expect(groupAssignments(index, moved(80))).toEqual([]);
  expect(groupAssignments(index, [moved(80)[1]!])).toEqual([{ nodeId: 'neighbour' }]);
  expect(groupAssignments(index, moved(180))).toEqual([{ nodeId: 'neighbour' }]);
});

test('a drag sends where cards lie on the canvas, and which of them change their group', () => {
  const positions = absoluteNodePositions(canvas, [
    { id: 'member', position: { x: 300, y: 10.5 } },
    { id: 'free', position: { x: 5, y: 200_000 } },
  ]);
  expect(positions).toEqual([
    { nodeId: 'member', x: 300, y: 10.5 },
    { nodeId: 'free', x: 5, y: 200_000 },
  ]);
  const assignments = [{ nodeId: 'member' }, { nodeId: 'free', groupId: 'above' }];
  // The first position becomes the main node and the rest go into `others`. Leaving a group is
  // sent as an explicit null, and 200,000 is cut to 100,000 only here, not when the positions are
  // worked out.
  expect(nodeMoveCommand({ sessionId: 's', positions, assignments })).toEqual({
    type: 'vevavi.group.dropNode',
    sessionId: 's',
    nodeId: 'member',
    position: { x: 300, y: 10.5 },
    groupId: null,
    others: [{ nodeId: 'free', x: 5, y: 100_000, groupId: 'above' }],
  });

  const withGroup = [
    { id: 'below', position: { x: 7, y: 7 } },
    { id: 'member', position: { x: 40, y: 60 } },
  ];
  // A member that is dragged along with its group is not sent, since the group's own move carries
  // it.
  expect(absoluteNodePositions(canvas, withGroup)).toEqual([{ nodeId: 'below', x: 7, y: 7 }]);
  const shifted = canvas.map((node) => (node.id === 'below' ? { ...node, position: { x: 100, y: 50 } } : node));
  // The group's place is added to the member's: 100 + 40 = 140 and 50 + 60 = 110.
  expect(absoluteNodePositions(shifted, withGroup.slice(1))).toEqual([{ nodeId: 'member', x: 140, y: 110 }]);
});

test('references never close a circle', () => {
  const nodes = [
    ...['A', 'B', 'C', 'D'].map((id) => card(id)),
    group('G', { x: 0, y: 0 }),
    sampleNode({ id: 'O', kind: 'operation' }),
  ];
  const edges = [edge('A', 'B'), edge('B', 'C'), edge('A', 'B'), edge('B', 'B'), edge('gone', 'B')];
  // The doubled edge counts once, the edge from B to itself is ignored, and `gone` has no node and
  // drops out.
  const references = referenceNodes('B', nodes, edges);
  expect(ids(references)).toEqual(['A']);
  // B itself and C, which B leads to, would close a circle, and A is a source already. G and O
  // hold no content, which leaves D.
  expect(ids(connectableTargetNodes({ nodeId: 'B', nodes, edges, referenceNodes: references }))).toEqual(['D']);
});

test('groups stand for their members, and a card for the selection that it belongs to', () => {
  // `below` is replaced by `member`, which is also named directly and still appears once.
  expect(withGroupMembers(['free', 'below', 'member'], canvas)).toEqual(['free', 'member']);
  expect(effectiveSelection('a', ['b', 'a', 'b'])).toEqual(['b', 'a']);
  // A card outside the selection stands alone, so acting on it leaves the selected ones untouched.
  expect(effectiveSelection('a', ['b', 'c'])).toEqual(['a']);
  expect(effectiveSelection('a', ['a', 'a'])).toEqual(['a']);
});

test('a card waits for pictures that are still to be generated', () => {
  const draft = (id: string, requestedKind: 'image' | 'text') =>
    sampleNode({ id, data: { title: id, draft: { requestedKind } } });
  const nodes = [draft('picture', 'image'), draft('text', 'text'), card('done'), card('target')];
  const edges = ['picture', 'text', 'done'].map((id) => edge(id, 'target'));
  // `text` is a draft too, but not for a picture, and `done` has no draft, so neither holds the
  // target up.
  expect(ids(upstreamGenerationDrafts('target', nodes, edges))).toEqual(['picture']);
});
