// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

/**
 * Opens a canvas without cards. `texts` queries the page anew at each call, so it can be used
 * before and after a step.
 */
async function openEmpty() {
  const page = await openVevavi({ nodes: [] });
  const texts = (selector: string) => [...page.container.querySelectorAll(selector)].map((each) => each.textContent);
  return { ...page, texts };
}

test('the help button shows what the keys do, and Escape leads back to the canvas', async () => {
  const { user, key, texts, container } = await openEmpty();
  await user.press('View the canvas shortcuts');
  expect(texts('[role=dialog] dt')).toContain('Select every card on the canvas');
  await key('Escape');
  // The closed dialog is still in the page, but inside an inert element. Looking for its absence
  // would fail, and if it were missing altogether this check would fail too.
  expect(container.querySelector('[role=dialog]')?.closest('[inert]')).toBeTruthy();
});

test('files that are put into the folder of the canvas are looked for when the user comes back', async () => {
  const { user, desktop, texts, sent, tell } = await openEmpty();
  expect(texts('.vevavi-start .note').join()).toContain('“Vevavies/Three places”');
  await user.press('Open local folder');
  expect(desktop.calls.at(-1)).toMatchObject({ method: 'revealProjectFolder', arguments: ['project-1'] });
  // Counted before the focus, so that only the request caused by coming back is measured, however
  // many came with opening.
  const before = sent('bootstrap').length;
  await tell(window, new Event('focus'));
  expect(sent('bootstrap')).toHaveLength(before + 1);
});

// Both items have the same kind, so only the name can make the difference.
test.each([
  ['picture.png', true],
  ['note.md', false],
])('an export of a canvas with %s says that files are not in it: %s', async (name, says) => {
  const items = [{ id: 'item', name, kind: 'file' as const }];
  const page = await openVevavi({ nodes: [sampleNode({ data: { title: 'Morning', items } })] });
  page.desktop.answer('exportVevavi', async () => true);
  await page.mouse('contextmenu', page.container.querySelector('.react-flow__pane')!, { x: 900, y: 900 });
  await page.user.press('Export canvas…');
  await page.settle();
  // Without this, the case that expects no remark would also pass if no export had taken place.
  expect(page.desktop.calls.some(({ method }) => method === 'exportVevavi')).toBe(true);
  expect(page.text()?.includes('without pictures')).toBe(says);
});

test('tells where an open menu makes a card, so that nobody else lays one there', async () => {
  const page = await openVevavi({ nodes: [sampleNode()] });
  // Reads the latest report each time. The hand is expected to be absent before the menu opens and
  // again after Escape.
  const hand = () => page.sent('vevavi.sight.report').at(-1)!.hand;
  expect(hand()).toBeUndefined();
  await page.mouse('contextmenu', page.container.querySelector('.react-flow__pane')!, { x: 900, y: 900 });
  expect(hand()).toMatchObject({ x: 900, y: 900, width: 220 });
  await page.key('Escape');
  expect(hand()).toBeUndefined();
});

// The card is not clicked between making and writing. Writing is tried again until the field is
// there.
test('a new text is written at once', async () => {
  const { user, sent } = await openEmpty();
  await user.press('Text');
  // The view goes to the card first.
  await vi.waitFor(() => user.write('Edit Text Node content', 'One jar, three places'));
  await user.press('Save text');
  expect(sent('vevavi.node.fillText')).toMatchObject([{ nodeId: 'node-new-1', text: 'One jar, three places' }]);
});

test('a new picture is described at once, also by somebody who has just written to the agent', async () => {
  const { user, container, settle } = await openEmpty();
  // The field lies outside the container of the page, directly in the body, so the test has to
  // remove it itself at the end.
  const message = document.body.appendChild(document.createElement('textarea'));
  message.focus();
  await user.press('Image');
  // Takes the focus back after the press, as somebody still writing would have it. The new card's
  // prompt field must win it once everything has settled.
  message.focus();
  await settle();
  expect(document.activeElement).toBe(container.querySelector('.generation-bar [contenteditable]'));
  message.remove();
});
