/*
 * Checks with a fake browser, a shell script that stays alive, that `openApplicationWindow` ends
 * its helper process when the signal fires, and starts none when the signal has fired before.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.js';
import { BrowserGoneError } from './debugging-pipe.js';
import { openApplicationWindow } from './open-application-window.js';

afterEach(() => vi.unstubAllEnvs());

it('leaves no browser behind when the one that should open the window is gone', async () => {
  const profile = fakeProgram('browser', 'echo $$ > "$(dirname "$0")/id"; exec sleep 60');
  const options = { executable: join(profile, 'browser'), profile, headless: false };
  const id = join(profile, 'id');
  const gone = new AbortController();
  const opening = openApplicationWindow(options, 'https://application.invalid/', gone.signal).catch((error) => error);
  // `exec` keeps the shell's process id for `sleep`. An empty file gives 0, which counts as not
  // yet written.
  const started = await vi.waitFor(() => Number(readFileSync(id, 'utf8')) || Promise.reject());
  gone.abort(new BrowserGoneError());
  expect(await opening).toBeInstanceOf(Error);
  // Signal 0 only asks whether the process exists; `ESRCH` means that it does not.
  await vi.waitFor(() => expect(() => process.kill(started, 0)).toThrow('ESRCH'));

  // A leftover file would hide whether the second call started anything.
  rmSync(id);
  await expect(openApplicationWindow(options, 'https://application.invalid/', gone.signal)).rejects.toThrow('gone');
  expect(existsSync(id)).toBe(false);
});
