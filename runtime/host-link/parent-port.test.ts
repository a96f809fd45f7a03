/*
 * Tests the parent port from outside with a real process, once forked with a channel and once
 * spawned without.
 */
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished } from 'vitest';
import { forkBackgroundProcess } from '../../packages/desktop-shell/index.js';

const program = fileURLToPath(new URL('./parent-port-fixture.ts', import.meta.url));

it('carries bytes between the host and this process', async () => {
  const child = forkBackgroundProcess({ modulePath: program, arguments: [], serviceName: 'echo' });
  // Registered before the first await, so a failed expectation leaves no child running.
  onTestFinished(() => child.kill());
  // Listens before posting, so the echo cannot be missed.
  const answer = new Promise((resolve) => child.on('message', resolve));
  const message = { kind: 'html', html: Uint8Array.of(0, 200, 255) };
  child.post(message);
  expect(await answer).toEqual(message);
});

it('says who must start the process', () => {
  // A plain spawn opens no message channel, so `process.send` is missing.
  const { status, stderr } = spawnSync(process.execPath, [program], { encoding: 'utf8' });
  expect(status).not.toBe(0);
  expect(stderr).toContain("must be started by the desktop shell's utility process");
});
