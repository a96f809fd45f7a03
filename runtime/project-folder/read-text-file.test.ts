/*
 * Writes the bytes of a short text in one encoding after another to a temporary file and checks
 * the string that readTextFile gives back.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { readTextFile } from './read-text-file.js';

// A leading mark must not reach the result. With latin1 each escape becomes one byte, so \x80 is
// what Windows-1252 reads as €.
it.each([
  ['UTF-8', 'Grüße, 你好', Buffer.from('Grüße, 你好')],
  ['UTF-8 with a mark', '# Plan', Buffer.from('\uFEFF# Plan')],
  ['UTF-16', 'Plan, 你好', Buffer.from('\uFEFFPlan, 你好', 'utf16le')],
  ['UTF-16 the other way round', 'Plan', Buffer.from('\uFEFFPlan', 'utf16le').swap16()],
  ['GB 18030', '你好, tea', Buffer.from('\xc4\xe3\xba\xc3, tea', 'latin1')],
  ['Windows-1252', 'Grüße für 5 €', Buffer.from('Gr\xfc\xdfe f\xfcr 5 \x80', 'latin1')],
  ['nothing', '', Buffer.alloc(0)],
])('reads a text in %s', (_encoding, text, bytes) => {
  const path = join(temporaryFolder(), 'text.txt');
  writeFileSync(path, bytes);
  expect(readTextFile(path)).toBe(text);
});
