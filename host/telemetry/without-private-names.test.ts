/*
 * Checks that log text loses the user's folder and file names but keeps program paths, the
 * application's own folder names and file endings. Each case runs on plain text and again inside
 * JSON, where quotes, line breaks and backslashes are escaped.
 */
import { expect, test } from 'vitest';
import { withoutPrivateNames } from './without-private-names.js';

/**
 * The program and the data both lie below the home folder, so the order of replacement matters
 * here. Giving home keeps the result independent of the machine that runs the test.
 */
const places = { program: '/home/lin/ambrel', data: '/home/lin/.local/share/ambrel', home: '/home/lin' };
const inJson = (text: string) => JSON.stringify({ message: text });

// In the first case the comma, the spaces and the apostrophe in "Ann's" must not end the path
// early.
test.each([
  [
    "ENOENT: no such file, open '/home/lin/Tea, new/Vevavies/Shop/Ask Ann's boss.md'",
    "ENOENT: no such file, open '~/…/Vevavies/…/….md'",
  ],
  [
    'at read (file:///home/lin/ambrel/out/runtime/index.js:7:1)\n    at /home/lin/Secret plan/a.png:3',
    'at read (file://<program>/out/runtime/index.js:7:1)\n    at ~/…/….png:3',
  ],
  [
    "rename '/home/lin/.local/share/ambrel/projects/Divorce/a.md' -> '/media/lin/Blue drive/b.md' failed",
    "rename '<data>/projects/…/….md' -> '<folder>/…/…/….md' failed",
  ],
  ['A version of "Vevavies/Shop/We part in May.md" has no copy', 'A version of "Vevavies/…/….md" has no copy'],
  [
    'The library goes on reading “Our house.jpeg” from where it was',
    'The library goes on reading “….jpeg” from where it was',
  ],
  ...['"0.1.24" asks "api.example.com"', 'GET /v1/llm/models answered 503 (https://api.example/v1)'].map((own) => [
    own,
    own,
  ]),
])('tells of %s without the names of the user', (text, cleaned) => {
  expect(withoutPrivateNames(text, places)).toBe(cleaned);
  expect(withoutPrivateNames(inJson(text), places)).toBe(inJson(cleaned));
});

test('knows the folders of Windows, within JSON too', () => {
  const windows = { program: 'C:\\Ambrel', data: 'C:\\Users\\Lin\\AppData\\Ambrel', home: 'C:\\Users\\Lin' };
  // JSON doubles each backslash, so the folders must be found in both spellings.
  const text = "open 'C:\\Users\\Lin\\new plan\\Us.md' and 'D:\\Our house\\b.png'\n    at C:\\Ambrel\\out\\host.js:1";
  const cleaned = "open '~\\…\\….md' and '<folder>\\…\\….png'\n    at <program>\\out\\host.js:1";
  expect(withoutPrivateNames(text, windows)).toBe(cleaned);
  expect(withoutPrivateNames(inJson(text), windows)).toBe(inJson(cleaned));
});
