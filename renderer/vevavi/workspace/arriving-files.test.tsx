// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { RuntimeCommandCompleted } from '../../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

const ctrl = { ctrlKey: true };

/** A canvas onto which cards come as soon as the answer is given that brings them. */
async function openForArrivals(places: Record<string, number>) {
  // The cards lie on the canvas from the start. What arrives later is only the answer that names
  // them.
  const page = await openVevavi({
    nodes: Object.entries(places).map(([id, x]) => sampleNode({ id, position: { x, y: 100 } })),
  });
  // Each paste leaves its promise open here, so that a test decides when its files have come.
  const arrivals: ((answer: RuntimeCommandCompleted) => void)[] = [];
  page.desktop.answerCommand('vevavi.clipboard.paste', () => new Promise((resolve) => arrivals.push(resolve)));
  const arrive = async (...nodeIds: string[]) => {
    const answer = runtimeCommandCompleted('vevavi.clipboard.paste', { sessionId: 'session-1', nodeIds });
    // Answers the oldest open paste first. There has to be one, or the call fails on undefined.
    await act(async () => arrivals.shift()!(answer));
    await page.settle();
  };
  return { ...page, arrive };
}

test('the newest files are selected, also when they are brought before the last ones have come', async () => {
  const page = await openForArrivals({ a: 0, b: 300, c: 600 });
  await page.key('v', ctrl);
  // Begins while the first paste is still open, so nothing is selected at the start of either.
  await page.key('v', ctrl);
  await page.arrive('a', 'b');
  expect(page.selected()).toEqual(['a', 'b']);
  // The selection is now 'a,b', which is neither empty nor what it was when this paste began. It
  // matches what the last arrival selected, and only therefore may 'c' take its place.
  await page.arrive('c');
  expect(page.selected()).toEqual(['c']);
});

test('the view stays where it is for files that are larger than it, and a notice leads to those out of sight', async () => {
  const page = await openForArrivals({ a: 100, b: 5_000 });
  // The transform holds both the offset and the zoom, so an equal string means that neither has
  // changed.
  const view = () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
  const before = view();
  const way = () =>
    [...page.container.querySelectorAll('button')].find((one) => one.textContent === 'Show on the canvas');
  await page.key('v', ctrl);
  await page.arrive('a', 'b');
  // Card 'a' at 100 can be seen, and one visible card is enough for no notice to appear, though
  // 'b' lies far outside at 5000.
  expect([view(), way()]).toEqual([before, undefined]);
  await page.key('v', ctrl);
  await page.arrive('b');
  expect(view()).toBe(before);
  await act(async () => way()!.click());
  // The view may need several rounds to start moving. The loop ends at the first change, or gives
  // up after 20 and lets the expectation fail.
  for (let tries = 0; tries < 20 && view() === before; tries += 1) await page.settle();
  expect(view()).not.toBe(before);
});

test('the view stays where it is for files that are chosen in a dialog as well', async () => {
  const page = await openForArrivals({ a: 100, b: 5_000 });
  const view = () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
  const before = view();
  const brought = runtimeCommandCompleted('vevavi.clipboard.paste', { sessionId: 'session-1', nodeIds: ['b'] });
  page.desktop.answer('selectAssets', async () => brought);
  // The wait for the dialog ends after its 500 ms if the document has the focus; otherwise it
  // would last until a focus event, which this test never sends. Even an answer that is there at
  // once is held back until then.
  window.document.hasFocus = () => true;
  await page.user.press('Import node');
  for (let tries = 0; tries < 40 && page.selected()[0] !== 'b'; tries += 1) await page.settle();
  // Further rounds after the selection, so that a late movement of the view would still be
  // noticed.
  for (let tries = 0; tries < 8; tries += 1) await page.settle();
  expect([page.selected(), view()]).toEqual([['b'], before]);
});

test('whoever comes back from another program finds the view as it was, and is led to all that has come from there', async () => {
  const page = await openForArrivals({ a: 0 });
  const view = () => page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform;
  const before = view();
  // Takes the snapshot as it stands, to answer the next bootstrap with the same canvas and two
  // more cards.
  const { data: snapshot } = (await page.desktop.bridge.invoke({ type: 'bootstrap' })) as { data: AppSnapshot };
  const come = { b: 5_000, c: 8_000 };
  const nodes = Object.entries(come).map(([id, x]) => sampleNode({ id, position: { x, y: 0 } }));
  const activeVevavi = { ...snapshot.activeVevavi!, nodes: [...snapshot.activeVevavi!.nodes, ...nodes] };
  page.desktop.answerCommand('bootstrap', () => ({ ...snapshot, activeVevavi }));
  await page.tell(window, new Event('focus'));
  await vi.waitFor(() => expect(page.text()).toContain('New cards out of sight: 2'));
  // Coming back selects nothing by itself. Only 'b' and 'c' count as new, because 'a' was known
  // before the refresh.
  expect([view(), page.selected()]).toEqual([before, []]);
  await page.user.press('Show on the canvas');
  // A scale below 1 shows that the view has zoomed out: the two cards lie 3000 apart and are to be
  // seen together.
  await vi.waitFor(() => expect(view()).toMatch(/scale\(0\./));
  expect(page.selected()).toEqual(['b', 'c']);
  expect(page.text()).not.toContain('out of sight');
});

test('whoever pastes words onto the canvas hears calmly that nothing there can be pasted, and of faults as ever', async () => {
  const page = await openForArrivals({ a: 0 });
  // Gives the texts of the calm notice and of the alert, in this order, with undefined for one
  // that is absent. Without a detail the error is of an unknown kind.
  const pasteWith = async (detail?: { code: string }) => {
    const error = { category: detail ? 'not_found' : 'unknown', source: 'system', detail };
    page.desktop.answerCommand('vevavi.clipboard.paste', () => Promise.reject({ diagnostic: '', error }));
    await page.key('v', ctrl);
    return ['status', 'alert'].map((role) => page.container.querySelector(`.notice[role=${role}]`)?.textContent);
  };
  expect(await pasteWith({ code: 'clipboard_empty' })).toEqual([
    expect.stringContaining('clipboard holds no'),
    undefined,
  ]);
  expect((await pasteWith())[1]).toBeTruthy();
});

test('the pointer says where files cannot be dropped', async () => {
  const page = await openForArrivals({ a: 0 });
  const effectOver = async (selector: string, type = 'Files') => {
    // The effect starts as 'move', which differs from both 'copy' and 'none', so finding it again
    // proves that no handler touched it.
    const dataTransfer = { types: [type], dropEffect: 'move' };
    // It must bubble to reach the listener on the window, and be cancelable because that listener
    // leaves alone what another handler has already prevented.
    const event = Object.assign(new Event('dragover', { bubbles: true, cancelable: true }), { dataTransfer });
    await page.tell(page.container.querySelector(selector)!, event);
    return dataTransfer.dropEffect;
  };
  expect(await effectOver('.stage__vevavi')).toBe('copy');
  expect(await effectOver('.agent-column')).toBe('copy');
  expect(await effectOver('.sidebar__list')).toBe('none');
  // Only drags that carry 'Files' are refused; dragged text keeps its effect even over the list.
  expect(await effectOver('.sidebar__list', 'text/plain')).toBe('move');
});
