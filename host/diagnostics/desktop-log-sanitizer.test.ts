/*
 * Pins down what the log sanitizer removes, keeps and shortens, first for plain texts and then for
 * values of any shape. The text cases compare exact results, including names that only resemble
 * secrets and must stay. The value cases cover cycles, errors, long lists and nesting, where the
 * result must still be writable as JSON.
 */
import { describe, expect, test } from 'vitest';
import { sanitizeDesktopLogText, sanitizeDesktopLogValue } from './desktop-log-sanitizer.js';

describe('secrets in texts', () => {
  test.each([
    ['Authorization: bEARER abc.d-e_f/+~== next', 'Authorization: Bearer [REDACTED] next'],
    ['GET /a?Password=x%20y&b=1', 'GET /a?Password=[REDACTED]&b=1'],
    ['api-key=1 apikey=2 access_token=3', 'api-key=[REDACTED] apikey=[REDACTED] access_token=[REDACTED]'],
    ['client_secret=a&id_token=b&token=c', 'client_secret=[REDACTED]&id_token=[REDACTED]&token=[REDACTED]'],
    ['{"access_token":"a \\" b","n":1}', '{"access_token":"[REDACTED]","n":1}'],
    ['"{\\"refresh_token\\":\\"a\\",\\"n\\":1}"', '"{\\"refresh_token\\":\\"[REDACTED]\\",\\"n\\":1}"'],
    ["{ secret: 'my own', token: null }", "{ secret: '[REDACTED]', token: null }"],
    [
      'ambrel-asset://preview/aB-3_x?w=1 https://ambrel-asset.invalid/preview/aB-3_x',
      'ambrel-asset://preview/[REDACTED]?w=1 https://ambrel-asset.invalid/preview/[REDACTED]',
    ],
    ['tokens=7, mysecretary=Ann, sessiontoken=9', 'tokens=7, mysecretary=Ann, sessiontoken=9'],
  ])('%s', (text, expected) => {
    expect(sanitizeDesktopLogText(text)).toBe(expected);
    // Cleaning a cleaned text must change nothing, so the marker itself may not match as a secret
    // again.
    expect(sanitizeDesktopLogText(expected)).toBe(expected);
  });

  test('long texts are cut, also in the middle of a secret', () => {
    expect(sanitizeDesktopLogText('x'.repeat(20_000))).toHaveLength(16_384);
    // The cut comes before the redaction: 9 characters leave `secret=ab`, which then grows to 17,
    // beyond the limit.
    expect(sanitizeDesktopLogText('secret=abcdef', 9)).toBe('secret=[REDACTED]');
  });

  test('hostile texts take no longer than harmless ones', () => {
    // Each text has about 16,000 characters, just under the default cut of 16,384, so the patterns
    // have to work through all of it.
    const texts = [
      'token="\\'.repeat(2_000),
      `secret=${'\\'.repeat(16_000)}`,
      '"'.repeat(16_000),
      'api_'.repeat(4_000),
    ];
    const start = performance.now();
    for (const text of texts) sanitizeDesktopLogText(text);
    expect(performance.now() - start).toBeLessThan(500);
  });
});

test('values are reduced to what can be written', () => {
  const circle: Record<string, unknown> = { name: 'circle' };
  circle.self = circle;
  const error = new Error('password=1', { cause: new Error('why') });
  // Without a stack the key is left out, and the expected value needs no paths of this machine.
  // The cause keeps its stack, hence `objectContaining` below.
  error.stack = undefined;
  // Keys are compared in lower case without separators: `api.key` becomes `apikey` and is
  // redacted, while `accesskey` is not in the set.
  expect(
    sanitizeDesktopLogValue({
      'Set-Cookie': ['a'],
      'api.key': 1,
      accessKey: 'kept',
      big: 12n,
      run: function start() {},
      list: Array(150).fill(0),
      circle,
      error,
    }),
  ).toEqual({
    'Set-Cookie': '[REDACTED]',
    'api.key': '[REDACTED]',
    accessKey: 'kept',
    big: '12',
    run: '[Function start]',
    list: Array(100).fill(0),
    circle: { name: 'circle', self: '[Circular]' },
    error: { name: 'Error', message: 'password=[REDACTED]', cause: expect.objectContaining({ message: 'why' }) },
  });
});

test('objects are written down to the seventh level, and secrets on none', () => {
  let value: unknown = { deeper: {}, text: 'kept', refresh_token: { a: 1 } };
  // Seven arrays put the object at depth 7, the last one written. `deeper` would be at 8 and is
  // replaced; `refresh_token` is redacted by its key before its depth matters.
  for (let level = 7; level > 0; level--) value = [value];
  expect(JSON.stringify(sanitizeDesktopLogValue(value))).toContain(
    '{"deeper":"[MaxDepth]","text":"kept","refresh_token":"[REDACTED]"}',
  );
});
