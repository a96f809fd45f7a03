/*
 * Checks when the canvas view moves for the agent and when it stays put, with plain numbers
 * instead of a drawn canvas. Each test puts rectangles into a fake flow, sets a viewport and reads
 * it back afterwards. Tests of the follower call `begin` first, because it records the cards, the
 * viewport and the zoom that a later `show` compares with. The rectangles are shared with the fake
 * flow, so adding or deleting one between two calls stands for what happens on the canvas.
 */
import { expect, test } from 'vitest';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { FlowControl } from '../context/projected-node.js';
import type { AgentWork } from './agent-work.js';
import { AgentWorkView } from './agent-work-view.js';
import { bringIntoView, cardsInView } from './fit-cards.js';

/**
 * With `querySelector` finding nothing, no form or menu counts as open. Otherwise `show` would not
 * follow the agent at all.
 */
const stage = { clientWidth: 1_000, clientHeight: 800, querySelector: () => null } as unknown as HTMLElement;
const at = (x: number, y: number, width = 200, height = 100): Rectangle => ({ x, y, width, height });

/** A view of these cards that is moved without drawing anything. */
function viewOf(cards: Record<string, Rectangle>) {
  let viewport = { x: 0, y: 0, zoom: 1 };
  // Needs at least one card: the minimum and maximum of an empty list are infinite.
  const boundsOf = (nodes: (string | { id: string })[]) => {
    const all = nodes.map((node) => cards[typeof node === 'string' ? node : node.id]!);
    const [x, y] = [Math.min(...all.map((card) => card.x)), Math.min(...all.map((card) => card.y))];
    const right = Math.max(...all.map((card) => card.x + card.width));
    const bottom = Math.max(...all.map((card) => card.y + card.height));
    return at(x, y, right - x, bottom - y);
  };
  const internal = ({ x, y, width, height }: Rectangle) => ({
    internals: { positionAbsolute: { x, y } },
    measured: { width, height },
  });
  const flow = {
    getZoom: () => viewport.zoom,
    getViewport: () => viewport,
    getNode: (id: string) => cards[id] && { id, data: {} },
    getNodes: () => Object.keys(cards).map((id) => ({ id })),
    getInternalNode: (id: string) => cards[id] && internal(cards[id]),
    getNodesBounds: boundsOf,
    async setViewport(next: typeof viewport) {
      // The object is replaced, not changed in place. The follower keeps the one it got from
      // `getViewport`, and a change inside it would make a moved view look untouched.
      viewport = next;
    },
    async fitView({ nodes, maxZoom }: { nodes: { id: string }[]; maxZoom: number }) {
      const { x, y, width, height } = boundsOf(nodes);
      // Leaves room around the cards and centres them at 500, 400. A card of 200 by 100 at 9000, 0
      // with `maxZoom` 0.5 gives x = 500 - 9100 * 0.5 = -4050, so it lands between 450 and 550.
      const zoom = Math.min(maxZoom, 900 / width, 600 / height);
      viewport = { x: 500 - (x + width / 2) * zoom, y: 400 - (y + height / 2) * zoom, zoom };
    },
  };
  return flow as unknown as FlowControl;
}

const work = (change: Partial<AgentWork>): AgentWork => ({
  added: [],
  rewritten: [],
  filled: [],
  arranged: [],
  hasRemoved: false,
  isNewTask: false,
  ...change,
});

test('on a new canvas all results are seen, as large as they can be together, but never closer than the user was', async () => {
  const cards: Record<string, Rectangle> = {};
  const flow = viewOf(cards);
  const view = new AgentWorkView();
  const before = { x: 0, y: 0, zoom: 0.8 };
  await flow.setViewport(before);
  view.begin(flow, true);
  cards.near = at(900, 700, 130, 130);
  await view.show(flow, stage, work({ added: ['near'], filled: ['near'] }));
  // The card ends at 1030 * 0.8 = 824 and 830 * 0.8 = 664, so it is already in sight, and coming
  // closer than 0.8 is ruled out.
  expect(flow.getViewport()).toEqual(before);
  cards.far = at(2_000, 700);
  await view.show(flow, stage, work({ added: ['far'] }));
  // The cards now reach from 900 to 2200, which is 1300 wide, and 912 of the 1000 pixels are left
  // for them.
  expect(flow.getZoom()).toBeCloseTo(912 / 1_300);
  cards.farther = at(2_600, 700);
  await view.show(flow, stage, work({ added: ['farther'] }));
  expect(flow.getZoom()).toBeCloseTo(912 / 1_900);
  delete cards.far;
  delete cards.farther;
  await view.show(flow, stage, work({ hasRemoved: true }));
  // Back from 0.48 to 0.8 is a growth of about 1.67, above the 1.2 that is needed to come closer
  // again.
  expect(flow.getZoom()).toBe(0.8);
});

test('whoever loses sight of all cards sees the others from no closer than before', async () => {
  const cards: Record<string, Rectangle> = { far: at(9_000, 0), seen: at(300, 300) };
  const flow = viewOf(cards);
  await flow.setViewport({ x: 0, y: 0, zoom: 0.5 });
  const view = new AgentWorkView();
  view.begin(flow, true);
  delete cards.seen;
  await view.show(flow, stage, work({ hasRemoved: true }));
  expect(cardsInView(flow, stage, ['far'])).toEqual(['far']);
  // Nothing was made here, so the following itself does nothing. The move comes from the later
  // step for an emptied view, which takes the current zoom as its upper limit.
  expect(flow.getZoom()).toBe(0.5);
});

