/*
 * Starts shell scripts in place of a browser and checks that each way of failing reaches the user
 * as a message that helps. Some failures are found before anything is spawned, others are read
 * from the exit code and the error output.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.js';
import { temporaryFolder } from '../testing/temporary-folder.js';
import { findBrowser } from './find-browser.js';
import { startBrowser } from './start-browser.js';

describe('a browser that cannot start', () => {
  const folder = temporaryFolder();
  const file = join(folder, 'file');
  // A plain file where a folder is needed: nothing can be created below it, whatever the user's
  // rights.
  writeFileSync(file, '');
  afterEach(() => vi.unstubAllEnvs());

  it.each([
    ['no display', { headless: false }, 'exit 0', 'There is no display to open windows on'],
    ['an unwritable profile', { profile: join(file, 'profile') }, 'exit 0', 'cannot be written'],
    ['no sandbox', {}, 'echo "FATAL: No usable sandbox!" >&2; exit 1', 'apt install chromium-sandbox'],
    ['an X server out of reach', {}, 'echo "Missing X server or $DISPLAY" >&2; exit 1', 'cannot reach the display'],
    ['a sudden end', {}, 'echo "strange" >&2; exit 7', 'exit code 7)\nstrange'],
  ])('says so: %s', async (_, options, script, words) => {
    // Both are emptied for every case; the others get past the display check by being headless.
    vi.stubEnv('DISPLAY', '');
    vi.stubEnv('WAYLAND_DISPLAY', '');
    const executable = join(fakeProgram('browser', script), 'browser');
    // The display and profile checks throw synchronously. The `async` wrapper turns that into a
    // rejection, so one expectation fits all cases.
    const start = async () =>
      startBrowser({ executable, profile: join(folder, 'profile'), headless: true, ...options });
    await expect(start()).rejects.toThrow(words);
  });

  it('says so: not installed', async () => {
    expect(() => findBrowser('linux', { PATH: folder })).toThrow('apt install chromium');
    await expect(startBrowser({ executable: '/nowhere', profile: folder, headless: true })).rejects.toThrow('/nowhere');
  });
});
