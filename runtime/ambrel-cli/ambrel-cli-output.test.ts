import { expect, it } from 'vitest';
import { ambrelCliRuntimeErrorDetail } from './ambrel-cli-runtime-error-detail.js';
import { ambrelCliTerminalMediaFailure, parseAmbrelCliOutput } from './parse-ambrel-cli-output.js';

const block = (kind: string, index: number, ...lines: string[]) => [`${kind}[${index}]:`, ...lines].join('\n');

it('reads facts from the first line that has their form', () => {
  const output = [
    'executionId: two words',
    '  ExecutionID:  run-7 ',
    'powerConsumption: -5',
    'powerConsumption: 1e3',
    'powerBalanceAmount: 3400.5',
    'status: Succeeded\r',
    block('image', 0, 'status: failed', 'url: https://media.example/a.png'),
    block('video', 1, 'url: https://media.example/b.mp4', 'poster: https://media.example/b.png'),
    block('image', 2, 'url: http://media.example/c.png', 'url: https://me:key@media.example/c.png'),
    block('image', 3, 'url: https://media.example/d.png', 'poster: https://media.example/d.jpg'),
  ].join('\n');
  expect(parseAmbrelCliOutput(output)).toEqual({
    executionId: 'run-7',
    providerStatus: 'Succeeded',
    powerBalanceAmount: 3400.5,
    media: [
      { kind: 'video', url: 'https://media.example/b.mp4', poster: 'https://media.example/b.png' },
      { kind: 'image', url: 'https://media.example/d.png' },
    ],
    mediaFailures: [{ kind: 'image', index: 0, status: 'failed' }],
  });
  expect(parseAmbrelCliOutput('')).toEqual({ media: [] });
});

it('names the reason when nothing can be delivered', () => {
  const failed = parseAmbrelCliOutput(block('image', 1, 'status: failed', 'error: timeout'));
  expect(ambrelCliTerminalMediaFailure(failed)).toMatch(
    /^Ambrel execution \(no ID returned\) .* media: Image item 2: failed \(timeout\)\. Overall success/,
  );
});

it('takes what has an error and no address for failed, whatever its status', () => {
  const output = [
    block('image', 0, 'status: blocked', 'error: Unsafe'),
    block('image', 1, 'status: running', 'error: Retrying'),
    block('image', 2, 'status: waiting for a place', 'message: 3 before you'),
    block('image', 3, 'error: Kling API error: 1301 - Unsafe'),
  ].join('\n');
  const failures = [0, 3].map((index) => expect.objectContaining({ index, error: expect.stringMatching(/Unsafe$/) }));
  expect(parseAmbrelCliOutput(output)).toMatchObject({ mediaFailures: failures, media: [] });
  expect(parseAmbrelCliOutput(output)).not.toHaveProperty('apiError');
});

it('takes at most 20 media, and each of them once', () => {
  const blocks = (line: string) =>
    Array.from({ length: 25 }, (_, index) => block('image', index, line.replace('#', `${index}`))).join('\n');
  expect(parseAmbrelCliOutput(blocks('status: failed')).mediaFailures).toHaveLength(20);
  expect(parseAmbrelCliOutput(blocks('url: https://media.example/#.png')).media).toHaveLength(20);
  expect(parseAmbrelCliOutput(blocks('url: https://media.example/a.png')).media).toHaveLength(1);
});

it.each([
  ['[Error]\ncode: 40011\ncode: 40000\n[result]\nmessage: no', 'ambrel_balance_insufficient'],
  ['Oh: API error: invalid_argument — bad size', 'ambrel_invalid_input'],
  ['API error: rate-limited-now - later, please\n[error]\nretryable: TRUE', 'ambrel_provider_unavailable'],
  ['[error]\ncode: INVALID_ARGUMENT\nmessage: This model is subscriber-only', 'ambrel_subscription_required'],
  ['[error]\ncode: X\nhttpStatus:\nstatus: 429', 'ambrel_rate_limited'],
  ['[error]\ncode: X\nstatus: 400\nretryable: true', 'ambrel_invalid_input'],
  ['[error]\ncode: HTTP_503', 'ambrel_provider_unavailable'],
  ['[error]\ncode: HTTP_418', 'ambrel_request_failed'],
  ['[error]\ncode: 50006', 'ambrel_provider_unavailable'],
  ['[error]\ncode: 50007', 'ambrel_request_failed'],
  ['[error]\ncode: 40025\nstatus: 401', 'ambrel_auth_required'],
  ['[error]\ncode: 40025\nstatus: 429', 'ambrel_invalid_input'],
  ['[error]\ncode: UPLOAD_FAILED\nmessage: sea.png could not be uploaded: fetch failed', 'network_request_failed'],
  ['[error]\nmessage: without a code', undefined],
])('knows what is meant by %j', (output, code) => {
  expect(ambrelCliRuntimeErrorDetail(parseAmbrelCliOutput(output))?.code).toBe(code);
});

it('takes no longer for output made to hold it up', () => {
  const hostile = [`API error:${' '.repeat(120_000)}`, `${'a-'.repeat(60_000)}`, `status:${' '.repeat(20_000)}`];
  const start = performance.now();
  expect(parseAmbrelCliOutput(`${hostile.join('\n')}\nAPI error: ${'a-'.repeat(10_000)}`).media).toEqual([]);
  expect(performance.now() - start).toBeLessThan(2_000);
});
