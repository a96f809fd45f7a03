import { spawnSync } from 'node:child_process';

/**
 * When the process with this id was started, if that can be told. Ids are used again, so a lock is only its owner's while
 * this time lies before the lock's.
 */
export function nativeProcessStartedAt(pid: number, platform: NodeJS.Platform = process.platform): Date | undefined {
  if (!Number.isInteger(pid) || pid <= 0) return undefined;
  const [program, ...options] = platform === 'win32' ? windowsProbe(pid) : ['/bin/ps', '-p', `${pid}`, '-o', 'lstart='];
  const { error, status, stdout } = spawnSync(program!, options, {
    encoding: 'utf8',
    timeout: 3_000,
    windowsHide: true,
    // In another language `ps` prints month names that no date parser knows.
    env: { ...process.env, LC_ALL: 'C' },
  });
  if (error || status !== 0) return undefined;
  const startedAt = new Date(stdout.trim());
  return Number.isNaN(startedAt.getTime()) ? undefined : startedAt;
}

/** Prints the time in ISO-8601, in UTC. */
function windowsProbe(pid: number): string[] {
  const process = `Get-CimInstance Win32_Process -Filter 'ProcessId = ${pid}' -ErrorAction Stop`;
  const expression = `(${process}).CreationDate.ToUniversalTime().ToString('o')`;
  return ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', expression];
}

export function isProcessIdTaken(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // The process is there, but it belongs to somebody else.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
