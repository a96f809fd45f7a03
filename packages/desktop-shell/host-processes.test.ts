import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { describe, expect, it, vi } from 'vitest';
import { temporaryFolder } from './testing/temporary-folder.js';

const program = fileURLToPath(new URL('./testing/host-program.ts', import.meta.url));

/** A small application in a process of its own, with a window and a busy background process. */
async function startHost(): Promise<{ host: ChildProcess; folder: string; childId: number }> {
  const folder = temporaryFolder();
  const host = fork(program, [folder], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const [childId] = (await once(host, 'message')) as [number];
  return { host, folder, childId };
}

/** Every process with this text among its arguments, or only those that this one has started. */
function processesWith(text: string, parent?: ChildProcess): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((id) => {
      try {
        if (!id || !readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(text)) return false;
        return !parent || readFileSync(`/proc/${id}/status`, 'utf8').includes(`PPid:\t${parent.pid}\n`);
      } catch {
        return false; // it has just ended
      }
    });
}

describe.runIf(process.platform === 'linux')('processes of an application', () => {
  it('are all gone after the host was killed', { timeout: 30_000 }, async () => {
    const { host, folder, childId } = await startHost();
    expect(processesWith(folder).length).toBeGreaterThan(2);
    host.kill('SIGKILL');
    await vi.waitFor(() => expect(processesWith(folder)).toEqual([]), { timeout: 5_000 });
    await vi.waitFor(() => expect(() => process.kill(childId, 0)).toThrow('ESRCH'), { timeout: 10_000 });
  });

  it.each<[string, (host: ChildProcess, browser: number) => void]>([
    ['the host was told to end', (host) => host.kill('SIGTERM')],
    ['whoever has started the host left', (host) => host.disconnect()],
    ['the browser died', (_, browser) => process.kill(browser, 'SIGKILL')],
  ])('are all gone after %s', { timeout: 30_000 }, async (_, end) => {
    const { host, folder, childId } = await startHost();
    // Those that the browser has started name its profile, too, and may have lower ids.
    const [browser = Number.NaN] = processesWith(`--user-data-dir=${folder}`, host);
    const ended = once(host, 'exit');
    end(host, browser);
    expect(await ended).toEqual([0, null]);
    await vi.waitFor(() => expect(processesWith(folder)).toEqual([]), { timeout: 5_000 });
    process.kill(childId, 'SIGKILL');
  });
});
