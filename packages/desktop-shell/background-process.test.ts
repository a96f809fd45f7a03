/*
 * Forks a small script as a child process and checks the whole exchange with it. One listener per
 * event collects what arrives in `heard`, and the test waits on those lists, because messages and
 * output arrive asynchronously. Messages must come first, since the child can echo nothing after
 * 'leave'.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { forkBackgroundProcess } from './background-process.js';
import { temporaryFolder } from './testing/temporary-folder.js';

const echo = `
  console.log('out');
  console.error(process.argv.slice(2).join(), process.env.COLOUR);
  process.on('message', (message) => (message === 'leave' ? process.exit(3) : process.send(message)));
`;

it('exchanges messages with a background process until that ends', async () => {
  const modulePath = join(temporaryFolder(), 'echo.js');
  writeFileSync(modulePath, echo);
  const child = forkBackgroundProcess({
    modulePath,
    arguments: ['one', 'two'],
    serviceName: 'Echo',
    environment: { COLOUR: 'blue' },
  });
  const heard: Record<string, unknown[]> = { message: [], stdout: [], stderr: [], exit: [] };
  for (const event of ['message', 'stdout', 'stderr', 'exit'] as const) {
    child.on(event, (detail) => heard[event]?.push(detail));
  }

  // The child sends this back, so the bytes cross the channel twice. JSON would turn them into a
  // plain object, and `toEqual` would then fail.
  const message = { bytes: new Uint8Array([1, 2, 3]), absent: undefined };
  child.post(message);
  child.post('second');
  await vi.waitFor(() => expect(heard.message).toEqual([message, 'second']), { timeout: 5_000 });
  child.post('leave');
  await vi.waitFor(() => expect(heard.exit).toEqual([3]), { timeout: 5_000 });
  expect(heard).toMatchObject({ stdout: ['out\n'], stderr: ['one,two blue\n'] });
  expect(() => child.post('late')).toThrow('Echo has ended');
});
