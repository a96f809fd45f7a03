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

it('prints its addresses when they answer, and ends when its parent is gone', async () => {
  const start = `require('node:child_process').spawn(process.execPath, process.argv.slice(1), { stdio: 'inherit' })`;
  const parent = spawn(process.execPath, ['-e', start, program, '--any-port'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void parent.kill('SIGKILL'));
  const [line] = await once(createInterface({ input: parent.stdout }), 'line');
  const { webBaseUrl } = JSON.parse(line);
  expect((await fetch(webBaseUrl)).status).toBe(200);
  // The output stays open as long as somebody could still write to it.
  const ended = once(parent.stdout, 'close');
  parent.kill('SIGKILL');
  await ended;
  await expect(fetch(webBaseUrl)).rejects.toThrow('fetch failed');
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
