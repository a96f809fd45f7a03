/*
 * Containment is checked first because both conversions of stored locators rest on it: they throw
 * rather than return a path that is not strictly below the root.
 */
import { describe, expect, it } from 'vitest';
import { isNativePathInside, resolvePortablePath, sameNativePath, toPortableRelativePath } from './native-path.js';

// A relative path decides each row: `/a/..b` gives `..b`, a plain name, while `/ab` gives `../ab`
// and leads out. From `C:\`, a path on `D:` stays absolute, which also counts as outside.
it.each<[NodeJS.Platform, string, string, boolean]>([
  ['linux', '/a', '/a', true],
  ['linux', '/a', '/a/..b', true],
  ['linux', '/a', '/a/../b', false],
  ['linux', '/a', '/ab', false],
  ['linux', '/a', '/A/b', false],
  ['win32', 'c:\\work', 'C:\\Work\\X', true],
  ['win32', 'C:\\', 'D:\\x', false],
])('on %s, is inside %s: %s → %s', (platform, root, candidate, expected) => {
  expect(isNativePathInside(root, candidate, { platform })).toBe(expected);
});

it('can leave the root itself out', () => {
  expect(isNativePathInside('/a/', '/a', { platform: 'linux', allowRoot: false })).toBe(false);
});

it('compares paths as the platform does', () => {
  expect(sameNativePath('C:\\Work\\.\\a', 'c:\\work\\A', 'win32')).toBe(true);
  expect(sameNativePath('/home/a', '/home/A', 'linux')).toBe(false);
});

describe('a stored locator', () => {
  it('becomes a path under its root and comes back', () => {
    expect(resolvePortablePath('/root', 'x/../y', 'linux')).toBe('/root/y');
    // Splitting `/y` at the slash gives an empty part and `y`; `resolve` skips the empty one, so
    // the root is kept.
    expect(resolvePortablePath('/root', '/y', 'linux')).toBe('/root/y');
    expect(resolvePortablePath('C:\\root', 'a/b.png', 'win32')).toBe('C:\\root\\a\\b.png');
    expect(toPortableRelativePath('C:\\root', 'C:\\root\\a\\b.png', 'win32')).toBe('a/b.png');
  });

  // `a/..` and the empty locator end at the root itself, which is refused too. `D:\x` holds no
  // forward slash, so it reaches `resolve` whole and replaces the root.
  it.each<[string, NodeJS.Platform]>([
    ['..', 'linux'],
    ['a/..', 'linux'],
    ['', 'linux'],
    ['D:\\x', 'win32'],
    ['..\\x', 'win32'],
  ])('never leads out: %j on %s', (locator, platform) => {
    const root = platform === 'win32' ? 'C:\\root' : '/root';
    expect(() => resolvePortablePath(root, locator, platform)).toThrow('Portable relative path escapes its boundary');
  });

  it('is not made of a path outside', () => {
    expect(() => toPortableRelativePath('/root', '/root', 'linux')).toThrow(
      'Native path is outside the specified root',
    );
  });
});
