/*
 * Pins down how page texts are bounded and cleaned: the shared text budget, the cutting of single
 * texts, the tidying of blanks and the redaction of addresses. The budget cases use hand-made
 * snapshots, so they bypass the limits that `createSnapshot` sets beforehand.
 */
import { describe, expect, it } from 'vitest';
import {
  type BrowserPageSnapshot,
  enforceSnapshotTextBudget,
  normalizePageText,
  truncate,
} from './browser-page-snapshot.js';
import { isSensitiveQueryKey, redactedUrl } from './redact-address.js';

const element = { role: 'button', name: 'Send', tag: 'button', type: 'submit', disabled: false };
const snapshot = (members: Partial<BrowserPageSnapshot>): BrowserPageSnapshot => ({
  url: '',
  urlTruncated: false,
  title: '',
  titleTruncated: false,
  text: '',
  textTruncated: false,
  interactiveElements: [],
  interactiveElementsTruncated: false,
  recentErrors: [],
  recentErrorsTruncated: false,
  outputTruncated: false,
  ...members,
});

describe('all texts of a page together', () => {
  it('have one budget, which the first ones take', () => {
    // The address and title take 2,048 + 513 of the 32,000 characters, which leaves 29,439 for the
    // text and nothing for elements or errors. A title of 513 is one cut at 500 plus the 13
    // characters of the mark.
    const full = snapshot({
      url: 'u'.repeat(2_048),
      title: 't'.repeat(513),
      titleTruncated: true,
      text: 'x'.repeat(40_000),
      interactiveElements: [element],
      recentErrors: ['late'],
    });
    expect(enforceSnapshotTextBudget(full)).toMatchObject({
      text: 'x'.repeat(29_439),
      textTruncated: true,
      interactiveElements: [],
      interactiveElementsTruncated: true,
      recentErrors: [],
      recentErrorsTruncated: true,
      outputTruncated: true,
    });
  });

  it('may end within an element', () => {
    // Eight characters are left: `button` takes six and the name gets `Se`. The rest of that
    // element becomes empty strings, and the second element is dropped whole.
    const { interactiveElements, interactiveElementsTruncated } = enforceSnapshotTextBudget(
      snapshot({ text: 'x'.repeat(31_992), interactiveElements: [element, element] }),
    );
    expect(interactiveElements).toEqual([{ role: 'button', name: 'Se', tag: '', type: '', disabled: false }]);
    expect(interactiveElementsTruncated).toBe(true);
  });

  it('stay as they are below it', () => {
    const small = snapshot({ text: 'x', interactiveElements: [element], recentErrors: ['y'] });
    expect(enforceSnapshotTextBudget(small)).toEqual(small);
  });
});

it('shortens texts with a mark, and takes blank lines out of them', () => {
  expect(truncate('abc', 3)).toEqual({ text: 'abc', truncated: false });
  // The mark comes on top of the maximum, so a cut text is longer than the limit.
  expect(truncate('abcd', 3)).toEqual({ text: 'abc\n…[truncated]', truncated: true });
  // Only blanks at line ends go; the indent before `b` and the double blank after it stay.
  expect(normalizePageText(' a \t\r\n\n\n\n b  c \n')).toBe('a\n\n b  c');
  // A long run of blanks without a line end would take quadratic time if the pattern could start
  // anew at each blank.
  expect(normalizePageText(' '.repeat(200_000))).toBe('');
});

// Repeated secret names collapse into one entry, and a query without secrets keeps its encoding,
// as `%20` shows.
it.each([
  ['https://me:pw@x.example/a?password=1&q=a b&password=2#part', 'https://x.example/a?password=%5BREDACTED%5D&q=a+b'],
  ['https://x.example/home/products?q=a%20b#part', 'https://x.example/home/products?q=a%20b'],
  ['about:blank', 'about:blank'],
  ['https://x.example/?key=1&q=a&key=2&jwt=3', 'https://x.example/?key=%5BREDACTED%5D&q=a&jwt=%5BREDACTED%5D'],
])('shows the address %s without its secrets', (address, shown) => {
  expect(redactedUrl(address)).toEqual({ text: shown, truncated: false });
});

it('shortens an address of any length at once', () => {
  const names = Array.from({ length: 20_000 }, (_, at) => `key-${at}=${'x'.repeat(90)}`);
  const began = performance.now();
  const { text, truncated } = redactedUrl(`https://x.example/?${names.join('&')}`);
  expect(performance.now() - began).toBeLessThan(5_000); // a write for each name took minutes
  // The host has a single `x`, so `xx` could only come from a value.
  expect([text.length <= 2_048, truncated, text.includes('xx')]).toEqual([true, true, false]);
});

it('knows the names of secrets by their words', () => {
  for (const name of [
    'X-Amz-Signature',
    'AccessKeyId',
    'oauth_token',
    'client_secret',
    'code',
    'APIKey',
    'sessionid',
  ]) {
    expect(isSensitiveQueryKey(name), name).toBe(true);
  }
  // Containing `token` or `key` is not enough to match.
  for (const name of ['tokens', 'keyword', 'authorization', 'q']) expect(isSensitiveQueryKey(name), name).toBe(false);
});
