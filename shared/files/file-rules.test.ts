/*
 * Checks two sets of file rules with tables of cases: which file names have a preview language,
 * and which kinds and sizes of asset may have a preview.
 */
import { describe, expect, it } from 'vitest';
import { canIssueAssetPreview, isSupportedLocalAssetSize, MAX_BUFFERED_PREVIEW_BYTES } from './asset-size-policy.js';
import { codePreviewLanguage, isCodePreviewFile } from './code-preview.js';

describe('code previews', () => {
  // Only the last extension of the last path segment is looked up, in lower case: "a/b.d.cts"
  // gives ".cts", while "archive.tar.gz" gives ".gz", which has no entry.
  it.each([
    ['Report.PY', 'Python'],
    ['C:\\work\\page.htm', 'HTML'],
    ['a/b.d.cts', 'TypeScript'],
    ['notes.txt', 'TXT'],
    ['archive.tar.gz', undefined],
    ['home/.zshrc', undefined],
    ['home/.sh', undefined],
    ['dir.py/readme', undefined],
    ['name.', undefined],
  ])('knows the language of %s', (fileName, language) => {
    expect(codePreviewLanguage(fileName)).toBe(language);
    expect(isCodePreviewFile(fileName)).toBe(language !== undefined);
  });
});

describe('asset sizes', () => {
  // 200 GiB passes for video because the buffer limit binds only image and html; 2 ** 53 fails for
  // any kind, being no safe integer.
  it.each([
    ['image', MAX_BUFFERED_PREVIEW_BYTES, true],
    ['html', MAX_BUFFERED_PREVIEW_BYTES + 1, false],
    ['video', 200 * 1024 ** 3, true],
    ['audio', 0, false],
    ['video', 2 ** 53, false],
    ['file', 10, false],
  ])('decides whether %s of %d bytes gets a preview', (kind, bytes, expected) => {
    expect(canIssueAssetPreview(kind, bytes)).toBe(expected);
  });

  it('counts bytes exactly', () => {
    expect([0, 2 ** 53 - 1, -1, 1.5, 2 ** 53, Number.NaN].map(isSupportedLocalAssetSize)).toEqual([
      true,
      true,
      false,
      false,
      false,
      false,
    ]);
  });
});
