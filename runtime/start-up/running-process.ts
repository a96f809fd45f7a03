import { readFileSync } from 'node:fs';
import { defaultIsProcessAlive } from '../../platform/native-process-started-at.js';

/** In a container, nobody may collect a killed process; its id stays taken, although it has ended. */
export function isProcessRunning(pid: number): boolean {
  return defaultIsProcessAlive(pid) && linuxStatus(pid)?.state !== 'Z';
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
