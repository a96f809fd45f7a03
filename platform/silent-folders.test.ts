/*
 * Checks that file functions treat what lies in a silent folder as missing, and work again once it
 * answers. The first test marks a folder by hand, the second lets mounted dead drives be found out
 * by asking. Both change a set that belongs to the module, so each must take its folders out
 * again.
 */
import { existsSync, lstatSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { askFolders } from './ask-folders.js';
import { mountDeadDrive } from './dead-drive-fixture.js';
import { setSilent } from './silent-folders.js';
import { temporaryFolder } from './temporary-folder.js';

it('finds nothing in a silent folder, and everything elsewhere and afterwards', async () => {
  const root = temporaryFolder();
  // The second name begins with the first: only a comparison that includes the separator tells
  // them apart.
  const [file, beside] = [join(root, 'silent', 'a.txt'), join(root, 'silent beside')];
  mkdirSync(join(root, 'silent'));
  writeFileSync(file, 'A');
  writeFileSync(beside, 'B');
  setSilent(join(root, 'silent'), true);
  onTestFinished(() => setSilent(join(root, 'silent'), false));
  expect(existsSync(file)).toBe(false);
  // Who asks for no failure gets `undefined`, not ENOENT.
  expect(lstatSync(file, { throwIfNoEntry: false })).toBeUndefined();
  expect(() => readFileSync(file)).toThrow(expect.objectContaining({ code: 'ENOENT' }));
  // Only the target is silent here, so both paths have to be looked at.
  expect(() => renameSync(beside, file)).toThrow(expect.objectContaining({ code: 'ENOENT' }));
  await expect(readFile(file)).rejects.toMatchObject({ code: 'ENOENT' });
  expect(readFileSync(beside, 'utf8')).toBe('B');
  setSilent(join(root, 'silent'), false);
  expect(await readFile(file, 'utf8')).toBe('A');
  expect(readFileSync(file, 'utf8')).toBe('A');
});

it('asks many folders at once, and hears of a dead one when it answers', async ({ skip }) => {
  const root = temporaryFolder();
  const living = Array.from({ length: 20 }, (_, index) => join(root, `living ${index}`));
  // Six are more than the four threads Node.js has for file access by default, and they are asked
  // first: looks that blocked there would hold up the living ones too.
  const dead = Array.from({ length: 6 }, (_, index) => join(root, `dead ${index}`));
  for (const path of [...living, ...dead]) mkdirSync(path);
  const ends = dead.map(mountDeadDrive);
  // `splice` empties the list, so a drive that the test has already ended is not ended twice.
  onTestFinished(() => {
    for (const end of ends.splice(0)) end?.();
  });
  if (ends.includes(undefined)) skip('only root may mount');
  const returned: string[] = [];
  await askFolders([...dead, ...living], (folder) => void returned.push(folder));
  expect(living.every((path) => existsSync(path))).toBe(true);
  expect(dead.some((path) => existsSync(path))).toBe(false);
  expect(returned).toEqual([]);
  ends.splice(0, 1)[0]?.();
  await vi.waitFor(() => expect(returned).toEqual(dead.slice(0, 1)), 5_000);
  expect(existsSync(dead[0]!)).toBe(true);
  expect(existsSync(dead[1]!)).toBe(false);
  for (const path of dead) setSilent(path, false);
});
