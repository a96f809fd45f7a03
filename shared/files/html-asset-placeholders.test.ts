/*
 * Checks how asset placeholders in a page are collected, replaced and refused.
 */
import { expect, it } from 'vitest';
import { extractHtmlAssetIds, replaceHtmlAssets } from './html-asset-placeholders.js';

it('finds the assets that a page embeds, and puts something in their places', () => {
  // The repeated b is collected once and a:1 loses its spaces; the last two pieces match nothing,
  // one for its single braces, the other for its missing ID.
  const page = '{{asset:b}} {{asset:b}} {{asset: a:1 }} {asset:c} {{asset:}}';
  expect(extractHtmlAssetIds(page)).toEqual(['b', 'a:1']);
  expect(replaceHtmlAssets(page, (id) => `$&${id}`)).toBe('$&b $&b $&a:1 {asset:c} {{asset:}}');
});

// 257 times the same ID breaks the limit on placeholders, 13 different IDs the one on assets.
it.each([
  ['{{asset:a/b}}', 'HTML Asset reference format is invalid: a/b'],
  [`{{asset:${'a'.repeat(201)}}}`, `HTML Asset reference format is invalid: ${'a'.repeat(40)}`],
  ['{{asset:a}}'.repeat(257), 'HTML may reference at most 256 Vevavi image placeholders per request'],
  [
    Array.from({ length: 13 }, (_, index) => `{{asset:${index}}}`).join(''),
    'HTML may embed at most 12 Vevavi images per request',
  ],
])('refuses %.30s', (page, message) => {
  expect(() => extractHtmlAssetIds(page)).toThrow(message);
});
