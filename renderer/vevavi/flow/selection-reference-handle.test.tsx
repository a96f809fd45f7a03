// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

test('what is made from several cards refers to them in the order in which they were selected', async () => {
  const page = await openVevavi({ nodes: ['a', 'b', 'c'].map((id) => sampleNode({ id })) });
  // The last card is selected first, so the expected c, a, b can only come from the order of the
  // clicks and not from that of the nodes on the canvas.
  await page.click('c');
  for (const id of ['a', 'b']) await page.click(id, { shiftKey: true });
  await page.settle();
  await page.user.press('Use 3 selected nodes together as input');
  await page.settle();
  await page.user.press('Video');
  await page.settle();
  expect(page.sent('vevavi.node.create')).toMatchObject([{ sourceNodeIds: ['c', 'a', 'b'] }]);
});
