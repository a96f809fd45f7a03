import { spawnSync } from 'node:child_process';
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

it('asks for a program that is still not to be found after it was installed', () => {
  const folder = temporaryFolder();
  const installer = join(folder, 'apt-get');
  writeFileSync(installer, '#!/bin/sh\nexit 0\n');
  chmodSync(installer, 0o755);
  const machine = pathToFileURL(join('tools', 'machine.mjs'));
  const script = `import { prepareMachine } from '${machine}'; prepareMachine(['browser']); console.log('Prepared');`;

  const { status, stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, PATH: folder },
    encoding: 'utf8',
  });

  expect(stderr).toBe(
    'Please install chromium (draws the windows). On Debian or Ubuntu: sudo apt-get install chromium chromium-sandbox fonts-noto-cjk\n',
  );
  expect(stdout).not.toContain('Prepared');
  expect(status).toBe(1);
});
