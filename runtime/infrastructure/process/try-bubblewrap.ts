import { spawn, spawnSync } from 'node:child_process';

const known = new Set<string>();
const trial = [
  ...['--unshare-all', '--cap-drop', 'ALL', '--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev'],
  ...['/bin/bash', '-c', ':'],
];
const timeout = 10_000;

/**
 * Why bubblewrap confines nothing here although it is installed; nothing when it works. Some distributions and containers
 * forbid users what it needs.
 */
export function tryBubblewrap(executable: string): string | undefined {
  if (known.has(executable)) return undefined;
  const { status, error, stderr } = spawnSync(executable, trial, {
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
    timeout,
  });
  if (status !== 0) return error?.message ?? stderr.trim().split('\n').at(-1)!;
  known.add(executable);
  return undefined;
}

/** Tries it while this process does something else. Whoever asks afterwards need not wait, unless it does not work. */
export function tryBubblewrapAhead(executable: string): Promise<void> {
  return new Promise((resolve) => {
    const attempt = spawn(executable, trial, { stdio: 'ignore', timeout });
    attempt.on('exit', (status) => {
      if (status === 0) known.add(executable);
      resolve();
    });
    attempt.on('error', () => resolve()); // whoever asks tries again, and hears why
  });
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
