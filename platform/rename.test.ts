/*
 * Queues refusals on spied rename functions and checks whether a move is tried again or fails at
 * once. Once the queue is empty the spies do the real work, so files truly move. The queues
 * outlive a case unless they are reset.
 */
import * as fs from 'node:fs';
import * as files from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { rename, renameSync } from './rename.js';
import { temporaryFolder } from './temporary-folder.js';

vi.mock('node:fs', { spy: true });
vi.mock('node:fs/promises', { spy: true });
// Of 100 refusals seven attempts use up seven, and the other variant's queue stays full: what is
// left would hit the next case.
afterEach(() => void vi.resetAllMocks());

function refuseRenames({ count, code }: { count: number; code: string }): void {
  const refusal = Object.assign(new Error(`${code}: rename`), { code });
  for (let refused = 0; refused < count; refused += 1) {
    vi.mocked(fs.renameSync).mockImplementationOnce(() => {
      throw refusal;
    });
    vi.mocked(files.rename).mockRejectedValueOnce(refusal);
  }
}

// The async wrapper turns a throw into a rejection, so one body serves both.
describe.each([
  ['renameSync', async (...paths: Parameters<typeof renameSync>) => renameSync(...paths)],
  ['rename', rename],
])('%s', (_, move) => {
  // Three refusals cost 10, 20 and 40 ms, then the fourth attempt succeeds. Where a single refusal
  // must be final, any second attempt would move the file and fail the case.
  it.each([
    { platform: 'win32', code: 'EPERM', count: 3, moves: true },
    { platform: 'win32', code: 'EBUSY', count: 100, moves: false },
    { platform: 'win32', code: 'ENOSPC', count: 1, moves: false },
    { platform: 'linux', code: 'EACCES', count: 1, moves: false },
  ] as const)('on $platform, after $code $count times: $moves', async ({ platform, code, count, moves }) => {
    const [from, to] = ['a', 'b'].map((name) => join(temporaryFolder(), name)) as [string, string];
    fs.writeFileSync(from, 'text');
    refuseRenames({ count, code });
    const moved = move(from, to, platform);
    if (moves) await moved;
    else await expect(moved).rejects.toThrow(code);
    expect([fs.existsSync(from), fs.existsSync(to)]).toEqual([!moves, moves]);
  });
});
