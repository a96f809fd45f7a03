/*
 * Tests the library queries against a real test database and real files, not mocks. `openLibrary`
 * builds the same small canvas for each test that calls it, so a test may delete files or alter
 * rows without touching the others. The cases cover order, filters, limits of paging, versions
 * whose content is gone, and the errors for unknown ids.
 */
import { rmSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { addSession } from '../asset-fabric/asset-fabric-fixture.js';
import { addNode, artifactsIn } from './artifact-fixture.js';
import { ArtifactLibraryQueryService } from './artifact-library-query-service.js';
import { SQLiteArtifactLibraryReadRepository } from './sqlite-artifact-library-read-repository.js';

/** Two conversations of one canvas: the family `cat` with two versions, then `dog` and `song`. */
function openLibrary() {
  const artifacts = artifactsIn(createWorkspaceDatabase(), ['atlas/1', 'atlas/2']);
  const { database, image, record } = artifacts;
  const cat = record('atlas/1', image('cat'));
  const dog = record('atlas/2', image('dog'), { provider: 'Ambrel.CLI' });
  // Recorded from the other session, yet with a single parent and the inherit flag it joins the
  // family `cat` as version 2.
  record('atlas/2', image('cat 2'), { parentItemIds: ['cat'], inheritSingleParentVersion: true });
  // Has no local file, and its name holds upper case and two spaces.
  record('atlas/1', { id: 'song', name: 'Blue  Moon', kind: 'audio' });
  // Not valid JSON, so the listings below also prove that one unreadable node does not stop them.
  addNode(database, { id: 'broken', vevaviId: 'atlas/canvas', dataJson: '{' });
  addNode(database, { id: 'shown', vevaviId: 'atlas/canvas', items: [cat] });
  // `dog` lies only on this trashed node and must therefore count as off the canvas.
  addNode(database, { id: 'trashed', vevaviId: 'atlas/canvas', items: [dog], trashed: true });
  const library = new ArtifactLibraryQueryService(new SQLiteArtifactLibraryReadRepository(database));
  // Asks as `atlas/1` though `dog` was recorded by `atlas/2`, so families are seen across
  // sessions.
  const families = (options?: Parameters<typeof library.listFamilies>[1]) =>
    library.listFamilies('atlas/1', options).families.map(({ familyId }) => familyId);
  return { ...artifacts, library, families };
}

describe('the artifact library', () => {
  test('lists the families of the canvas, that of the newest version first', () => {
    const { database, library } = openLibrary();
    const page = library.listFamilies('atlas/2');
    expect(page).toMatchObject({ cursor: 0, limit: 24, totalFamilies: 3 });
    expect(page.nextCursor).toBeUndefined();
    // `cat` stands before `dog` although its first version is older, because `cat 2` was recorded
    // after `dog`.
    expect(page.families).toMatchObject([
      { familyId: 'song', versionCount: 1, restorableVersionCount: 1, onVevavi: false },
      {
        familyId: 'cat',
        latestItemId: 'cat 2',
        latestVersion: 2,
        versionCount: 2,
        onVevavi: true,
        vevaviItemIds: ['cat'],
        previewItem: { id: 'cat 2' },
      },
      { familyId: 'dog', onVevavi: false },
    ]);
    // A session on another canvas has an empty library, which is not an error; a session that does
    // not exist is.
    addSession(database, 'atlas/3', 'atlas/other canvas');
    expect(library.listFamilies('atlas/3').totalFamilies).toBe(0);
    expect(() => library.listFamilies('atlas/4')).toThrow('Session does not exist');
  });

  test('filters', () => {
    const { families, library } = openLibrary();
    expect(families({ kind: 'audio' })).toEqual(['song']);
    expect(families({ location: 'on_vevavi' })).toEqual(['cat']);
    expect(families({ location: 'off_vevavi' })).toEqual(['song', 'dog']);
    // An unknown location is ignored, not answered with an empty list.
    expect(families({ location: 'anywhere' })).toHaveLength(3);
    expect(families({ query: 'ambrel.cli' })).toEqual(['dog']);
    // The line break folds to a space and the case is lowered, giving `cat 2.png`, the name of the
    // second version.
    expect(families({ query: ' CAT\n2.png' })).toEqual(['cat']);
    // Both filters must hold: `cat` has only images, and nothing in `song` contains the text.
    expect(families({ query: 'cat', kind: 'audio' })).toEqual([]);
    expect(library.listFamilies('atlas/1', { query: '  A \t B ' }).query).toBe('A B');
    // A blank query folds to nothing and so filters nothing.
    expect(library.listFamilies('atlas/1', { query: ' ' })).toMatchObject({ totalFamilies: 3 });
  });

  // Pairs of options and the part of the page they must give. Zero falls back to the default limit
  // while -3 is raised to 1, and a cursor beyond the end gives an empty page with the true total.
  test.each([
    [
      { limit: 0, cursor: -5 },
      { limit: 24, cursor: 0 },
    ],
    [
      { limit: 51, cursor: 2.5 },
      { limit: 50, cursor: 2, families: { length: 1 } },
    ],
    [{ limit: -3 }, { limit: 1, nextCursor: 1 }],
    [
      { limit: 7.9, cursor: 9 },
      { limit: 7, cursor: 9, totalFamilies: 3, families: [] },
    ],
  ])('pages %j', (options, page) => {
    expect(openLibrary().library.listFamilies('atlas/1', options)).toMatchObject(page);
  });

  test('shows a family with its versions and their parents', () => {
    const { database, image, library } = openLibrary();
    // Calling `image` again writes the same file anew and gives its path, which is then removed:
    // the item of `cat` stays readable but its content is gone.
    rmSync(image('cat').localPath);
    // The opposite case: the file of `cat 2` remains, but its stored item is lost. Neither version
    // can be restored, so there is no preview.
    database.exec("UPDATE artifact_versions SET item_json = NULL WHERE item_id = 'cat 2'");
    const { family, versions } = library.getFamily('atlas/1', 'cat');
    expect(family).toMatchObject({ latestItemId: 'cat 2', versionCount: 2, restorableVersionCount: 0 });
    expect(family.previewItem).toBeUndefined();
    expect(versions).toMatchObject([
      { itemId: 'cat 2', version: 2, parentItemIds: ['cat'], restorable: false },
      { itemId: 'cat', version: 1, parentItemIds: [], restorable: false, item: { id: 'cat' } },
    ]);
    // Checked apart, because `toMatchObject` passes over additional keys.
    expect(versions[0]).not.toHaveProperty('item');
    // The id of the older version, asked from the other session, leads to the same list.
    expect(library.listVersions('atlas/2', 'cat')).toEqual(versions);
  });

  test('refuses what the canvas has not', () => {
    const { library } = openLibrary();
    // `cat 2` exists as a version, but its family has the id `cat`.
    expect(() => library.getFamily('atlas/1', 'cat 2')).toThrow('Artifact family does not exist');
    expect(() => library.listVersions('atlas/1', 'cow')).toThrow('Artifact version does not exist');
    // Called directly, as the other methods never pass an empty list of rows.
    expect(() => library.summary('cat', [], new Set())).toThrow('Artifact family has no version record');
  });
});
