/*
 * Checks where the import service puts its copies, when it makes them again and what it refuses.
 * Each test works on real files in a folder of its own, since the rules concern links, directories
 * and content on the disk. Items come from the artifact fixture with size and digest filled in, as
 * an inspection before the import would give them.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { describe, expect, test } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { artifactsIn } from './artifact-fixture.js';
import { ManagedAssetImportService } from './managed-asset-import-service.js';

/**
 * The root is not created here, so the first copy has to make it. No session is needed, as the
 * service does not touch the database.
 */
function openImports() {
  const { folder, image } = artifactsIn(createWorkspaceDatabase(), []);
  const root = join(folder, 'managed', 'imports');
  return { folder, image, root, imports: new ManagedAssetImportService(root) };
}

describe('the managed copy of an import', () => {
  // The ending is put in lower case and only the last one counts. A name without one gets .bin,
  // and so does one of 20 letters, as 19 is the limit.
  test.each([
    ['photo.JPEG', '.jpeg'],
    ['notes', '.bin'],
    ['archive.tar.gz', '.gz'],
    [`x.${'a'.repeat(20)}`, '.bin'],
  ])('of %s ends in %s and stands under its digest', async (name, extension) => {
    const { image, imports, root } = openImports();
    // The width is no field that the service knows, and shows that whatever else an asset carries
    // comes through.
    const asset = { ...image('cat'), name, width: 3 };
    const managed = await imports.copy(asset);
    const { contentHash } = asset;
    expect(relative(root, managed.localPath)).toBe(join(contentHash.slice(0, 2), `${contentHash}${extension}`));
    expect(managed).toEqual({ ...asset, localPath: managed.localPath });
    expect(readFileSync(managed.localPath, 'utf8')).toBe('cat');
    // The second time the copy is found whole, so only its times are renewed and the result is the
    // same.
    expect(await imports.copy(asset)).toEqual(managed);
  });

  test('may be empty', async () => {
    const { image, imports } = openImports();
    // The digest is held back from the asset, so the service has to work it out from the empty
    // file.
    const { contentHash, ...asset } = image('void', '');
    expect(await imports.copy(asset)).toMatchObject({ size: 0, contentHash });
  });

  test('is made anew when it was damaged', async () => {
    const { image, imports } = openImports();
    const { localPath } = await imports.copy(image('cat'));
    // As long as the content it replaces, so the size gives nothing away and only the digest shows
    // the damage.
    writeFileSync(localPath, 'dog');
    expect((await imports.copy(image('cat'))).localPath).toBe(localPath);
    expect(readFileSync(localPath, 'utf8')).toBe('cat');
  });

  test('is made only of the file that was inspected', async () => {
    const { folder, image, imports } = openImports();
    const asset = image('cat');
    const link = join(folder, 'link.png');
    symlinkSync(asset.localPath, link);
    // Each case changes one field of a good asset. The link leads to the right file and is still
    // refused, because the source is looked at without following links. The size of 4 stands
    // against the three bytes of "cat".
    const refusals: [Partial<typeof asset>, string][] = [
      [{ localPath: 'cat.png' }, 'Asset library import source path must be absolute'],
      [{ localPath: link }, 'Asset library import source must be a regular file'],
      [{ localPath: folder }, 'Asset library import source must be a regular file'],
      [{ size: 4 }, 'Asset library import file size does not match inspection'],
      [{ contentHash: 'x' }, 'Asset library import file content does not match inspection'],
    ];
    for (const [change, message] of refusals) {
      await expect(imports.copy({ ...asset, ...change })).rejects.toThrow(message);
    }
  });

  test('goes into real folders and files only', async () => {
    const { folder, image, imports, root } = openImports();
    const cat = image('cat');
    mkdirSync(root, { recursive: true });
    // The link leads to a real directory, but the service looks at the link itself and does not
    // write through it.
    symlinkSync(folder, join(root, cat.contentHash.slice(0, 2)));
    await expect(imports.copy(cat)).rejects.toThrow('Managed asset library directory is unavailable');

    const dog = image('dog');
    // A directory stands where the copy should go. Unlike a damaged file it is not replaced.
    mkdirSync(join(root, dog.contentHash.slice(0, 2), `${dog.contentHash}.png`), { recursive: true });
    await expect(imports.copy(dog)).rejects.toThrow('Managed asset library replica is not a regular file');
  });
});
