/*
 * Checks where undo and redo put card "a" when a result came to its old place after it had left.
 * `open` builds that state in a fixed order: the card is placed and leaves, then the result
 * arrives with a file and a recorded revision. The tests then step through the history and compare
 * places and layers, which depend on the recipe, the overlap and whether the result was already
 * there.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';

const size = { width: 300, height: 200 };

/** Card "a" has been in its place, and another one has come there since. */
function open(leave: 'moved' | 'deleted', recipe?: Record<string, unknown>, place = { x: 0, y: 0 }) {
  const canvas = openVevaviContent();
  const { vevaviId, addNodes, bindFile, nodeRevisions, trash, revisions, node } = canvas;
  const geometry = new VevaviNodeGeometryMutationService(canvas);
  const move = (x: number, y: number) =>
    geometry.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: 'a', x, y }] });
  addNodes({ id: 'a', data: size });
  if (leave === 'deleted') trash.remove(vevaviId, ['a']);
  else move(2_000, 0);
  addNodes({ id: 'result', ...place, data: size });
  bindFile('result', 'result.png', 'A picture');
  // Only `Date` is faked, starting at the canvas clock, so timers run as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: canvas.clock.now() });
  onTestFinished(() => void vi.useRealTimers());
  nodeRevisions.record(vevaviId, 'result', { origin: 'agent', availability: 'workspace', recipe });
  // `layer` is undefined for a card without one, and `toEqual` ignores that, so expectations may
  // leave it out.
  const look = () => canvas.stored().nodes.map(({ id, position, data }) => ({ id, ...position, layer: data.layer }));
  return {
    ...canvas,
    look,
    move,
    card: () => node('a'),
    step: (way: 'undo' | 'redo') => revisions.restoreLatest(vevaviId, way),
  };
}

describe('a card that undo brings back to where a result lies by now', () => {
  it.each(['moved', 'deleted'] as const)('is seen, as is the result, when it was %s', (leave) => {
    const { look, step, shown, stored } = open(leave, { externalExecutionId: 'order' });
    const before = look();
    step('undo');
    const after = look();
    expect(after).toEqual([
      { id: 'a', x: 48, y: 48, layer: 1 },
      { id: 'result', x: 0, y: 0 },
    ]);
    expect(shown().nodes[0]).toEqual(stored().nodes[0]);
    step('redo');
    expect(look()).toEqual(before);
    // A second undo has to land on 48, 48 again, not a further step away.
    step('undo');
    expect(look()).toEqual(after);
  });

  it('lies exactly there upon a result that was there before', () => {
    const { look, move, step } = open('moved', { externalExecutionId: 'order' });
    // The result already lies at 0, 0 here, so this overlap is the user's own and both redo and
    // undo must keep it.
    move(4, 3);
    step('undo');
    step('redo');
    expect(look()[0]).toMatchObject({ x: 4, y: 3 });
    move(900, 0);
    step('undo');
    expect(look()[0]).toMatchObject({ x: 4, y: 3 });
  });

  it.each([
    ['what cost nothing, since undo takes that back', { provider: 'local' }, { x: 0, y: 0 }],
    ['a result that covers little of it', { externalExecutionId: 'order' }, { x: 200, y: 0 }],
  ])('lies exactly there beside %s', (_name, recipe, place) => {
    // At x 200 the result covers 100 of the card's 300 pixels in width; the local one covers it
    // entirely.
    const { card, step } = open('moved', recipe, place);
    step('undo');
    expect(card().position).toEqual({ x: 0, y: 0 });
    expect(card().data.layer).toBeUndefined();
  });
});
