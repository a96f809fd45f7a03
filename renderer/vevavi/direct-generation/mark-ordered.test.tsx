// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';

// Each row gives the text already in the message and whether the card's mark outlasts the order:
// an empty message loses it until the next click, while "Like this" keeps it.
test.each([
  ['when it is selected again', '', false],
  ['that was half written before', 'Like this', true],
])('a card that was ordered goes with the message %s', async (_, text, staysMarked) => {
  const data = { title: 'Boat', items: undefined, draft: { requestedKind: 'image', prompt: 'A boat' } } as const;
  const page = await openVevavi({ nodes: [sampleNode({ id: 'a', kind: 'instruction', data })] });
  const isMarked = () => page.container.querySelector('[aria-label^="Boat, click to insert"]') !== null;
  composerDrafts.write(sampleSnapshot().activeSessionId!, { text, caret: text.length, attachments: [] });
  await page.click('a');
  await page.settle();
  expect(isMarked()).toBe(true);
  page.container.querySelector<HTMLElement>('.generation-bar [contenteditable]')!.focus();
  await page.key('Enter', { ctrlKey: true });
  // Without this check, a shortcut that did nothing would also leave the mark in place and pass
  // the second row.
  expect(page.sent('vevavi.directGenerateImage')).toHaveLength(1);
  expect(isMarked()).toBe(staysMarked);
  // Brings the mark back in the first row; in the second it must not toggle it off.
  await page.click('a');
  await page.settle();
  expect(isMarked()).toBe(true);
});
