/*
 * Checks which strings pass as portable relative paths when they are parsed, read from older
 * records or joined, and how a valid path splits.
 */
import { describe, expect, it } from 'vitest';
import {
  joinPortablePath,
  normalizeLegacyPortableRelativePath,
  parsePortableRelativePath,
  portablePathSegments,
} from './portable-path.js';

describe('portable relative paths', () => {
  it.each(['assets/a.png', 'a/C:b', '.hidden/.../~ b', '素材/图'])('accepts %j as it is', (path) => {
    expect(parsePortableRelativePath(path)).toBe(path);
  });

  // The Kelvin sign gets past the drive pattern, which has no u flag and so does not fold it to k.
  // Only the check of the composed form refuses it.
  it.each(['', '/a', 'a/', 'a//b', './a', 'a/../b', '..', 'C:/a', 'c:a', 'a\\b', 'a\0b', '\u212A:/x', 7, undefined])(
    'refuses %j',
    (value) => {
      expect(() => parsePortableRelativePath(value)).toThrow(new Error(`Portable relative path is invalid: ${value}`));
    },
  );

  it('composes decomposed letters', () => {
    expect(parsePortableRelativePath('cafe\u0301/a')).toBe('caf\u00e9/a');
  });

  it('reads the backslashes of older records, but no rooted path', () => {
    expect(normalizeLegacyPortableRelativePath('a\\b')).toBe('a/b');
    // The share becomes "//server/share", whose leading empty segments are refused; null is not
    // converted at all.
    for (const value of ['\\\\server\\share', 'C:\\a', null]) {
      expect(() => normalizeLegacyPortableRelativePath(value)).toThrow('Portable relative path is invalid: ');
    }
  });

  it('joins valid parts only', () => {
    expect(joinPortablePath('backups', 'old/workspace.sqlite')).toBe('backups/old/workspace.sqlite');
    expect(portablePathSegments('a/b/c')).toEqual(['a', 'b', 'c']);
    // "a/C:/b" passes as a whole, so that case fails only because each part is parsed by itself.
    for (const parts of [[], ['a', ''], ['a', '/b'], ['a', 'C:/b'], ['a', '..']]) {
      expect(() => joinPortablePath(...parts)).toThrow('Portable relative path is invalid: ');
    }
  });
});
