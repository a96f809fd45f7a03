import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { defaultIsProcessAlive, nativeProcessStartedAt } from '../../platform/native-process-started-at.js';
import type { DesktopStorageLayout } from './desktop-storage-layout.js';

interface LockOwner {
  pid: number;
  createdAt: string;
}

/** The system tells start times in whole seconds, by a clock that may differ a little from ours. */
const clockToleranceMs = 3_000;

/** Keeps a second process away from the folders while the operation changes them. Nobody waits: the second one fails. */
export function withDesktopStorageMigrationLock<Result>(
  { stateRoot }: Pick<DesktopStorageLayout, 'stateRoot'>,
  operation: () => Result,
): Result {
  mkdirSync(stateRoot, { recursive: true });
  const lock = join(stateRoot, '.storage-migration.lock');
  claim(lock);
  try {
    return operation();
  } finally {
    rmSync(lock, { recursive: true, force: true });
  }
}

function claim(lock: string): void {
  if (publish(lock)) return;
  const owner = readOwner(lock);
  if (owner && isHeld(owner)) throw lockedBy(owner.pid);
  rmSync(lock, { recursive: true, force: true });
  // Somebody else may have come first.
  if (!publish(lock)) throw lockedBy(readOwner(lock)?.pid);
}

/** The lock appears together with its owner, so a lock without one is what a crash of an older build has left. */
function publish(lock: string): boolean {
  const prepared = `${lock}.${randomUUID()}`;
  mkdirSync(prepared);
  try {
    const owner: LockOwner = { pid: process.pid, createdAt: new Date().toISOString() };
    writeFileSync(join(prepared, 'owner.json'), JSON.stringify(owner));
    renameSync(prepared, lock);
    return true;
  } catch (error) {
    if (existsSync(lock)) return false;
    throw error;
  } finally {
    rmSync(prepared, { recursive: true, force: true });
  }
}

function readOwner(lock: string): LockOwner | undefined {
  try {
    const owner = JSON.parse(readFileSync(join(lock, 'owner.json'), 'utf8')) as Partial<LockOwner> | null;
    return typeof owner?.pid === 'number' ? { pid: owner.pid, createdAt: String(owner.createdAt) } : undefined;
  } catch {
    return undefined; // whoever wrote this never finished taking the lock
  }
}

/** Process ids are used again: a lock that is older than its process was left by an earlier one. */
function isHeld({ pid, createdAt }: LockOwner): boolean {
  // 0 and negative numbers would ask about whole groups of processes.
  if (!Number.isSafeInteger(pid) || pid <= 0 || !defaultIsProcessAlive(pid)) return false;
  return !(Date.parse(createdAt) < processStartedAt(pid));
}

function processStartedAt(pid: number): number {
  // Known exactly, and in a container every start may have the same id.
  if (pid === process.pid) return performance.timeOrigin;
  const startedAt = nativeProcessStartedAt(pid)?.getTime() ?? Date.now() - uptime() * 1_000;
  return startedAt - clockToleranceMs;
}

const lockedBy = (pid: number | undefined) =>
  new Error(`Workspace storage is being migrated by another Ambrel process (PID ${pid ?? 'unknown'})`);
