/*
 * Checks what remains of a series of commands when one of them fails. The mocked invoke answers
 * from a queue and then with undefined, which counts as a failure. What was done before that must
 * still be shown, reported and reloaded, while the answer is false.
 */
import { expect, it, vi } from 'vitest';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { material } from '../../testing/living-library.js';
import { libraryChanges } from './library-changes.js';

it('shows what has become of several materials, also when one could not be changed', async () => {
  const invoke = vi.fn().mockResolvedValueOnce({}).mockResolvedValueOnce({}).mockResolvedValue(undefined);
  const reload = vi.fn();
  const pages = { page: {} as never, change: vi.fn() };
  const changes = libraryChanges({
    activeSessionId: { current: 'session-1' },
    pages,
    invoke,
    reload,
    onPlaced: vi.fn(),
  });
  const items = ['Ada', 'Bo', 'Cy', 'Di'].map((name) => material(name));
  expect(await changes.setFavorite(items, true)).toBe(false);
  // The third command fails, so the fourth is not sent.
  expect(invoke).toHaveBeenCalledTimes(3);
  expect(reload).toHaveBeenCalledTimes(1);
  // Only Ada and Bo were changed, each in a call of its own.
  expect(pages.change.mock.calls.flatMap(([changed]) => changed)).toEqual(items.slice(0, 2));
});

it('tells of all cards that have come, also when the last materials could not be placed', async () => {
  const invoke = vi
    .fn()
    .mockResolvedValueOnce({ nodeIds: ['a', 'b'] })
    .mockResolvedValueOnce({ nodeIds: ['c'] });
  const placed: string[] = [];
  const changes = libraryChanges({
    activeSessionId: { current: 'session-1' },
    pages: { page: {} as never, change: vi.fn() },
    invoke,
    reload: vi.fn(),
    onPlaced: (nodeIds) => placed.push(...nodeIds),
  });
  // One material more than two full commands makes a third, for which the mock has no answer left.
  const items = Array.from({ length: commandLimits.libraryVersions * 2 + 1 }, (_, index) => material(`${index}`));
  expect([await changes.projectMany(items), placed]).toEqual([false, ['a', 'b', 'c']]);
});
