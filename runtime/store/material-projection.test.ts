/*
 * Checks how pictures and files in a project's library become cards on its canvas. A test first
 * adds files to the library, which gives version ids, and then projects those ids singly or as a
 * batch. Results are read back through the canvas state, the usage counts of the library and the
 * list of deltas. That list is shared with the services and grows as they work, so it is emptied
 * before a step whose deltas are counted.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { Rectangle } from '../../shared/contracts/foundation.js';
import { importedAssetNodePositions } from '../../shared/vevavi/vevavi-node-geometry.js';
import { overlapOf } from '../modules/vevavi/layout/rectangles.js';
import { openWiredServices } from './wired-services-fixture.js';

const picture = { width: 3, height: 2 };

/** A project whose library has pictures, and a canvas without cards. */
async function openLibrary() {
  const { services, folder, deltas } = openWiredServices();
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Cats');
  // The content of each file is its own name, so a test can tell from the bytes which file a card
  // shows, and name.length is the right size for these ASCII names.
  const add = async (name: string) => {
    const localPath = join(folder, name);
    writeFileSync(localPath, name);
    const asset = { id: name, name, kind: 'image' as const, localPath, size: name.length, ...picture };
    const imported = { ...asset, contentHash: sha256Hex(name) };
    const [ref] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [imported]);
    // With the source gone, a later placement can only succeed from the bytes that the library has
    // stored.
    rmSync(localPath);
    return ref!.versionId;
  };
  // Emptied in place, because the services go on pushing to this same array; a new array would
  // stay empty.
  deltas.length = 0;
  const { vevaviRoot, projectRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  return {
    services,
    vevaviId,
    sessionId,
    deltas,
    vevaviRoot,
    projectRoot,
    add,
    project: services.materialProjections,
    cards: () => services.vevaviStateReads.getVevavi(vevaviId).nodes,
    usage: () =>
      services.materialLibraryQueries.list(sessionId).items.map(({ usedByVevavies }) => usedByVevavies.length),
  };
}

it('places a material with its file, once, and one undo takes it back', async () => {
  const { services, vevaviId, sessionId, deltas, vevaviRoot, add, project, cards, usage } = await openLibrary();
  const versionId = await add('cat.png');
  const placed = await project.projectVersion(sessionId, versionId, { x: 70, y: 90 });
  expect(placed).toMatchObject({ created: true, verificationStatus: 'unverified' });
  const [card] = cards();
  // Where a file lies that is dropped there.
  const [{ x, y }] = importedAssetNodePositions([{ id: '', ...picture }], { x: 70, y: 90 }, 'center') as [Rectangle];
  expect(card).toMatchObject({ id: placed.nodeId, kind: 'artifact', position: { x, y } });
  expect(card!.data).toMatchObject({ title: 'cat.png', items: [{ assetRef: { versionId }, width: 3, height: 2 }] });
  expect(readFileSync(join(vevaviRoot, card!.file!.vevaviRelativePath), 'utf8')).toBe('cat.png');
  // The one delta belongs to the placement: the import into the library came after the list was
  // emptied and added none.
  expect([deltas.length, usage()]).toEqual([1, [1]]);
  expect(await project.projectVersion(sessionId, versionId)).toEqual({
    created: false,
    nodeId: placed.nodeId,
    versionId,
  });

  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect([cards(), usage()]).toEqual([[], [0]]);
  // The undo took the card away, so this call creates a new one, whose id the next line needs.
  const again = await project.projectVersion(sessionId, versionId);
  services.vevaviNodeTrash.remove(vevaviId, [again.nodeId]);
  expect(usage()).toEqual([0]);
  // What lies in the trash is not on the canvas.
  expect(await project.projectVersion(sessionId, versionId)).toMatchObject({ created: true });
  expect(cards()).toHaveLength(1);
});

it('places several in one change, a little below one another, or none of them', async () => {
  const { services, vevaviId, sessionId, add, project, cards, deltas } = await openLibrary();
  const ids = [await add('a.png'), await add('b.png'), await add('c.png')];
  // The second picture gets its card beforehand, so the batch below meets a version that is
  // already on the canvas.
  await project.projectVersion(sessionId, ids[1]!, { x: 1_000, y: 0 });
  const positionBefore = cards()[0]!.position;
  deltas.length = 0;
  const placed = await project.projectVersions(sessionId, ids, { x: 100, y: 200 });
  expect(placed.map(({ created }) => created)).toEqual([true, false, true]);
  const [first, known, last] = placed.map(({ nodeId }) => cards().find(({ id }) => id === nodeId)!.position);
  expect(known).toEqual(positionBefore);
  // The known card uses up no step: c.png is third in the list but second among the new cards, so
  // it lies 1 × 56 away from a.png and not 2 × 56.
  expect(last).toEqual({ x: first!.x + 56, y: first!.y + 56 });
  expect(deltas).toHaveLength(1);
  // The undo removes the two cards of the batch together; b.png stays, since it was placed by an
  // earlier change.
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(cards()).toHaveLength(1);

  const lost = await add('d.png');
  // Only the stored file of d.png is deleted, while its version stays listed. The undo has left
  // a.png and c.png without cards, so a batch that stopped halfway would show up as more than one
  // card.
  rmSync(services.materialLibrary.resolveAccess(sessionId, lost).runtimeLocator);
  await expect(project.projectVersions(sessionId, [...ids, lost])).rejects.toThrow('replica is currently unavailable');
  // The 41 entries are all different, so it is their number that is tested here and not a
  // duplicate.
  const tooMany = Array.from({ length: 41 }, (_, index) => `${index}`);
  for (const invalid of [[], [ids[0]!, ids[0]!], tooMany]) {
    await expect(project.projectVersions(sessionId, invalid)).rejects.toThrow('versions are invalid');
  }
  expect(cards()).toHaveLength(1);

  // For a message, nobody has said where: not upon what the user sees, full as it is.
  const { position } = cards()[0]!;
  services.vevaviNodePlacement.see(sessionId, { visibleBounds: { ...position, width: 60, height: 60 }, zoom: 1 });
  await project.projectVersions(sessionId, ids);
  // Boxes of 60 would still overlap by 4 × 4 if the new cards were only 56 apart, as they are when
  // a position is given. The check therefore demands more room than that, and compares each pair
  // once.
  const places = cards().map(({ position: { x, y } }) => ({ x, y, width: 60, height: 60 }));
  expect(
    places.filter((place, index) => places.some((other, at) => at < index && overlapOf(place, other) > 0)),
  ).toEqual([]);
});

it('places an empty file like any other, and with it what was chosen together', async () => {
  const { services, sessionId, vevaviRoot, add, project, cards } = await openLibrary();
  const localPath = join(temporaryFolder(), 'notes.txt');
  writeFileSync(localPath, '');
  const empty = {
    id: 'notes',
    name: 'notes.txt',
    kind: 'file' as const,
    localPath,
    size: 0,
    contentHash: sha256Hex(''),
  };
  const [ref] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [empty]);
  // The empty file comes first, so a failure on it would also keep the picture behind it off the
  // canvas.
  await project.projectVersions(sessionId, [ref!.versionId, await add('cat.png')]);
  const files = cards().map(({ file }) => readFileSync(join(vevaviRoot, file!.vevaviRelativePath), 'utf8'));
  expect(files.sort()).toEqual(['', 'cat.png']);
});
