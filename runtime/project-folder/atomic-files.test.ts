/*
 * Covers atomic writing and copying, the content identity of files with its cache on disk, and the
 * folder names made from ids. Each test gets a fresh temporary folder, so directory listings can
 * prove that no temporary file stays behind. The cache tests steer the clock and forge the cache
 * file to see whether an answer was remembered or computed anew.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { copyFileAtomic, fileContentIdentity, writeJsonAtomic } from './atomic-files.js';
import { FileIdentityCache } from './file-identity-cache.js';
import { storageIdentitySegment } from './storage-identities.js';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ambrel-files-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

describe('replacing a file', () => {
  it('makes missing folders and leaves nothing else behind', () => {
    const target = join(folder, 'new', 'manifest.json');
    writeJsonAtomic(target, { name: '海报', nodes: [] });
    expect(readFileSync(target, 'utf8')).toBe('{\n  "name": "海报",\n  "nodes": []\n}\n');
    // As long as a name may be.
    const copy = join(folder, 'new', '画'.repeat(85));
    // The name takes 85 × 3 = 255 bytes in UTF-8, so a temporary name made by adding to it would
    // be too long.
    copyFileAtomic(target, copy);
    expect(readFileSync(copy)).toEqual(readFileSync(target));
    expect(readdirSync(join(folder, 'new'))).toHaveLength(2);
  });

  it('keeps the old file when the new one fails', () => {
    const target = join(folder, 'manifest.json');
    writeJsonAtomic(target, 'old');
    const cyclic: unknown[] = [];
    cyclic.push(cyclic);
    // Serialising fails here, while the copy below fails for want of a source. Neither may touch
    // the target.
    expect(() => writeJsonAtomic(target, cyclic)).toThrow('circular');
    expect(() => copyFileAtomic(join(folder, 'missing'), target)).toThrow('ENOENT');
    expect(readFileSync(target, 'utf8')).toBe('"old"\n');

    const blocked = join(folder, 'blocked');
    // A folder with something in it cannot be replaced by a file, so the write fails, and the
    // listing below shows that it cleaned up.
    mkdirSync(join(blocked, 'full'), { recursive: true });
    expect(() => writeJsonAtomic(blocked, 'new')).toThrow();
    expect(readdirSync(folder).sort()).toEqual(['blocked', 'manifest.json']);
  });
});

describe('the identity of a file', () => {
  it('is the hash and size of all its bytes', () => {
    // 2,097,159 bytes: the odd 7 at the end would be missing from the hash if a short last read
    // were dropped.
    const content = Buffer.alloc(2 * 1024 ** 2 + 7, 'film');
    const path = join(folder, 'film.mp4');
    writeFileSync(path, content);
    expect(fileContentIdentity(path)).toEqual({ contentHash: sha256Hex(content), byteSize: content.length });
    writeFileSync(path, '');
    expect(fileContentIdentity(path)).toEqual({ contentHash: sha256Hex(''), byteSize: 0 });
    expect(() => fileContentIdentity(folder)).toThrow('Node content is not a regular file');
  });

  it('is remembered until the file changes, over restarts too', () => {
    const path = join(folder, 'film.mp4');
    const cacheFile = join(folder, 'cache', 'identities.json');
    writeFileSync(path, 'film');
    // To a clock that runs an hour ahead, the file just written looks old enough to be remembered.
    const anHourLater = () => Date.now() + 3_600_000;
    const cache = new FileIdentityCache(cacheFile, anHourLater);
    cache.identity(path);
    cache.save();

    // A false hash in the cache file shows who answers from it.
    const forged = readFileSync(cacheFile, 'utf8').replace(sha256Hex('film'), 'remembered');
    writeFileSync(cacheFile, forged);
    const restarted = new FileIdentityCache(cacheFile, anHourLater);
    expect(restarted.identity(path)).toEqual({ contentHash: 'remembered', byteSize: 4 });

    // Same size and same time of modification.
    const { atime, mtime } = statSync(path);
    // Again four bytes, and the next line puts the old times back. A cache that compared only size
    // and modification time in milliseconds would still answer "remembered".
    writeFileSync(path, 'FILM');
    utimesSync(path, atime, mtime);
    expect(restarted.identity(path).contentHash).toBe(sha256Hex('FILM'));

    // Without its first character the cache file is no longer valid JSON. It then counts for
    // nothing, and the hash comes from the file itself.
    writeFileSync(cacheFile, forged.slice(1));
    expect(new FileIdentityCache(cacheFile).identity(path).contentHash).toBe(sha256Hex('FILM'));
  });

  it('is not remembered for a file that may still be written', () => {
    const path = join(folder, 'film.mp4');
    const cacheFile = join(folder, 'identities.json');
    writeFileSync(path, 'film');
    // With the real clock the file is too fresh, so the saved list stays empty. An entry kept now
    // could miss a write that follows at once, like the one below that makes it five bytes.
    const cache = new FileIdentityCache(cacheFile);
    cache.identity(path);
    cache.save();
    expect(readFileSync(cacheFile, 'utf8')).toBe('[]');
    appendFileSync(path, 's');
    expect(cache.identity(path).byteSize).toBe(5);
    expect(existsSync(cacheFile)).toBe(true);
  });
});

it('names folders after ids that are safe, and after the hash of all others', () => {
  const safe = ['a', 'A.b_c-1', '...', 'x'.repeat(160)];
  expect(safe.map(storageIdentitySegment)).toEqual(safe);
  // "." and ".." would name the folder itself and its parent, while "..." is an ordinary name. The
  // limit lies at 160 characters: 161 already gives the hash.
  for (const id of ['', '.', '..', 'a/b', 'é', 'a\n', 'x'.repeat(161)]) {
    expect(storageIdentitySegment(id)).toBe(`id-${sha256Hex(id)}`);
  }
});
