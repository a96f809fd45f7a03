/*
 * Checks the parts of the workspace that can be tested without drawing it: how the view state
 * follows the selection, which stored viewport a window goes back to, which dropped data counts as
 * materials, and what the context menu offers and does. The state and viewport tests call the code
 * directly, while the menu tests share three sample cards and `menuOf`, which puts a reduced
 * context around them. The commands of the menu end at a mock, so the tests look at what would be
 * sent and not at a changed canvas.
 */
import { expect, test, vi } from 'vitest';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { translate } from '../../app/locale/translate.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import { parseMaterialVersions } from '../context/material-drag.js';
import { shownConversation } from '../context/shown-conversation.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { NodeMenuRequest } from '../context/vevavi-view.js';
import { contextMenuActions } from './node-menu.js';
import { StoredViewports } from './use-vevavi-viewport.js';
import { initialViewState, nextViewState } from './view-state.js';

test('what belongs to a selection ends with it', () => {
  const selected = nextViewState(initialViewState, { selectedNodeIds: ['a'] });
  // This stays, because the one selected card is the card that it names.
  const dismissed = nextViewState(selected, { dismissedBarNodeId: 'a' });
  expect(dismissed.dismissedBarNodeId).toBe('a');
  expect(nextViewState(dismissed, { zoomPercent: 50 }).dismissedBarNodeId).toBe('a');
  // Card a is still selected, but a bar belongs to a single card, so two selected ids are enough
  // to end it.
  expect(nextViewState(dismissed, { selectedNodeIds: ['a', 'b'] }).dismissedBarNodeId).toBeUndefined();
  // The value is checked against the selection within the same change: b is not selected, so it is
  // dropped at once.
  expect(nextViewState(dismissed, { dismissedBarNodeId: 'b' }).dismissedBarNodeId).toBeUndefined();
});

test('a change that changes nothing draws nothing', () => {
  // `contextMenu` is a new key here, but undefined equals a key that is not there. `toBe` asks for
  // the same object, since the store tells its listeners as soon as it gets another one.
  expect(nextViewState(initialViewState, { trashOpen: false, contextMenu: undefined })).toBe(initialViewState);
});

test('a window follows the views that others store, and never goes back to one of its own', () => {
  const stored = new StoredViewports();
  const [first, own, others] = [0, 1, 2].map((x) => ({ x, y: 0, zoom: 1 }));
  expect(stored.toRestore('canvas', first)).toBe(first);
  // The next call passes a copy of this view, so it has to be known by its values and not as an
  // object.
  stored.remember(own!);
  // The snapshot brings the own one, and later an older one of its own.
  expect(stored.toRestore('canvas', { ...own! })).toBe(first);
  expect(stored.toRestore('canvas', others)).toBe(others);
  // While the user moves the view, a newly stored one must not pull it away: the answer stays at x
  // 2 and does not go to 3.
  stored.isMoving = true;
  expect(stored.toRestore('canvas', { x: 3, y: 0, zoom: 1 })).toBe(others);
  // Another canvas starts afresh, so neither the movement nor the remembered view holds this one
  // back.
  expect(stored.toRestore('other canvas', own)).toBe(own);
});

test('a canvas is found where the user left it, although the snapshot is older', () => {
  const stored = new StoredViewports();
  const [older, left] = [0, 1].map((x) => ({ x, y: 0, zoom: 1 }));
  expect(stored.toRestore('canvas', older, left)).toBe(left);
  // Asked again with the same values, the answer must not fall back to the older view of the
  // snapshot.
  expect(stored.toRestore('canvas', older, left)).toBe(left);
});

test('only a list of versions can be dropped as materials', () => {
  expect(parseMaterialVersions('{"versionIds":["a","b"]}')).toEqual(['a', 'b']);
  // In turn: no object, no list, an empty list, an id that is not a string, and text that cannot
  // be parsed.
  for (const data of ['null', '{}', '{"versionIds":[]}', '{"versionIds":[1]}', 'no json']) {
    expect(() => parseMaterialVersions(data)).toThrow();
  }
});

