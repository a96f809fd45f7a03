// @vitest-environment happy-dom
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { openVevavi } from '../../testing/open-vevavi.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviKeys } from './use-vevavi-keys.js';

/**
 * Enough for the key handlers here: without a conversation they stop before they ask for anything
 * else, and only the selection is read.
 */
const view = { getState: () => ({ selectedNodeIds: [] }) };

/**
 * The wheel stands for the start of a view move, which is when the hook has to be told that the
 * space bar was used.
 */
function CanvasButton({ context }: { context: VevaviContext }): ReactNode {
  const onMoveStart = useVevaviKeys(context, () => {});
  return <button type="button" onWheel={onMoveStart} />;
}

test('a space bar that was held to move the view does not press the button that was used last', () => {
  const { container } = renderPage(<CanvasButton context={{ view } as unknown as VevaviContext} />);
  const button = container.querySelector('button')!;
  // dispatchEvent answers false when a listener has prevented the default, hence the negation.
  const isPrevented = (type: string) =>
    !button.dispatchEvent(new KeyboardEvent(type, { key: ' ', bubbles: true, cancelable: true }));
  expect(isPrevented('keydown')).toBe(false);
  button.dispatchEvent(new Event('wheel', { bubbles: true }));
  expect(isPrevented('keyup')).toBe(true);
  // A new press that is no repeat forgets the move, so the button works with the space bar again.
  expect([isPrevented('keydown'), isPrevented('keyup')]).toEqual([false, false]);
});

test.each([
  ['a press on the list of canvases', '.sidebar', undefined],
  ['a press on a canvas there', '.vevavi-row__open', 'focus'],
  ['a press on the head of the conversation', '.agent-panel__head', undefined],
  ['a step there by key', '.agent-panel__head button', 'focus'],
])('after %s keys mark and delete no cards until the canvas is pressed, but undo', async (_, selector, focus) => {
  // With two cards, a Ctrl+A that got through would show as a selection of both instead of a
  // alone.
  const page = await openVevavi({ nodes: [sampleNode({ id: 'a' }), sampleNode({ id: 'b' })] });
  const press = (on: Element) => page.tell(on, new PointerEvent('pointerdown', { bubbles: true }));
  const steps = () => page.desktop.commands.map(({ type }) => type).filter((type) => /undo|remove/.test(type));
  await page.click('a');
  (document.activeElement as HTMLElement).blur();
  const place = page.container.querySelector<HTMLElement>(selector)!;
  // Either way tells the hook where the user is: it notes the place on focusin as well as on
  // pointerdown.
  if (focus) place.focus();
  else await press(place);
  await page.key('a', { ctrlKey: true });
  await page.key('Backspace');
  expect([page.selected(), steps()]).toEqual([['a'], []]);
  // Undo is let through beside the canvas, because it marks, opens or deletes no card there.
  await page.key('z', { ctrlKey: true });
  expect(steps()).toEqual(['vevavi.undo']);
  // A press on the card ends the stay beside the canvas and the typing pause, so the same two keys
  // now reach the cards and one removal is sent.
  await press(page.card('a'));
  (document.activeElement as HTMLElement).blur();
  await page.key('a', { ctrlKey: true });
  await page.key('Backspace');
  expect(steps()).toEqual(['vevavi.undo', 'vevavi.node.remove']);
});
