// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import type { RuntimeFailure } from '../../../shared/contracts/runtime-messages.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

// What holds for the canvas as a whole, tried in the window of the application.

const drawn = vi.hoisted((): string[] => []);
vi.mock('../node/content-card.js', async (original) => {
  const { ContentCard } = await original<typeof import('../node/content-card.js')>();
  const Counted: typeof ContentCard = (props) => {
    drawn.push(props.id);
    return <ContentCard {...props} />;
  };
  return { ContentCard: Counted };
});

beforeEach(() => localStorage.clear());

const group = sampleNode({
  id: 'film',
  kind: 'group',
  position: { x: 600, y: 600 },
  data: { title: 'Film', items: undefined, width: 400, height: 300 },
});
const cards = [
  ...['a', 'b', 'c'].map((id, index) =>
    sampleNode({ id, position: { x: index * 300, y: 0 }, data: { title: `Card ${id}` } }),
  ),
  group,
];

async function open() {
  const page = await openVevavi({ nodes: cards, edges: [{ id: 'edge', source: 'a', target: 'b' }] });
  return page;
}

const rename = (nodeId: string, title: string): RuntimeCommandOf<'vevavi.node.update'> => ({
  type: 'vevavi.node.update',
  sessionId: 'session-1',
  nodeId,
  title,
});
const refusal: RuntimeFailure = {
  diagnostic: 'The canvas has changed since',
  error: { category: 'runtime_conflict', source: 'system' },
};

test('a renamed card is drawn again, and no other one', async () => {
  const { changeElsewhere, titleOf } = await open();
  drawn.length = 0;
  await changeElsewhere(rename('b', 'Evening window'));
  expect(titleOf('b')).toBe('Evening window');
  expect(new Set(drawn)).toEqual(new Set(['b']));
});

test('a dragged card stays where it was let go while the runtime is asked, and goes back when it refuses', async () => {
  const { drag, placeOf, sent, desktop, settle, text } = await open();
  let refuse = (_refusal: RuntimeFailure) => {};
  desktop.answerCommand('vevavi.nodes.move', () => new Promise((_, reject) => (refuse = reject)));
  await drag('a', { x: 50, y: 30 });
  expect(sent('vevavi.nodes.move')[0]?.positions).toEqual([{ nodeId: 'a', x: 50, y: 30 }]);
  expect(placeOf('a')).toBe('translate(50px,30px)');
  await act(async () => refuse(refusal));
  await settle();
  expect(placeOf('a')).toBe('translate(0px,0px)');
  expect(text()).toContain('could not safely commit');
});

test('a card that is dragged into a group belongs to it', async () => {
  const { drag, sent } = await open();
  await drag('a', { x: 650, y: 650 });
  expect(sent('vevavi.group.dropNode')).toMatchObject([{ nodeId: 'a', groupId: 'film', position: { x: 650, y: 650 } }]);
});

test('a card that is dragged together with a group does not land in it', async () => {
  const { drag, key, sent } = await open();
  await key('a', { ctrlKey: true });
  await drag('a', { x: 650, y: 650 });
  expect(sent('vevavi.group.dropNode')).toEqual([]);
  expect(sent('vevavi.nodes.move')[0]?.positions).toHaveLength(4);
});

test('a drag ends also where its card is gone', async () => {
  const { card, mouse, settle, changeElsewhere } = await open();
  const isLit = () => card('film').matches('.is-group-drop-entering');
  await mouse('mousedown', card('a'), { x: 100, y: 100 });
  for (const by of [10, 650]) await mouse('mousemove', window, { x: 100 + by, y: 100 + by }, { buttons: 1 });
  await settle();
  expect(isLit()).toBe(true);
  await changeElsewhere({ type: 'vevavi.node.remove', sessionId: 'session-1', nodeIds: ['a'] });
  await mouse('mouseup', window, { x: 750, y: 750 });
  await settle();
  expect(isLit()).toBe(false);
});

test.each([
  ['a card in the hand', '', 1],
  ['a line, but not the card at which it begins,', '.react-flow__handle.source', 0],
])('Delete takes %s and ends the drag', async (_name, part, removals) => {
  const { card, mouse, click, key, sent, settle, container } = await open();
  await click('a');
  const held = part ? card('a').querySelector(part)! : card('a');
  await mouse('mousedown', held, { x: 500, y: 500 }, { buttons: 1 });
  for (const x of [510, 560]) await mouse('mousemove', held, { x, y: 500 }, { buttons: 1 });
  expect(container.querySelector('.react-flow__node.dragging, .react-flow__connection')).not.toBeNull();
  await key('Delete');
  await settle();
  expect(container.querySelector('.react-flow__node.dragging, .react-flow__connection')).toBeNull();
  expect([sent('vevavi.node.remove'), sent('vevavi.nodes.move')].map(({ length }) => length)).toEqual([removals, 0]);
});

