// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { pageUser } from '../../testing/page-user.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

test('a new camera angle leads to a request that can be read and changed before it is sent', async () => {
  const assetRef = { assetId: 'asset', versionId: 'version', shape: 'file' as const };
  // 900 × 1200 is what makes the request below start at 3:4.
  const picture = { id: 'item', name: 'jar.png', kind: 'image' as const, size: 1, width: 900, height: 1_200 };
  const item = { ...picture, assetRef, previewUrl: 'ambrel-asset://preview/jar' };
  const page = await openVevavi({ nodes: [sampleNode({ id: 'jar', data: { title: 'Jar', items: [item] } })] });
  const { user, mouse, card, settle, sent, container, desktop } = page;
  // A dialog inside an inert part does not count, even if its markup is still in the page.
  const dialog = () => [...container.querySelectorAll('[role=dialog]')].find((each) => !each.closest('[inert]'));
  // Finds the layer anew each time, since the dialog in it changes between submits.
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
  const prompt = () => container.querySelector<HTMLTextAreaElement>('[role=dialog] textarea')!;
  expect(document.activeElement).toBe(prompt());
  expect(prompt().value).toContain('Right 30°');
  // The caret stands behind the prepared prompt, so that typing continues it.
  expect(prompt().selectionStart).toBe(prompt().value.length);

  const canStart = () => !(user.button('Start') as HTMLButtonElement).disabled;
  // Only two characters remain once the blanks around them are trimmed, which is too few.
  await user.write('What to make', ' no ');
  expect(canStart()).toBe(false);
  // Three signs can be a whole sentence.
  await user.write('What to make', '换成鸟');
  expect(canStart()).toBe(true);
  await user.write('What to make', 'The jar from the right');
  await user.choose('Results', '2 separate directions');
  desktop.answerCommand('agent.run', ({ type }) => runtimeCommandCompleted(type, {}));
  await submit();
  await settle();
  // The settings follow the prompt on a line of their own. Only the 2 was chosen here; 1K, medium
  // and auto are the defaults, and the ratio comes from the picture.
  expect(sent('agent.run')).toMatchObject([
    { prompt: 'The jar from the right\nSettings: 3:4, 1K, medium, auto, 2 result(s).', selectedNodeIds: ['jar'] },
  ]);
  expect(dialog()).toBeUndefined();

  // Escape must close the dialog and do nothing to the card beneath it.
  await openCamera();
  await page.key('Escape');
  expect(dialog()).toBeUndefined();
  expect(sent('vevavi.node.remove')).toEqual([]);
});
