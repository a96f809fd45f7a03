// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import '../../testing/everything-built.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { unbuilt, type VevaviPart } from '../rules/unbuilt.js';

let close = () => {};
afterEach(() => {
  close();
  (unbuilt as Set<VevaviPart>).clear();
});

async function openWithout(parts: VevaviPart[], nodeIds: string[] = []) {
  for (const part of parts) (unbuilt as Set<VevaviPart>).add(part);
  const page = await openVevavi({ nodes: nodeIds.map((id) => sampleNode({ id })) });
  close = page.unmount;
  const texts = (selector: string) => [...page.container.querySelectorAll(selector)].map((each) => each.textContent);
  return { ...page, texts };
}

test('only cards that can be filled are offered', async () => {
  const { user, texts } = await openWithout(['picture-generation']);
  expect(texts('.vevavi-start__kind')).toEqual(['Text', 'Audio']);
  await user.press('New node');
  expect(texts('.vevavi-node-type-menu button')).toEqual(['Text', 'Audio']);
});

test('no button and no menu leads to a part that is not there', async () => {
  const { mouse, card, texts, container } = await openWithout(['file-import', 'file-export', 'file-places'], ['a']);
  expect(container.querySelector('[aria-label="Import node"]')).toBeNull();
  await mouse('contextmenu', card('a'), { x: 9, y: 9 });
  expect(texts('[data-action-id]')).toEqual(['View and edit', 'Copy⌘ / Ctrl + C', 'Move to trash']);
});

test('the help button shows what the keys do, and Escape leads back to the canvas', async () => {
  const { user, key, texts, container } = await openWithout(['clipboard']);
  await user.press('View the canvas shortcuts');
  expect(texts('[role=dialog] dt')).toContain('Select every node on the canvas');
  expect(texts('[role=dialog] dt')).not.toContain('Copy the selected nodes');
  await key('Escape');
  expect(container.querySelector('[role=dialog]')?.closest('[inert]')).toBeTruthy();
});

test('files that are put into the folder of the canvas are looked for when the user comes back', async () => {
  const { user, desktop, texts, sent, tell } = await openWithout([]);
  expect(texts('.vevavi-start .note').join()).toContain('“Vevavies/Three places”');
  await user.press('Open local folder');
  expect(desktop.calls.at(-1)).toMatchObject({ method: 'revealProjectFolder', arguments: ['project-1'] });
  const before = sent('bootstrap').length;
  await tell(window, new Event('focus'));
  expect(sent('bootstrap')).toHaveLength(before + 1);
});

test('a new text is written at once', async () => {
  const { user, sent, settle } = await openWithout([]);
  await user.press('Text');
  await settle();
  await user.write('Edit Text Node content', 'One jar, three places');
  await user.press('Save text');
  expect(sent('vevavi.node.fillText')).toMatchObject([{ nodeId: 'node-new-1', text: 'One jar, three places' }]);
});