/**
 * The text and the group have no items, and the picture below has one with a file, which is why
 * only its menu is expected to save and reveal.
 */
const text = sampleNode({ id: 'text', kind: 'instruction', data: { title: '', items: undefined } });
const group = sampleNode({ id: 'group', kind: 'group', data: { title: 'Film', items: undefined } });
const versioned = {
  kind: 'image' as const,
  name: 'a.png',
  exportToken: 'token',
  previewUrl: '/a.webp',
  width: 1440,
  height: 960,
};
const picture = sampleNode({
  id: 'picture',
  file: { vevaviRelativePath: 'a.png', revisions: [] },
  data: {
    title: 'Morning',
    items: [
      { id: 'item', ...versioned, assetRef: { shape: 'file', versionId: 'version' } },
    ] as VevaviNode['data']['items'],
  },
});

function menuOf(request: Partial<NodeMenuRequest>) {
  // `trashNodes` takes any truthy answer as done, so an empty list of ids is enough here.
  const invoke = vi.fn(async () => ({ nodeIds: [] }));
  const update = vi.fn();
  const point = { x: 0, y: 0 };
  const snapshot = sampleSnapshot({ nodes: [text, group, picture] });
  // Only what these tests reach is filled in, hence the cast. An action that needs more of the
  // context has to have it added here.
  const context = {
    conversation: shownConversation(snapshot),
    view: { getState: () => initialViewState, update, selectNodes: vi.fn() },
    geometry: { settled: async () => {} },
    invoke,
  } as unknown as VevaviContext;
  // The request comes last, so a test can replace the points as well as name its cards.
  const actions = contextMenuActions(context, {
    ...snapshot.activeVevavi!,
    request: { clientPoint: point, position: point, ...request },
    t: (key, values) => translate('en-US', key, values),
  });
  return { actions, invoke, update };
}

test.each<[string, Partial<NodeMenuRequest>, string[]]>([
  ['a text', { nodeId: 'text' }, ['inspect', 'copy', 'delete']],
  [
    'a picture',
    { nodeId: 'picture' },
    ['inspect', 'reverse-prompt', 'camera-angle', 'mask', 'collect', 'copy', 'save-as', 'reveal-file', 'delete'],
  ],
  ['a group', { nodeId: 'group' }, ['add-node', 'paste', 'rename', 'copy', 'ungroup', 'delete']],
  ['a card that has gone', { nodeId: 'gone' }, []],
  [
    'several cards',
    { nodeId: 'text', nodeIds: ['text', 'picture'] },
    ['group-many', 'copy-many', 'save-many', 'reveal-many', 'delete-many'],
  ],
  [
    'the empty canvas',
    {},
    ['upload', 'add-node', 'add-group', 'undo', 'redo', 'paste', 'export-vevavi', 'import-vevavi'],
  ],
])('the menu of %s', (_name, request, ids) => {
  // The order counts too, since whole lists are compared. For a card that has gone, an empty list
  // is right, not the menu of the empty canvas.
  expect(menuOf(request).actions.map(({ id }) => id)).toEqual(ids);
});

test('an entry closes the menu before it acts', async () => {
  const { actions, update, invoke } = menuOf({ nodeId: 'text', nodeIds: ['text', 'picture'] });
  // The last entry for several cards is `delete-many`, as the table above has it.
  actions.at(-1)?.onSelect();
  // Checked without waiting: the menu has to be closed by the time `onSelect` returns.
  expect(update).toHaveBeenCalledWith({ contextMenu: undefined });
  // The command comes later, as `trashNodes` first awaits the settled geometry, so this has to be
  // waited for.
  await vi.waitFor(() =>
    expect(invoke).toHaveBeenCalledWith({
      type: 'vevavi.node.remove',
      sessionId: 'session-1',
      nodeIds: ['text', 'picture'],
    }),
  );
});
