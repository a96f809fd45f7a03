/*
 * Exercises the canvas logic on plain objects, with no graph view mounted: comparing data,
 * reconciling cards, drawing edges, telling what the agent did, reading preferences and choosing
 * painted cards. Cards come from two makers, projected for the shape that the graph view takes and
 * sampleNode for the stored one. Several tests feed the result of one call into the next, so the
 * order within them matters. Where toBe compares cards, edges or lists, the very same object has
 * to come back, not merely an equal one.
 */
import { expect, test } from 'vitest';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import type { FlowControl, ProjectedNode } from '../context/projected-node.js';
import { withGeometryChanges } from '../rules/geometry-changes.js';
import { agentWorkSince, nothingSeen, type SeenVevavi } from './agent-work.js';
import { deepEqualIgnoringFunctions } from './deep-equal.js';
import { drawnEdges } from './drawn-edges.js';
import { isFarView, isPainted, withPaintedCards } from './far/far-view.js';
import { patientControl } from './patient-control.js';
import { reconcileNodes } from './reconcile-nodes.js';
import { vevaviPreferencesSanitizer } from './use-vevavi-preferences.js';
import { enlargement, titleSizes } from './zoom-steps.js';

/**
 * The change is spread last and replaces whole fields: a new data object drops the default title
 * unless it brings its own.
 */
const projected = (id: string, change: Partial<ProjectedNode> = {}): ProjectedNode => ({
  id,
  type: 'creative',
  position: { x: 0, y: 0 },
  data: { title: id },
  ...change,
});

// A function equals any other function and even a missing key, but not a number. A key that holds
// undefined still differs from a missing one, and NaN equals itself, which === would deny.
test.each([
  [{ a: [1, { b: 2 }] }, { a: [1, { b: 2 }] }, true],
  [{ run: () => 1 }, { run: () => 2 }, true],
  [{ run: () => 1 }, {}, true],
  [{ run: () => 1 }, { run: 1 }, false],
  [{ a: undefined }, {}, false],
  [{ a: undefined }, { b: undefined }, false],
  [[1, 2], [1], false],
  [[], {}, false],
  [null, {}, false],
  [Number.NaN, Number.NaN, true],
])('%o and %o hold the same data: %s', (one, other, same) => {
  expect(deepEqualIgnoringFunctions(one, other)).toBe(same);
  // Asked the other way round too: a comparison that walked only the keys of its first argument
  // would take [1] for the same as [1, 2].
  expect(deepEqualIgnoringFunctions(other, one)).toBe(same);
});

test('a user who moves the view while the canvas opens is not taken back', async () => {
  const moves: string[] = [];
  // push returns the new length, so each move resolves to true, as a move that was carried out.
  const move = (name: string) => async () => moves.push(name) > 0;
  const firstView = Promise.resolve().then(() => void moves.push('first view'));
  const moving = { zoomIn: move('closer'), zoomOut: move('away'), fitView: move('to a card') };
  const control = patientControl(moving as unknown as FlowControl, firstView);
  // Both moves are asked for before the first view is noted, because its callback runs only as a
  // microtask. Without waiting, the list would begin with a card.
  await Promise.all([control.fitView(), control.zoomIn()]);
  expect(moves).toEqual(['first view', 'to a card', 'closer']);
});

test('a card keeps its object, and with it what the view has measured, until the projection changes it', () => {
  const measured = { width: 200, height: 100 };
  const shown = [projected('a', { measured }), projected('b', { measured })];
  // The projection brings new objects without measured, and still the shown list itself must come
  // back.
  expect(reconcileNodes([projected('a'), projected('b')], shown)).toBe(shown);
  const [a, b] = reconcileNodes([projected('a'), projected('b', { data: { title: 'Renamed' } })], shown);
  expect(a).toBe(shown[0]);
  // Only the title is new; measured is carried over from the shown card, since the projection has
  // none.
  expect(b).toEqual(projected('b', { measured, data: { title: 'Renamed' } }));
});

test('a card that was dragged since the last projection goes back to where that has it', () => {
  const projectedNodes = [projected('a'), projected('b')];
  const nodes = reconcileNodes(projectedNodes, []);
  const dragged = nodes.with(0, { ...projected('a'), position: { x: 50, y: 50 } });
  // The third argument holds what the last call was given and what it returned. The projection is
  // the same object here, so a shortcut on that alone would leave the card at 50, 50.
  expect(reconcileNodes(projectedNodes, dragged, { projectedNodes, nodes })).toEqual(nodes);
});

