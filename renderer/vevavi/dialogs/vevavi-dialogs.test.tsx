// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openVevavi } from '../../testing/open-vevavi.js';
import { pageUser } from '../../testing/page-user.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

test('a new camera angle leads to a draft whose words can be changed before anything is made', async () => {
  const assetRef = { assetId: 'asset', versionId: 'version', shape: 'file' as const };
  const picture = { id: 'item', name: 'jar.png', kind: 'image' as const, size: 1, width: 900, height: 1_200 };
  const item = { ...picture, assetRef, previewUrl: 'ambrel-asset://preview/jar' };
  const page = await openVevavi({ nodes: [sampleNode({ id: 'jar', data: { title: 'Jar', items: [item] } })] });
  const { user, mouse, card, settle, sent, container } = page;
  const dialog = () => [...container.querySelectorAll('[role=dialog]')].find((each) => !each.closest('[inert]'));
  const submit = () => pageUser(container.querySelector('.veil')!).submit();
  const openCamera = async () => {
    await mouse('contextmenu', card('jar'), { x: 9, y: 9 });
    await user.press('AI camera angle');
    await settle();
  };

  await openCamera();
  await user.write('Horizontal angle', '30');
  await user.press('Wide angle');
  expect(dialog()?.textContent).toContain('Right 30° · High angle 10° · Distance 5.0 · Wide angle');
  await submit();
  await settle();
  expect(sent('vevavi.node.create')).toMatchObject([
    { requestedKind: 'image', sourceNodeIds: ['jar'], prompt: expect.stringContaining('Right 30°') },
  ]);
  expect(dialog()).toBeUndefined();

  await openCamera();
  await page.key('Escape');
  expect(dialog()).toBeUndefined();
  expect(sent('vevavi.node.remove')).toEqual([]);
});
