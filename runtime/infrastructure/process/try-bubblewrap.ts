import { spawnSync } from 'node:child_process';

const known = new Set<string>();

/**
 * Why bubblewrap confines nothing here although it is installed; nothing when it works. Some distributions and containers
 * forbid users what it needs.
 */
export function tryBubblewrap(executable: string): string | undefined {
  if (known.has(executable)) return undefined;
  const view = ['--unshare-all', '--cap-drop', 'ALL', '--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev'];
  const { status, error, stderr } = spawnSync(executable, [...view, '/bin/bash', '-c', ':'], {
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
    timeout: 10_000,
  });
  if (status !== 0) return error?.message ?? stderr.trim().split('\n').at(-1)!;
  known.add(executable);
  return undefined;
}
