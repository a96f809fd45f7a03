/*
 * Runs the services against a picture file in a canvas folder and checks what the library, the
 * version list and the restore calls report once the card is removed, the file overwritten or the
 * file deleted. Its fixture returns closures that ask the services again at each call, so the same
 * closure can be used before and after a change. A file written from outside becomes a card when
 * the canvas is read through getVevavi, so that read has to follow the write. The test about edits
 * by other programs imports its picture instead, because it needs a catalogue entry with a star
 * from before the edits.
 */
import { readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { inspectRuntimeAssetFile } from '../project-folder/asset-file-guards.js';
import { openWiredServices } from './wired-services-fixture.js';

/** A picture that another program has put into the folder of a canvas: its card's file is the only one that holds it. */
function openCanvasWithPicture() {
  const { services } = openWiredServices();
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Cats');
  const { vevaviRoot, directory } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  const file = join(vevaviRoot, 'cat.png');
  writeFileSync(file, 'cat');
  // Nothing has told the services about the file, so this read of the canvas has to find it and
  // make its card. The first node is that card, as the test has put nothing else on the canvas.
  const card = () => services.vevaviStateReads.getVevavi(vevaviId).nodes[0]!;
  const item = card().data.items![0]!;
  const versionId = item.assetRef!.versionId;
  // The version id is fixed when the canvas is opened, so this keeps asking for the first content
  // even after the file has got a newer version.
  const read = () => readFileSync(services.materialLibrary.resolveAccess(sessionId, versionId).runtimeLocator, 'utf8');
  const status = () => services.materialLibraryQueries.list(sessionId).items.map((item) => item.integrityStatus);
  const family = () => services.artifactLibraryQueries.listVersions(sessionId, item.id);
  return { services, vevaviId, sessionId, directory, file, card, item, versionId, read, status, family };
}

it('keeps a picture in the library while its card is in the trash, and when it comes back', () => {
  const canvas = openCanvasWithPicture();
  const { services, vevaviId, sessionId, directory, card, item, versionId, read, status, family } = canvas;
  const projectFile = () => services.projectArtifactDeliveryService.projectFileForVersion(sessionId, versionId);
  const inCanvas = { projectRelativePath: `${directory}/cat.png` };
  expect([card().data.items![0]!.projectFile, projectFile()]).toMatchObject([inCanvas, inCanvas]);
  // The id has to be taken now: once the card is in the trash, card() no longer finds it among the
  // nodes.
  const { id } = card();
  services.vevaviNodeTrash.remove(vevaviId, [id]);
  expect(read()).toBe('cat');
  // The three bytes are those of "cat".
  expect(services.runtimeAssetAccess.resolveArtifactAccess(sessionId, item.id, item.assetRef!).totalBytes).toBe(3);
  expect([family(), status()]).toMatchObject([[{ restorable: true }], ['unverified']]);
  expect(projectFile()).toBeUndefined();
  services.vevaviTrashRestore.restore(vevaviId, [id]);
  expect([read(), projectFile()]).toMatchObject(['cat', inCanvas]);
  // The second removal is taken back by undo instead of by the trash, and both ways have to end
  // with the same file at the same project path.
  services.vevaviNodeTrash.remove(vevaviId, [id]);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect([read(), projectFile()]).toMatchObject(['cat', inCanvas]);
});

it('keeps a picture in the library when its canvas is deleted and the folder put away', () => {
  const { services, vevaviId, versionId } = openCanvasWithPicture();
  // The session of a second project asks for the version, so the content has to be reachable
  // without the canvas that it came from.
  const { sessionId } = services.workspaceCreation.createManagedProject('Dogs');
  services.workspaceVevaviDeletion.delete(vevaviId);
  expect(readFileSync(services.materialLibrary.resolveAccess(sessionId, versionId).runtimeLocator, 'utf8')).toBe('cat');
});

it('shows a picture as unavailable when its file is gone', () => {
  const { file, status } = openCanvasWithPicture();
  rmSync(file);
  expect(status()).toEqual(['offline']);
});

it('lists what other programs make of a picture once, beside the original with its star', () => {
  const { services, database, folder } = openWiredServices();
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Cats');
  const localPath = join(folder, 'cat.png');
  writeFileSync(localPath, 'cat');
  const assets = [
    { id: 'cat', name: 'cat.png', kind: 'image', localPath, ...inspectRuntimeAssetFile(localPath) } as const,
  ];
  const nodeId = services.vevaviNodeCreations.addImportedAssets({ sessionId, assets })!;
  // The import is the one entry so far, so the star goes to the original; what the edits add later
  // starts without one.
  database.exec('UPDATE asset_fabric_catalog_entries SET favorite = 1');
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  const { filePath, currentRevisionId: original } = services.vevaviDocuments.findDocumentNode(vevaviId, nodeId)!;
  // The read after each write lets the services take in that content before the next write
  // replaces it.
  const edit = (content: string) => {
    writeFileSync(join(vevaviRoot, filePath!), content);
    services.vevaviStateReads.getVevavi(vevaviId);
  };
  edit('a red cat');
  edit('a large red cat');
  // Going back to the original before the last edit leaves the red cats as earlier results. Of the
  // three edits, just the blue one is listed in the end.
  services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId: original! });
  edit('a blue cat');
  services.vevaviNodeTrash.remove(vevaviId, [nodeId]);
  const listed = services.assetFabric.searchAssets(sessionId).items;
  const contents = listed.map(({ name, versionId, favorite }) => {
    const { runtimeLocator } = services.materialLibrary.resolveAccess(sessionId, versionId);
    return [name, readFileSync(runtimeLocator, 'utf8'), favorite];
  });
  expect(contents.toSorted()).toEqual([
    ['Edited cat.png', 'a blue cat', false],
    ['cat.png', 'cat', true],
  ]);
});

