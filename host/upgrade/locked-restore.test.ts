import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { resolveDesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { recoverInterruptedRestore, replaceWorkspace } from './restore-workspace-backup.js';
import { dataRoot, writeWorkspaceDatabase } from './testing/data-root.js';

const locked = vi.hoisted(() => new Set<string>());
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const rename: typeof fs.renameSync = (from, to) => {
    if (locked.has(String(to))) throw Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' });
    fs.renameSync(from, to);
  };
  return { ...fs, renameSync: rename };
});

it('keeps the only database while another program holds its place, and puts it back at the next start', async () => {
  const layout = resolveDesktopStorageLayout(dataRoot());
  const before = readFileSync(layout.databasePath);
  const backup = 'backups/workspace-before-last.sqlite';
  mkdirSync(join(layout.stateRoot, 'backups'));
  writeWorkspaceDatabase(join(layout.stateRoot, backup), { schema: 10 });
  const restoring = replaceWorkspace(layout, backup, () => void locked.add(layout.databasePath));
  await expect(restoring).rejects.toThrow();
  expect(existsSync(layout.databasePath)).toBe(false);
  expect(() => recoverInterruptedRestore(layout)).toThrow('EBUSY');
  locked.clear();
  recoverInterruptedRestore(layout);
  expect(readFileSync(layout.databasePath).equals(before)).toBe(true);
});
