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
  const status = linuxStatus(pid);
  return status && `${status.bootId}:${status.startedAfterBoot}`;
}

function linuxStatus(pid: number): { state: string; startedAfterBoot: string; bootId: string } | undefined {
  try {
    // The fields follow the program's name, which stands in brackets and may hold some itself.
    const fields = readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)!.split(' ');
    const bootId = readFileSync('/proc/sys/kernel/random/boot_id', 'latin1').trim();
    return { state: fields[0]!, startedAfterBoot: fields[19]!, bootId };
  } catch {
    // Other systems have no such files.
    return undefined;
  }
}
