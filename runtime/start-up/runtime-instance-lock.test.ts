/*
 * Checks how the lock folder beside a database is taken, waited for, taken over and released, all
 * within one process. openFolder gives each test its own folder, in which leave writes a lock as
 * if from elsewhere. Probes passed as options decide whether a holder counts as running, so no
 * second process is needed; without them, the question goes to the system.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  acquireRuntimeInstanceLock,
  type RuntimeInstanceLockOptions,
  type RuntimeInstanceLockOwner,
} from './runtime-instance-lock.js';

function openFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-lock-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const databasePath = join(folder, 'workspace.sqlite');
  const lockPath = `${databasePath}.agent-runtime.lock`;
  const createdAt = '2030-06-01T12:00:00.000Z';
  // Carries no process mark, so the probes for life and start time decide about it.
  const holder = { version: 1, ownerId: 'holder', pid: 4711, databasePath, createdAt } as const;
  return {
    lockPath,
    holder,
    acquire: (options?: RuntimeInstanceLockOptions) => acquireRuntimeInstanceLock(databasePath, options),
    owner: (): RuntimeInstanceLockOwner => JSON.parse(readFileSync(join(lockPath, 'owner.json'), 'utf8')),
    /** Leaves a lock as another process does. */
    leave: (content: string | object) => {
      mkdirSync(lockPath);
      writeFileSync(join(lockPath, 'owner.json'), typeof content === 'string' ? content : JSON.stringify(content));
    },
    // The database itself is not created, so what is listed here comes from locks alone.
    entries: () => readdirSync(folder),
  };
}

const alive = { isProcessAlive: () => true, processStartedAt: () => undefined };
const dead = { isProcessAlive: () => false };

it('keeps others away until it is released, and leaves nothing behind', () => {
  const { lockPath, acquire, owner, entries } = openFolder();
  const lock = acquire();
  expect(lock.lockPath).toBe(lockPath);
  expect(owner()).toMatchObject({ version: 1, pid: process.pid });
  expect(() => acquire()).toThrow(
    `Another Ambrel instance owns the current Workspace Runtime lock (PID ${process.pid})`,
  );
  lock.release();
  // A second release finds no lock and does nothing.
  lock.release();
  acquire().release();
  expect(entries()).toEqual([]);
});

it('waits for its holder as long as it is told to', () => {
  const { holder, leave, acquire, owner } = openFolder();
  leave(holder);
  // The holder is asked after at about 0, 100 and 200 ms, as each pause takes 100 ms. The last of
  // these is past 150, so the wait is given up.
  expect(() => acquire({ ...alive, patienceMs: 150 })).toThrow('(PID 4711)');
  // The current call is already counted, so the answers are yes, yes and then no: the holder ends
  // during the wait, long before the 60,000 ms are over.
  const isProcessAlive = vi.fn(() => isProcessAlive.mock.calls.length < 3);
  acquire({ ...alive, isProcessAlive, patienceMs: 60_000, ownerId: 'next' });
  expect(owner().ownerId).toBe('next');
});

describe('a lock that another process has left', () => {
  // The same moment as createdAt of the holder, from which the start times below are measured.
  const lockedAt = Date.parse('2030-06-01T12:00:00.000Z');

  // The boolean tells whether the lock may be taken over. A process that began up to 1,000 ms
  // after the lock was written still passes for its holder; from 1,001 ms on, the id is taken to
  // belong to a later process.
  it.each<[string, boolean, RuntimeInstanceLockOptions]>([
    ['whose process has ended', true, dead],
    ['whose process began 1,001 ms later', true, { ...alive, processStartedAt: () => new Date(lockedAt + 1_001) }],
    ['whose process began 1,000 ms later', false, { ...alive, processStartedAt: () => new Date(lockedAt + 1_000) }],
    ['whose process tells no start', false, alive],
  ])('%s is taken over: %s', (_, isStale, options) => {
    const { holder, leave, acquire, owner, entries } = openFolder();
    leave(holder);
    if (isStale) {
      acquire({ ...options, ownerId: 'next' });
      expect(owner().ownerId).toBe('next');
    } else {
      expect(() => acquire(options)).toThrow('(PID 4711)');
      expect(owner().ownerId).toBe('holder');
    }
    // Just the lock itself, whoever holds it: neither a prepared folder nor one moved aside stays
    // behind.
    expect(entries()).toHaveLength(1);
  });

  it.each([
    ['could not be read', ''],
    ['could not be read', '{'],
    ['content is invalid', { pid: 0 }],
    ['content is invalid', { pid: 1.5 }],
    ['content is invalid', { version: 2 }],
    ['content is invalid', { ownerId: 1 }],
  ])('refuses the start when it %s: %j', (reason, content) => {
    const { holder, leave, acquire, lockPath } = openFolder();
    // A text is written as it is and fails to parse; an object spoils one field of an otherwise
    // valid owner.
    leave(typeof content === 'string' ? content : { ...holder, ...content });
    // Even a dead holder does not help, as the owner is read and checked before anybody asks
    // whether its process runs.
    expect(() => acquire(dead)).toThrow(`Agent Runtime lock ${reason}; startup refused`);
    expect(existsSync(lockPath)).toBe(true);
  });
});

