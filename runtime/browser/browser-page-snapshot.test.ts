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
  ariaSnapshot: '',
  ariaSnapshotTruncated: false,
  interactiveElements: [],
  interactiveElementsTruncated: false,
  recentErrors: [],
  recentErrorsTruncated: false,
  outputTruncated: false,
  ...members,
});

describe('all texts of a page together', () => {
  it('have one budget, which the first ones take', () => {
    const full = snapshot({
      url: 'u'.repeat(2_048),
      title: 't'.repeat(513),
      titleTruncated: true,
      text: 'x'.repeat(20_013),
      ariaSnapshot: 'a'.repeat(12_013),
      interactiveElements: [element],
      recentErrors: ['late'],
    });
    expect(enforceSnapshotTextBudget(full)).toMatchObject({
      ariaSnapshot: 'a'.repeat(9_426),
      ariaSnapshotTruncated: true,
      textTruncated: false,
      interactiveElements: [],
      interactiveElementsTruncated: true,
      recentErrors: [],
      recentErrorsTruncated: true,
      outputTruncated: true,
    });
  });

  it('may end within an element', () => {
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
  expect(truncate('abcd', 3)).toEqual({ text: 'abc\n…[truncated]', truncated: true });
  expect(normalizePageText(' a \t\r\n\n\n\n b  c \n')).toBe('a\n\n b  c');
  expect(normalizePageText(' '.repeat(200_000))).toBe('');
});

it.each([
  ['https://me:pw@x.example/a?password=1&q=a b&password=2#part', 'https://x.example/a?password=%5BREDACTED%5D&q=a+b'],
  ['https://x.example/home/products?q=a%20b#part', 'https://x.example/home/products?q=a%20b'],
  ['about:blank', 'about:blank'],
])('shows the address %s without its secrets', (address, shown) => {
  expect(redactedUrl(address)).toEqual({ text: shown, truncated: false });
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
  for (const name of ['tokens', 'keyword', 'authorization', 'q']) expect(isSensitiveQueryKey(name), name).toBe(false);
});
