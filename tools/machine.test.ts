import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

/** Prepares a machine with a package manager that installs nothing. */
function prepareMachine(wanted: string, { platform = 'linux', folder = temporaryFolder() } = {}) {
  const installer = join(folder, 'apt-get');
  writeFileSync(installer, '#!/bin/sh\nexit 0\n');
  chmodSync(installer, 0o755);
  const machine = pathToFileURL(join('tools', 'machine.mjs'));
  const script = `Object.defineProperty(process, 'platform', { value: '${platform}' });
    const { prepareMachine } = await import('${machine}'); await prepareMachine(${wanted}); console.log('Prepared');`;
  return spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, PATH: folder, HOME: folder, LOCALAPPDATA: folder },
    encoding: 'utf8',
  });
}

it('asks for a program that is still not to be found after it was installed', () => {
  const { status, stdout, stderr } = prepareMachine("['browser']");
  expect(stderr).toBe(
    'Please install chromium (draws the windows). On Debian or Ubuntu: sudo apt-get install chromium chromium-sandbox fonts-noto-cjk\n',
  );
  expect(stdout).not.toContain('Prepared');
  expect(status).toBe(1);
});

it('goes on without a program that is wanted but not needed', () => {
  const { status, stdout, stderr } = prepareMachine("['dialogs'], []");
  expect(stderr).toContain('Please install zenity (asks for files and folders).');
  expect(stdout).toContain('Prepared');
  expect(status).toBe(0);
});

it.each([
  ['darwin', 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
  ['win32', 'Microsoft/Edge/Application/msedge.exe'],
])('finds a browser where installers of %s put it, and asks for nothing that only Linux needs', (platform, place) => {
  const wanted = "['browser', 'sandbox', 'keyStore', 'dialogs', 'trash', 'links']";
  const folder = temporaryFolder();
  expect(prepareMachine(wanted, { platform, folder }).stderr).toBe(
    'Please install Google Chrome (draws the windows).\n',
  );
  mkdirSync(dirname(join(folder, place)), { recursive: true });
  writeFileSync(join(folder, place), '');
  expect(prepareMachine(wanted, { platform, folder })).toMatchObject({ stderr: '', stdout: 'Prepared\n', status: 0 });
});
