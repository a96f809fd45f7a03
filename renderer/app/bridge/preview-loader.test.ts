/*
 * Drives `PreviewLoader` without any picture: the tests call `onLoad` and `onError` themselves and
 * read the outcome from `getState`. All loaders share one queue of six places, so each test has to
 * leave its loaders, or the next would start with places taken. Time is faked, because retries and
 * the release of a slot hang on timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PreviewLoader } from './preview-loader.js';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Loading needs a listener, an address and being wanted; with `update` the last two arrive and it
 * begins.
 */
function shownLoader(address: string) {
  const loader = new PreviewLoader();
  const leave = loader.subscribe(() => {});
  loader.update(address, true);
  return { loader, leave };
}

test('loads six previews at a time and goes on when one has loaded, failed or left', () => {
  const previews = Array.from({ length: 10 }, (_, index) => shownLoader(`ambrel-asset://preview/${index}`));
  const loading = () => previews.flatMap(({ loader }, index) => (loader.getState().src ? [index] : []));
  expect(loading()).toEqual([0, 1, 2, 3, 4, 5]);
  expect(previews[0]?.loader.getState().src).toBe('https://ambrel-asset.invalid/preview/0');

  previews[0]?.loader.onLoad();
  previews[1]?.loader.onError();
  previews[2]?.leave();
  // Three places became free, so 6, 7 and 8 start. Number 1 lost its address by failing; 0 and 2
  // keep theirs, though they hold no place any more.
  expect(loading()).toEqual([0, 2, 3, 4, 5, 6, 7, 8]);
  for (const { leave } of previews) leave();
});

test('keeps the first address while it works and takes the newest after a failure', () => {
  const { loader, leave } = shownLoader('first');
  loader.onLoad();
  loader.update('second', true);
  expect(loader.getState().src).toBe('first');
  loader.onError();
  expect(loader.getState()).toEqual({ failed: false, triesAgain: true });
  // The first retry is due after 400 milliseconds and takes whichever address is newest by then.
  vi.advanceTimersByTime(1_000);
  expect(loader.getState().src).toBe('second');
  leave();
});

test('gives up after several tries, which the log hears, until there is a new address', () => {
  const reportClientLog = vi.fn();
  vi.stubGlobal('window', { ambrelDesktop: { reportClientLog } });
  const { loader, leave } = shownLoader('gone');
  // Four pauses make five tries. 20 seconds outlast even the longest pause, 12 seconds.
  for (let tries = 0; tries < 5; tries += 1) {
    expect(loader.getState()).toEqual({ src: 'gone', failed: false });
    loader.onError();
    vi.advanceTimersByTime(20_000);
  }
  expect(loader.getState()).toEqual({ failed: true });
  expect(reportClientLog).toHaveBeenCalledOnce();
  // A changed address resets the count of failures and starts at once, without a pause.
  loader.update('renewed', true);
  expect(loader.getState()).toEqual({ src: 'renewed', failed: false });
  leave();
});

test('does not load what is out of view', () => {
  const loader = new PreviewLoader();
  const leave = loader.subscribe(() => {});
  loader.update('far', false);
  expect(loader.getState().src).toBeUndefined();
  loader.update('far', true);
  expect(loader.getState().src).toBe('far');
  leave();
});
