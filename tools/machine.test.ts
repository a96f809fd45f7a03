/*
 * Runs a copy of machine.mjs in a child process, against a small project in a temporary folder,
 * and judges it by output, exit status and files. The helper writes that project, with PATH
 * leading to its folder alone, so that programs of the real machine are not found there. A test
 * may hand in shell text for the package manager and a script for the build, or reuse a folder to
 * prepare it twice.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, cpSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

/** Prepares a machine with a package manager that installs nothing, for a project of its own. */
function prepareMachine(
  wanted: string,
  { platform = 'linux', folder = temporaryFolder(), installer = '', build = '' } = {},
) {
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  write('apt-get', `#!/bin/sh\n${installer}\n`);
  chmodSync(join(folder, 'apt-get'), 0o755);
  write('package.json', '{ "optionalDependencies": {} }');
  write('package-lock.json', '{}');
  // The stamp matches the hash of the lock file, so the libraries count as installed and npm is
  // never asked.
  write('node_modules/.installed', createHash('sha256').update('{}').digest('hex'));
  write('tools/build-folder.mjs', build);
  // machine.mjs takes the project root from its own place, so the copy works on this folder.
  for (const name of ['machine.mjs', 'run-with-progress.mjs']) cpSync(join('tools', name), join(folder, 'tools', name));
  const machine = pathToFileURL(join(folder, 'tools', 'machine.mjs'));
  // The platform must be set before the import, as machine.mjs reads it while loading. `wanted` is
  // pasted in as source and may hold both arguments.
  const script = `Object.defineProperty(process, 'platform', { value: '${platform}' });
    const { prepareMachine } = await import('${machine}'); await prepareMachine(${wanted}); console.log('Prepared');`;
  return spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, PATH: folder, HOME: folder, LOCALAPPDATA: folder },
    encoding: 'utf8',
  });
}

it('asks for a program that is still not to be found after it was installed', () => {
  const { status, stdout, stderr } = prepareMachine("['browser']");
  // Root gets this line from the second search, after the empty installation; others get it from
  // the first.
  expect(stderr).toBe(
    'Please install chromium (draws the windows). On Debian or Ubuntu: sudo apt-get install chromium chromium-sandbox fonts-noto-cjk fonts-noto-color-emoji\n',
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

const installsPackages = process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');

it.runIf(installsPackages)(
  'builds while programs are being installed, and leaves it to the command to speak of it',
  () => {
    const folder = temporaryFolder();
    // It goes on until it has seen the build, or for ten seconds.
    const installer = `case "$*" in *zenity*)
    for moment in 0 1 2 3 4 5 6 7 8 9; do [ -e '${folder}/built' ] && exec /bin/mv '${folder}/built' '${folder}/seen'; /bin/sleep 1; done
  esac`;
    const build = `import { writeFileSync } from 'node:fs'; writeFileSync('built', ''); console.log('Building …');`;
    const { stdout, status } = prepareMachine("['dialogs'], []", { folder, installer, build });
    // The dot matches no line break, so a line printed by the build would fail this.
    expect(stdout).toMatch(/^Installing zenity .*\nPrepared\n$/);
    expect(status).toBe(0);
    expect(existsSync(join(folder, 'seen'))).toBe(true);
  },
);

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
  // An empty file will do, since the search only asks whether the path exists.
  writeFileSync(join(folder, place), '');
  expect(prepareMachine(wanted, { platform, folder })).toMatchObject({ stderr: '', stdout: 'Prepared\n', status: 0 });
});
