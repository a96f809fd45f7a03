import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished } from 'vitest';
import { startLocalServices } from './local-services.js';
import { findRunningServices } from './running-services.js';
import { openServices } from './testing/open-services.js';

const program = fileURLToPath(new URL('./main.ts', import.meta.url));

/** Starts the program from another process, which first does what `next` says. Both write to the same output. */
function startFromParent(next = '') {
  const start = `
    const stdio = ['ignore', 'inherit', 'inherit', 'ipc'];
    require('node:child_process').spawn(process.execPath, process.argv.slice(1), { stdio });
    ${next}`;
  const parent = spawn(process.execPath, ['-e', start, program, '--any-port'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void parent.kill('SIGKILL'));
  // The output stays open as long as somebody could still write to it.
  return { parent, bothEnded: once(parent.stdout, 'close') };
}

it('prints its addresses when they answer, and ends when its parent is gone', async () => {
  const { parent, bothEnded } = startFromParent();
  const [line] = await once(createInterface({ input: parent.stdout }), 'line');
  const { webBaseUrl } = JSON.parse(line);
  expect((await fetch(webBaseUrl)).status).toBe(200);
  parent.kill('SIGKILL');
  await bothEnded;
  await expect(fetch(webBaseUrl)).rejects.toThrow('fetch failed');
});

it('ends also when its parent was gone before it could look', async () => {
  const { parent, bothEnded } = startFromParent("process.kill(process.pid, 'SIGKILL');");
  parent.stdout.resume();
  await bothEnded;
});

it('tells running services of ours from another program at their port', async () => {
  const { services } = await openServices();
  expect(await findRunningServices(services.addresses.webBaseUrl)).toEqual(services.addresses);
  const other = createServer((_, response) => response.end('{}')).listen(0, '127.0.0.1');
  onTestFinished(() => void other.close());
  await once(other, 'listening');
  expect(await findRunningServices(`http://127.0.0.1:${(other.address() as AddressInfo).port}`)).toBeUndefined();
});

it('takes the place of services that have ended, for whoever still uses their addresses', async () => {
  const earlier = await startLocalServices({ anyPort: true });
  const { refresh_token } = await earlier.signIn();
  await earlier.close();
  const { services } = await openServices({ inPlaceOf: earlier.addresses });
  expect(services.addresses).toEqual(earlier.addresses);
  expect(readFileSync(services.addresses.certificateFile, 'utf8')).toContain('BEGIN CERTIFICATE');
  const form = new URLSearchParams({ grant_type: 'refresh_token', refresh_token, client_id: 'ambrel-desktop' });
  const tokenAddress = `${services.addresses.apiBaseUrl}/v1/desktop/oauth/token`;
  expect((await fetch(tokenAddress, { method: 'POST', body: form })).status).toBe(200);
});
