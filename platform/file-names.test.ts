/*
 * Pins the exact name each title turns into, as stored folders depend on it. The table goes
 * through the general rule, one title through the variant that keeps Chinese marks.
 */
import { describe, expect, it } from 'vitest';
import { safePathComponent, safeVevaviDirectoryLeaf } from './file-names.js';

describe('a name for the file system', () => {
  it.each([
    ['a/b:c', 'a-b-c'],
    ['tab\there', 'tab-here'],
    ['  two \u3000 spaces ', 'two spaces'],
    ['end. . ..', 'end'],
    ['Ｆｕｌｌ　ｗｉｄｔｈ', 'Full width'],
    ['．．', 'fallback'],
    [' \u00a0 ', 'fallback'],
    ['con', 'con-'],
    ['COM¹.txt', 'COM1.txt-'],
    ['com10', 'com10'],
    ['x'.repeat(85), 'x'.repeat(80)],
    [`${'x'.repeat(79)}😀`, 'x'.repeat(79)],
    [`${'x'.repeat(79)}. end`, `${'x'.repeat(79)}.`],
  ])('%j becomes %j', (title, name) => {
    expect(safePathComponent(title, 'fallback')).toBe(name);
  });

  it('leaves a canvas the marks of its title that file systems take', () => {
    expect(safeVevaviDirectoryLeaf('春茶·短片 / 第一版？（定稿），Ｂ２！')).toBe('春茶·短片 - 第一版？（定稿），B2！');
  });

  it('takes no time over a hostile title', () => {
    const start = performance.now();
    // The run of 100,000 dots and spaces ends in a letter, so a search beginning at each of them
    // would fail only after scanning the rest.
    safePathComponent(`a${'. '.repeat(50_000)}b`, 'fallback');
    expect(performance.now() - start).toBeLessThan(1000);
  });
});
