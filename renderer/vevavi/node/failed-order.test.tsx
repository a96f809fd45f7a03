// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test } from 'vitest';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { supportedLocales } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { run } from '../../testing/conversation-states.js';
import { HeldReplica, heldView, InWindow } from '../../testing/in-window.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import { writeInBar } from '../direct-generation/use-bar-prompt.js';
import { FailedDraft, FailedOrder } from './failed-order.js';

/**
 * The item that makes card 'a' a finished one with a picture in it.
 */
const picture = { id: 'item', name: 'a.png', kind: 'image', assetRef: { assetId: 'a', versionId: 'v', shape: 'file' } };
/**
 * The node id ties a run to card 'a'. Tests for other cards replace it.
 */
const order = { vevaviNodeId: 'a', title: 'Direct image generation' };

/**
 * Opens a canvas with the finished card 'a' and another card 'b' to move the selection to. The
 * numbers count backwards: content filled 100 ago is older than a run that failed 5 ago, so by
 * default the failure is the later event.
 */
const open = (runs: ReturnType<typeof run>[], filledAgo = 100) => {
  const revision = { id: 'v', createdAt: run('completed', filledAgo).createdAt, origin: 'agent', contentKind: 'image' };
  const file = { vevaviRelativePath: 'a.png', currentRevisionId: 'v', revisions: [revision] };
  const data = { title: 'Boat', prompt: 'A boat', items: [picture] };
  return openVevavi({
    nodes: [sampleNode({ id: 'a', kind: 'artifact', data, file } as never), sampleNode({ id: 'b' })],
    session: { runs },
  });
};

// Selecting the card is not enough to silence the mark; its prompt has to be opened. The last step
// selects 'b', which closes the case that the mark was hidden just because the prompt was open:
// what was told stays told.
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

// Nothing is clicked here, so the words must come from the card itself and not from a selected
// state.
test('a finished card says in words that its new version waits for an answer, also while nobody has selected it', async () => {
  const page = await open([run('waiting_approval', 5, order)]);
  expect(page.card('a').textContent).toContain('Waiting for confirmation');
});

// Each row gives the end of the test name, the runs and how long ago the card was filled. In the
// first row a running order stands before the failed one. In the second the card was filled 2 ago,
// after the failure 5 ago. The others differ by the detail of the failed run, with one row for
// each supported locale, since the stored sentence depends on the language.
test.each<[string, ReturnType<typeof run>[], number]>([
  ['has been ordered again', [run('running', 1, { ...order, id: 'next' }), run('failed', 5, order)], 100],
  ['has come since', [run('failed', 5, order)], 2],
  ['was stopped', [run('failed', 5, { ...order, detail: 'The request was cancelled' })], 100],
  ...supportedLocales.map((locale): [string, ReturnType<typeof run>[], number] => [
    `still had its question when the application was closed in ${locale}`,
    [run('failed', 5, { ...order, detail: persistedConversationCopy(locale, 'approval.interrupted') })],
    100,
  ]),
])('a finished card says nothing of a failure when its new version %s', async (_, runs, filledAgo) => {
  const page = await open(runs, filledAgo);
  expect(page.card('a').textContent).not.toContain('Failed');
});

/** The card alone, with its prompt open. Its order changes before the canvas draws it anew. */
function openPromptOf(node: VevaviNode) {
  // The order has to name the card under test, as the shared one names 'a'.
  const ordered = { ...order, vevaviNodeId: node.id };
  // Both values are needed for the prompt to count as open: this card alone is selected, and the
  // prompt is called at 'line'.
  const view = heldView({ selectedNodeIds: [node.id], promptCalledAt: 'line' });
  const replica = new HeldReplica(sampleSnapshot({ nodes: [node], session: { runs: [run('failed', 9, ordered)] } }));
  const { container } = renderPage(
    <InWindow replica={replica} view={view}>
      <FailedOrder nodeId={node.id} />
    </InWindow>,
  );
  return {
    isSaid: () => container.textContent?.includes('Failed'),
    fold: () => act(async () => view.update({ promptCalledAt: undefined })),
    call: () => act(async () => view.update({ promptCalledAt: 'line' })),
    becomes: (status: 'running' | 'failed') =>
      act(async () => {
        const { snapshot } = replica.getState();
        // The new order goes in front and the old failure stays in the list. Both calls use the id
        // 'next', so 'running' followed by 'failed' is one order that moves on, not two.
        const runs = [run(status, 1, { ...ordered, id: 'next' }), run('failed', 9, ordered)];
        replica.change({ snapshot: { ...snapshot!, activeSession: { ...snapshot!.activeSession!, runs } } });
      }),
  };
}

// The first failure is remembered while the prompt is open. A running order has no trouble, so
// nothing is remembered for it and no mark is drawn. When it fails after the prompt was folded,
// its id differs from the remembered one and the mark comes back.
test('a card says that its order has failed once more, when it was sent from the prompt that told of the first', async () => {
  const { isSaid, fold, becomes } = openPromptOf(sampleNode({ id: 'picture', kind: 'artifact' }));
  await becomes('running');
  await fold();
  expect(isSaid()).toBe(false);
  await becomes('failed');
  expect(isSaid()).toBe(true);
});

// The prompt of a text does not give the reason, so having it open at the start tells nobody.
// Folding it notes the failed run, and calling it again with that run noted is what counts as
// told. The card learns this in an effect, so the mark is checked after the second fold.
test('a text says that its order has failed also beside an open prompt, until that is opened anew', async () => {
  const text = sampleNode({ id: 'text', kind: 'instruction', data: { title: 'Boat', contentKind: 'text' } });
  const { isSaid, fold, call } = openPromptOf(text);
  expect(isSaid()).toBe(true);
  await fold();
  expect(isSaid()).toBe(true);
  await call();
  await fold();
  expect(isSaid()).toBe(false);
});

// The words at the first drawing, 'A boat', are kept together with the time of the order. Other
// words hide the mark and the same words bring it back, so it is a comparison and not a switch. In
// the last step the prompt is still 'A boat', but what is written in the bar goes before it.
test('a draft says that its order has failed until its words are others', () => {
  const runs = [run('failed', 5, { ...order, detail: 'No table' })];
  const replica = new HeldReplica(sampleSnapshot({ session: { runs } }));
  const draft = (prompt: string) => (
    <InWindow replica={replica}>
      <FailedDraft nodeId="a" prompt={prompt} />
    </InWindow>
  );
  const { container, rerender } = renderPage(draft('A boat'));
  expect(container.textContent).toBe('Failed');
  rerender(draft('A red boat'));
  expect(container.textContent).toBe('');
  rerender(draft('A boat'));
  expect(container.textContent).toBe('Failed');
  act(() => writeInBar('a', 'A boat at dawn'));
  expect(container.textContent).toBe('');
});
