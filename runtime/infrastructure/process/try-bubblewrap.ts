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

const namespaceOptions = new Map<string, readonly string[]>();

/**
 * Keeps commands from making namespaces of their own, in which they could ask more of the kernel. Earlier versions, and
 * those that run with the rights of root, cannot do that.
 */
export function withoutNamespaces(executable: string): readonly string[] {
  const known = namespaceOptions.get(executable);
  if (known) return known;
  const options = ['--unshare-user', '--disable-userns'];
  const { status } = spawnSync(executable, [...options, '--ro-bind', '/', '/', '/bin/bash', '-c', ':'], {
    stdio: 'ignore',
    timeout: 10_000,
  });
  const found = status === 0 ? options : [];
  namespaceOptions.set(executable, found);
  return found;
}
