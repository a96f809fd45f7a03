import { expect, it } from 'vitest';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';

/** A canvas with cards of 200 × 100 pixels beside one another, and the order in which pages draw its cards. */
function openCards(...ids: string[]) {
  const canvas = openVevaviGeometry();
  for (const [index, id] of ids.entries()) canvas.addCard(id, index * 300, 0);
  const fromBelow = () => {
    expect(canvas.shown()).toEqual(canvas.stored());
    const cards = canvas.shown().nodes.filter(({ kind }) => kind !== 'group');
    return cards
      .sort((one, other) => (one.data.layer ?? 0) - (other.data.layer ?? 0))
      .map(({ id }) => id)
      .join(' ');
  };
  return { ...canvas, fromBelow };
}

it('leaves a card above those on which somebody lays it, in the same step as the move', () => {
  const { move, node, fromBelow, revisions, vevaviId, undoReasons } = openCards('a', 'b', 'c');
  move(['a', 320, 10]);
  expect(fromBelow()).toBe('b c a');
  expect(undoReasons()).toHaveLength(1);
  revisions.restoreLatest(vevaviId, 'undo');
  expect(fromBelow()).toBe('a b c');
  revisions.restoreLatest(vevaviId, 'redo');
  expect(fromBelow()).toBe('b c a');
  move(['b', 340, 20]);
  expect(fromBelow()).toBe('c a b');
  move(['c', 900, 900]);
  expect([node('c').data, node('b').data.layer]).toEqual([{ title: 'c', width: 200, height: 100 }, 1]);
});

it('keeps the order of cards that are moved together, alone or as a group', () => {
  const { move, groups, vevaviId, fromBelow } = openCards('a', 'b', 'c');
  move(['a', 330, 20]);
  move(['a', 630, 20], ['b', 610, 10]);
  expect(fromBelow()).toBe('c b a');
  const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
  move([groupId, 2_000, 0]);
  move(['c', 2_210, 60]);
  expect(fromBelow()).toBe('b a c');
  move([groupId, 2_010, 0]);
  expect(fromBelow()).toBe('b a c');
  move(['c', 4_000, 60]);
  move([groupId, 3_800, 0]);
  expect(fromBelow()).toBe('c b a');
});

it('lays a group as a whole over what it covers in part, and leaves that under it, but hides no card', () => {
  const { addNodes, addCard, move, node } = openCards();
  const addGroup = (id: string, x: number) => {
    addNodes({ id, kind: 'group', x, data: { width: 600, height: 400 } });
    addCard(`${id} photo`, x + 40, 60, { groupId: id, width: 400, height: 300 });
    addCard(`${id} stamp`, x + 480, 250, { groupId: id, width: 80, height: 80 });
  };
  addGroup('one', 0);
  addGroup('other', 1_000);
  const layers = () =>
    ['one', 'one photo', 'one stamp', 'other', 'other photo', 'other stamp'].map((id) => {
      const { openLayer, layer } = node(id).data;
      return openLayer ?? layer ?? 0;
    });
  move(['other', 300, 200]);
  const [, photo, stamp, ground, ...members] = layers();
  expect(ground).toBeGreaterThan(photo!);
  for (const layer of [stamp, ...members]) expect(layer).toBeGreaterThanOrEqual(ground!);
  const before = layers();
  move(['other', 310, 200]);
  move(['one', 0, 10]);
  expect(layers()).toEqual(before);
  move(['other', 3_000, 0]);
  expect(layers()[3]).toBe(0);
});

it('leaves a title on its picture when that is moved, also onto another one', () => {
  const { addCard, move, fromBelow } = openCards();
  addCard('picture', 0, 0, { width: 600, height: 400 });
  addCard('title', 50, 50);
  addCard('other', 1_000, 0, { width: 600, height: 400 });
  move(['picture', 10, 10]);
  expect(fromBelow()).toBe('picture title other');
  move(['picture', 500, 10], ['title', 540, 60]);
  expect(fromBelow()).toBe('other picture title');
});

it('leaves a caption above the photo over whose edge it reaches, however long it is', () => {
  const { addCard, addNodes, move, fromBelow } = openCards();
  addCard('caddy', 0, 0, { width: 165, height: 110 });
  addNodes({ id: 'caption', kind: 'instruction', x: 20, y: 90, data: { width: 200, height: 64 } });
  move(['caddy', 0, -10]);
  expect(fromBelow()).toBe('caddy caption');
});

it('leaves what lies on what when a card is resized, but for a smaller one that would be hidden', () => {
  const { addCard, geometry, vevaviId, fromBelow } = openCards();
  addCard('ginkgo', 560, 300, { width: 120, height: 120 });
  addCard('label', 660, 400, { width: 100, height: 40 });
  addCard('cup', 0, 0, { width: 600, height: 400 });
  addCard('caption', 500, 350, { width: 200, height: 40 });
  addCard('poster', 900, 0, { width: 600, height: 400 });
  const resize = (nodeId: string, width: number, height: number) =>
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId, width, height });
  resize('cup', 620, 420);
  expect(fromBelow()).toBe('ginkgo label cup caption poster');
  resize('cup', 1_000, 420);
  // The photo that was hidden comes up with what lies on it, and not upon the caption.
  expect(fromBelow()).toBe('cup poster ginkgo label caption');
});