test('who sees other cards keeps the view, whatever the agent makes, writes or puts in order', async () => {
  // At half the size `own` lies wholly in view, while `cut` reaches from -75 to 25 and is cut by
  // the left edge.
  const cards: Record<string, Rectangle> = { own: at(300, 300), cut: at(-150, 900) };
  const flow = viewOf(cards);
  const before = { x: 0, y: 0, zoom: 0.5 };
  await flow.setViewport(before);
  const view = new AgentWorkView();
  for (const id of ['near', 'far']) {
    // A new task counts the card from the round before among the others.
    view.begin(flow, true);
    cards[id] = at(id === 'near' ? 900 : 3_000, 700, 130, 130);
    await view.show(flow, stage, work({ added: [id], filled: [id] }));
    await view.show(flow, stage, work({ arranged: ['own', id], rewritten: [id] }));
    expect(flow.getViewport()).toEqual(before);
  }
});

test('cards that are a little too wide for the view stay at their height, and one that fits stays where it is', async () => {
  const flow = viewOf({ first: at(20, 600), last: at(800, 600), lowest: at(750, 620) });
  const view = { minZoom: 0.05, maxZoom: 1 };
  await bringIntoView(flow, stage, ['lowest'], view);
  expect(flow.getViewport()).toEqual({ x: 0, y: 0, zoom: 1 });
  await bringIntoView(flow, stage, ['first', 'last'], view);
  const { x, y, zoom } = flow.getViewport();
  expect(zoom).toBeCloseTo(912 / 980);
  // The left edge keeps a gap of 44, and the middle of the row, 650, stays at the same height on
  // the screen.
  expect([x + 20 * zoom, y + 650 * zoom]).toEqual([expect.closeTo(44), expect.closeTo(650)]);
});

test('the view rests where all that the agent has made is in sight, as large as it can be', async () => {
  const cards: Record<string, Rectangle> = {};
  const flow = viewOf(cards);
  const before = { x: 0, y: 0, zoom: 0.6 };
  await flow.setViewport(before);
  const view = new AgentWorkView();
  view.begin(flow, true);
  Object.assign(cards, { first: at(20, 200), last: at(1_440, 1_000) });
  await view.show(flow, stage, work({ added: ['first', 'last'] }));
  // At 0.6 the cards reach from 12 to 984, so all is in sight. Fitting them into 912 would shrink
  // them to about 0.56 for nothing.
  expect(flow.getViewport()).toEqual(before);
});

// Halve the numbers to get pixels: 1490 + 100 ends at 795 of 800, 1510 + 100 at 805. The tools
// cover only part of the upper and lower strips, so the place across counts as well as the height.
test.each([
  ['close to the lower edge', at(900, 1_490), true],
  ['close to a corner', at(1_798, 2), true],
  ['cut by the edge', at(900, 1_510), false],
  ['behind the tools above', at(900, 80), false],
  ['behind the tools below', at(300, 1_450), false],
])('at half the size, a card %s is in view only if all of it can be seen', async (_, card, isInView) => {
  const flow = viewOf({ card });
  await flow.setViewport({ x: 0, y: 0, zoom: 0.5 });
  expect(cardsInView(flow, stage, ['card'])).toEqual(isInView ? ['card'] : []);
});

test('the view stays with whoever has moved it or works on the canvas, also when they answer the agent', async () => {
  const cards: Record<string, Rectangle> = { own: at(300, 300) };
  const flow = viewOf(cards);
  const view = new AgentWorkView();
  view.begin(flow, true);
  const chosen = { x: -500, y: -500, zoom: 2 };
  await flow.setViewport(chosen);
  cards.made = at(3_000, 300);
  await view.show(flow, stage, work({ added: ['made'], filled: ['made'] }));
  expect(flow.getViewport()).toEqual(chosen);
  view.begin(flow, true);
  // Puts a viewport of NaN in place of the remembered one, which no real viewport matches.
  view.leave();
  await view.show(flow, stage, work({ added: ['made'], filled: ['made'] }));
  expect(flow.getViewport()).toEqual(chosen);
  // An answer is not a new task, so `begin` returns early and the view stays released.
  view.begin(flow, false);
  cards.next = at(3_000, 500);
  await view.show(flow, stage, work({ added: ['next'] }));
  expect(flow.getViewport()).toEqual(chosen);
  // Moves all three cards out past the right edge. With one of the others in sight, the new task
  // would not move the view.
  await flow.setViewport({ x: 9_000, y: 0, zoom: 1 });
  view.begin(flow, true);
  await view.show(flow, stage, work({ rewritten: ['next'] }));
  expect(cardsInView(flow, stage, ['next'])).toEqual(['next']);
  await flow.setViewport({ x: 9_000, y: 0, zoom: 1 });
  view.begin(flow, true);
  await view.show(flow, stage, work({ filled: ['made'] }));
  expect(cardsInView(flow, stage, ['made'])).toEqual(['made']);
});
