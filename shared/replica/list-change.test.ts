/*
 * Checks that a list change leads from one list to another, over generated lists and on one worked
 * case.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { applyListChange, listChange } from './list-change.js';

const entries = Array.from({ length: 12 }, (_, index) => ({ id: `${index}`, title: '' }));
/**
 * Unique places mean no id occurs twice, and both lists share the same entry objects.
 */
const anyList = fc.uniqueArray(fc.nat(entries.length - 1)).map((places) => places.map((place) => entries[place]!));

it('leads from any list to any other', async () => {
  await fc.assert(
    fc.property(anyList, anyList, fc.nat(11), (earlier, next, renamed) => {
      const changed = next.map((entry) => (entry.id === `${renamed}` ? { ...entry, title: 'New' } : entry));
      // Cloning breaks object identity, as sending to another process would, so contents are
      // compared.
      const change = structuredClone(listChange(earlier, changed));
      expect(applyListChange(earlier, change)).toEqual(changed);
    }),
  );
});

it('tells only what has changed, and leaves the rest the same objects', () => {
  const renamed = { ...entries[7]!, title: 'New' };
  const next = [renamed, ...entries.filter(({ id }) => id !== '7' && id !== '3')];
  const change = listChange(entries, next);
  expect(change).toEqual({ removed: ['3'], placed: [{ index: 0, entry: renamed }] });
  expect(applyListChange(entries, change)[1]).toBe(entries[0]);
  // A copied array with the same entries gives an empty change, which returns the original list.
  expect(applyListChange(entries, listChange(entries, [...entries]))).toBe(entries);
});
