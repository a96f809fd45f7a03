import { expect, it } from 'vitest';
import { classifySandboxExecutionFailure } from './classify-sandbox-failure.js';
import type { SandboxBackend } from './host-runtimes.js';
import type { SandboxRunnerRequest } from './sandbox-runner.js';
import { type SandboxCommandRequest, SandboxedCommandExecutionService } from './sandboxed-command-execution-service.js';

function open(backend: SandboxBackend, server = 'http://127.0.0.1:8080') {
  const events: string[] = [];
  const requests: SandboxRunnerRequest[] = [];
  const service = new SandboxedCommandExecutionService({
    runner: () => ({
      backend,
      async run(request) {
        events.push('run');
        requests.push(request);
        if (request.cwd === '/refused') throw new Error('refused');
        return { exitCode: 0, output: '' };
      },
    }),
    createPublicNetworkProxy: ({ admittedOrigins }) => ({
      async start() {
        events.push(`start ${admittedOrigins}`);
        return { server, username: 'me', password: 'p@ss' };
      },
      serve: async () => {},
      bytes: 0,
      async close() {
        events.push('close');
      },
    }),
  });
  const run = (members: Partial<SandboxCommandRequest>) =>
    service.run({ network: 'public', environment: { NO_PROXY: '*', OWN: '1' }, ...members } as SandboxCommandRequest);
  return { events, requests, run };
}

it.each(['seatbelt', 'bubblewrap'] as const)(
  'gives a command on %s a proxy of its own, and ends it in any case',
  async (backend) => {
    const { events, requests, run } = open(backend);
    await run({ admittedOrigins: ['http://127.0.0.1:1'] });
    const proxy = 'http://me:p%40ss@127.0.0.1:8080/';
    expect(requests[0]).toMatchObject({
      networkAccess: true,
      networkProxyPort: 8080,
      environment: { OWN: '1', HTTP_PROXY: proxy, https_proxy: proxy, NO_PROXY: '', NODE_USE_ENV_PROXY: '1' },
    });
    await expect(run({ cwd: '/refused' })).rejects.toThrow('refused');
    expect(events).toEqual(['start http://127.0.0.1:1', 'run', 'close', 'start undefined', 'run', 'close']);
    await run({ network: 'none' });
    await run({ network: 'all' });
    expect(requests.slice(2).map(({ networkAccess, networkProxyPort }) => [networkAccess, networkProxyPort])).toEqual([
      [false, undefined],
      [true, undefined],
    ]);
  },
);

it('takes no proxy whose place it does not know', async () => {
  for (const server of ['https://127.0.0.1:8080', 'http://localhost:8080', 'http://127.0.0.1:80', 'nonsense']) {
    const { events, run } = open('seatbelt', server);
    await expect(run({})).rejects.toThrow('proxy endpoint is invalid');
    expect(events).toEqual(['start undefined', 'close']);
  }
});

it('leaves the network of Windows to its own sandbox', async () => {
  const { events, requests, run } = open('windows-restricted-runner');
  await run({});
  expect([events, requests[0]!.networkAccess, requests[0]!.environment.NO_PROXY]).toEqual([['run'], true, '*']);
  await expect(run({ network: 'all' })).rejects.toThrow('does not support approved local');
});

it.each([
  [{ exitCode: 0, output: 'permission denied' }, undefined],
  [{ exitCode: null, output: '' }, undefined],
  [
    { exitCode: 1, output: ' \n' },
    { category: 'command_failed', retryable: false },
  ],
  [
    { exitCode: 127, output: 'x: Permission  Denied' },
    { category: 'sandbox_denied', retryable: true, diagnostic: 'x: Permission Denied' },
  ],
  [
    { exitCode: 127, output: '' },
    { category: 'command_not_found', retryable: false },
  ],
  [
    { exitCode: 126, output: '' },
    { category: 'permission_denied', retryable: false },
  ],
  [
    { exitCode: 1, output: 'x'.repeat(600) },
    { category: 'command_failed', retryable: false, diagnostic: `${'x'.repeat(509)}...` },
  ],
  [
    { exitCode: null, output: 'x', terminationReason: 'timed_out' as const },
    { category: 'timed_out', retryable: true },
  ],
  [
    { exitCode: null, output: 'x', terminationReason: 'cancelled' as const },
    { category: 'cancelled', retryable: false },
  ],
  [
    { exitCode: null, output: '', spawnError: new Error('') },
    { category: 'process_launch_failed', retryable: false, diagnostic: '' },
  ],
])('says of %o what went wrong', (result, failure) => {
  expect(classifySandboxExecutionFailure(result)).toEqual(failure);
});
