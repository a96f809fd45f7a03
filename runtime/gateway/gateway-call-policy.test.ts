/*
 * Checks how GatewayCallPolicy sorts failures, reads the wait a gateway asks for, chooses the next
 * step and ends a pause on abort. The shared policy has a fixed clock and a fixed random number,
 * so that delays can be compared to the millisecond.
 */
import { describe, expect, it } from 'vitest';
import { GatewayCallPolicy, type GatewayFailureCategory } from './gateway-call-policy.js';

const now = Date.parse('2026-01-01T00:00:00Z');
/**
 * With 0.5 the scatter factor is 0.75 + 0.5 × 0.5 = 1, which leaves the plain back-off visible.
 */
const policy = new GatewayCallPolicy({ now: () => now, random: () => 0.5 });

describe('a failure of the gateway', () => {
  // Failures arrive as errors, bare text, objects or nothing at all, and each must get a category.
  it.each<[unknown, GatewayFailureCategory]>([
    [new Error('401 Unauthorized'), 'auth_required'],
    ['403 Forbidden', 'auth_required'],
    ['402 Payment Required', 'quota_exhausted'],
    ['429 Too Many Requests', 'rate_limited'],
    ['413 Payload Too Large', 'input_too_long'],
    ['503 Service Unavailable', 'provider_unavailable'],
    ['fetch failed: connect ECONNREFUSED', 'network_unavailable'],
    ['504 Gateway Timeout', 'timeout'],
    ['This operation was aborted', 'cancelled'],
    ['400 Bad Request', 'invalid_input'],
    ['ENOENT: no such file or directory', 'unknown'],
    [{ status: 429 }, 'rate_limited'],
    [undefined, 'unknown'],
  ])('%j counts as %s', (value, category) => {
    expect(policy.classify(value).category).toBe(category);
  });

  // Milliseconds are looked for before seconds, so the second row gives 500 and not 9,000. The 120
  // seconds are cut to the longest delay of 15,000 ms, a date in the past gives 0 instead of a
  // negative wait, and "soon" is no date and gives no hint.
  it.each([
    ['429 Too Many Requests (retry-after: 2)', 2_000],
    ['{"retry_after_ms": "500", "retry-after": 9}', 500],
    ['Retry-After: 120', 15_000],
    ['retryAfter=1.5', 1_500],
    ['(retry-after: Thu, 01 Jan 2026 00:00:03 GMT)', 3_000],
    ['"retry-after":"Wed, 31 Dec 2025 00:00:00 GMT"', 0],
    ['"retry after": "soon"', undefined],
    ['429 Too Many Requests', undefined],
  ])('%j asks to wait %s ms', (text, retryAfterMs) => {
    expect(policy.classify(text).retryAfterMs).toBe(retryAfterMs);
  });
});

describe('the next step', () => {
  // The spread comes last so that a test can override any default. The policy reads retryAfterMs
  // from the failure only, hence its place there.
  const decide = (
    category: GatewayFailureCategory,
    call: Partial<Parameters<GatewayCallPolicy['decide']>[0]> & { retryAfterMs?: number } = {},
    by = policy,
  ) =>
    by.decide({
      failure: { category, message: '', retryAfterMs: call.retryAfterMs },
      streamEventExposed: false,
      credentialAlreadyRefreshed: false,
      transientRetries: 0,
      ...call,
    });

  it('is never another attempt once something was shown, or where none can help', () => {
    // Unexposed, these would bring a new credential or a retry, so the stop can come only from
    // streamEventExposed.
    for (const category of ['auth_required', 'rate_limited', 'timeout'] as const) {
      expect(decide(category, { streamEventExposed: true })).toEqual({ action: 'stop' });
    }
    for (const category of ['cancelled', 'quota_exhausted', 'invalid_input', 'input_too_long', 'unknown'] as const) {
      expect(decide(category)).toEqual({ action: 'stop' });
    }
  });

  it('is a new credential, once', () => {
    // Two retries use up the default limit, yet a refresh is still offered: it does not count as a
    // retry.
    expect(decide('auth_required', { transientRetries: 2 })).toEqual({ action: 'refresh_credential' });
    expect(decide('auth_required', { credentialAlreadyRefreshed: true })).toEqual({ action: 'stop' });
  });

  it('is a retry after a growing, scattered pause, or after the one that was asked for', () => {
    // The pause doubles from 750 × 1 to 750 × 2, and after two retries the limit ends it.
    expect(decide('rate_limited')).toEqual({ action: 'retry', attempt: 1, delayMs: 750 });
    expect(decide('timeout', { transientRetries: 1 })).toEqual({ action: 'retry', attempt: 2, delayMs: 1_500 });
    expect(decide('network_unavailable', { transientRetries: 2 })).toEqual({ action: 'stop' });
    // A hint of 0 still counts as a hint and is raised to the shortest delay, 25 ms. A hint is not
    // scattered.
    expect(decide('provider_unavailable', { retryAfterMs: 0 })).toMatchObject({ delayMs: 25 });
    expect(decide('provider_unavailable', { retryAfterMs: 4_000 })).toMatchObject({ delayMs: 4_000 });
    // Random numbers outside 0 to 1 are clamped: -1 gives 750 × 0.75 = 562.5, rounded to 563, and
    // 7 gives 750 × 1.25 = 937.5, rounded to 938.
    for (const [random, delayMs] of [
      [-1, 563],
      [7, 938],
    ] as const) {
      expect(decide('timeout', {}, new GatewayCallPolicy({ random: () => random }))).toMatchObject({ delayMs });
    }
  });
});

it('ends a pause with the reason of an abort', async () => {
  const stop = new AbortController();
  const pause = new GatewayCallPolicy().wait(10_000, stop.signal);
  stop.abort(new Error('The user has stopped the run'));
  await expect(pause).rejects.toThrow('The user has stopped the run');
  // A reason that is not an Error is replaced by a general abort error, even if the signal fired
  // before the wait began.
  await expect(new GatewayCallPolicy().wait(10_000, AbortSignal.abort('text'))).rejects.toThrow('Aborted');
});
