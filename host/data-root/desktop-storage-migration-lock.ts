import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { type LockOwner, ownerProcessStillActive, processMark } from '../../platform/lock-owner.js';
import { nativeProcessStartedAt } from '../../platform/native-process-started-at.js';
import { renameSync } from '../../platform/rename.js';
import type { DesktopStorageLayout } from './desktop-storage-layout.js';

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
    const { pid } = process;
    const owner: LockOwner = { pid, createdAt: new Date().toISOString(), processMark: processMark(pid) };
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
    if (typeof owner?.pid !== 'number') return undefined;
    const { pid, createdAt, processMark } = owner;
    return { pid, createdAt: String(createdAt), ...(typeof processMark === 'string' && { processMark }) };
  } catch {
    return undefined; // whoever wrote this never finished taking the lock
  }
}

function isHeld(owner: LockOwner): boolean {
  // 0 and negative numbers would ask about whole groups of processes.
  return Number.isSafeInteger(owner.pid) && owner.pid > 0 && ownerProcessStillActive(owner, { processStartedAt });
}

/** No process is older than the system's start. */
const processStartedAt = (pid: number) => nativeProcessStartedAt(pid) ?? new Date(Date.now() - uptime() * 1_000);

const lockedBy = (pid: number | undefined) =>
  new Error(`Workspace storage is being migrated by another Ambrel process (PID ${pid ?? 'unknown'})`);