test('several cards are not connected to one that is tucked away in a collapsed group', async () => {
  const folded = { ...group, data: { ...group.data, collapsed: true } };
  const member = sampleNode({ id: 'member', groupId: 'film', position: { x: 1_200, y: 600 } });
  const { container, click, tell, sent, text } = await openVevavi({ nodes: [...cards.slice(0, 3), folded, member] });
  await click('a');
  await click('b', { shiftKey: true });
  const handle = container.querySelector('.selection-frame button')!;
  for (const [type, clientX] of [
    ['pointerdown', 600],
    ['pointermove', 1_250],
    ['pointerup', 1_250],
  ] as const) {
    await tell(handle, new PointerEvent(type, { bubbles: true, clientX, clientY: 650 }));
  }
  expect(sent('vevavi.edge.connect')).toEqual([]);
  expect(text()).toContain('Create from these cards');
});

test('an arrow key moves the card at once, and presses are one step until the user stops or does something else', async () => {
  const { card, user, key, sent, placeOf } = await open();
  const places = () => sent('vevavi.nodes.move').map(({ positions }) => positions.map(({ x }) => x));
  await key('Enter', {}, card('a'));
  await user.key('ArrowRight', card('a'));
  expect([placeOf('a'), places()]).toEqual(['translate(5px,0px)', []]);
  // While a key is held, it repeats.
  await key('ArrowRight', { repeat: true }, card('a'));
  await key('Shift', { shiftKey: true }, card('a'));
  await key('ArrowRight', {}, card('a'));
  expect([placeOf('a'), places()]).toEqual(['translate(15px,0px)', []]);
  await act(() => vi.waitFor(() => expect(places()).toEqual([[15]])));
  await key('ArrowRight', {}, card('a'));
  await key('z', { ctrlKey: true }, card('a'));
  expect([places(), sent('vevavi.undo')]).toEqual([[[15], [20]], [expect.anything()]]);
});

test('a missed change is made good by the next one', async () => {
  const { changeElsewhere, titleOf, desktop } = await open();
  const { push } = desktop;
  desktop.push = () => {};
  await changeElsewhere(rename('a', 'Missed'));
  desktop.push = push;
  await changeElsewhere(rename('b', 'Received'));
  expect([titleOf('a'), titleOf('b')]).toEqual(['Missed', 'Received']);
});

test('a new group can be named at once, and taken back instead', async () => {
  const { click, user, key, sent } = await open();
  await click('a');
  await click('b', { shiftKey: true });
  await user.press('Create group');
  const field = document.activeElement as HTMLInputElement;
  expect(field.value).toBe('Untitled group');
  await key('z', { ctrlKey: true }, field);
  expect(sent('vevavi.undo')).toHaveLength(1);
});

test('a double press makes one group', async () => {
  const { click, desktop, mouse, sent, container } = await open();
  await click('a');
  await click('b', { shiftKey: true });
  desktop.answerCommand('vevavi.group.create', () => new Promise(() => {}));
  for (let count = 0; count < 2; count += 1) {
    await mouse('click', container.querySelector('.stage__group')!, { x: 0, y: 0 });
  }
  expect(sent('vevavi.group.create')).toHaveLength(1);
});

test('a folded group opens by a double click, as its arrow may lie under another card', async () => {
  const { card, user, tell, sent } = await open();
  const doubleClick = () => tell(card('film'), new MouseEvent('dblclick', { bubbles: true }));
  await doubleClick();
  await user.press('Collapse the group Film');
  await doubleClick();
  expect(sent('vevavi.group.setCollapsed').map(({ collapsed }) => collapsed)).toEqual([true, false]);
});

test('files that are dropped on the canvas end the naming of a group', async () => {
  const { card, tell, user, sent } = await open();
  const title = card('film').querySelector('.group-head__title')!;
  await tell(title, new MouseEvent('dblclick', { bubbles: true }));
  await user.write('Group name', 'Launch');
  const dataTransfer = { types: ['Files'], files: [], getData: () => '' };
  await tell(card('a'), Object.assign(new Event('drop', { bubbles: true }), { dataTransfer }));
  expect(card('film').querySelector('input')).toBeNull();
  expect(sent('vevavi.node.update')).toMatchObject([{ nodeId: 'film', title: 'Launch' }]);
});

test('the name that the user is writing for a group stays, whatever else changes', async () => {
  const { changeElsewhere, card, user, key, sent } = await open();
  const title = card('film').querySelector('.group-head__title');
  await act(async () => void title?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true })));
  await user.write('Group name', '  Launch   film ');
  await changeElsewhere(rename('a', 'Another card'));
  await changeElsewhere(rename('film', 'Renamed by the agent'));
  const field = card('film').querySelector('input');
  expect(field?.value).toBe('  Launch   film ');
  await key('Enter', {}, field!);
  expect(sent('vevavi.node.update').map((command) => command.title)).toEqual([
    'Another card',
    'Renamed by the agent',
    'Launch film',
  ]);
});
