// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { onCanvas } from '../rules/rectangles.js';
import { minimapArea } from './minimap-area.js';
import { cyclicNeighbour, navigatorEntries } from './navigator-entries.js';
import { draftNodeCreateCommand } from './node-navigation.js';

// What the page stores in one test would otherwise still be there in the next.
beforeEach(() => localStorage.clear());

/**
 * Deliberately not in canvas order: "below" comes first here but lies at y 300, under "right" at y
 * 0. The expected ids thus show the sorting too.
 */
const nodes = [
  sampleNode({ id: 'below', position: { x: 0, y: 300 }, data: { title: 'Harbour' } }),
  sampleNode({ id: 'right', position: { x: 400, y: 0 }, data: { title: 'Stairs' } }),
  sampleNode({
    id: 'left',
    kind: 'instruction',
    data: { title: 'Brief', contentKind: 'text', items: undefined, description: 'One jar' },
  }),
];

// Spaces around the words and their case do not count. For "a", Stairs and Harbour have it in
// their titles and come first, in canvas order; Brief has it only in "One jar" and comes last,
// although an empty search puts it first.
test.each([
  ['', ['left', 'right', 'below']],
  ['  STAIRS ', ['right']],
  ['jar', ['left']],
  // The name of a file and the kind of a card.
  ['morning.png', ['right', 'below']],
  ['text', ['left']],
  // What is called so comes before what only tells of it.
  ['a', ['right', 'below', 'left']],
  ['nothing', []],
])('a search for "%s" finds %j', (query, ids) => {
  expect(navigatorEntries(nodes, query, 'en-US').map(({ id }) => id)).toEqual(ids);
});

// The titles are English, so these matches can come only from the kind labels, which are
// translated before they are searched.
test('texts and pictures are found by what the reader calls them', () => {
  const found = (query: string) => navigatorEntries(nodes, query, 'zh-CN').map(({ id }) => id);
  expect([found('文本'), found('图片')]).toEqual([['left'], ['right', 'below']]);
});

// From "a" a step of -1 gives index -1, which `at` reads from the end: "c". From "c" a step of 1
// gives 3 % 3 = 0: "a". An id that is not in the list counts like none at all.
test.each([
  ['a', 1, 'b'],
  ['c', 1, 'a'],
  ['a', -1, 'c'],
  [undefined, 1, 'a'],
  [undefined, -1, 'c'],
  ['gone', 1, 'a'],
] as const)('from %s a step of %i leads to %s', (current, step, next) => {
  expect(cyclicNeighbour(['a', 'b', 'c'], current, step)).toBe(next);
});

test('a new picture names its model, and a place only when it has one', () => {
  // What both commands share: even a picture is created as an instruction, and `requestedKind`
  // says what it is to become.
  const command = { type: 'vevavi.node.create', sessionId: 's', kind: 'instruction', title: '', draft: true };
  expect(draftNodeCreateCommand({ sessionId: 's', kind: 'text', position: { x: 1, y: 2 } })).toEqual({
    ...command,
    requestedKind: 'text',
    position: { x: 1, y: 2 },
  });
  expect(draftNodeCreateCommand({ sessionId: 's', kind: 'image', sourceNodeIds: ['a'] })).toEqual({
    ...command,
    requestedKind: 'image',
    draftGeneration: { kind: 'image', model: 'gpt-image-2' },
    sourceNodeIds: ['a'],
  });
});

test('the minimap holds the cards and the view, in one scale', () => {
  // The card below ends at 1,840 + 200 = 2,040 and is no taller than the view, so both together
  // span 2,040 by 500.
  const view = { x: 0, y: 0, width: 1_000, height: 500 };
  const area = minimapArea(view, [{ x: 1_840, y: 0, width: 200, height: 100 }]);
  expect(area.zoom).toBe(0.1);
  expect(onCanvas({ x: 8, y: 66, width: 204, height: 0 }, area)).toEqual({ x: 0, y: 250, width: 2_040, height: 0 });
});

// "a" lists right, below and left. One step down and one up cancel each other, so Enter takes the
// first match.
test('the node list leads to a card by keyboard alone', async () => {
  const page = await openVevavi({ nodes });
  await page.user.press('Open the card list');
  await page.user.write('Search', 'a');
  await page.key('ArrowDown');
  await page.key('ArrowUp');
  await page.key('Enter');
  expect(page.selected()).toEqual(['right']);
  // The focus comes later than the selection, as `focusNode` first moves the view if it must and
  // then waits for the element.
  await vi.waitFor(() => expect(page.card('right').contains(document.activeElement)).toBe(true));
  // The button offers to open again, so the list has closed.
  expect(page.user.button('Open the card list')).toBeTruthy();
});

