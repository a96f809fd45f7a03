// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import { KeptEntries } from './kept-entries.js';

afterEach(() => localStorage.clear());
/**
 * Each call reads the storage afresh, as a restarted window would.
 */
const open = () => new KeptEntries('entries');

test('what was entered is there after a restart, until it was sent', () => {
  const entries = open();
  entries.change('card', { prompt: 'A boat' });
  // Changes are merged into the entry, so the prompt stays.
  entries.change('card', { size: '2K' });
  expect(open().read('card')).toEqual({ prompt: 'A boat', size: '2K' });
  entries.forget('card');
  expect(open().read('card')).toBeUndefined();
});

test('when there is too much of it, the oldest gives way', () => {
  const entries = open();
  const long = 'a'.repeat(90_000);
  for (const key of ['first', 'second']) entries.change(key, { prompt: long });
  // A change moves its entry to the end, so `second` is now the oldest. Two long prompts stay
  // below the limit of 200,000 characters; the third brings about 270,000, and `second` goes.
  entries.change('first', { size: '2K' });
  entries.change('third', { prompt: long });
  const there = ['first', 'second', 'third'].filter((key) => open().read(key));
  expect(there).toEqual(['first', 'third']);
});

// The first fails to parse, the other two parse but are no lists.
test.each(['', '{"card":1}', 'null'])('a storage that says %j holds nothing', (stored) => {
  localStorage.setItem('entries', stored);
  expect(open().read('card')).toBeUndefined();
});
