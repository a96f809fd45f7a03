/*
 * Runs `prepareProfile` on a profile without preferences, one with incomplete ones and one whose
 * file is cut off, then reads the file back. Our settings must be there each time, and whatever
 * else could be read must survive.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.js';
import { prepareProfile } from './browser-profile.js';

it.each([
  ['a new profile', undefined, {}],
  [
    'one whose browser has dropped them',
    '{ "translate": { "recent": "de" }, "browser": {}, "net": 1 }',
    { translate: { recent: 'de' }, net: 1 },
  ],
  ['a damaged one', '{ "translate": {', {}],
])('offers neither translations nor passwords: %s', (_, text, kept) => {
  const profile = temporaryFolder();
  const file = join(profile, 'Default', 'Preferences');
  mkdirSync(join(profile, 'Default'));
  if (text) writeFileSync(file, text);
  prepareProfile(profile);
  const preferences = JSON.parse(readFileSync(file, 'utf8'));
  expect(preferences).toMatchObject({ ...kept, credentials_enable_service: false });
  // `toEqual` allows no further keys here. Where `kept` has no `translate`, the spread adds
  // nothing and only `enabled` may remain.
  expect(preferences.translate).toEqual({ ...Object(kept).translate, enabled: false });
});