test('a card that is found in plain sight is selected where it is', async () => {
  const page = await openVevavi({
    nodes: [...nodes, sampleNode({ id: 'far', position: { x: 9_000, y: 0 }, data: { title: 'Island' } })],
  });
  // This style holds both the shift and the zoom of the canvas, so comparing it shows any
  // movement.
  const view = () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
  const find = async (word: string) => {
    await page.user.press('Open the card list');
    await page.user.write('Search', word);
    await page.key('Enter');
    // Outlasts the 220 ms in which `focusNode` moves the view; a shorter wait could compare a view
    // still on its way.
    await act(() => new Promise((resolve) => setTimeout(resolve, 400)));
  };
  const before = view();
  await find('Stairs');
  expect([page.selected(), view()]).toEqual([['right'], before]);
  await find('Island');
  expect(view()).not.toBe(before);
});

// "Rain" matches the member, but a collapsed group hides it. `focusNode` therefore selects and
// focuses the group in its place.
test('the node list leads to the collapsed group in which a card lies, so that no key works on what nobody sees', async () => {
  const folded = { title: 'Film', items: undefined, collapsed: true };
  const group = sampleNode({ id: 'film', kind: 'group', position: { x: 800, y: 0 }, data: folded });
  const member = sampleNode({ id: 'rain', groupId: 'film', data: { title: 'Rain' } });
  const page = await openVevavi({ nodes: [...nodes, group, member] });
  await page.user.press('Open the card list');
  await page.user.write('Search', 'rain');
  await page.key('Enter');
  expect(page.selected()).toEqual(['film']);
  await vi.waitFor(() => expect(page.card('film').contains(document.activeElement)).toBe(true));
});

test('each press of Escape ends one thing: what was opened last, then the marks, and last of all the map', async () => {
  const page = await openVevavi({ nodes });
  // Counts, in this order, the open trash panels, the selected cards and the maps.
  const shown = () => [
    page.container.querySelectorAll('.trash-panel:not([inert])').length,
    page.selected().length,
    page.container.querySelectorAll('.minimap').length,
  ];
  await page.user.press('Open the canvas map');
  await page.click('left');
  await page.user.press('Trash');
  // The trash opens only after a fresh snapshot has arrived.
  await page.settle();
  // Each row is checked before the key is pressed, so the first is the state at the start and each
  // later one the result of one more Escape.
  for (const left of [
    [1, 1, 1],
    [0, 1, 1],
    [0, 0, 1],
    [0, 0, 0],
  ]) {
    expect(shown()).toEqual(left);
    await page.key('Escape', {}, page.card('left'));
  }
});

test('a restored card comes back selected, and is led to where it lies out of sight', async () => {
  const draft = { title: '', items: undefined, draft: { requestedKind: 'image', prompt: 'Old harbour' } } as const;
  const trashedAt = '2030-01-01T00:00:00.000Z';
  const gone = sampleNode({ id: 'gone', position: { x: 9_000, y: 0 }, data: draft, trashedAt });
  const page = await openVevavi({ nodes, trash: [gone] });
  const view = () => page.container.querySelector('.react-flow__viewport')?.getAttribute('style');
  const before = view();
  await page.user.press('Trash');
  await page.settle();
  const entry = page.user.button('Image draft');
  expect(entry.textContent).toContain('Old harbour');
  await act(async () => {
    // A double click is meant as one.
    entry.click();
    // Comes before the first restoring can have been answered, yet only one command may be sent.
    entry.click();
  });
  await page.settle();
  expect(page.sent('vevavi.node.restore')).toMatchObject([{ nodeIds: ['gone'] }]);
  // The card lies at x 9,000, out of sight. Restoring selects it but leaves the view alone; the
  // notice offers the way there.
  expect([page.selected(), view()]).toEqual([['gone'], before]);
  expect(page.container.querySelector('.stage__notice')?.textContent).toMatch(/is back, out of sight.*Show/);
  const isMarked = () => page.card('gone').className.includes('is-recently-restored');
  expect(isMarked()).toBe(true);
  // The mark goes by itself after a while, so this asks repeatedly, for longer than the one second
  // that `waitFor` allows by default.
  await vi.waitFor(
    async () => {
      await page.settle();
      expect(isMarked()).toBe(false);
    },
    { timeout: 3_000 },
  );
});

// The tool bar needs a press to open its menu before the kind can be chosen; an empty canvas
// offers the kinds directly.
test.each([
  ['the tool bar', nodes, ['New node', 'Video']],
  ['an empty canvas', [], ['Video']],
])('a new card from %s is selected and ready to be described', async (_from, shown, presses) => {
  const page = await openVevavi({ nodes: shown });
  for (const name of presses) await page.user.press(name);
  await page.settle();
  const [created] = page.sent('vevavi.node.create');
  expect(created).toMatchObject({ requestedKind: 'video' });
  expect(page.selected()).toEqual(['node-new-1']);
  // `createNode` calls for the prompt of a video card, and the field gets the focus only once it
  // is drawn.
  await vi.waitFor(() => expect(document.activeElement?.getAttribute('role')).toBe('textbox'));
});
