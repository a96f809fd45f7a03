/*
 * Checks how the services start, share their addresses between starts and end, partly by spawning
 * the real program and partly by calling its functions within the test process. A spawned program
 * reports its addresses as one line of JSON on standard output, which the tests parse and then
 * probe with fetch. Tests that use an identity depend on order: first the empty cache folder, then
 * the identity, then the services.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startLocalServices } from './local-services.js';
import { readOwnIdentity } from './own-identity.js';
import { findRunningServices, noteRunningServices } from './running-services.js';
import { openServices } from './testing/open-services.js';

const program = fileURLToPath(new URL('./main.ts', import.meta.url));

/** Where nobody has started anything yet. */
function openCacheFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-cache-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Changes process.env, which a program spawned afterwards inherits, so this has to run before
  // `readOwnIdentity` and before `spawn`.
  vi.stubEnv('XDG_CACHE_HOME', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  return folder;
}

/** Starts the program from another process, which first does what `next` says. Both write to the same output. */
function startFromParent(next = '') {
  // With `-e`, argv holds the executable and then the extra arguments, so `slice(1)` yields the
  // program and `--any-port`. The `ipc` entry opens the channel whose loss tells the program that
  // its parent is gone.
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
  // SIGKILL leaves the parent no chance to pass anything on, so the program has to notice the lost
  // channel by itself.
  parent.kill('SIGKILL');
  await bothEnded;
  await expect(fetch(webBaseUrl)).rejects.toThrow('fetch failed');
});

it('ends also when its parent was gone before it could look', async () => {
  const { parent, bothEnded } = startFromParent("process.kill(process.pid, 'SIGKILL');");
  // Unread output would keep the stream from emitting `close`, and `bothEnded` would never
  // resolve.
  parent.stdout.resume();
  await bothEnded;
});

it('finds the services of an earlier start, and believes no other program at their port', async () => {
  openCacheFolder();
  const identity = readOwnIdentity();
  expect(readOwnIdentity()).toEqual(identity);
  // The mask keeps the bits for group and others: 0o600 gives 0, while 0o644 would give 0o44 and
  // fail.
  expect(statSync(join(identity.folder, 'identity.json')).mode & 0o77).toBe(0);
  expect(await findRunningServices(identity)).toBeUndefined();
  const { services } = await openServices({ identity });
  noteRunningServices(identity, services.addresses);
  expect(await findRunningServices(identity)).toEqual(services.addresses);

  // These run without our identity, so although they answer at the noted addresses, they must not
  // be taken for ours.
  const { services: others } = await openServices();
  noteRunningServices(identity, others.addresses);
  expect(await findRunningServices(identity)).toBeUndefined();
});

it('finds a place beside other programs at the usual ports', async () => {
  const other = createServer().listen(3000, '127.0.0.1');
  await Promise.race([once(other, 'listening'), once(other, 'error')]); // taken by us, or already
  onTestFinished(() => void other.close());
  openCacheFolder();
  // Without `--any-port` it tries the usual ports first and falls back to free ones when that
  // fails.
  const own = spawn(process.execPath, [program], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  });
  onTestFinished(() => void own.kill());
  const [line] = await once(createInterface({ input: own.stdout! }), 'line');
  const { webBaseUrl } = JSON.parse(line);
  expect(new URL(webBaseUrl).port).not.toBe('3000');
  expect((await fetch(webBaseUrl)).status).toBe(200);
});

it('takes the place of services that have ended, for whoever still uses their addresses', async () => {
  openCacheFolder();
  const identity = readOwnIdentity();
  const earlier = await startLocalServices({ anyPort: true, identity });
  // Issued before the close, so that the successor can accept it only through the key in the
  // shared identity.
  const { refresh_token } = await earlier.signIn();
  await earlier.close();
  const { services } = await openServices({ inPlaceOf: earlier.addresses, identity });
  expect(services.addresses).toEqual(earlier.addresses);
  expect(readFileSync(services.addresses.certificateFile, 'utf8')).toContain('BEGIN CERTIFICATE');
  const form = new URLSearchParams({ grant_type: 'refresh_token', refresh_token, client_id: 'ambrel-desktop' });
  const tokenAddress = `${services.addresses.apiBaseUrl}/v1/desktop/oauth/token`;
  expect((await fetch(tokenAddress, { method: 'POST', body: form })).status).toBe(200);
});
