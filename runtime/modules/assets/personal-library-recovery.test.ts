/*
 * Tests how the personal library is filled again from a database that was put aside. The setup
 * collects one picture from a project that stays and one from a project that is deleted, backs the
 * database up, and then takes the personal library out of the live one. One test recovers from the
 * readable backup, the other from a file that is no database, where only the kept files are left
 * to go by.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openInstallation } from '../../testing/portable-project-fixture.js';
import { assetCollectInputHash } from '../asset-fabric/artifact-identities.js';

type Installation = ReturnType<typeof openInstallation>;

/** Collects a picture of a project into the personal library, as the agent does when it is asked to. */
async function collect({ services, folder }: Installation, sessionId: string, name: string): Promise<string> {
  const localPath = join(folder, name);
  // The name serves as the content too, so pictures with different names have different digests.
  writeFileSync(localPath, name);
  // Counted in bytes, as the file system does: "海.png" has 5 characters but 7 bytes.
  const asset = { id: name, name, kind: 'image', localPath, size: Buffer.byteLength(name) } as const;
  const [listed] = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [asset]);
  // Makes sure of a managed copy, which is all that the second test can recover from.
  await services.materialLibrary.ensureManagedReplica(sessionId, listed!.versionId);
  // The hash is taken over these same two fields, so they are put together once and used for both.
  const effect = { sourceVersionIds: [listed!.versionId], effectId: name };
  services.assetFabric.collectToPersonalCatalog(sessionId, { ...effect, inputHash: assetCollectInputHash(effect) });
  return listed!.assetId;
}

async function openDamaged() {
  const app = openInstallation();
  const { assetFabric, workspaceCreation, projectDeletion } = app.services;
  const [film, gone] = ['Film', 'Gone'].map((name) => workspaceCreation.createManagedProject(name));
  const { sessionId } = film!;
  await collect(app, sessionId, 'sky.png');
  const assetId = await collect(app, gone!.sessionId, '海.png');
  const scopeId = assetFabric.ensurePersonalCatalog(sessionId);
  // The favourite and the folder are there to be lost and found again: the first test expects both
  // back.
  assetFabric.setCatalogFavorite({ sessionId, scopeId, assetId, favorite: true });
  assetFabric.addFolderMembers(sessionId, assetFabric.createCatalogFolder(sessionId, scopeId, 'Water'), [assetId]);
  // Comes before the backup, so the database put aside knows this picture without its project.
  projectDeletion.deleteAsItIs(gone!.projectId);
  const damaged = join(app.folder, 'damaged.sqlite');
  // Has to be finished before the deletions below, or the backup might lack what it is meant to
  // tell of.
  await app.database.backup(damaged);
  // What a new workspace has after the projects were opened again.
  app.database.exec(`
    DELETE FROM asset_fabric_scopes WHERE kind = 'personal';
    DELETE FROM asset_fabric_session_refs WHERE version_id IN (SELECT id FROM asset_fabric_versions WHERE name = '海.png');
    DELETE FROM asset_fabric_versions WHERE name = '海.png'`);
  // Asks for the catalog on each call, because its scope has just been deleted and an earlier id
  // would lead nowhere.
  const personal = () =>
    assetFabric
      .searchAssets(sessionId, { scopeId: assetFabric.ensurePersonalCatalog(sessionId) })
      .items.map(({ name, favorite, collectionIds }) => [name, favorite, collectionIds.length]);
  // Shows that the library starts out empty, so whatever the tests find in it was recovered.
  expect(personal()).toEqual([]);
  return { ...app, sessionId, damaged, personal };
}

it('lists the personal library as a damaged database still tells of it, and nothing twice', async () => {
  const { services, sessionId, damaged, personal } = await openDamaged();
  // The file is a whole backup in spite of its name, so names, favourites and folders can all be
  // read from it.
  services.recoverPersonalLibrary(sessionId, damaged);
  expect(personal()).toEqual([
    ['海.png', true, 1],
    ['sky.png', false, 0],
  ]);
  // The sky is in both the project and the personal library and counts once, which makes two with
  // the other picture.
  expect(services.assetFabric.searchAssets(sessionId, { once: true }).items).toHaveLength(2);
});

it('lists the kept files that no project has when the database tells nothing', async () => {
  const { services, sessionId, damaged, personal } = await openDamaged();
  // Overwrites the backup with text that SQLite cannot open as a database.
  writeFileSync(damaged, 'x'.repeat(10_000));
  services.recoverPersonalLibrary(sessionId, damaged);
  // Only the picture of the deleted project comes back, as the sky still belongs to one. Copies
  // are kept under their digest, so its name is lost and one of ten digits and hyphens stands in.
  // The favourite and the folder are gone too.
  expect(personal()).toEqual([[expect.stringMatching(/^[\d-]{10}\.png$/), false, 0]]);
});
