// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { run } from '../../testing/conversation-states.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

const picture = { id: 'item', name: 'a.png', kind: 'image', assetRef: { assetId: 'a', versionId: 'v', shape: 'file' } };
const order = { vevaviNodeId: 'a', title: 'Direct image generation' };

const open = (runs: ReturnType<typeof run>[], filledAgo = 100) => {
  const revision = { id: 'v', createdAt: run('completed', filledAgo).createdAt, origin: 'agent', contentKind: 'image' };
  const file = { vevaviRelativePath: 'a.png', currentRevisionId: 'v', revisions: [revision] };
  const data = { title: 'Boat', prompt: 'A boat', items: [picture] };
  return openVevavi({
    nodes: [sampleNode({ id: 'a', kind: 'artifact', data, file } as never), sampleNode({ id: 'b' })],
    session: { runs },
  });
};

test('a finished card shows that its new version has failed until somebody opens its prompt', async () => {
  const page = await open([run('failed', 5, { ...order, detail: 'No table' })]);
  const isSaid = () => page.card('a').textContent?.includes('Failed');
  expect(isSaid()).toBe(true);
  await page.click('a');
  await page.settle();
  expect(isSaid()).toBe(true);
  await page.user.press('Direct generation');
  await page.settle();
  expect(isSaid()).toBe(false);
  await page.click('b');
  await page.settle();
  expect(isSaid()).toBe(false);
});

test('a finished card says in words that its new version waits for an answer, also while nobody has selected it', async () => {
  const page = await open([run('waiting_approval', 5, order)]);
  expect(page.card('a').textContent).toContain('Waiting for confirmation');
});

test.each([
  ['has been ordered again', [run('running', 1, { ...order, id: 'next' }), run('failed', 5, order)], 100],
  ['has come since', [run('failed', 5, order)], 2],
  ['was stopped', [run('failed', 5, { ...order, detail: 'The request was cancelled' })], 100],
])('a finished card says nothing of a failure when its new version %s', async (_, runs, filledAgo) => {
  const page = await open(runs, filledAgo);
  expect(page.card('a').textContent).not.toContain('Failed');
});
