// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { iconPaths } from '../../app/ui/icon-paths.js';
import { run } from '../../testing/conversation-states.js';
import { HeldReplica, heldView, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { DirectGenerationBarInput, TextGenerationBarInput } from '../context/node-bar-inputs.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { FoldedPrompt, mediaLine, textLine } from './folded-prompt.js';

type CardData = Omit<VevaviNode['data'], 'title'>;

/**
 * Renders a text card's prompt. By default the view is called at 'card', which opens the bar only
 * while the card is empty or a draft.
 */
function show(
  first: CardData,
  change: Partial<TextGenerationBarInput> = {},
  viewState: Partial<VevaviViewState> = { promptCalledAt: 'card' },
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
  // Created once, outside the rendered tree, so what a press or a fill changes in the view is
  // still there at the next render.
  const view = heldView(viewState);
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
    // Renders the same tree again, which keeps the component mounted. It can then compare the new
    // content with the content it remembers from the render before.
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
  // Focus inside the bar would hold it open by itself. Without it, only the 'line' call set by the
  // press does.
  await act(async () => (document.activeElement as HTMLElement).blur());
  expect(text()).toBe('The whole bar');
  const revisions = [{ id: 'next', createdAt: '' }];
  // The new current revision changes the content that the component remembers, and that clears the
  // call.
  fill({ description: 'Open at ten', prompt: 'Later' }, { currentRevisionId: 'next', revisions } as VevaviNode['file']);
  expect(text()).toBe('Later');
  // Going back changes the content once more, but the call is already gone and nothing sets it
  // again.
  fill(before);
  expect(text()).toBe('A note for the door');
});

test.each([true, false])('the prompt folds when the card is filled, unless somebody writes there: %s', (isWriting) => {
  const { container, text, fill } = show({ draft: { requestedKind: 'text' } });
  // The textarea inside the bar takes the focus, so the fill below finds somebody writing and
  // neither clears the call nor folds the bar.
  if (isWriting) act(() => container.querySelector('textarea')?.focus());
  fill({ description: 'Open at nine', prompt: 'A note for the door' });
  expect(text()).toBe(isWriting ? 'The whole bar' : 'A note for the door');
});

test('only a click on it opens the prompt of a draft', async () => {
  const draft = { draft: { requestedKind: 'text', prompt: 'A note for the door' } } as const;
  expect(show(draft).text()).toBe('The whole bar');
  // An empty view state stands for a card that nobody has called: being a draft is not enough to
  // open the bar, and the failed run does not do it either.
  const returned = show(draft, { run: run('failed', 1) }, {});
  expect(returned.text()).toBe('A note for the door');
  await returned.user.press('Direct generation');
  expect(returned.text()).toBe('The whole bar');

  const filled = show(draft);
  const revisions = [{ id: 'next', createdAt: '' }];
  // Filling the card clears the 'card' call. Were it kept, the bar would open again below, as the
  // card is then a draft once more.
  filled.fill({ description: 'Open at ten' }, { currentRevisionId: 'next', revisions } as VevaviNode['file']);
  filled.fill(draft);
  expect(filled.text()).toBe('A note for the door');
});

test.each([
  ['The user declined the operation', 'edit'],
  ['The model is not available', 'warning'],
] as const)('the line warns of what has failed, and not of an order that was declined: %s', (detail, icon) => {
  const draft = { draft: { requestedKind: 'text', prompt: 'A note for the door' } } as const;
  // Both runs have the status 'failed'; only the detail tells a refusal from a real failure. The
  // card is a draft, so the plain icon stays 'edit' and does not turn into the one for a bare
  // line.
  const { container } = show(draft, { run: { ...run('failed', 1), detail } }, {});
  expect(container.querySelector('.folded-prompt path')?.getAttribute('d')).toBe(iconPaths[icon]);
});

test('while an order is carried out the bar shows how it goes, and folds whatever becomes of it', () => {
  const draft = sampleNode({ id: 'a', data: { title: 'A boat', draft: { requestedKind: 'image', prompt: 'A boat' } } });
  // One view for all the renders below, since the order in which the statuses arrive decides
  // whether the call at 'card' still stands.
  const view = heldView({ promptCalledAt: 'card' });
  const bar = (status: AgentRun['status'], openOrder?: 'fetchable') => {
    const input: Partial<DirectGenerationBarInput> = { node: draft, referenceNodes: [], openOrder };
    return (
      <InWindow replica={new HeldReplica(sampleSnapshot())} view={view}>
        <FoldedPrompt {...mediaLine({ ...input, generationRun: run(status, 1) } as DirectGenerationBarInput)}>
          The whole bar
        </FoldedPrompt>
      </InWindow>
    );
  };
  // Waiting for approval shows the bar but does not count as work, so the call survives it. That
  // is why the cancelled run that follows leaves the bar open.
  const { container, rerender } = renderPage(bar('waiting_approval'));
  expect(container.textContent).toBe('The whole bar');
  // The user has said no, and goes on in the words.
  rerender(bar('cancelled'));
  expect(container.textContent).toBe('The whole bar');
  for (const status of ['failed', 'completed', 'cancelled'] as const) {
    // Running opens the bar by itself and clears the call at the same time, so the bar folds as
    // soon as the run ends. From the second round on, no call is left and the run alone opens it.
    rerender(bar('running'));
    expect(container.textContent).toBe('The whole bar');
    rerender(bar(status));
    expect(container.textContent).toBe('A boat');
  }
  // An order that can still be fetched adds its strip below the line, so the text holds both. It
  // also decides the icon before the run's status is looked at.
  rerender(bar('cancelled', 'fetchable'));
  expect(container.textContent).toBe('A boatOrdered, not here yet');
  // Without room for its words, the line says it with its icon.
  const line = container.querySelector('.folded-prompt')!;
  expect(line.getAttribute('title')).toBe('Ordered, not here yet');
  expect(line.querySelector('path')?.getAttribute('d')).toBe(iconPaths.download);
});
