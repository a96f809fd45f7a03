/*
 * Runs `DesktopSystem` against shell scripts that stand in for `xdg-open` and the browser, and
 * reads from files what they were started with.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.js';
import { DesktopSystem } from './desktop-system.js';

const url = 'https://shop.example/';

describe.runIf(process.platform === 'linux')('the desktop around us', () => {
  afterEach(() => vi.unstubAllEnvs());

  it('shows web pages in the installed browser when the user has none', async () => {
    const folder = fakeProgram('browser', 'echo "$@" >> "$(dirname "$0")/shown"');
    const system = new DesktopSystem(() => join(folder, 'browser'));
    const shown = () => readFileSync(join(folder, 'shown'), 'utf8');
    fakeProgram('xdg-open', `echo "own $1" >> ${folder}/shown`);
    await system.openUrl(url);
    expect(shown()).toBe(`own ${url}\n`);
    fakeProgram('xdg-open', 'exit 3');
    await system.openUrl(url);
    // `openUrl` settles once the browser has spawned, perhaps before the script has written its
    // line, so this polls. Browser switches may come before the address.
    await vi.waitFor(() => expect(shown().trim().split('\n').at(-1)).toMatch(/^(?!own).*https:\/\/shop\.example\/$/));
    expect(await system.openPath('/some/file')).toBe('No program opens /some/file');
    for (const other of ['file:///etc/passwd', 'mailto:shop@shop.example']) {
      await expect(system.openUrl(other)).rejects.toThrow('Only web pages can be opened');
    }
  });

  it('does not wait until the user has closed what it opened', async () => {
    const folder = fakeProgram('xdg-open', 'echo $$ > "$(dirname "$0")/id"; exec sleep 60');
    // The script sleeps for 60 s, so the limit of 50 ms wins the race in `#open` and counts as
    // success.
    const system = new DesktopSystem(() => 'none', 50);
    expect(await system.openPath('/some/film')).toBeUndefined();
    // A missing file throws and an empty one gives 0, which is rejected: either way `waitFor`
    // tries again.
    const id = await vi.waitFor(() => Number(readFileSync(join(folder, 'id'), 'utf8')) || Promise.reject());
    process.kill(id); // it would outlive us
  });
});