it('offers no earlier version whose file was written over, also with as many bytes', () => {
  const { file, card, read, family } = openCanvasWithPicture();
  // "cow" is as long as "cat", so the size cannot give the change away. The modification time is
  // set a minute ahead because both writes may fall into the same tick of the clock.
  writeFileSync(file, 'cow');
  const later = new Date(Date.now() + 60_000);
  utimesSync(file, later, later);
  card();
  expect(family()).toMatchObject([
    { version: 2, restorable: true },
    { version: 1, restorable: false },
  ]);
  expect(read).toThrow('currently unavailable');
});

it('brings an earlier version back with its own content, unless a card shows it', async () => {
  const { services, vevaviId, sessionId, card, item } = openCanvasWithPicture();
  const restore = (version: number) =>
    services.artifactVersionRestore.restoreFamilyVersion(sessionId, item.versionFamilyId!, version);
  const { id } = card();
  // The card still shows version 1, so nothing is made and the id of that card comes back.
  expect(await restore(1)).toEqual({ created: false, nodeId: id });
  services.vevaviNodeTrash.remove(vevaviId, [id]);
  const { created, nodeId } = await restore(1);
  expect(created).toBe(true);
  const { filePath } = services.vevaviDocuments.findDocumentNode(vevaviId, nodeId)!;
  const { vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  expect(readFileSync(join(vevaviRoot, filePath!), 'utf8')).toBe('cat');
  // The family has one version, so asking for the second has to fail by name instead of giving the
  // nearest one.
  await expect(restore(2)).rejects.toThrow('does not contain v2');
});

it('refuses to bring back what is lost', async () => {
  const { services, vevaviId, sessionId, file, card, item } = openCanvasWithPicture();
  const { id } = card();
  // The file goes before the card does, so nothing is left that the trash could put away for a
  // later restore.
  rmSync(file);
  services.vevaviNodeTrash.remove(vevaviId, [id]);
  const restored = services.artifactVersionRestore.restoreFamilyVersion(sessionId, item.versionFamilyId!, 1);
  await expect(restored).rejects.toThrow('Artifact version file is offline');
});
