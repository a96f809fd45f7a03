import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';

type Canvas = ReturnType<typeof openVevaviGeometry>;

/** Numbers choose the nodes: the same choice means another node when the canvas differs, but always one that is there. */
interface Choice {
  node: number;
  other: number;
  x: number;
  y: number;
}

const changes: Record<string, (canvas: Canvas, choice: Choice) => void> = {
  add: ({ addCard, documents, vevaviId }, { x, y }) => addCard(`card ${documents.countNodes(vevaviId)} ${x}`, x, y),
  group: (canvas, { node, other }) => {
    const free = cards(canvas).filter(({ groupId }) => !groupId);
    if (free.length === 0) return;
    const nodeIds = [pick(free, node).id, pick(free, other).id];
    if (nodeIds[0] !== nodeIds[1]) canvas.groups.createGroup(canvas.vevaviId, { title: 'Group', nodeIds });
  },
  move: (canvas, { node, x, y }) => void canvas.move([pick(all(canvas), node).id, x, y]),
  resize: (canvas, { node, x, y }) => {
    const size = { width: 200 + Math.abs(x), height: 100 + Math.abs(y) };
    canvas.geometry.resize({ sessionOrVevaviId: canvas.vevaviId, nodeId: pick(all(canvas), node).id, ...size });
  },
  measure: (canvas, { node, x, y }) => {
    const measured = canvas.measured(pick(cards(canvas), node).id, 24 + Math.abs(x), 24 + Math.abs(y));
    canvas.measurements.report(canvas.vevaviId, [measured]);
  },
  drop: (canvas, { node, other, x, y }) => {
    const groupId = groupsOf(canvas)[other]?.id;
    canvas.groups.dropNode(canvas.vevaviId, { nodeId: pick(cards(canvas), node).id, groupId, position: { x, y } });
  },
  collapse: (canvas, { node, other }) => {
    const groupId = groupsOf(canvas)[node]?.id;
    if (groupId) canvas.groups.setCollapsed(canvas.vevaviId, [{ groupId, collapsed: other % 2 === 0 }]);
  },
  undo: ({ revisions, vevaviId }) => void revisions.restoreLatest(vevaviId, 'undo'),
};

it('keeps pages up to date and members inside their frames, whatever is done', async () => {
  const choice = fc.record({
    node: fc.nat(5),
    other: fc.nat(5),
    x: fc.integer({ min: -600, max: 1_500 }),
    y: fc.integer({ min: -600, max: 1_500 }),
  });
  const steps = fc.array(fc.tuple(fc.constantFrom(...Object.keys(changes)), choice), { maxLength: 25 });
  const walk = fc.property(steps, (steps) => {
    const canvas = openVevaviGeometry();
    canvas.addCard('first', 0, 0);
    for (const [name, choice] of steps) {
      changes[name]!(canvas, choice);
      expect(canvas.shown()).toEqual(canvas.stored());
    }
    canvas.move(['first', 2_000, 2_000]);
    for (const group of groupsOf(canvas)) expectAroundMembers(canvas, group.id);
  });
  await fc.assert(walk, { numRuns: 40 });
}, 60_000);

function expectAroundMembers(canvas: Canvas, groupId: string): void {
  const [left, top, width, height] = canvas.frameOf(groupId) as [number, number, number, number];
  const members = cards(canvas).filter((card) => card.groupId === groupId);
  const sizes = canvas.measurements.sizesFor(canvas.vevaviId, members);
  for (const member of members) {
    const size = resolveVevaviNodeSize(member, sizes);
    expect(member.x - left).toBeGreaterThanOrEqual(0);
    expect(member.y - top).toBeGreaterThanOrEqual(0);
    expect(left + width - member.x - size.width).toBeGreaterThanOrEqual(0);
    expect(top + height - member.y - size.height).toBeGreaterThanOrEqual(0);
  }
}

const all = ({ documents, vevaviId }: Canvas) => documents.listActiveDocumentNodes(vevaviId);
const cards = (canvas: Canvas) => all(canvas).filter(({ kind }) => kind !== 'group');
const groupsOf = (canvas: Canvas) => all(canvas).filter(({ kind }) => kind === 'group');
const pick = <Node>(nodes: readonly Node[], at: number): Node => nodes[at % nodes.length]!;
