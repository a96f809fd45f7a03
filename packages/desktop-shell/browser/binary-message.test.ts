/*
 * Checks the binary form in both directions: what `encodeMessage` writes must come back equal from
 * `decodeMessage`, and a hand-made message covers text that the encoder itself never produces.
 */
import { expect, it } from 'vitest';
import { decodeMessage, encodeMessage, messageLength } from './binary-message.js';

it('carries every kind of value', () => {
  const message = {
    numbers: [0, 23, 24, 255, 256, 65_535, 65_536, 2 ** 31 - 1, -1, -25, -(2 ** 31), 2 ** 31, 1.5, -0.25],
    texts: ['', 'ascii', 'Grüße 中文 𝒳', 'x'.repeat(70_000)],
    others: [true, false, null, { inner: { list: [[], {}] } }],
    bytes: Buffer.from([0, 1, 254, 255]),
  };
  const file = Buffer.alloc(100_000, 9);
  const encoded = Buffer.concat(encodeMessage({ file, ...message, absent: undefined }));
  expect(messageLength(encoded, 0)).toBe(encoded.length);
  const { file: decodedFile, ...decoded } = decodeMessage(encoded) as { file: Buffer };
  expect(decoded).toEqual(message);
  expect(decodedFile.equals(file)).toBe(true);
});

it('reads text that the browser sends in UTF-16', () => {
  const text = Buffer.from('é中', 'utf16le');
  // The envelope announces 9 bytes: 1 for the map's start, 2 for the key, 1 for the head 0x44
  // (kind 2, length 4), 4 of text and 1 for the stop.
  expect(decodeMessage(Buffer.from([0xd8, 0x18, 0x5a, 0, 0, 0, 9, 0xbf, 0x61, 0x61, 0x44, ...text, 0xff]))).toEqual({
    a: 'é中',
  });
});
