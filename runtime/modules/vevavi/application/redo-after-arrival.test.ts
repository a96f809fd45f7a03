/*
 * Checks what undo and redo still offer when a change made through asAgent arrives between the
 * steps of a user. Each test opens a fresh canvas, makes a change directly, and then lets the
 * arrival run inside asAgent. Two tests undo before the arrival and look at redo. The last one
 * undoes after it and compares the nodes and edges with what was read before.
 */
import { expect, it } from 'vitest';
import { openCanvasFolder } from '../../../testing/canvas-folder-fixture.js';

type Canvas = ReturnType<typeof openCanvasFolder>;

/**
 * Both text cards share one group while the draft stays outside it, so a case can fill or remove
 * the draft without touching the group.
 */
function open() {
  const canvas = openCanvasFolder();
  const { services, vevaviId, addText } = canvas;
  const draft = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId });
  const cards = { draft, one: addText('One', 'Words'), two: addText('Two', 'Words') };
  services.vevaviGrouping.createGroup(vevaviId, { title: 'Group', nodeIds: [cards.one, cards.two] });
  return { ...canvas, cards };
}

const write = ({ services, vevaviId }: Canvas, nodeId: string, update: { title?: string; prompt?: string }) =>
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, ...update }] });

/**
 * Both steps get the canvas with its card ids; done runs as it is, arrival only inside asAgent.
 */
type Case = [done: (canvas: ReturnType<typeof open>) => unknown, arrival: (canvas: ReturnType<typeof open>) => unknown];

// Each arrival leaves the undone step nothing valid to return to. In the last case one→two is
// undone and two→one arrives, so redoing would give one→two→one.
it.each<[string, ...Case]>([
  [
    'a prompt of a card that has got its text',
    (canvas) => write(canvas, canvas.cards.draft, { prompt: 'Later' }),
    ({ fillText, cards }) => fillText(cards.draft, 'Here it is'),
  ],
  [
    'a relation of a card that has gone to the trash',
    ({ services, vevaviId, cards }) =>
      services.vevaviRelations.connect(vevaviId, [{ source: cards.one, target: cards.two }]),
    ({ services, vevaviId, cards }) => services.vevaviNodeTrash.remove(vevaviId, [cards.two]),
  ],
  [
    'a relation that would close a circle',
    ({ services, vevaviId, cards }) =>
      services.vevaviRelations.connect(vevaviId, [{ source: cards.one, target: cards.two }]),
    ({ services, vevaviId, cards }) =>
      services.vevaviRelations.connect(vevaviId, [{ source: cards.two, target: cards.one }]),
  ],
])('does not offer to redo %s', (_name, done, arrival) => {
  const canvas = open();
  write(canvas, canvas.cards.draft, { prompt: 'First' });
  done(canvas);
  canvas.undo();
  // Without this check the test would also pass if undo had never offered a redo.
  expect(canvas.read().vevaviHistory.redoAvailable).toBe(true);
  canvas.services.vevaviRevisions.asAgent(() => arrival(canvas));
  expect(canvas.read().vevaviHistory.redoAvailable).toBe(false);
});

it('still redoes what was done to a card after its group has grown for another one', () => {
  const canvas = open();
  const { services, vevaviId, cards, undo, redo, node } = canvas;
  write(canvas, cards.one, { title: 'New name' });
  undo();
  // Far enough out that the group around both cards has to grow. The redo must then bring back the
  // title alone and leave this position as it is.
  const positions = [{ nodeId: cards.two, x: 3_000, y: 2_000 }];
  services.vevaviRevisions.asAgent(() =>
    services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions }),
  );
  redo();
  expect(node(cards.one).data.title).toBe('New name');
  expect(node(cards.two).position).toMatchObject({ x: 3_000, y: 2_000 });
});

it.each<[string, ...Case]>([
  [
    'has taken a card away that was connected since',
    ({ services, vevaviId, cards }) =>
      services.vevaviRelations.connect(vevaviId, [{ source: cards.one, target: cards.draft }]),
    ({ services, vevaviId, cards }) => services.vevaviNodeTrash.remove(vevaviId, [cards.draft]),
  ],
  [
    'has connected cards the other way round since they were parted',
    ({ services, vevaviId, cards }) =>
      services.vevaviRelations.disconnect(vevaviId, [{ source: cards.one, target: cards.two }]),
    ({ services, vevaviId, cards }) =>
      services.vevaviRelations.connect(vevaviId, [{ source: cards.two, target: cards.one }]),
  ],
])('takes back first what was ordered earlier where it %s', async (_name, done, arrival) => {
  const canvas = open();
  const { services, vevaviId, cards, read, undo } = canvas;
  // The second case needs this relation, as its first step is to part these two cards.
  services.vevaviRelations.connect(vevaviId, [{ source: cards.one, target: cards.two }]);
  const orderedAt = new Date().toISOString();
  // ISO times end at milliseconds. Waiting for the next one keeps the user's step from sharing the
  // time of the order, which would leave open which came first.
  await expect.poll(() => new Date().toISOString()).not.toBe(orderedAt);
  done(canvas);
  // Read after the user's step and before the arrival, so equality at the end means that undo took
  // back the arrival and kept that step, though it was the later one ordered.
  const before = read();
  services.vevaviRevisions.asAgent(() => arrival(canvas), orderedAt);
  undo();
  expect([read().nodes, read().edges]).toEqual([before.nodes, before.edges]);
});
