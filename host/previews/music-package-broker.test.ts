/*
 * Installs small music packages in temporary folders and checks what the catalog lists and what
 * the player serves. The installer writes a catalog, a file that names the current version and
 * some tracks, most of them with a path that must not be played. It returns a play function that
 * sends requests as a page would, by track id. No server runs; the handler is called directly with
 * a Request.
 */
import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { handleMusicPackageRequest, loadMusicPackageCatalog } from './music-package-broker.js';

const track = { title: 'Rain', category: 'calm', durationSeconds: 60, license: 'free', aiGenerated: true };

/**
 * Both versions agree unless packageVersion is given, which makes the catalog contradict the
 * folder it lies in.
 */
function install({ version = '1.2.3', packageVersion }: { version?: string; packageVersion?: string } = {}) {
  const root = temporaryFolder();
  const packages = join(root, 'music-packages', version, 'node_modules');
  const write = (path: string, content: string) => {
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, content);
  };
  const addTrack = (id: string, packageName: string, packagePath: string) => ({
    ...track,
    id,
    packageName,
    packagePath,
  });
  const part = 'ambrel-music-package-a1';
  // Only rain/1 can be played. The others leave their package by a relative path, an absolute one
  // or a link, name a file outside the track packages, or point to a file that is missing or
  // empty.
  const tracks = [
    addTrack('rain/1', part, 'rain.ogg'),
    addTrack('outside', part, '../ambrel-music-package/catalog/music.json'),
    addTrack('absolute', part, join(root, 'secret.ogg')),
    addTrack('linked', part, 'linked.ogg'),
    addTrack('misplaced', 'ambrel-music-package', 'catalog/music.json'),
    addTrack('missing', part, 'missing.ogg'),
    addTrack('empty', part, 'empty.ogg'),
  ];
  write(join(root, 'secret.ogg'), 'secret');
  write(join(packages, part, 'rain.ogg'), '0123456789');
  write(join(packages, part, 'empty.ogg'), '');
  symlinkSync(join(root, 'secret.ogg'), join(packages, part, 'linked.ogg'));
  const catalogPath = join(packages, 'ambrel-music-package', 'catalog', 'music.json');
  write(catalogPath, JSON.stringify({ packageVersion: packageVersion ?? version, categories: ['calm'], tracks }));
  write(join(root, 'music-packages', 'current.json'), JSON.stringify({ version }));
  const play = (id: string, { method = 'GET', range }: { method?: string; range?: string } = {}) => {
    // The slash in rain/1 travels as %2F, so the id stays a single path segment.
    const url = `ambrel-music://track/${encodeURIComponent(id)}`;
    return handleMusicPackageRequest(root, new Request(url, { method, headers: range ? { range } : {} }));
  };
  return { root, play, catalogPath };
}

test('lists the tracks of the installed package without their places', async () => {
  const { root, catalogPath } = install({ version: '1.2.3-rc.1' });
  const catalog = await loadMusicPackageCatalog(root);
  expect(catalog).toMatchObject({ installed: true, version: '1.2.3-rc.1', categories: ['calm'] });
  // toEqual allows no further fields, so this fails if the package name or path is ever listed.
  expect(catalog.tracks[0]).toEqual({ ...track, id: 'rain/1', previewUrl: 'ambrel-music://track/rain%2F1' });

  writeFileSync(catalogPath, '{');
  // Sets the time far back, so that the next read finds a changed one however soon it follows.
  utimesSync(catalogPath, 1, 1);
  expect(await loadMusicPackageCatalog(root)).toEqual({ installed: false, categories: [], tracks: [] });
});

test('a broken installation counts as none', async () => {
  const none = { installed: false, categories: [], tracks: [] };
  expect(await loadMusicPackageCatalog(temporaryFolder())).toEqual(none);
  // A catalog of another version, a version with a build suffix, and one that would climb out of
  // the folder.
  for (const versions of [{ packageVersion: '1.2.4' }, { version: '1.2.3-rc.1+b5' }, { version: '..' }]) {
    const { root, play } = install(versions);
    expect(await loadMusicPackageCatalog(root)).toEqual(none);
    expect((await play('rain/1')).status).toBe(404);
  }
});

// Unlike asset previews, a suffix such as -5 is ignored here and brings the whole file with 200.
// An end of 99 is cut to 9, the last of the 10 bytes.
test.each([
  [undefined, 200, '0123456789', null],
  ['bytes=0-', 206, '0123456789', 'bytes 0-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=-5', 200, '0123456789', null],
  ['bytes=5-3', 416, '', 'bytes */10'],
  ['bytes=10-', 416, '', 'bytes */10'],
])('plays the range %s', async (range, status, text, contentRange) => {
  const { play } = install();
  const response = await play('rain/1', range ? { range } : {});
  expect([response.status, await response.text(), response.headers.get('content-range')]).toEqual([
    status,
    text,
    contentRange,
  ]);
});

test('plays nothing but tracks', async () => {
  const { play } = install();
  // The percent sign is sent as %25 and decoded back, so it is simply an id that no track has.
  for (const id of ['unknown', 'outside', 'absolute', 'linked', 'misplaced', 'missing', '%']) {
    const response = await play(id);
    expect([response.status, await response.text()], id).toEqual([404, 'Not Found']);
  }
  // An empty file has no byte to send, so even a request without a range gets the answer for a
  // range that cannot be met.
  expect((await play('empty')).headers.get('content-range')).toBe('bytes */0');
  const head = await play('rain/1', { method: 'HEAD' });
  // HEAD announces the 10 bytes that GET would send, though its body is empty.
  expect([head.headers.get('content-length'), head.headers.get('content-type')]).toEqual(['10', 'audio/ogg']);
  expect(await head.text()).toBe('');
  expect((await play('rain/1', { method: 'PUT' })).status).toBe(405);
});
