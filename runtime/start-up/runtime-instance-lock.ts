import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { type LockOwner, ownerProcessStillActive, type ProcessProbes, processMark } from '../../platform/lock-owner.js';
import { renameSync } from '../../platform/rename.js';

export interface RuntimeInstanceLock {
  readonly lockPath: string;
  /** Leaves alone what another process has taken over. */
  release(): void;
}

export interface RuntimeInstanceLockOwner extends LockOwner {
  version: 1;
  ownerId: string;
  databasePath: string;
}

export interface RuntimeInstanceLockOptions extends ProcessProbes {
  pid?: number;
  ownerId?: string;
  now?: () => Date;
  /** How long to wait for the process that has the workspace. */
  patienceMs?: number;
}

const attempts = 8;
const pauseMs = 100;

/** Makes this process the only one that changes the workspace. The lock is a folder beside the database. */
export function acquireRuntimeInstanceLock(
  databasePath: string,
  options: RuntimeInstanceLockOptions = {},
): RuntimeInstanceLock {
  const path = resolve(databasePath);
  const lockPath = `${path}.agent-runtime.lock`;
  const { pid = process.pid, ownerId = randomUUID(), now = () => new Date(), patienceMs = 0 } = options;
  const createdAt = now().toISOString();
  const owner: RuntimeInstanceLockOwner = {
    version: 1,
    ownerId,
    pid,
    databasePath: path,
    createdAt,
    processMark: processMark(pid),
  };
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    if (placeLock(lockPath, owner)) {
      removeLeftovers(lockPath, options);
      return { lockPath, release: () => releaseLock(lockPath, ownerId) };
    }
    const holder = readOwner(lockPath);
    // It was released just now.
    if (!holder) continue;
    if (!endsWithin(patienceMs, holder, options)) {
      throw new Error(`Another Ambrel instance owns the current Workspace Runtime lock (PID ${holder.pid})`);
    }
    removeStaleLock(lockPath, holder, `${lockPath}.stale-${ownerId}-${attempt}`);
  }
  throw new Error('Agent Runtime could not acquire the Workspace single-instance lock');
}

/** Blocks: a runtime has nothing else to do before it has its workspace. */
function endsWithin(
  patienceMs: number,
  holder: RuntimeInstanceLockOwner,
  options: RuntimeInstanceLockOptions,
): boolean {
  if (!ownerProcessStillActive(holder, options)) return true;
  if (patienceMs > 0) console.warn(`[Agent Runtime] Waiting for process ${holder.pid} to leave the workspace`);
  const until = performance.now() + patienceMs;
  while (ownerProcessStillActive(holder, options)) {
    if (performance.now() >= until) return false;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
  }
  return true;
}

/**
 * False when the lock is taken. It appears with its owner in one step: a folder left without one, as by a crash in
 * between, would refuse every later start.
 */
function placeLock(lockPath: string, owner: RuntimeInstanceLockOwner): boolean {
  if (existsSync(lockPath)) return false;
  const prepared = `${lockPath}.new-${owner.ownerId}`;
  try {
    mkdirSync(prepared);
    writeFileSync(join(prepared, ownerFile), `${JSON.stringify(owner)}\n`, { flag: 'wx', flush: true });
    renameSync(prepared, lockPath);
    return true;
  } catch (error) {
    rmSync(prepared, { recursive: true, force: true });
    if (existsSync(lockPath)) return false;
    throw error;
  }
}

const ownerFile = 'owner.json';

/** Nothing when there is no lock. A lock that tells nothing of its owner may have a live one. */
function readOwner(lockPath: string): RuntimeInstanceLockOwner | undefined {
  let owner: unknown;
  try {
    owner = JSON.parse(readFileSync(join(lockPath, ownerFile), 'utf8'));
  } catch (cause) {
    if (!existsSync(lockPath)) return undefined;
    const message = 'Agent Runtime lock could not be read; startup refused to prevent concurrent Workspace mutation';
    throw new Error(message, { cause });
  }
  if (isOwner(owner)) return owner;
  throw new Error('Agent Runtime lock content is invalid; startup refused to prevent concurrent Workspace mutation');
}

function isOwner(value: unknown): value is RuntimeInstanceLockOwner {
  if (typeof value !== 'object' || value === null) return false;
  const { version, ownerId, pid, databasePath, createdAt } = value as Record<string, unknown>;
  const hasTexts = [ownerId, databasePath, createdAt].every((text) => typeof text === 'string');
  return version === 1 && hasTexts && Number.isInteger(pid) && Number(pid) > 0;
}

/**
 * Another process may have judged the same owner and be quicker, so that its fresh lock stands here now. Then that one
 * stays, or goes back.
 */
function removeStaleLock(lockPath: string, { ownerId }: RuntimeInstanceLockOwner, aside: string): void {
  if (readOwner(lockPath)?.ownerId !== ownerId || !moveAway(lockPath, aside)) return;
  if (readOwner(aside)?.ownerId === ownerId) rmSync(aside, { recursive: true, force: true });
  else renameSync(aside, lockPath);
}

/**
 * What processes have left that were killed while they took a lock or removed one. Another start that loses its prepared
 * lock here finds ours.
 */
function removeLeftovers(lockPath: string, options: RuntimeInstanceLockOptions): void {
  const folder = dirname(lockPath);
  const leftovers = readdirSync(folder).filter((name) => name.startsWith(`${basename(lockPath)}.`));
  for (const path of leftovers.map((name) => join(folder, name))) {
    if (!isHeld(path, options)) rmSync(path, { recursive: true, force: true });
  }
}

/** A lock that was moved aside by mistake goes back at once. */
function isHeld(path: string, options: RuntimeInstanceLockOptions): boolean {
  try {
    const holder = readOwner(path);
    return holder !== undefined && ownerProcessStillActive(holder, options);
  } catch {
    return false;
  }
}

function releaseLock(lockPath: string, ownerId: string): void {
  const aside = `${lockPath}.released-${ownerId}`;
  if (holdsLock(lockPath, ownerId) && moveAway(lockPath, aside)) rmSync(aside, { recursive: true, force: true });
}

function holdsLock(lockPath: string, ownerId: string): boolean {
  try {
    return readOwner(lockPath)?.ownerId === ownerId;
  } catch {
    // Whatever stands there is not what we have written.
    return false;
  }
}

/** False when there is nothing to move. */
function moveAway(path: string, target: string): boolean {
  try {
    renameSync(path, target);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
    throw error;
  }
}
