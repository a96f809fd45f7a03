/*
 * Walks a canvas through random changes and checks after each that pages were told what is stored,
 * that frames kept their size unless the change may draw them, and that groups count their members
 * rightly. Steps are pairs of a name from `changes` and a `Choice` of plain numbers, which the
 * helpers at the end turn into nodes that exist at that moment. After the walk, each card is moved
 * away and back to see that it ends up in a group that lies around it.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';
import { groupBounds, openGroups } from '../layout/vevavi-group-frames.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';

type Canvas = ReturnType<typeof openVevaviGeometry>;

/** Numbers choose the nodes: the same choice means another node when the canvas differs, but always one that is there. */
interface Choice {
  node: number;
  other: number;
  x: number;
  y: number;
}

/**
 * A change has to cope with whatever canvas it meets, and does nothing when it finds no fitting
 * node. One that may alter the size of a frame must also be named in `drawing`.
 */
const changes: Record<string, (canvas: Canvas, choice: Choice) => void> = {
  add: ({ addCard, documents, vevaviId }, { x, y }) => addCard(`card ${documents.countNodes(vevaviId)} ${x}`, x, y),
  group: (canvas, { node, other }) => {
    const free = cards(canvas).filter(({ groupId }) => !groupId);
    if (free.length === 0) return;
    // Both picks can meet: with 3 free cards, 4 and 1 both choose the second one. No group is made
    // then.
    const nodeIds = [pick(free, node).id, pick(free, other).id];
    if (nodeIds[0] !== nodeIds[1]) canvas.groups.createGroup(canvas.vevaviId, { title: 'Group', nodeIds });
  },
  move: (canvas, { node, x, y }) => void canvas.move([pick(all(canvas), node).id, x, y]),
  resize: (canvas, { node, x, y }) => {
    // Negative numbers count as positive ones, so sizes run from 200 × 100 to 1,700 × 1,600.
    const size = { width: 200 + Math.abs(x), height: 100 + Math.abs(y) };
    canvas.geometry.resize({ sessionOrVevaviId: canvas.vevaviId, nodeId: pick(all(canvas), node).id, ...size });
  },
  measure: (canvas, { node, x, y }) => {
    // From 24 to 1,524, which stays within what the service accepts; otherwise the report would
    // throw and end the walk.
    const measured = canvas.measured(pick(cards(canvas), node).id, 24 + Math.abs(x), 24 + Math.abs(y));
    canvas.measurements.report(canvas.vevaviId, [measured]);
  },
  drop: (canvas, { node, other, x, y }) => {
    // Not wrapped round as in `pick`: a number past the last group gives undefined, so that drops
    // without a group occur too.
    const groupId = groupsOf(canvas)[other]?.id;
    canvas.groups.dropNode(canvas.vevaviId, { nodeId: pick(cards(canvas), node).id, groupId, position: { x, y } });
  },
  collapse: (canvas, { node, other }) => {
    const groupId = groupsOf(canvas)[node]?.id;
    // Even numbers fold and odd ones unfold, whether or not the group is already so.
    if (groupId) canvas.groups.setCollapsed(canvas.vevaviId, [{ groupId, collapsed: other % 2 === 0 }]);
  },
  undo: ({ revisions, vevaviId }) => void revisions.restoreLatest(vevaviId, 'undo'),
};

it('keeps pages up to date, frames as they were drawn and cards in the groups where they lie, whatever is done', async () => {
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
      // Taken before the change, to compare with afterwards.
      const frames = framesOf(canvas);
      changes[name]!(canvas, choice);
      expect(canvas.shown()).toEqual(canvas.stored());
      if (!drawing.has(name)) expect(framesOf(canvas)).toEqual(frames);
      for (const { id, data } of groupsOf(canvas)) {
        expect(data.groupMemberCount).toBe(cards(canvas).filter(({ groupId }) => groupId === id).length);
      }
    }
    // The list is read once, before anything is moved, so `x` and `y` are still the places from
    // the walk when a card is brought back.
    for (const { id, x, y } of cards(canvas)) {
      // One that has grown out of its group stays there as long as it touches that.
      canvas.move([id, -50_000, y]);
      canvas.move([id, x, y]);
      expectWhereItLies(canvas, id);
    }
  });
  await fc.assert(walk, { numRuns: 40 });
}, 60_000);

/** The changes that draw frames, or give back earlier ones. */
const drawing = new Set(['group', 'resize', 'undo']);

/**
 * Leaves out the place, since moving a group changes that without drawing its frame anew.
 */
const framesOf = (canvas: Canvas) => groupsOf(canvas).map(({ id, data }) => [id, data.width, data.height]);

function expectWhereItLies(canvas: Canvas, nodeId: string): void {
  const card = cards(canvas).find(({ id }) => id === nodeId)!;
  const groups = openGroups(all(canvas));
  // A card whose group is not among the open ones is not held to the rule.
  if (card.groupId && !groups.some(({ id }) => id === card.groupId)) return;
  // Takes the measured size if one counts, so the test judges by the same size that pages have
  // drawn.
  const size = resolveVevaviNodeSize(card, canvas.measurements.sizesFor(canvas.vevaviId, [card]));
  const around = groups.filter((group) => liesInFrame({ x: card.x, y: card.y, ...size }, groupBounds(group)));
  const groupIds = around.map(({ id }) => id);
  // Where groups overlap, any of those around the card will do. Where there are none, the card
  // must have no group: the list is then just undefined.
  expect(groupIds.length > 0 ? groupIds : [undefined]).toContain(card.groupId);
}

const all = ({ documents, vevaviId }: Canvas) => documents.listActiveDocumentNodes(vevaviId);
const cards = (canvas: Canvas) => all(canvas).filter(({ kind }) => kind !== 'group');
const groupsOf = (canvas: Canvas) => all(canvas).filter(({ kind }) => kind === 'group');
/**
 * Wraps round, so 5 among 3 nodes gives the third. An empty list gives undefined in spite of the
 * type, which is why `group` looks at the number of free cards first.
 */
const pick = <Node>(nodes: readonly Node[], at: number): Node => nodes[at % nodes.length]!;
