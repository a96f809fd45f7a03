/*
 * Checks asset previews from the smallest part up: a byte range is parsed, a content type is
 * recognised from a file's leading bytes, and then whole responses are built from both. The last
 * two tests read the headers and bodies back, so they also cover the page policy and the rewriting
 * of link elements. The bytes come from strings, so no file or server is needed.
 */
import { expect, test } from 'vitest';
import type { MediaKind } from '../../shared/contracts/foundation.js';
import { parseAssetByteRange } from './asset-byte-range.js';
import { detectAssetPreviewContentType } from './asset-preview-content-type.js';
import { assetPreviewFrameAncestor, createAssetPreviewResponse } from './asset-preview-response.js';

// Both ends are inclusive, and the third value tells whether a range was asked for. A suffix
// counts from the end, so -3 of 10 bytes is 7 to 9, and -20 is cut to the whole file. An end of 2
// ** 53 - 1 is cut to 9, but twenty nines are refused.
test.each([
  [undefined, 10, [0, 9, false]],
  ['', 10, [0, 9, false]],
  ['bytes=0-0', 10, [0, 0, true]],
  ['bytes=5-', 10, [5, 9, true]],
  [' bytes=-3 ', 10, [7, 9, true]],
  ['bytes=-20', 10, [0, 9, true]],
  [`bytes=0-${2 ** 53 - 1}`, 10, [0, 9, true]],
  [`bytes=0-${'9'.repeat(20)}`, 10, undefined],
  ['bytes=-0', 10, undefined],
  ['bytes=-', 10, undefined],
  ['bytes=10-', 10, undefined],
  ['bytes=7-3', 10, undefined],
  ['bytes=0-1,3-4', 10, undefined],
  ['BYTES=0-1', 10, undefined],
  ['bytes=0-', 0, undefined],
  [undefined, 0.5, undefined],
] as const)('reads the range %j of %d bytes', (header, total, expected) => {
  const range = parseAssetByteRange(header, total);
  expect(range && [range.start, range.end, range.partial]).toEqual(expected);
});

// The declared kind takes part in the answer: the same four bytes are video/webm in one row and
// audio/webm in another.
test.each<[MediaKind, string, string]>([
  ['image', '\x89PNG\r\n\x1a\n', 'image/png'],
  ['image', '\xff\xd8\xff\xe0', 'image/jpeg'],
  ['image', 'GIF89a', 'image/gif'],
  ['image', 'RIFF\0\0\0\0WEBP', 'image/webp'],
  ['image', '\0\0\0\x20ftypavif', 'image/avif'],
  ['video', '\x1a\x45\xdf\xa3', 'video/webm'],
  ['video', '\0\0\0\x14ftypqt  ', 'video/quicktime'],
  ['video', '\0\0\0\x14ftypisom', 'video/mp4'],
  ['audio', 'RF64\0\0\0\0WAVE', 'audio/wav'],
  ['audio', 'fLaC', 'audio/flac'],
  ['audio', 'OggS', 'audio/ogg'],
  ['audio', '\x1a\x45\xdf\xa3', 'audio/webm'],
  ['audio', '\0\0\0\x14ftypM4A ', 'audio/mp4'],
  ['audio', 'ID3', 'audio/mpeg'],
  ['audio', '\xff\xf1', 'audio/aac'],
  ['audio', '\xff\xfb', 'audio/mpeg'],
  ['html', '\xef\xbb\xbf\n \n<!DOCTYPE HTML>', 'text/html; charset=utf-8'],
  ['html', '<!-- Draft -->\n<h1>Tea</h1>', 'text/html; charset=utf-8'],
  ['html', '<h1>\xb2\xe8</h1>', 'text/html; charset=gb18030'],
])('knows a file of kind %s that begins with %j', (kind, start, contentType) => {
  // In latin1 each of these characters becomes one byte; UTF-8 would turn \x89 into two and spoil
  // the signature.
  expect(detectAssetPreviewContentType({ kind }, Buffer.from(start, 'latin1'))).toBe(contentType);
});

test('refuses a file that is not of its kind', () => {
  // Returns a function, because toThrow has to make the call itself.
  const refusal = (kind: MediaKind, text: string) => () => detectAssetPreviewContentType({ kind }, Buffer.from(text));
  expect(refusal('html', 'GIF89a')).toThrow('Asset HTML magic does not match the declared type');
  expect(refusal('image', '<html>')).toThrow('Asset image magic does not match the declared type');
  expect(refusal('audio', '')).toThrow('Asset audio magic does not match the declared type');
  expect(refusal('file', 'text')).toThrow('This Asset type does not support inline preview');
});

test('a page of the agent can be framed by our page alone, and runs nothing', async () => {
  const html = Buffer.from('<html><p>Hello');
  const respond = (frameAncestor: string) =>
    createAssetPreviewResponse({ kind: 'html' }, html, { method: 'GET', range: 'bytes=6-', frameAncestor });
  // The opening tag takes 6 of the 14 bytes, so the range leaves bytes 6 to 13.
  const response = respond('https://application.invalid');
  expect([response.status, await response.text()]).toEqual([206, '<p>Hello']);
  expect(Object.fromEntries(response.headers)).toMatchObject({
    'content-range': 'bytes 6-13/14',
    'content-security-policy': expect.stringMatching(
      /script-src 'none'.*frame-ancestors https:\/\/application.invalid;/,
    ),
    'x-content-type-options': 'nosniff',
  });
  // The value is written into the policy as it stands, so a path, a second directive and a
  // wildcard must all be refused.
  for (const ancestor of ['https://a.test/page', 'https://a.test; script-src *', '*']) {
    expect(() => respond(ancestor), ancestor).toThrow();
  }

  expect(assetPreviewFrameAncestor('https://application.invalid/dist/index.html?a=b')).toBe(
    'https://application.invalid',
  );
  expect(assetPreviewFrameAncestor('file:///opt/index.html')).toBe('file:');
  for (const url of ['https://user@a.test', 'about:blank', 'nonsense']) {
    expect(() => assetPreviewFrameAncestor(url)).toThrow('Asset preview Renderer origin is invalid');
  }
});

test('a page greets no server that it names', async () => {
  const html = '<LINK rel=preconnect href="http://127.0.0.1:9"><link-card><b>link</b>';
  // The new element name has as many letters as the old one, so byte offsets stay put. The custom
  // element link-card only begins like a link and must survive.
  const inert = '<meta rel=preconnect href="http://127.0.0.1:9"><link-card><b>link</b>';
  for (const encoding of ['latin1', 'utf16le'] as const) {
    // Only the UTF-16 page opens with a byte order mark, which toString keeps.
    const start = encoding === 'utf16le' ? '\ufeff' : '';
    const response = createAssetPreviewResponse({ kind: 'html' }, Buffer.from(start + html, encoding), {
      method: 'GET',
    });
    expect(Buffer.from(await response.arrayBuffer()).toString(encoding)).toBe(start + inert);
  }
});
