// @vitest-environment happy-dom
import { act, type ReactNode, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { useStrayClicks } from './use-stray-clicks.js';

function Stage({ onVevavi }: { onVevavi(event: { type: string }): void }): ReactNode {
  const strayClicks = useStrayClicks();
  const [isSent, setSent] = useState(false);
  return (
    <div {...strayClicks}>
      {!isSent && (
        <button type="button" onClick={() => setSent(true)}>
          Send
        </button>
      )}
      {/* biome-ignore lint/a11y: it stands for the canvas. */}
      <div className="react-flow__pane" onPointerDown={onVevavi} onClick={onVevavi} />
    </div>
  );
}

test('the canvas hears nothing of a double click whose first half took its button away', () => {
  const heard = vi.fn();
  const { container } = renderPage(<Stage onVevavi={({ type }) => heard(type)} />);
  const click = (selector: string) =>
    act(() => {
      const target = container.querySelector(selector)!;
      for (const type of ['pointerdown', 'pointerup']) target.dispatchEvent(new PointerEvent(type, { bubbles: true }));
      target.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    });
  click('.react-flow__pane');
  expect(heard.mock.calls).toEqual([['pointerdown'], ['click']]);
  click('button');
  expect(container.querySelector('button')).toBeNull();
  click('.react-flow__pane');
  expect(heard).toHaveBeenCalledTimes(2);
  click('.react-flow__pane');
  expect(heard).toHaveBeenCalledTimes(4);
});
