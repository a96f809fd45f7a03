/*
 * Runs the migration lock against real folders and real processes. One helper leaves a lock folder
 * behind as a former holder would, the other keeps a child process alive whose id can be written
 * into such a lock. The tests then try to enter and look at what remains in the state folder,
 * which shows whether entry was granted and whether everything made on the way was cleared up.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { processMark } from '../../platform/lock-owner.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { withDesktopStorageMigrationLock } from './desktop-storage-migration-lock.js';

const lockFolder = '.storage-migration.lock';

function leaveLock(owner?: unknown): string {
  const stateRoot = temporaryFolder();
  mkdirSync(join(stateRoot, lockFolder));
  if (owner) writeFileSync(join(stateRoot, lockFolder, 'owner.json'), JSON.stringify(owner));
  return stateRoot;
}

/**
 * Waits for `spawn`, so that the process id is set when it is returned. The interval keeps the
 * child alive until the test has finished.
 */
async function startProcess(): Promise<number> {
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  onTestFinished(() => void child.kill());
  await once(child, 'spawn');
  return child.pid!;
}

it('names its owner while the operation runs, and is gone afterwards whatever happened', () => {
  const stateRoot = join(temporaryFolder(), 'state');
  const readOwner = () => JSON.parse(readFileSync(join(stateRoot, lockFolder, 'owner.json'), 'utf8'));
  const owner = withDesktopStorageMigrationLock({ stateRoot }, readOwner);
  const { pid } = process;
  expect(owner).toEqual({ pid, createdAt: expect.any(String), processMark: processMark(pid) });
  const failing = () => {
    throw new Error('disk full');
  };
  expect(() => withDesktopStorageMigrationLock({ stateRoot }, failing)).toThrow('disk full');
  // An empty folder proves more than a released lock: the uniquely named folder in which the owner
  // was prepared is gone too.
  expect(readdirSync(stateRoot)).toEqual([]);
});

it('refuses while the process that holds it lives', async () => {
  const pid = await startProcess();
  const stateRoot = leaveLock({ pid, createdAt: new Date().toISOString() });
  const enter = () => withDesktopStorageMigrationLock({ stateRoot }, () => 'entered');
  expect(enter).toThrow(`Workspace storage is being migrated by another Ambrel process (PID ${pid})`);
  expect(existsSync(join(stateRoot, lockFolder))).toBe(true);
  expect(readdirSync(stateRoot)).toEqual([lockFolder]);
});

it('takes over what a crash has left, also when the process id is in use again', async () => {
  const beforeAll = new Date(0).toISOString();
  const ended = spawn(process.execPath, ['-e', '']);
  await once(ended, 'exit');
  // The first two yield no readable owner and 0 is refused as a process id, so no process is
  // looked up for them. The others name an id that has ended or now belongs to a younger process.
  const owners = [
    undefined,
    { pid: 'none' },
    { pid: 0, createdAt: new Date().toISOString() },
    { pid: ended.pid, createdAt: new Date().toISOString() },
    { pid: await startProcess(), createdAt: beforeAll },
    // In a container the next start often has the id of the last one, a moment later.
    { pid: process.pid, createdAt: new Date(performance.timeOrigin - 100).toISOString() },
  ];
  for (const owner of owners) {
    const stateRoot = leaveLock(owner);
    expect(withDesktopStorageMigrationLock({ stateRoot }, () => 'entered')).toBe('entered');
    expect(readdirSync(stateRoot)).toEqual([]);
  }
});

it.runIf(process.platform === 'linux')('knows its holder also after the clock was set', async () => {
  const pid = await startProcess();
  const enter = (owner: object) =>
    withDesktopStorageMigrationLock({ stateRoot: leaveLock({ pid, ...owner }) }, () => 'entered');
  const [past, future] = [-3_600_000, 3_600_000].map((shift) => new Date(Date.now() + shift).toISOString());
  // The date is an hour too old and alone would speak for a reused id, but the equal mark keeps
  // the lock held. The next line is the reverse: a late date with a foreign mark, so the lock is
  // taken over.
  expect(() => enter({ createdAt: past, processMark: processMark(pid) })).toThrow(`(PID ${pid})`);
  expect(enter({ createdAt: future, processMark: 'of an earlier process' })).toBe('entered');
});
