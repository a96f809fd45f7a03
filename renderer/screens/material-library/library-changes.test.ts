import { expect, it, vi } from 'vitest';
import { material } from '../../testing/living-library.js';
import { libraryChanges } from './library-changes.js';

it('shows what has become of several materials, also when one could not be changed', async () => {
  const invoke = vi.fn().mockResolvedValueOnce({}).mockResolvedValueOnce({}).mockResolvedValue(undefined);
  const reload = vi.fn();
  const pages = { page: {} as never, change: vi.fn() };
  const changes = libraryChanges({ activeSessionId: { current: 'session-1' }, pages, invoke, reload });
  const items = ['Ada', 'Bo', 'Cy', 'Di'].map((name) => material(name));
  expect(await changes.setFavorite(items, true)).toBe(false);
  expect(invoke).toHaveBeenCalledTimes(3);
  expect(reload).toHaveBeenCalledTimes(1);
  expect(pages.change.mock.calls.flatMap(([changed]) => changed)).toEqual(items.slice(0, 2));
});
