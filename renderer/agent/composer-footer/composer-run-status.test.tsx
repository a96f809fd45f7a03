// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { ComposerRunStatus } from './composer-run-status.js';

// The first test installs fake timers; without this they would stay in place for the tests that
// follow.
afterEach(() => vi.useRealTimers());

test('a screen reader hears what the agent does when that changes, and not every second', () => {
  // The clock stands at 100 s and the task began at 90 s, so the strip starts with 10 s elapsed.
  vi.useFakeTimers({ now: 100_000 });
  const strip = (statusText: string) => (
    <ComposerRunStatus
      status="running"
      statusText={statusText}
      startedAt={new Date(90_000).toISOString()}
      commandBusy={false}
      onResume={() => {}}
      onCancel={() => {}}
    />
  );
  const page = renderPage(strip('Thinking'));
  const status = () => page.container.querySelector('[role=status]');
  const first = status()?.getAttribute('aria-label');
  expect(first).toContain('Thinking');
  const shown = status()?.textContent;
  // Five ticking seconds bring the visible text to 15 s, while the spoken label must stay as it
  // was.
  act(() => vi.advanceTimersByTime(5_000));
  expect(status()?.textContent).not.toBe(shown);
  expect(status()?.getAttribute('aria-label')).toBe(first);

  // A new status text renews the label, which now takes up the 15 s reached meanwhile.
  page.rerender(strip('Writing'));
  expect(status()?.getAttribute('aria-label')).toMatch(/15.*Writing/);
});

test('a paused task can be ended without letting it go on', () => {
  const [onResume, onCancel] = [vi.fn(), vi.fn()];
  const page = renderPage(
    <ComposerRunStatus
      status="queued"
      statusText=""
      startedAt={new Date().toISOString()}
      commandBusy={false}
      onResume={onResume}
      onCancel={onCancel}
    />,
  );
  const buttons = [...page.container.querySelectorAll('button')];
  // The button is found by its exact visible text, so a changed translation of it fails this test
  // too.
  act(() => buttons.find(({ textContent }) => textContent === 'Stop')?.click());
  expect([onCancel.mock.calls.length, onResume.mock.calls.length]).toEqual([1, 0]);
});