test('a card stays under the hand that drags it, and takes the rest of the change', () => {
  // The dragging flag makes the difference: the projected 9, 9 is ignored while the title is
  // taken.
  const dragged = projected('a', { position: { x: 50, y: 50 }, dragging: true });
  const [next] = reconcileNodes([projected('a', { position: { x: 9, y: 9 }, data: { title: 'Renamed' } })], [dragged]);
  expect(next).toMatchObject({ position: { x: 50, y: 50 }, data: { title: 'Renamed' } });
});

test('members go along with a group that was moved and not yet stored', () => {
  const nodes = [
    sampleNode({ id: 'group', kind: 'group', position: { x: 100, y: 100 } }),
    sampleNode({ id: 'member', groupId: 'group', position: { x: 140, y: 160 } }),
    sampleNode({ id: 'other' }),
  ];
  expect(withGeometryChanges(nodes, new Map())).toBe(nodes);
  // Only the group has an entry. It travels by 200 - 100 = 100 and 90 - 100 = -10, so the member
  // goes from 140, 160 to 240, 150.
  const moved = withGeometryChanges(nodes, new Map([['group', { position: { x: 200, y: 90 } }]]));
  expect(moved.map(({ position }) => position)).toEqual([
    { x: 200, y: 90 },
    { x: 240, y: 150 },
    { x: 0, y: 0 },
  ]);
  expect(moved[2]).toBe(nodes[2]);
});

test('a new selection changes only the edges at its cards', () => {
  const edge = (id: string, source: string, target: string) => ({
    id,
    source,
    target,
    proxy: false,
    originalEdgeIds: [id],
  });
  const edges = [edge('1', 'a', 'b'), edge('2', 'b', 'c')];
  const before = drawnEdges(edges, [], []);
  expect(drawnEdges(edges, [], [], { previous: before })).toBe(before);
  // Card a is an end of edge 1 only, so edge 2 has to keep its object.
  const after = drawnEdges(edges, ['a'], [], { previous: before });
  expect(after[0]?.className).toBe('vevavi-edge--flowing');
  expect(after[1]).toBe(before[1]);
  // A group that covers cards has b and c.
  const levels = new Map([
    ['b', 4],
    ['c', 4],
  ]);
  // Edge 1 has a level at one end only and stays at 0; edge 2 has 4 at both ends and is raised to
  // it.
  expect(drawnEdges(edges, [], [], { levels }).map(({ zIndex }) => zIndex)).toEqual([0, 4]);
});

test('only what happens while the agent is at work is its doing', () => {
  const [old, moved] = [sampleNode({ id: 'old' }), sampleNode({ id: 'old', position: { x: 9, y: 9 } })];
  const written = sampleNode({ id: 'old', data: { title: 'old', description: 'new' } });
  const made = sampleNode({ id: 'made' });
  // Leaving out runId stands for an agent that is not at work.
  const look = (seen: SeenVevavi, nodes: VevaviNode[], runId?: string, sessionId = 's') =>
    agentWorkSince(seen, { sessionId, runId, nodes, activeAgentNodeIds: ['old'] });
  const opened = look(nothingSeen, [old], 'run');
  // The first look only sets what later ones are compared with. Most looks below start again from
  // opened.seen, so they do not build on each other.
  expect(opened.work).toBeUndefined();
  expect(look(opened.seen, [old, made], 'run').work).toMatchObject({ added: ['made'] });
  const filled = { ...old, data: { ...old.data, items: [{ id: 'fox' }] } } as typeof old;
  expect(look(opened.seen, [filled], 'run').work).toMatchObject({ filled: ['old'] });
  const revisions = [{ id: 'r2', origin: 'external' }];
  const edited = { ...filled, file: { vevaviRelativePath: 'old.png', currentRevisionId: 'r2', revisions } };
  // The same items are there, but the current revision has an external origin, so the card does
  // not count as filled.
  expect(look(opened.seen, [edited as VevaviNode], 'run').work).toMatchObject({ filled: [] });
  const atCard = { sessionId: 's', runId: 'run', isAtCard: true, nodes: [filled], activeAgentNodeIds: [] };
  expect(agentWorkSince(opened.seen, atCard).work).toMatchObject({ filled: [] });
  expect(look(opened.seen, [moved], 'run').work).toMatchObject({ arranged: ['old'], rewritten: [] });
  expect(look(opened.seen, [written, made], 'run').work).toMatchObject({ rewritten: ['old'], hasRemoved: false });
  expect(look(opened.seen, [made], 'run').work).toMatchObject({ hasRemoved: true, isNewTask: false });
  const answered = look(opened.seen, [old]);
  expect(look(answered.seen, [old, made]).work).toBeUndefined();
  // A run id that follows a look without a run begins a new task; the same run going on does not.
  expect(look(answered.seen, [old], 'next').work).toMatchObject({ isNewTask: true });
  // In another conversation everything was there before.
  expect(look(opened.seen, [old, made], 'run', 'other').work).toBeUndefined();
});

