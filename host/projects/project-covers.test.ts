/*
 * Checks the cover store against real files in temporary folders, and the making of covers against
 * real pictures from sharp with a fake preview host. The store tests look at the file itself as
 * well as at what loading returns, since its mode, its form and the handling of damage are part of
 * what the store promises. The image tests pass addresses with grants from the fake host and read
 * the finished cover back.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { watchDamagedStateFiles } from '../../platform/state-file.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { openPreviews } from '../previews/testing/fake-preview-host.js';
import { ProjectCoverImage } from './project-cover-image.js';
import { loadProjectCovers, removeProjectCover, saveProjectCover } from './project-cover-store.js';

/**
 * A record that passes validation; tests spread it and spoil one field at a time.
 */
const cover = (projectId: string) => ({
  projectId,
  versionId: 'version',
  updatedAt: '2030-01-01T00:00:00.000Z',
  dataUrl: 'data:image/webp;base64,AAAA',
});

test('keeps one cover for each project, also when several are saved at once', async () => {
  const root = temporaryFolder();
  // The last id would be lost if the store assigned it as a plain property.
  const ids = ['one', 'two', 'three', '__proto__'];
  await Promise.all(ids.map((id) => saveProjectCover(root, cover(id))));
  await removeProjectCover(root, 'two');
  expect(Object.keys(await loadProjectCovers(root)).sort()).toEqual(['__proto__', 'one', 'three']);

  const file = join(root, 'state', 'project-covers.v1.json');
  // The mask leaves only the permission bits, without the file type.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(file, 'utf8')).not.toContain('\n');
  // The first is of a type that is not accepted. The second has 2 MiB of base64 after a prefix of
  // 22 characters, so it is too long by just that prefix.
  for (const dataUrl of ['data:image/gif;base64,AAAA', `data:image/png;base64,${'A'.repeat(2 * 1024 ** 2)}`]) {
    await expect(saveProjectCover(root, { ...cover('one'), dataUrl })).rejects.toThrow(
      'Project cover record is invalid',
    );
  }
  await expect(removeProjectCover(root, '')).rejects.toThrow('Project is invalid');
});

test('drops covers that nobody can have saved', async () => {
  const root = temporaryFolder();
  const file = join(root, 'state', 'project-covers.v1.json');
  mkdirSync(dirname(file));
  // The second record belongs to another project than its key, and the third has no picture, so
  // only the first may survive.
  writeFileSync(
    file,
    JSON.stringify({ one: cover('one'), two: cover('three'), four: { ...cover('four'), dataUrl: '' } }),
  );
  expect(await loadProjectCovers(root)).toEqual({ one: cover('one') });
});

test('a damaged list of covers is set aside where the user is told, and one that cannot be read now is not replaced', async () => {
  const root = temporaryFolder();
  const file = join(root, 'state', 'project-covers.v1.json');
  mkdirSync(dirname(file));
  // Not complete JSON, so the file counts as damaged.
  writeFileSync(file, '[');
  const told: string[] = [];
  onTestFinished(watchDamagedStateFiles((keptPath) => void told.push(keptPath)));
  await saveProjectCover(root, cover('one'));
  expect(await loadProjectCovers(root)).toEqual({ one: cover('one') });
  // The store's own name is the beginning of the damaged one's and sorts first, so the second
  // entry is the file set aside.
  const [, kept = ''] = readdirSync(dirname(file)).sort();
  expect(kept).toMatch(/^project-covers\.v1\.json\.damaged-/);
  expect(readFileSync(join(dirname(file), kept), 'utf8')).toBe('[');
  expect(told).toEqual([join(dirname(file), kept)]);

  // As good as a file that somebody has locked.
  renameSync(file, `${file}.elsewhere`);
  // A folder in place of the file makes reading fail with EISDIR. Its content is unknown, not
  // damaged, so both saving and loading must fail and replace nothing.
  mkdirSync(file);
  await expect(saveProjectCover(root, cover('two'))).rejects.toThrow('EISDIR');
  await expect(loadProjectCovers(root)).rejects.toThrow('EISDIR');
});

function openCovers() {
  const previews = openPreviews(temporaryFolder());
  const covers = new ProjectCoverImage({ ...previews, descriptors: previews.resolver });
  const addPicture = async (width: number, height: number, orientation = 1) => {
    // The orientation is only written as metadata; the pixels stay as they are, and turning them
    // is left to the cover code.
    const picture = sharp({ create: { width, height, channels: 3, background: 'red' } }).withMetadata({ orientation });
    return (await previews.addPreview('a.png', 'image', await picture.png().toBuffer())).url;
  };
  return { ...previews, covers, addPicture };
}

// Each case gives width, height and orientation, then the expected size. Orientation 6 asks for a
// quarter turn: 1000 by 2000 becomes 2000 by 1000, is scaled to 1080 by 540 and cut to 960 by 540.
test.each<[string, [number, number, number], [number, number]]>([
  ['a large picture', [4_000, 1_000, 1], [960, 540]],
  ['a small picture', [500, 300, 1], [500, 300]],
  ['a picture that lies on its side', [1_000, 2_000, 6], [960, 540]],
])('makes a cover of %s', async (_, size, expected) => {
  const { covers, addPicture } = openCovers();
  const dataUrl = await covers.createProjectCoverDataUrl(await addPicture(...size));
  const [, base64 = ''] = /^data:image\/webp;base64,(.+)$/.exec(dataUrl) ?? [];
  const { format, width, height } = await sharp(Buffer.from(base64, 'base64')).metadata();
  expect([format, width, height]).toEqual(['webp', ...expected]);
});

test('makes covers only of pictures that the page may see', async () => {
  const { covers, addPreview, addPicture, hooks, registry, cache } = openCovers();
  const film = await addPreview('a.mp4', 'video', '\0\0\0\x14ftypisom');
  // The cases follow the order of the checks: type of the argument, token in the address, claim on
  // the grant, kind of the asset.
  const refusals: [unknown, string][] = [
    [7, 'Project cover asset is invalid'],
    ['nonsense', 'Project cover asset grant is missing'],
    ['ambrel-asset://preview/unknown', 'Asset capability is invalid or unavailable'],
    [film.url, 'Project cover must use an image asset'],
  ];
  for (const [url, message] of refusals) await expect(covers.createProjectCoverDataUrl(url)).rejects.toThrow(message);
  const url = await addPicture(10, 10);
  // The claim is made before the first await, so this takes the grant away from a request that has
  // already claimed it.
  hooks.beforeAnswer = async () => void registry.revokeAll();
  await expect(covers.createProjectCoverDataUrl(url)).rejects.toThrow('Asset capability is invalid or unavailable');
  // Neither the refused film nor the revoked picture may leave bytes in the cache.
  expect(cache.size).toBe(0);
});
