// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { run } from '../../testing/conversation-states.js';
import { HeldReplica, heldView, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { DirectGenerationBarInput, TextGenerationBarInput } from '../context/node-bar-inputs.js';
import type { SelectionOrigin } from '../context/vevavi-view.js';
import { FoldedPrompt, mediaLine, textLine } from './folded-prompt.js';

type CardData = Omit<VevaviNode['data'], 'title'>;

function show(
  first: CardData,
  change: Partial<TextGenerationBarInput> = {},
  selectionOrigin?: SelectionOrigin,
  barsClosedAt?: ReadonlyMap<string, string>,
) {
  const bar = (data: CardData, file?: VevaviNode['file']) => {
    const node = sampleNode({ id: 'a', kind: 'instruction', data: { title: 'Note', ...data }, file });
    return (
      <div className="node-bar" data-id="a">
        <FoldedPrompt {...textLine({ node, busy: false, ...change } as TextGenerationBarInput)}>
          <form className="generation-bar">
            The whole bar
            <textarea />
          </form>
        </FoldedPrompt>
      </div>
    );
  };
  const view = heldView({ selectionOrigin, barsClosedAt });
  const inWindow = (children: ReactNode) => (
    <InWindow replica={new HeldReplica(sampleSnapshot())} view={view}>
      {children}
    </InWindow>
  );
  const { container, rerender } = renderPage(inWindow(bar(first)));
  return {
    container,
    user: pageUser(container),
    text: () => container.textContent,
    fill: (data: CardData, file?: VevaviNode['file']) => rerender(inWindow(bar(data, file))),
  };
}

test('the prompt of a finished card is one line until somebody presses it', async () => {
  const { user, text } = show({ description: 'Open at nine', prompt: 'A note for the door' });
  expect(text()).toBe('A note for the door');
  await user.press('Direct generation');
  expect(text()).toBe('The whole bar');
});

test('an opened prompt folds again when what it has ordered comes into the card, and stays so when that is undone', async () => {
  const before = { description: 'Open at nine', prompt: 'A note for the door' };
  const { user, text, fill } = show(before);
  await user.press('Direct generation');
  await act(async () => (document.activeElement as HTMLElement).blur());
  expect(text()).toBe('The whole bar');
  const revisions = [{ id: 'next', createdAt: '' }];
  fill({ description: 'Open at ten', prompt: 'Later' }, { currentRevisionId: 'next', revisions } as VevaviNode['file']);
  expect(text()).toBe('Later');
  fill(before);
  expect(text()).toBe('A note for the door');
});

test.each([true, false])(
  'a request that has ended opens the prompt unless the card was filled, even if undone: %s',
  (isFilled) => {
    const { text, fill } = show({}, { run: run('completed', 1) });
    const revisions = [{ id: 'old', createdAt: '2020' }, ...(isFilled ? [{ id: 'undone', createdAt: '2999' }] : [])];
    const file = { currentRevisionId: 'old', revisions } as VevaviNode['file'];
    fill({ description: 'Open at nine', prompt: 'A note for the door' }, file);
    expect(text()).toBe(isFilled ? 'A note for the door' : 'The whole bar');
  },
);

test('a request that has brought nothing is told of once: the prompt that the user closes after it stays folded', () => {
  const refused = { run: run('completed', 1) };
  const text = { description: 'Open at nine', prompt: 'A note for the door' };
  expect(show(text, refused).text()).toBe('The whole bar');
  expect(show(text, refused, undefined, new Map([['a', '2999']])).text()).toBe('A note for the door');
});

test.each([true, false])('the prompt folds when the card is filled, unless somebody writes there: %s', (isWriting) => {
  const { container, text, fill } = show({ draft: { requestedKind: 'text' } });
  if (isWriting) act(() => container.querySelector('textarea')?.focus());
  fill({ description: 'Open at nine', prompt: 'A note for the door' });
  expect(text()).toBe(isWriting ? 'The whole bar' : 'A note for the door');
});

test('a draft that undo brings back, or makes of the selected card, keeps its prompt folded until somebody presses it', async () => {
  const draft = { draft: { requestedKind: 'text', prompt: 'A note for the door' } } as const;
  const returned = show(draft, { run: run('failed', 1) }, 'undo');
  expect(returned.text()).toBe('A note for the door');
  await returned.user.press('Direct generation');
  expect(returned.text()).toBe('The whole bar');

  const selected = show(draft);
  const revisions = [{ id: 'next', createdAt: '' }];
  selected.fill({ description: 'Open at ten' }, { currentRevisionId: 'next', revisions } as VevaviNode['file']);
  selected.fill(draft);
  expect(selected.text()).toBe('A note for the door');
});

test('the prompt of a draft stays folded when the user stops the work on it, and opens when that fails', () => {
  const draft = sampleNode({ id: 'a', data: { title: 'A boat', draft: { requestedKind: 'image', prompt: 'A boat' } } });
  const bar = (status: AgentRun['status'], openOrder?: 'fetchable') => {
    const input: Partial<DirectGenerationBarInput> = { node: draft, referenceNodes: [], openOrder };
    return (
      <InWindow replica={new HeldReplica(sampleSnapshot())} view={heldView({})}>
        <FoldedPrompt {...mediaLine({ ...input, generationRun: run(status, 1) } as DirectGenerationBarInput)}>
          The whole bar
        </FoldedPrompt>
      </InWindow>
    );
  };
  const { container, rerender } = renderPage(bar('running'));
  expect(container.textContent).toBe('The whole bar');
  rerender(bar('cancelled', 'fetchable'));
  expect(container.textContent).toBe('A boatPaid for, not here yet');
  rerender(bar('failed'));
  expect(container.textContent).toBe('The whole bar');
});

test.each<[string, CardData, Partial<TextGenerationBarInput>]>([
  ['the card is empty', { draft: { requestedKind: 'text' } }, {}],
  ['its text is being written', { description: 'Open at nine' }, { busy: true }],
  ['writing it has failed', { description: 'Open at nine' }, { run: run('failed', 1) }],
])('the bar is open when %s', (_case, data, change) => {
  expect(show(data, change).text()).toBe('The whole bar');
});