test('what others wrote into the stored preferences is read as far as it makes sense', () => {
  const read = vevaviPreferencesSanitizer;
  const plain = { background: 'dots', minimapOpen: false, navigatorOpen: false };
  expect([read(null), read([1]), read({ '': {}, ['x'.repeat(201)]: {}, a: 1 })]).toEqual([{}, {}, {}]);
  // A value that makes no sense falls back to its default while the entry stays: 'grid' becomes
  // dots, and the string 'true' becomes false.
  expect(
    read({ a: { background: 'grid', minimapOpen: 'true' }, b: { background: 'lines', minimapOpen: true } }),
  ).toEqual({ a: plain, b: { ...plain, background: 'lines', minimapOpen: true } });
  const many = Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`id-${index}`, {}]));
  expect(Object.keys(read(many))).toHaveLength(500);
});

test('titles and handles grow against the zoom, not without end, and the names of groups never jump', () => {
  // The factor is 1 / zoom up to a limit: 0.5 gives 2, while 0.05 would give 20 and is held at 5.
  expect([1, 0.5, 0.05, 3].map((zoom) => Number(enlargement(zoom).toFixed(2)))).toEqual([1, 2, 5, 0.33]);
  // Zooms from 0.30 to 0.99 in steps of 0.01, each times the title size: how large the name is on
  // the screen.
  const seen = Array.from({ length: 70 }, (_, index) => (30 + index) / 100).map(
    (zoom) => titleSizes(zoom).group * zoom,
  );
  // slice(1) shifts the list by one, so seen[index] is the size one step before.
  for (const [index, size] of seen.slice(1).entries()) expect(Math.abs(size - seen[index]!)).toBeLessThan(0.05);
  expect(Math.min(...seen)).toBeGreaterThan(0.8);
});

test('from far away cards are painted, except those that the user is busy with and what lies on them', () => {
  // The answer for 200 cards depends on the state before: near stays near and far stays far, so
  // the view does not flicker around one limit.
  expect([isFarView(261, false), isFarView(200, false), isFarView(200, true), isFarView(180, true)]).toEqual([
    true,
    false,
    true,
    false,
  ]);
  const nodes = [
    projected('group', { data: { title: '', kind: 'group' } }),
    projected('selected', { selected: true }),
    projected('below', { measured: { width: 50, height: 50 } }),
    projected('pointed', { measured: { width: 100, height: 100 } }),
    projected('title', { position: { x: 90, y: 90 }, measured: { width: 50, height: 20 } }),
    projected('tucked away', { hidden: true }),
    projected('in view before the rush'),
    projected('other'),
  ];
  const drawn = new Set(['in view before the rush']);
  const shown = withPaintedCards(nodes, drawn, 'pointed');
  // The title overlaps the pointed card from 90 to 100 and comes later in the list, so it stays an
  // element. The card named below overlaps too but comes earlier, and is painted.
  expect(shown.filter(isPainted).map(({ id }) => id)).toEqual(['below', 'other']);
  // The same objects again, or the graph view would take every card for a new one.
  expect(withPaintedCards(nodes, drawn, 'pointed')).toEqual(shown);
  // Only this line checks identity; the comparison above would also pass with copies.
  expect(withPaintedCards(nodes, drawn, 'pointed').at(-1)).toBe(shown.at(-1));
});