it('clears away what killed processes have left beside it, but no lock that somebody holds', () => {
  const { lockPath, holder, acquire, entries } = openFolder();
  const leave = (name: string, pid?: number) => {
    mkdirSync(`${lockPath}.${name}`);
    if (pid) writeFileSync(join(`${lockPath}.${name}`, 'owner.json'), JSON.stringify({ ...holder, pid }));
  };
  // Without a pid there is no owner.json, as when a process was killed between making the folder
  // and writing into it. Such a folder counts as not held.
  leave('new-a');
  leave('stale-b-0', 1);
  leave('stale-c-0', 4711);
  // Process 1 counts as ended, so stale-b-0 goes; 4711 still runs, so stale-c-0 stays, although it
  // is not the lock itself.
  acquire({ ...alive, isProcessAlive: (pid) => pid === 4711 });
  expect(entries()).toEqual(['lock', 'lock.stale-c-0'].map((name) => `workspace.sqlite.agent-runtime.${name}`));
});

it('lets only the quicker of two starts take over the lock of a dead process', () => {
  const { holder, leave, acquire, owner } = openFolder();
  leave(holder);
  // While the slower one still asks after the old owner, the other one is done.
  const beQuicker = vi.fn(() => acquire({ ...dead, ownerId: 'quicker', pid: 42 }));
  const slower = () =>
    acquire({
      ownerId: 'slower',
      processStartedAt: () => undefined,
      // The first question, about 4711, lets the quicker start finish its whole takeover before
      // the answer is no. The slower one then finds the owner quicker instead of holder, removes
      // nothing, and on its next attempt meets process 42, which runs.
      isProcessAlive: (pid) => {
        if (beQuicker.mock.calls.length === 0) beQuicker();
        return pid === 42;
      },
    });
  expect(slower).toThrow('(PID 42)');
  expect(owner().ownerId).toBe('quicker');
});

it.runIf(process.platform === 'linux').each<[string, RuntimeInstanceLockOptions['processStartedAt']]>([
  ['the clock was set forward since', () => new Date(Date.now() + 3_600_000)],
  ['the system tells no start times', () => undefined],
])('knows its own process from another with the same id when %s', (_, processStartedAt) => {
  const { acquire, owner, leave, lockPath } = openFolder();
  acquire();
  // A start an hour after the lock was written would otherwise speak for another process. The
  // equal mark outweighs it.
  expect(() => acquire({ processStartedAt })).toThrow(`(PID ${process.pid})`);

  const left = owner();
  rmSync(lockPath, { recursive: true });
  // The id is still that of a running process; the different mark alone makes the lock a leftover.
  leave({ ...left, processMark: 'of an earlier process' });
  acquire({ processStartedAt, ownerId: 'next' });
  expect(owner().ownerId).toBe('next');
});

it('does not release what another process has taken over', () => {
  const { acquire, owner } = openFolder();
  const lock = acquire({ ownerId: 'first' });
  acquire({ ...dead, ownerId: 'second' });
  // The lock now names second as its owner, so the release by first moves nothing.
  lock.release();
  expect(owner().ownerId).toBe('second');
});
