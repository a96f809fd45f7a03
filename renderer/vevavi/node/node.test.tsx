// @vitest-environment happy-dom
import { ReactFlowProvider } from '@xyflow/react';
import { expect, test, vi } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { run } from '../../testing/conversation-states.js';
import { HeldReplica, heldView, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';
import { AssetTile } from './asset-tile.js';
import { collapsedGroupProxyMembers } from './collapsed-group-members.js';
import { CreativeNode } from './creative-node.js';

/**
 * Renders one card with the id "card" and hands back what the tests look at. Given data replaces
 * the default title, even with an empty one. The text is a function, so it is read when asked for
 * and not at the first render.
 */
function show(data: Partial<CreativeNodeData>, selected = false, runs: AgentRun[] = []) {
  const replica = new HeldReplica(sampleSnapshot({ session: { runs } }));
  const sent = vi.spyOn(replica, 'invoke');
  // A group therefore comes with its name field already open, which the test of folding and
  // renaming relies on.
  const view = heldView({ renamingGroupId: 'card' });
  const page = renderPage(
    <InWindow replica={replica} view={view}>
      <ReactFlowProvider>
        <CreativeNode id="card" data={{ title: 'Title', ...data }} selected={selected} />
      </ReactFlowProvider>
    </InWindow>,
  );
  const find = (selector: string) => page.container.querySelector(selector);
  return { find, text: () => page.container.textContent, user: pageUser(), view, sent };
}

/**
 * Has no preview address unless one is given, which is why a card with such a picture reports a
 * missing file.
 */
const item = (id: string, change: Partial<ArtifactItem> = {}): ArtifactItem => ({
  id,
  name: `${id}.png`,
  kind: 'image',
  width: 100,
  height: 100,
  ...change,
});
const items = (count: number) => Array.from({ length: count }, (_, index) => item(`picture-${index}`));

// The expected words may stand anywhere in the card. Of nine pictures, three are left over for the
// count.
test.each<[string, Partial<CreativeNodeData>, string]>([
  ['with settings', { kind: 'instruction', generation: { kind: 'image', aspectRatio: '3:2', branchCount: 2 } }, '3:2'],
  ['without a title', { kind: 'artifact', title: '' }, 'Untitled'],
  ['a picture that is to come', { title: '', draft: { requestedKind: 'image' } }, 'Image draft'],
  ['code', { items: [item('a', { name: 'a.css', kind: 'file', previewText: 'b {}' })] }, 'b {}'],
  ['more than fits', { items: items(9) }, '+3'],
  ['a picture without its file', { items: items(1) }, 'File missing'],
])('a card %s says so', (_name, data, expected) => {
  expect(show(data).text()).toContain(expected);
});

/**
 * Two cases share this detail and differ only in their order, so the detail alone cannot decide
 * between "Failed" and "Not confirmed".
 */
const unclear = 'submission_unknown';
test.each<[string, Partial<AgentRun>, string?]>([
  ['has failed', { detail: 'No table' }, 'Failed'],
  ['was never sent', { detail: unclear, order: { is: 'unsent' } }, 'Failed'],
  ['may have arrived', { detail: unclear, order: { is: 'uncertain' } }, 'Not confirmed'],
  ['was stopped', { detail: 'The request was cancelled' }],
])('a draft shows that its order %s, also without words of its own', (_, change, mark = '') => {
  // The node id ties the order to the card that is shown.
  const order = run('failed', 1, { vevaviNodeId: 'card', title: 'Direct image generation', ...change });
  for (const requestedKind of ['image', 'text'] as const) {
    const page = show({ draft: { requestedKind } }, false, [order]);
    // Compares the whole text of the mark, so a detail such as "No table" must not slip into it. A
    // stopped order passes without a mark as well as with an empty one.
    expect(page.find('.is-failed')?.textContent ?? '').toBe(mark);
  }
});

// An asset has a grip at its input and one at its output, a source only the latter. The card stays
// unselected here, because a selected one draws each grip a second time.
test.each<[string, Partial<CreativeNodeData>, number]>([
  ['an asset', { kind: 'artifact', items: items(1) }, 2],
  // What was brought along was not made from anything.
  ['a source', { kind: 'source', items: items(1) }, 1],
])('%s has %i handles to take hold of', (_name, data, count) => {
  show(data);
  expect(document.querySelectorAll('.card-handle__grip')).toHaveLength(count);
});

// The number of members may come as a count or only within the words of the badge. A collapsed
// group does not invite, even when it is empty.
test.each<[Partial<CreativeNodeData>, boolean]>([
  [{ groupMemberCount: 0 }, true],
  [{ groupMemberCount: 2 }, false],
  [{ badge: '0 个节点' }, true],
  [{ badge: '2 个节点' }, false],
  [{ groupMemberCount: 0, collapsed: true }, false],
])('the group %o invites to drop cards: %s', (data, invites) => {
  expect(show({ kind: 'group', ...data }).find('.group-empty') !== null).toBe(invites);
});

test('a group folds up, and takes a new name only when there is one', async () => {
  const { user, find, view, sent } = show({ kind: 'group', title: 'Film' });
  // That adds it to the selection.
  find('.group-toggle')!.dispatchEvent(new MouseEvent('click', { shiftKey: true, bubbles: true }));
  // The click with the shift key before this must send nothing: had it folded the group too, there
  // would be two calls instead of one.
  await user.press('Collapse the group Film');
  const folded = { type: 'vevavi.group.setCollapsed', groupId: 'card', collapsed: true };
  expect(sent).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(folded));
  // A name of nothing but spaces ends the renaming without sending it, so the call from folding
  // remains the only one.
  await user.write('Group name', '   ');
  await user.key('Enter', find('input')!);
  expect(view.getState().renamingGroupId).toBeUndefined();
  expect(sent).toHaveBeenCalledOnce();
});

// The members are given in the order 5, 3, 1, 2, 4 and come back sorted by x, with the fifth left
// out. The last node belongs to no group and must not bring an entry of its own.
test('a collapsed group shows its first four members, from the left', () => {
  const group = sampleNode({ id: 'group', kind: 'group' });
  const members = [5, 3, 1, 2, 4].map((x) => sampleNode({ id: `m${x}`, groupId: 'group', position: { x, y: 0 } }));
  const shown = collapsedGroupProxyMembers([group, ...members, sampleNode()]);
  expect([...shown].map(([id, nodes]) => [id, nodes.map((node) => node.id)])).toEqual([
    ['group', ['m1', 'm2', 'm3', 'm4']],
  ]);
});

// Seven sounds stand before the one picture. Were they counted among the pictures that wait their
// turn to load, it would be the eighth in line. It must have its address right after the first
// render, as nothing here waits for it.
test('sounds, which show nothing of themselves, keep no picture waiting', () => {
  // Unlike the helper of the same name above, this one gives a preview address, without which no
  // picture could load.
  const item = (name: string, kind: ArtifactItem['kind']) => ({ id: name, name, kind, previewUrl: `/${name}` });
  const sounds = ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((name) => item(name, 'audio'));
  const tiles = [...sounds, item('boat', 'image')].map((shown) => <AssetTile key={shown.id} item={shown} />);
  const { container } = renderPage(<div>{tiles}</div>);
  expect(container.querySelector('img')?.src).toContain('/boat');
});
