// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { VevaviHistoryEntry, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { HeldReplica, heldView, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { canBeGrouped } from '../workspace/group-cards.js';
import { goThroughHistory, undo } from '../workspace/vevavi-edits.js';
import { VevaviToolBar } from './vevavi-tool-bar.js';

// The edits become mocks: a test sees which one was called and with what, and no canvas is
// changed.
vi.mock('../workspace/vevavi-edits.js');

/**
 * Draws the tool bar over a replica and a view that are held still. The context has only the
 * update of the view and the hiding of the library, so a test can follow only those tools that
 * need no more than these or a mocked edit.
 */
function openToolBar(
  input: {
    view?: Partial<VevaviViewState>;
    nodes?: VevaviNode[];
    undoAvailable?: boolean;
    entries?: VevaviHistoryEntry[];
  } = {},
) {
  const snapshot = sampleSnapshot({ nodes: input.nodes });
  // Changes the sample in place, before the replica takes it. The one card in the trash gives the
  // label with the count.
  Object.assign(snapshot.activeVevavi!, {
    trash: [sampleNode()],
    vevaviHistory: { undoAvailable: input.undoAvailable ?? false, redoAvailable: false, entries: input.entries ?? [] },
  });
  const update = vi.fn();
  const hideMaterialLibrary = vi.fn();
  const context = { view: { update }, library: { hideMaterialLibrary } } as unknown as VevaviContext;
  const page = renderPage(
    <InWindow replica={new HeldReplica(snapshot)} view={heldView(input.view)}>
      <VevaviToolBar context={context} />
    </InWindow>,
  );
  // Reads the page when it is called and keeps the order of the buttons in it.
  const enabled = () =>
    [...page.container.querySelectorAll('button')]
      .filter(({ disabled }) => !disabled)
      .map((button) => button.getAttribute('aria-label'));
  return { update, hideMaterialLibrary, context, enabled, user: pageUser(), unmount: page.unmount };
}

/**
 * What stays enabled with nothing to undo or redo and fewer than two cards to align.
 */
const always = ['New node', 'Import node', 'Select nodes', 'Trash, 1 item', 'View the canvas shortcuts'];

test('offers what the canvas allows', () => {
  // A group does not count as a card to align: beside one content node it leaves quick align
  // disabled. The second bar has two content nodes, so it is enabled there.
  const group = sampleNode({ id: 'group', kind: 'group' });
  const withGroup = openToolBar({ nodes: [sampleNode(), group] });
  expect(withGroup.enabled()).toEqual(always);
  withGroup.unmount();
  const { enabled } = openToolBar({ nodes: [sampleNode(), sampleNode({ id: 'other' })], undoAvailable: true });
  expect(enabled().filter((name) => !always.includes(name ?? ''))).toEqual(['Quick align', 'Undo (Ctrl+Z)']);
});

test('undoing shows the canvas first', async () => {
  const { user, update, hideMaterialLibrary, context } = openToolBar({ undoAvailable: true });
  await user.press('Undo');
  expect(update).toHaveBeenCalledWith({ trashOpen: false });
  expect(hideMaterialLibrary).toHaveBeenCalledOnce();
  expect(undo).toHaveBeenCalledWith(context);
});

test('the menu of undo goes over several changes at once', async () => {
  const entry = (id: string, direction: 'undo' | 'redo') => ({
    id,
    direction,
    reason: `Moved ${id}`,
    createdAt: '2026-01-01T00:00:00Z',
    nodeCount: 1,
    edgeCount: 0,
  });
  // The step to redo lies between the two to undo, so the list must leave it out and still keep
  // the order of the others.
  const entries = [entry('new', 'undo'), entry('undone', 'redo'), entry('old', 'undo')];
  const { user, context } = openToolBar({ undoAvailable: true, entries });
  // The list opens on a context menu event, while a plain press undoes a single step.
  await act(async () => void user.button('Undo').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true })));
  const offered = [...document.querySelectorAll('.history-entry')].map((element) =>
    element.getAttribute('data-revision-id'),
  );
  expect(offered).toEqual(['new', 'old']);
  await user.press('Moved old');
  // The entry itself is passed on, the older of the two that were offered.
  expect(goThroughHistory).toHaveBeenCalledWith(context, entries[2]);
});

// An empty request means that the menu is open at the tool, so a press on it clears the request.
// Without a request, or with one that has a point, the press sets an empty one.
test.each([
  [undefined, 'false', {}],
  [{}, 'true', undefined],
  // That one was opened on the canvas: it moves here.
  [{ clientPoint: { x: 1, y: 1 } }, 'false', {}],
])('with the request %o the menu for a new node is open: %s', async (createNodeRequest, open, next) => {
  const { user, update } = openToolBar({ view: { createNodeRequest } });
  expect(user.button('New node').getAttribute('aria-expanded')).toBe(open);
  await user.press('New node');
  expect(update).toHaveBeenCalledWith({ createNodeRequest: next, trashOpen: false });
});

// It takes two cards that both exist, are not groups and belong to no group. In each refused pair
// the second id breaks one of these rules.
test.each([
  [['a'], false],
  [['a', 'b'], true],
  [['a', 'member'], false],
  [['a', 'group'], false],
  [['a', 'gone'], false],
])('the selection %j can become a group: %s', (nodeIds, possible) => {
  const nodes = [
    sampleNode({ id: 'a' }),
    sampleNode({ id: 'b' }),
    sampleNode({ id: 'group', kind: 'group' }),
    sampleNode({ id: 'member', groupId: 'group' }),
  ];
  expect(canBeGrouped(nodeIds, nodes)).toBe(possible);
});
