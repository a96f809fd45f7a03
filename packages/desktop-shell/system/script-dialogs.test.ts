/*
 * Puts a fake in place of each system's script program and checks both directions: the request
 * that arrives at its input, and the paths, the cancellation or the error that come back.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.js';
import { powerShell } from './power-shell.js';
import { ScriptDialogs } from './script-dialogs.js';

afterEach(() => vi.unstubAllEnvs());

// The Windows program is a path with backslashes. As it has no slash, other systems take it for a
// plain name and look it up in PATH.
describe.runIf(process.platform !== 'win32').each([
  ['darwin', 'osascript'],
  ['win32', powerShell('')[0]],
] as const)('the dialogs of %s', (platform, program) => {
  const dialogs = new ScriptDialogs(platform);

  it('ask the system in its own script, and give the paths that it answers', async () => {
    // The fake keeps its input in a file beside itself, which `asked` reads back after each
    // dialog.
    const folder = fakeProgram(program, `cat > "$(dirname "$0")/asked"; echo '["/films/Été 张伟.mp4"]'`);
    const filters = [{ name: 'Films', extensions: ['mp4'] }];
    const options = { title: 'It\'s "new"', defaultPath: '/films/a.mp4', filters };
    const asked = () => JSON.parse(readFileSync(join(folder, 'asked'), 'utf8'));
    expect(await dialogs.open({ ...options, choose: 'files' })).toEqual(['/films/Été 张伟.mp4']);
    expect(asked()).toEqual({ ...options, task: 'open', choose: 'files' });
    expect(await dialogs.save(options)).toBe('/films/Été 张伟.mp4');
    expect(asked()).toEqual({ ...options, task: 'save' });
  });

  it('tell a cancelled dialog from one that failed', async () => {
    fakeProgram(program, "echo '[]'");
    expect(await dialogs.save({ title: 'Save', defaultPath: '/a' })).toBeUndefined();
    fakeProgram(program, 'echo "not allowed" >&2; exit 1');
    await expect(dialogs.open({ title: 'Open', choose: 'folder' })).rejects.toThrow('not allowed');
  });
});