it('lays a text on top that is to be read to its end, with what lies on it', () => {
  const { addCard, addNodes, geometry, revisions, vevaviId, fromBelow } = openCards();
  addNodes({ id: 'text', kind: 'instruction', data: { width: 200, height: 100 } });
  addCard('stamp', 150, 10, { width: 40, height: 40 });
  addCard('photo', 10, 130, { width: 150, height: 100 });
  const size = { width: 200, height: 300 };
  geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'text', ...size, showsAllText: true });
  expect(fromBelow()).toBe('photo text stamp');
  revisions.restoreLatest(vevaviId, 'undo');
  expect(fromBelow()).toBe('text stamp photo');
});

it('shows a card that somebody makes so small that the one above would hide it', () => {
  const { addCard, geometry, vevaviId, fromBelow } = openCards();
  addCard('ground', 100, 100, { width: 600, height: 400 });
  addCard('picture', 0, 0, { width: 400, height: 400 });
  addCard('title', 120, 120);
  geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'ground', width: 200, height: 133 });
  expect(fromBelow()).toBe('picture ground title');
});

it('lays a large card with all that is on it over smaller ones, also where it hides them', () => {
  const { addCard, move, revisions, vevaviId, fromBelow } = openCards();
  addCard('bookmark', 1_000, 0, { width: 600, height: 400 });
  addCard('label', 1_050, 50);
  addCard('photo', 100, 100, { width: 300, height: 200 });
  addCard('caption', 100, 310, { width: 120, height: 40 });
  move(['bookmark', 0, 0], ['label', 50, 50]);
  expect(fromBelow()).toBe('photo caption bookmark label');
  revisions.restoreLatest(vevaviId, 'undo');
  expect(fromBelow()).toBe('bookmark label photo caption');
});

it('goes into a group with the card', () => {
  const { addNodes, addCard, groups, vevaviId, fromBelow } = openCards('a', 'b');
  addNodes({ id: 'group', kind: 'group', x: 900, data: { width: 600, height: 400 } });
  addCard('member', 950, 100, { groupId: 'group' });
  groups.dropNode(vevaviId, { nodeId: 'a', position: { x: 960, y: 110 }, groupId: 'group' });
  expect(fromBelow()).toBe('b member a');
});

it('treats a collapsed group as a card, and an open one as ground', () => {
  const { addCard, groups, vevaviId, move, node, fromBelow } = openCards('a', 'b');
  const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
  addCard('c', 2_000, 0);
  addCard('d', 2_350, 20);
  groups.setCollapsed(vevaviId, [{ groupId, collapsed: true }]);
  move([groupId, 2_040, 10]);
  expect(node(groupId).data.layer).toBe(1);
  move(['c', 1_900, 20]);
  expect(node('c').data.layer).toBe(1);
  groups.setCollapsed(vevaviId, [{ groupId, collapsed: false }]);
  // What lay on the collapsed group lies on the open one, and what came there between its ground and its members.
  expect([node(groupId).data.openLayer, fromBelow()]).toEqual([undefined, 'a d b c']);
  groups.dropNode(vevaviId, { nodeId: 'd', position: { x: 2_360, y: 30 }, groupId });
  expect(fromBelow()).toBe('a b c d');
  groups.setCollapsed(vevaviId, [{ groupId, collapsed: true }]);
  expect(node(groupId).data).toMatchObject({ collapsed: true, layer: 1 });
  addCard('e', 2_500, 150);
  groups.setCollapsed(vevaviId, [{ groupId, collapsed: false }]);
  // Also where only a corner of it lies there.
  expect([node(groupId).data.openLayer, fromBelow()]).toEqual([undefined, 'a e b c d']);
});

it('does not count up for ever', () => {
  const { addNodes, move, node, fromBelow } = openCards('a', 'b');
  addNodes({ id: 'c', x: 600, data: { width: 200, height: 100, layer: 800 } });
  addNodes({ id: 'd', x: 900, data: { width: 200, height: 100, layer: 800 } });
  move(['c', 910, 10]);
  expect(fromBelow()).toBe('a b d c');
  expect(['a', 'b', 'c', 'd'].map((id) => node(id).data.layer)).toEqual([undefined, undefined, 2, 1]);
});

it('is for what the user does: agents put cards beside one another', () => {
  const { geometry, vevaviId, fromBelow } = openCards('a', 'b');
  const positions = [{ nodeId: 'a', x: 320, y: 10 }];
  geometry.move({ sessionOrVevaviId: vevaviId, positions, isByAgent: true });
  expect(fromBelow()).toBe('a b');
});
