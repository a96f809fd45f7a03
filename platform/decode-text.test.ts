/*
 * Feeds bytes in many encodings to `holdsText` and `decodeText`, which get no hint of the encoding
 * and must tell it from the bytes alone. Further tests cover texts cut within a letter, and
 * content that is no text.
 */
import { expect, it } from 'vitest';
import { decodeText, holdsText } from './decode-text.js';

const latin1 = (text: string) => Buffer.from(text, 'latin1');

// Some rows are there to mislead the guessing: \xf6\xdf in "Größe" could be one Chinese character,
// but lies outside the common ranges, so neither count exceeds half and Windows-1252 remains.
it.each([
  ['UTF-8', 'Grüße, 你好', Buffer.from('Grüße, 你好')],
  ['UTF-8 with a mark', '# Plan', Buffer.from('\uFEFF# Plan')],
  ['UTF-16', 'Plan, 你好', Buffer.from('\uFEFFPlan, 你好', 'utf16le')],
  ['UTF-16 the other way round', 'Plan', Buffer.from('\uFEFFPlan', 'utf16le').swap16()],
  ['GB 18030', '你好, tea', latin1('\xc4\xe3\xba\xc3, tea')],
  ['GB 18030 with rare characters', '玥的好茶', latin1('\xab\x68\xb5\xc4\xba\xc3\xb2\xe8')],
  ['Big5', '旁白：這是一隻小船。', latin1('\xae\xc7\xa5\xd5\xa1G\xb3o\xacO\xa4@\xb0\xa6\xa4p\xb2\xee\xa1C')],
  ['Big5 in a few words', '你好, tea', latin1('\xa7A\xa6n, tea')],
  ['Windows-1252', 'Grüße für 5 €', latin1('Gr\xfc\xdfe f\xfcr 5 \x80')],
  ['Windows-1252 with accents side by side', 'Die Größe', latin1('Die Gr\xf6\xdfe')],
  ['Windows-1252 with its own quotation marks', '¿Qué? «Ängste»', latin1('\xbfQu\xe9? \xab\xc4ngste\xbb')],
  ['Windows-1251', 'Привет, лодка!', latin1('\xcf\xf0\xe8\xe2\xe5\xf2, \xeb\xee\xe4\xea\xe0!')],
  ['Shift JIS', '夜明けの舟', latin1('\x96\xe9\x96\xbe\x82\xaf\x82\xcc\x8f\x4d')],
  ['Shift JIS with a long word', 'サンプル、tea', latin1('\x83T\x83\x93\x83v\x83\x8b\x81Atea')],
  ['nothing', '', Buffer.alloc(0)],
])('reads a text in %s', (_encoding, text, bytes) => {
  expect(holdsText(bytes)).toBe(true);
  // The decoder drops a byte order mark, so the expected texts have none.
  expect(decodeText(bytes)).toBe(text);
});

it('reads the beginning of a text that was cut within a letter', () => {
  // Six of seven bytes leave two of the last letter's three.
  expect(decodeText(Buffer.from('a你好').subarray(0, 6), { isCut: true })).toBe('a你');
  expect(decodeText(latin1('a\xc4\xe3\xba\xc3\xb2'), { isCut: true })).toBe('a你好');
  // The same byte is a letter of its own where the text ends.
  expect(decodeText(latin1('caf\xe9'))).toBe('café');
});

it('takes bytes with zeros for no text', () => {
  // UTF-16 has zeros too, but these bytes don't begin with its mark.
  expect(holdsText(latin1('\x89PNG\0\0'))).toBe(false);
});
