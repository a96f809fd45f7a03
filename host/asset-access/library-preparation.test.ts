/*
 * Checks that library answers reach a page with tokens and without file paths, and only for the
 * session in front. The files are real ones in a temporary folder, and a fake runtime describes
 * them from a map that the tests can change. Pages are prepared in place, so the tests look at the
 * objects they passed in.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { ArtifactFamilyDetail, ArtifactFamilyPage, MaterialLibraryPage } from '../../shared/contracts/assets.js';
import { LibraryPreparation } from './library-preparation.js';
import { openAssetAccess } from './testing/fake-asset-runtime.js';

const saveable = { exportToken: expect.any(String), downloadable: true, previewUrl: expect.any(String) };

function openLibraries() {
  const folder = temporaryFolder();
  const access = openAssetAccess(folder);
  access.grants.rotateAssetGrantGeneration('session');
  return { ...access, folder, libraries: new LibraryPreparation(access) };
}

test('families show what can be restored', async () => {
  const { libraries, addFile, folder } = openLibraries();
  const [latest, earlier, lost] = ['c.mp4', 'b.mp4', 'a.mp4'].map((name) => addFile(name, 'video', 'film'));
  const family = { previewItem: latest };
  // The second family has no preview item and has to be passed over without an error.
  await libraries.prepareArtifactLibrary('session', { families: [family, {}] } as ArtifactFamilyPage);
  expect(family.previewItem).toMatchObject(saveable);

  const versions = [
    { restorable: true, item: earlier },
    { restorable: false, item: lost },
  ];
  // This copy already carries the fields of the first answer; they are stripped and granted anew.
  const detail = { family: { previewItem: { ...latest } }, versions } as ArtifactFamilyDetail;
  await libraries.prepareArtifactFamily('session', detail);
  expect([detail.family.previewItem, earlier]).toEqual([
    expect.objectContaining(saveable),
    expect.objectContaining(saveable),
  ]);
  // A version that cannot be restored loses its path like the others, but gets nothing in return.
  expect(lost).not.toHaveProperty('previewUrl');
  expect(JSON.stringify([detail, family])).not.toContain(folder);
});

test('materials get the name and size of their real file', async () => {
  const { libraries, addFile, files } = openLibraries();
  const item = addFile('real name.png', 'image', 'picture');
  const { versionId } = item.assetRef!;
  // Materials are asked for by version, so the same file is entered under that key too.
  files.set(versionId, files.get(item.id)!);
  const forged = { previewUrl: 'forged', exportToken: 'forged', downloadable: true };
  const material = { versionId, shape: 'file', integrityStatus: 'verified', fileName: 'old', totalBytes: 1, ...forged };
  const offline = { ...material, integrityStatus: 'offline' };
  const unknown = { ...material, versionId: 'unknown' };
  const kept = { ...material, versionId: 'kept' };
  // The name holds 64 hex digits in a row, so it counts as a digest and the page's own 'old'
  // stays.
  files.set('kept', files.get(addFile(`${'0a'.repeat(32)}.png`, 'image', 'kept').id)!);
  const page = { items: [material, offline, unknown, kept] } as unknown as MaterialLibraryPage;
  await libraries.prepareMaterialLibrary('session', page);
  // 'picture' has 7 bytes, which replace the 1 that the page claimed.
  expect(page.items[0]).toMatchObject({ ...saveable, fileName: 'real name.png', totalBytes: 7 });
  // `saveable` accepts any string, even the forged one, so the new token needs a check of its own.
  expect(page.items[0]!.exportToken).not.toBe('forged');
  expect(page.items[3]).toMatchObject({ ...saveable, fileName: 'old' });
  for (const bare of page.items.slice(1, 3)) {
    expect(bare).toMatchObject({ fileName: 'old' });
    expect(bare).not.toHaveProperty('previewUrl');
  }
});

test('an answer for a session that is not in front any more is refused', async () => {
  const { libraries, addFile, hooks, grants } = openLibraries();
  const page = { families: [{ previewItem: addFile('a.png', 'image', 'picture') }] } as ArtifactFamilyPage;
  await expect(libraries.prepareArtifactLibrary('other', page)).rejects.toThrow(
    'The Session changed during the asset library query',
  );
  // Paths are stripped before the session is checked, so even a refused page has none.
  expect(page.families[0]!.previewItem).not.toHaveProperty('localPath');
  // Now the session changes between question and answer, which only the second check can notice.
  hooks.beforeAnswer = async () => void grants.rotateAssetGrantGeneration('other');
  await expect(libraries.prepareArtifactLibrary('session', page)).rejects.toThrow(
    'The asset library query grant generation is stale',
  );
});
