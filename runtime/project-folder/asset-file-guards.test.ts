/*
 * Exercises the guards that tie an asset to its file on disk, along with the label, snapshot and
 * file kind helpers. One temporary folder serves the whole run: a four-byte film, an empty file
 * and a symbolic link to the film. The tests only read these, so they do not depend on their
 * order.
 */
import { closeSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { vevaviFileKind } from '../../platform/vevavi-file-kind.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import {
  assertArtifactFileMatches,
  inspectRuntimeAssetFile,
  parseArtifactItemSnapshot,
  safeAssetVevaviLabel,
} from './asset-file-guards.js';
import { openRuntimeFileNoFollow } from './open-runtime-file.js';

let folder: string;
let localPath: string;
let link: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'ambrel-guards-'));
  localPath = join(folder, 'film.mp4');
  link = join(folder, 'link.mp4');
  writeFileSync(localPath, 'film');
  writeFileSync(join(folder, 'empty'), '');
  symlinkSync(localPath, link);
});
afterAll(() => rmSync(folder, { recursive: true }));

describe('the file of an artifact', () => {
  // Without a change it matches the film on disk, so a refusal comes from the one member that a
  // case replaces. The id is "item", hence "Artifact item" in the messages.
  const item = (change: Partial<ArtifactItem> = {}): ArtifactItem => ({
    id: 'item',
    name: 'Film',
    kind: 'video',
    localPath,
    size: 4,
    contentHash: sha256Hex('film'),
    ...change,
  });

  it('must be the one that was verified', () => {
    assertArtifactFileMatches(item());
    // Size 0 is compared like any other size, and an empty file passes.
    assertArtifactFileMatches(item({ localPath: join(folder, 'empty'), size: 0, contentHash: sha256Hex('') }));
    // The size is compared before anything is hashed, so size 5 gets its own message. "FILM" is as
    // long as "film" and only the hash tells them apart. A missing hash is refused, not skipped.
    const refused: [Partial<ArtifactItem>, string][] = [
      [{ localPath: undefined }, 'Artifact item lacks a valid Runtime file locator'],
      [{ localPath: 'film.mp4' }, 'Artifact item lacks a valid Runtime file locator'],
      [{ localPath: folder }, 'Artifact item is not a regular file or has an invalid size'],
      [{ localPath: link }, 'ELOOP'],
      [{ size: 5 }, 'Artifact item file size changed after verification'],
      [{ contentHash: sha256Hex('FILM') }, 'Artifact item changed after verification'],
      [{ contentHash: undefined }, 'Artifact item changed after verification'],
    ];
    for (const [change, message] of refused) expect(() => assertArtifactFileMatches(item(change))).toThrow(message);
  });

  it('is measured for authorisation, and never through a link', () => {
    expect(inspectRuntimeAssetFile(localPath)).toEqual({ size: 4, contentHash: sha256Hex('film') });
    expect(() => inspectRuntimeAssetFile('film.mp4')).toThrow('Asset Runtime locator is invalid');
    expect(() => inspectRuntimeAssetFile(folder)).toThrow('Asset is not a readable regular file');
    expect(() => inspectRuntimeAssetFile(link)).toThrow('ELOOP');
    // The third argument picks the Windows branch on any system. It hands back an open descriptor,
    // which the caller must close, and refuses the link with a message of its own instead of
    // ELOOP.
    closeSync(openRuntimeFileNoFollow(localPath, 'Asset', 'win32'));
    expect(() => openRuntimeFileNoFollow(link, 'Asset', 'win32')).toThrow(
      'Asset Runtime locator is not a regular file',
    );
  });
});

it('makes labels without addresses, local paths and secrets', () => {
  // The colon and the comma after the redacted parts vanish with them.
  expect(safeAssetVevaviLabel(' from https://a.example/x: /srv/a.png, api_key=abc ', 'Asset')).toBe(
    'from [redacted-url] [local-path] [redacted]',
  );
  expect(safeAssetVevaviLabel('x'.repeat(200), 'Asset')).toBe('x'.repeat(160));
  // Blank text is trimmed to nothing, and then the fallback steps in.
  expect(safeAssetVevaviLabel('  ', 'Asset')).toBe('Asset');
});

it('reads stored items, and nothing from what is none', () => {
  const item = { id: 'item', name: 'Page', kind: 'html', custom: [1] };
  expect(parseArtifactItemSnapshot(JSON.stringify(item))).toEqual(item);
  // An item that is not JSON text counts as none, even if its members are right.
  for (const value of [undefined, item, '{', 'null', '[]', JSON.stringify({ ...item, kind: 'pdf' })]) {
    expect(parseArtifactItemSnapshot(value)).toBeUndefined();
  }
});

it('tells the kind of a file by its last extension', () => {
  // A leading dot starts a name, not an extension, so ".png" is a plain file, as is "a.tar.gz" by
  // its ".gz".
  const names = ['/a/b.JPG', 'film.m4v', 'song.flac', 'page.htm', 'a.tar.gz', '.png', 'png'];
  expect(names.map(vevaviFileKind)).toEqual(['image', 'video', 'audio', 'html', 'file', 'file', 'file']);
});
