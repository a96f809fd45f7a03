/*
 * Checks, for version 2.0.0 and with a folder of its own for each case, when a start has to reckon
 * with unfinished data.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { hasExistingDesktopData } from './existing-desktop-data.js';

const state = 'desktop-upgrade-state.json';
const layout = 'storage-layout-v5.json';
const completed = (version: string) => JSON.stringify({ status: 'completed', targetAppVersion: version });

// Each row gives a name, the files in `state` and the answer. With the layout file there, only a
// completed upgrade to 2.0.0 gives false, even beside a database; the lone `{` cannot be parsed
// and counts as not completed.
test.each([
  ['nothing', {}, false],
  ['a database', { 'workspace.sqlite': '' }, true],
  ['an upgrade to this version', { [state]: completed('2.0.0'), [layout]: '{}', 'workspace.sqlite': '' }, false],
  ['an upgrade to another version', { [state]: completed('1.0.0'), [layout]: '{}' }, true],
  ['an upgrade that has failed', { [state]: '{"status":"failed","targetAppVersion":"2.0.0"}', [layout]: '{}' }, true],
  ['an unreadable upgrade', { [state]: '{', [layout]: '{}' }, true],
  ['an upgrade without the layout that it makes', { [state]: completed('2.0.0') }, true],
])('%s: the user may have to wait is %s', (_name, files, expected) => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'state'));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, 'state', name), text);
  expect(hasExistingDesktopData(folder, '2.0.0')).toBe(expected);
});
