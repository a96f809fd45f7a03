import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { describe, expect, it, vi } from 'vitest';

const program = fileURLToPath(new URL('./testing/host-program.ts', import.meta.url));

interface HostReport {
  folder: string;
  childId: number;
}

/** A small application in a process of its own, with a window and a busy background process. */
async function startHost(): Promise<{ host: ChildProcess; report: HostReport }> {
  const host = fork(program, { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const [report] = (await once(host, 'message')) as [HostReport];
  return { host, report };
}

/** Every process that has this text among its arguments. */
function processesWith(text: string): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((id) => {
      try {
        return id > 0 && readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(text);
      } catch {
        return false; // it has just ended
      }
    });
}

describe.runIf(process.platform === 'linux')('processes of an application', () => {
  it('are all gone after the host was killed', { timeout: 30_000 }, async () => {
    const { host, report } = await startHost();
    expect(processesWith(report.folder).length).toBeGreaterThan(2);
    host.kill('SIGKILL');
    await vi.waitFor(() => expect(processesWith(report.folder)).toEqual([]), { timeout: 5_000 });
    await vi.waitFor(() => expect(() => process.kill(report.childId, 0)).toThrow('ESRCH'), { timeout: 10_000 });
  });

  it('are all gone after the last window closed, and after the browser died', { timeout: 30_000 }, async () => {
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      const { host, report } = await startHost();
      const [browser] = processesWith(`--user-data-dir=${report.folder}`);
      const ended = once(host, 'exit');
      if (signal === 'SIGTERM') host.kill(signal);
      else process.kill(browser ?? 0, signal);
      expect(await ended).toEqual([0, null]);
      await vi.waitFor(() => expect(processesWith(report.folder)).toEqual([]), { timeout: 5_000 });
      process.kill(report.childId, 'SIGKILL');
    }
  });
});
