/*
 * Runs SpareCopy on real files in a new temporary folder. The number of names there tells whether
 * a copy lies beside the original, and comparing bytes tells whether the target is whole.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { SpareCopy } from './spare-copy.js';

function setUp(megabytes: number) {
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-spare-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const original = join(folder, 'original');
  writeFileSync(original, Buffer.alloc(megabytes * 1024 ** 2, 'cat'));
  const target = join(folder, 'target');
  return {
    spare: new SpareCopy(original),
    names: () => readdirSync(folder).length,
    moveAndCompare: (spare: SpareCopy) => {
      spare.moveTo(target);
      expect(readFileSync(target).equals(readFileSync(original))).toBe(true);
    },
  };
}

// 10 MB is over the limit of 8 MB: original and copy make two names, still two after the rename. 1
// MB gets its copy only in moveTo.
it.each([
  { megabytes: 10, names: 2 },
  { megabytes: 1, names: 1 },
])('is made ahead when it is large ($megabytes MB)', async ({ megabytes, names: expected }) => {
  const { spare, names, moveAndCompare } = setUp(megabytes);
  await spare.prepare();
  expect(names()).toBe(expected);
  moveAndCompare(spare);
  expect(names()).toBe(2);
});

it('is there for who comes too early, and leaves nothing behind', async () => {
  const { spare, names, moveAndCompare } = setUp(10);
  // Not awaited, so moveTo finds no finished copy and reads the original itself.
  const end = spare.prepare();
  moveAndCompare(spare);
  spare.discard();
  await end;
  expect(names()).toBe(2);
});
