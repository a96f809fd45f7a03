// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { submitWithKey } from './submit-with-key.js';

// A held key, which repeats, sends nothing, and neither does a disabled button, since the form is
// sent by clicking that button.
test.each<[KeyboardEventInit, disabled: boolean, times: number]>([
  [{ key: 'Enter', ctrlKey: true }, false, 1],
  [{ key: 'Enter', metaKey: true }, false, 1],
  [{ key: 'Enter' }, false, 0],
  [{ key: 'Enter', ctrlKey: true, repeat: true }, false, 0],
  [{ key: 'Enter', ctrlKey: true }, true, 0],
])('%j in a text, the button disabled: %s, sends its form %i times', async (key, disabled, times) => {
  // Keeps the form from really being sent, which would leave the page.
  const onSubmit = vi.fn((event: React.FormEvent) => event.preventDefault());
  const { container } = renderPage(
    <form onKeyDown={submitWithKey} onSubmit={onSubmit}>
      <textarea />
      <button type="submit" disabled={disabled} />
    </form>,
  );
  // Has to bubble: it is dispatched at the text area, while the handler sits on the form.
  const press = new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true });
  await act(async () => void container.querySelector('textarea')?.dispatchEvent(press));
  expect(onSubmit).toHaveBeenCalledTimes(times);
});
