/*
 * Checks the guards that tell requests, answers and failures between runtime and host apart. A
 * table runs requests at and just past their limits through one guard, and a second test gives the
 * other two guards one accepted and one refused value each.
 */
import { describe, expect, it } from 'vitest';
import { HTML_RENDER_MAX_BYTES } from './html-render-contract.js';
import { isRuntimeFailure, isRuntimeHostRequest, isRuntimeHostResponse } from './runtime-messages.js';

/**
 * The upper-case letters matter: they show that a request id may be written in either case, unlike
 * the hashes below.
 */
const requestId = '0F9C1B2A-1111-4222-8333-444455556666';
const hash = 'a'.repeat(64);
/**
 * The change is spread last, so it replaces a valid field and the row fails for that one reason.
 * The 80 bytes are the least that a document may have.
 */
const render = (change: object) => ({
  kind: 'runtime.host.html-render',
  requestId,
  verificationId: hash,
  contentHash: hash,
  html: new Uint8Array(80),
  ...change,
});

describe('messages between runtime and host', () => {
  // Each row holds a label for the test's name, the message and the expected verdict.
  it.each<[string, unknown, boolean]>([
    ['a cancel', { kind: 'runtime.host.cancel', requestId }, true],
    ['a cancel without a UUID', { kind: 'runtime.host.cancel', requestId: '1' }, false],
    ['a token', { kind: 'runtime.host.auth-token', requestId, purpose: 'llm-gateway' }, true],
    ['a token for nothing known', { kind: 'runtime.host.auth-token', requestId, purpose: 'other' }, false],
    [
      'forceRefresh as text',
      { kind: 'runtime.host.auth-token', requestId, purpose: 'ambrel-api', forceRefresh: 'yes' },
      false,
    ],
    ['the smallest document', render({}), true],
    ['the largest document', render({ html: new Uint8Array(HTML_RENDER_MAX_BYTES) }), true],
    ['a document that is too small', render({ html: new Uint8Array(79) }), false],
    ['a document that is too large', render({ html: new Uint8Array(HTML_RENDER_MAX_BYTES + 1) }), false],
    ['an upper-case hash', render({ contentHash: hash.toUpperCase() }), false],
    ['an answer', { kind: 'runtime.host.auth-token.result', requestId, ok: true }, false],
    ['nothing', null, false],
  ])('tells host requests apart: %s', (_, message, expected) => {
    expect(isRuntimeHostRequest(message)).toBe(expected);
  });

  it('tells answers and failures apart', () => {
    expect(isRuntimeHostResponse({ kind: 'runtime.host.html-render.result', requestId, ok: false, error: 'x' })).toBe(
      true,
    );
    // A cancel is a request, so its kind is refused here although `requestId` and `ok` are well
    // formed.
    expect(isRuntimeHostResponse({ kind: 'runtime.host.cancel', requestId, ok: true })).toBe(false);
    expect(isRuntimeFailure({ diagnostic: 'x', error: { category: 'unknown', source: 'system' } })).toBe(true);
    // Without a category the error is refused, even though it is a record.
    expect(isRuntimeFailure({ diagnostic: 'x', error: {} })).toBe(false);
  });
});
