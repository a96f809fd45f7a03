// @vitest-environment happy-dom
import { act, type ReactNode, useRef } from 'react';
import { expect, test } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { useBarInTabOrder } from './use-bar-in-tab-order.js';

/**
 * The other card's button stands between the card and the bar, so document order alone would not
 * lead from Grip to Crop.
 */
function Canvas(): ReactNode {
  const bar = useRef<HTMLDivElement>(null);
  useBarInTabOrder(bar, 'card');
  return (
    <>
      <div className="react-flow__node" data-id="card" tabIndex={-1}>
        <button type="button">Grip</button>
      </div>
      <button type="button">Another card</button>
      <div ref={bar}>
        <button type="button">Crop</button>
      </div>
    </>
  );
}

test('Tab goes from a card to its bar, whatever lies between, and back, as Escape does', () => {
  const page = renderPage(<Canvas />);
  const [grip, other] = page.container.querySelectorAll('button');
  const press = (key: string, shiftKey = false) => {
    // The hook listens on the document, so the event has to bubble. A dispatched Tab moves no
    // focus by itself: any move is the hook's.
    const event = new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true });
    act(() => void document.activeElement?.dispatchEvent(event));
    return document.activeElement;
  };
  for (const back of [() => press('Tab', true), () => press('Escape')]) {
    grip!.focus();
    expect(press('Tab')?.textContent).toBe('Crop');
    // Both ways back end on the card element, not on Grip; its tabIndex of -1 lets it take focus.
    expect(back()).toHaveProperty('dataset.id', 'card');
  }
  // This button is in neither the card nor the bar, so the hook leaves the key alone.
  other!.focus();
  expect(press('Tab')).toBe(other);
});
