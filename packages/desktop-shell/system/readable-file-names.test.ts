/*
 * Checks, on Linux alone, what has to be added to an environment so that programs can read every
 * file name. A fake `locale` takes the place of the real one, so each row decides which languages
 * count as installed.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.js';
import { readableFileNames } from './readable-file-names.js';

afterEach(() => vi.unstubAllEnvs());

it.runIf(process.platform === 'linux').each([
  ['the language of the user is installed', { LANG: 'de_DE.UTF-8' }, 'UTF-8', {}],
  ['it is not', { LANG: 'zh_CN.UTF-8' }, 'ANSI_X3.4-1968', { LC_ALL: 'C.UTF-8', LANGUAGE: 'zh_CN' }],
  [
    'a part of it is not',
    { LANG: 'de_DE.UTF-8' },
    'UTF-8; echo Cannot set LC_ALL >&2',
    { LC_ALL: 'C.UTF-8', LANGUAGE: 'de_DE' },
  ],
  [
    'a part of it is not, beside the one that is always there',
    { LANG: 'C.UTF-8', LC_TIME: 'zh_CN.UTF-8' },
    'UTF-8; echo Cannot set LC_ALL >&2',
    { LC_ALL: 'C.UTF-8', LANGUAGE: expect.any(String) },
  ],
  ['it has letters of its own', { LANG: 'de_DE' }, 'ISO-8859-1', { LC_ALL: 'C.UTF-8', LANGUAGE: 'de_DE' }],
  ['none is set', { LC_ALL: 'C', LANGUAGE: 'fr' }, '', { LC_ALL: 'C.UTF-8', LANGUAGE: 'fr' }],
])('every file name can be read where %s', (_, environment, charmap, added) => {
  // The charmap stands unquoted in the script, so a row can end the `echo` with a semicolon and
  // write a complaint to the error output too.
  fakeProgram('locale', `echo ${charmap}`);
  expect(readableFileNames(environment)).toEqual(added);
});
