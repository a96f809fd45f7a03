/*
 * Two tables drive the tests: one matches system language tags, the other checks the order in
 * which a preferred locale, the system languages and a fallback are asked.
 */
import { expect, it } from 'vitest';
import { matchSupportedLocale, resolveLocale } from './locale.js';

it.each([
  [['zh_TW'], 'zh-CN'],
  [[' ZH-hans '], 'zh-CN'],
  [['fr-FR', 'en-GB', 'zh-CN'], 'en-US'],
  [['zhx', 'chinese', 'de-DE', ''], null],
  [[], null],
])('matches the system languages %j with %s', (tags, locale) => {
  expect(matchSupportedLocale(tags)).toBe(locale);
});

// An inexact 'en-us' is passed over as a preference, so the second row reaches 'zh'.
it.each([
  [{ preferred: 'en-US', systemLanguages: ['zh'] }, 'en-US'],
  [{ preferred: 'en-us', systemLanguages: ['zh'], fallbackLocale: 'en-US' }, 'zh-CN'],
  [{ systemLanguages: ['fr'], fallbackLocale: 'en-US' }, 'en-US'],
  [{ systemLanguages: ['fr'], fallbackLocale: 'ja-JP' }, 'zh-CN'],
  [{}, 'zh-CN'],
])('resolves %j to %s', (sources, locale) => {
  expect(resolveLocale(sources)).toBe(locale);
});
