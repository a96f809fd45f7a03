// @vitest-environment happy-dom
import { act, type ReactNode, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { useStrayClicks } from './use-stray-clicks.js';

/**
 * Its two buttons go in the two ways the hook tells apart: Send leaves the page, while Copy stays
 * in it under a menu that turns inert. The pane listens on the way up, so the capture handlers
 * around it can keep an event from it.
 */
function Stage({ onVevavi }: { onVevavi(event: { type: string }): void }): ReactNode {
  const strayClicks = useStrayClicks();
  const [isSent, setSent] = useState(false);
  const [isClosing, setClosing] = useState(false);
  return (
    <div {...strayClicks}>
      {!isSent && (
        <button type="button" onClick={() => setSent(true)}>
          Send
        </button>
      )}
      <div role="menu" inert={isClosing}>
        <button type="button" onClick={() => setClosing(true)}>
          Copy
        </button>
      </div>
      {/* biome-ignore lint/a11y: it stands for the canvas. */}
      <div className="react-flow__pane" onPointerDown={onVevavi} onClick={onVevavi} />
    </div>
  );
}

test.each([
  ['took its button away', 'div > button'],
  ['closed its menu', '[role=menu] > button'],
])('the canvas hears nothing of a double click whose first half %s', (_what, button) => {
  const heard = vi.fn();
  const { container } = renderPage(<Stage onVevavi={({ type }) => heard(type)} />);
  // The render is done when act returns, so the button is gone or inert by the next press. The
  // events carry no coordinates, so the presses are 0 pixels apart.
  const click = (selector: string) =>
    act(() => {
      const target = container.querySelector(selector)!;
      for (const type of ['pointerdown', 'pointerup']) {
        target.dispatchEvent(new PointerEvent(type, { bubbles: true }));
      }
      target.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    });
  click('.react-flow__pane');
  expect(heard.mock.calls).toEqual([['pointerdown'], ['click']]);
  click(button);
  click('.react-flow__pane');
  expect(heard).toHaveBeenCalledTimes(2);
  // The press before this one was on the pane, which is still there, so both events arrive: 2 + 2
  // = 4.
  click('.react-flow__pane');
  expect(heard).toHaveBeenCalledTimes(4);
});

test('whoever goes on elsewhere at once is heard', () => {
  const heard = vi.fn();
  const { container } = renderPage(<Stage onVevavi={heard} />);
  const press = (selector: string, clientX: number) =>
    act(() => {
      const target = container.querySelector<HTMLElement>(selector)!;
      target.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX }));
      target.click();
    });
  press('div > button', 0);
  // Send is gone here too, but 100 pixels lie between the presses and the limit is 6, so the
  // distance alone decides.
  press('.react-flow__pane', 100);
  expect(heard).toHaveBeenCalledTimes(2);
});
