import { readFileSync } from 'node:fs';
import { isProcessIdTaken, nativeProcessStartedAt } from './native-process-started-at.js';

/** What a lock tells of the process that has taken it. */
export interface LockOwner {
  pid: number;
  createdAt: string;
  /** Missing in locks of older builds, and where the system gives none. */
  processMark?: string;
}

export interface ProcessProbes {
  isProcessAlive?: (pid: number) => boolean;
  processStartedAt?: (pid: number) => Date | undefined;
}

/** Some systems tell the start of a process in whole seconds. */
const startTimeToleranceMs = 1_000;

/** Ids are used again: a process that began after the lock has only got the id of its owner. */
export function ownerProcessStillActive(owner: LockOwner, probes: ProcessProbes = {}): boolean {
  const { isProcessAlive = isProcessRunning, processStartedAt = nativeProcessStartedAt } = probes;
  const { pid, createdAt, processMark: mark } = owner;
  if (!isProcessAlive(pid)) return false;
  const presentMark = mark && processMark(pid);
  if (presentMark) return presentMark === mark;
  const lockedAt = Date.parse(createdAt);
  // Known exactly, and in a container every start may have the same id.
  if (pid === process.pid) return !(lockedAt < performance.timeOrigin);
  const startedAt = processStartedAt(pid)?.getTime();
  return startedAt === undefined || Number.isNaN(lockedAt) || startedAt <= lockedAt + startTimeToleranceMs;
}

/**
 * Tells a process from all others that have had its id, also when the clock was set meanwhile. Nothing where the system
 * does not tell.
 */
export function processMark(pid: number): string | undefined {
  const bootId = linuxFact('/proc/sys/kernel/random/boot_id');
  const status = linuxStatus(pid);
  return bootId && status && `${bootId.trim()}:${status.startedAfterBoot}`;
}

/**
 * Tells whether a process runs. In a container, nobody may collect a killed one; its id stays taken, although it has
 * ended.
 */
function isProcessRunning(pid: number): boolean {
  return isProcessIdTaken(pid) && linuxStatus(pid)?.state !== 'Z';
}

function linuxStatus(pid: number): { state?: string; startedAfterBoot?: string } | undefined {
  // The fields follow the program's name, which stands in brackets and may hold some itself.
  const fields = linuxFact(`/proc/${pid}/stat`)?.split(') ').at(-1)?.split(' ');
  return fields && { state: fields[0], startedAfterBoot: fields[19] };
}

/** Other systems have no such files. */
function linuxFact(path: string): string | undefined {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return undefined;
  }
}
