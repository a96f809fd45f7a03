import { describe, expect, it } from 'vitest';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';

const size = { width: 300, height: 200 };

/** Card "a" has been in its place, and another one has come there since. */
function open(leave: 'moved' | 'deleted', recipe?: Record<string, unknown>, place = { x: 0, y: 0 }) {
  const canvas = openVevaviContent();
  const { vevaviId, addNodes, bindFile, nodeRevisions, trash, revisions, node } = canvas;
  addNodes({ id: 'a', data: size });
  if (leave === 'deleted') trash.remove(vevaviId, ['a']);
  else {
    const positions = [{ nodeId: 'a', x: 2_000, y: 0 }];
    new VevaviNodeGeometryMutationService(canvas).move({ sessionOrVevaviId: vevaviId, positions });
  }
  addNodes({ id: 'result', ...place, data: size });
  bindFile('result', 'result.png', 'A picture');
  nodeRevisions.record(vevaviId, 'result', { origin: 'agent', availability: 'workspace', recipe });
  const look = () => canvas.stored().nodes.map(({ id, position, data }) => ({ id, ...position, layer: data.layer }));
  return {
    ...canvas,
    look,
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
    step('undo');
    expect(look()).toEqual(after);
  });

  it.each([
    ['what cost nothing, since undo takes that back', { provider: 'local' }, { x: 0, y: 0 }],
    ['a result that covers little of it', { externalExecutionId: 'order' }, { x: 200, y: 0 }],
  ])('lies exactly there beside %s', (_name, recipe, place) => {
    const { card, step } = open('moved', recipe, place);
    step('undo');
    expect(card().position).toEqual({ x: 0, y: 0 });
    expect(card().data.layer).toBeUndefined();
  });
});
