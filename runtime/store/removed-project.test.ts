/*
 * Checks what survives when a project is deleted from an installation and its folder is opened
 * again: cards, messages, and the library with its favorites and folders. Most tests record a
 * state, delete the project, open the folder and compare, using the ids that opening returns. The
 * last ones cover deletions that fail because the folder cannot be written or is gone, and what a
 * further attempt does. `openFilm` gives each of them an installation of its own with one managed
 * project.
 */
import { readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { assetCollectInputHash } from '../modules/asset-fabric/artifact-identities.js';
import { openInstallation } from '../testing/portable-project-fixture.js';

function openFilm() {
  const app = openInstallation();
  const { services } = app;
  const project = services.workspaceCreation.createManagedProject('Film');
  // Asked for while the project exists, because the tests need the path after the deletion.
  const root = app.rootOf(project.projectId);
  // Adds a text card to the first canvas of the project: the title 'Shot 1' gets the text 'Shot 1.
  // Rain'.
  const write = (title: string) => app.addText(project.vevaviId, title, `${title}. Rain`);
  const titles = (vevaviId: string) =>
    services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ data }) => data.title);
  return { ...app, ...project, root, write, titles };
}

it('is found whole when its folder is opened again, whatever was done a moment before', () => {
  const { services, projectId, vevaviId, sessionId, write, titles, open, root, describe } = openFilm();
  write('Shot 1');
  services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: 'Another one' });
  const [first] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  services.vevaviNodeContentMutations.update({
    sessionOrVevaviId: vevaviId,
    updates: [{ nodeId: first!.id, title: 'Opening' }],
  });
  // Nothing is flushed or persisted beforehand, so the deletion itself has to bring the folder up
  // to date with the message and the new title.
  services.projectDeletion.delete(projectId);
  const opened = open(root, 'Film');
  expect(titles(opened.vevaviId)).toEqual(['Opening']);
  expect(JSON.stringify(describe(opened.projectId))).toContain('Another one');
});

it('lists a material once that was placed on a canvas from the library', async () => {
  const { services, projectId, sessionId, vevaviId, importFile, open, root } = openFilm();
  // The material belongs to a second project, which stays when the film is deleted and so keeps
  // the material in this installation.
  const elsewhere = services.workspaceCreation.createManagedProject('Moon');
  importFile(elsewhere.sessionId, 'moon.png', 'moon');
  const materials = (session: string) => services.assetFabric.searchAssets(session, {}).items.map(({ name }) => name);
  const [moon] = services.assetFabric.searchAssets(elsewhere.sessionId, {}).items;
  await services.materialProjections.projectVersion(sessionId, moon!.versionId);
  const shown = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  // Besides the file of the card there is no other.
  expect(readdirSync(root).sort()).toEqual(['.ambrel', 'Vevavies']);
  services.projectDeletion.delete(projectId);
  // The reopened film has to list just what the other project lists. A second entry for the same
  // picture would make the lists differ.
  const before = materials(elsewhere.sessionId);
  const opened = open(root, 'Film');
  expect(services.vevaviStateReads.getVevavi(opened.vevaviId).nodes).toHaveLength(shown.length);
  expect(materials(opened.sessionId)).toEqual(before);

  // A second installation has never seen the picture, so the card and its material can only come
  // from the folder.
  const colleague = openInstallation();
  const there = colleague.open(root);
  const [card] = colleague.services.vevaviStateReads.getVevavi(there.vevaviId).nodes;
  expect(card).toMatchObject({ data: { title: 'moon.png', items: [{ assetRef: {} }] } });
  // `toMatchObject` compares the length of arrays too, so this also says that there is exactly one
  // material.
  expect(colleague.services.assetFabric.searchAssets(there.sessionId, {}).items).toMatchObject([{ name: 'moon.png' }]);
});

it('shares its materials with the personal library as before', () => {
  const { services, projectId, sessionId, importFile, open, root } = openFilm();
  const { assetFabric } = services;
  for (const name of ['moon.png', 'sea.png']) importFile(sessionId, name, name);
  // Pairs each name with the other scopes that have the material, so a lost link to the personal
  // library would show as a difference.
  const listOnce = (session: string) =>
    assetFabric.searchAssets(session, { once: true }).items.map(({ name, otherScopeIds }) => [name, otherScopeIds]);
  const [sea] = assetFabric.searchAssets(sessionId).items;
  const effect = { effectId: 'keep', sourceVersionIds: [sea!.versionId] };
  // The hash is computed from the same object that is spread into the request, which keeps the two
  // in agreement.
  assetFabric.collectToPersonalCatalog(sessionId, { ...effect, inputHash: assetCollectInputHash(effect) });
  const before = listOnce(sessionId);
  // Two empty lists would be equal as well, so the length is pinned before the comparison.
  expect(before).toHaveLength(2);
  services.projectDeletion.delete(projectId);
  expect(listOnce(open(root, 'Film').sessionId)).toEqual(before);
});

it('keeps its library as the user has arranged it, also what stood in it alone', async () => {
  const { services, projectId, sessionId, folder, importFile, open, root } = openFilm();
  const { assetFabric } = services;
  importFile(sessionId, 'moon.png', 'moon');
  // The files lie in the folder of the installation and not in that of the project. Each contains
  // its own name, and the size counts bytes: '海.png' has 5 characters but 7 bytes in UTF-8.
  const sources = ['海.png', 'rain.png', 'fog.png'].map((name) => {
    const localPath = join(folder, name);
    writeFileSync(localPath, name);
    return { id: name, name, kind: 'image', localPath, size: Buffer.byteLength(name) } as const;
  });
  const listed = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, sources);
  // Relies on the results coming in the order of the sources.
  const [sea, rain, fog] = listed.map(({ assetId }) => assetId);
  const scopeId = assetFabric.ensureSessionProject(sessionId);
  const [moon] = assetFabric.searchAssets(sessionId, { query: 'moon' }).items;
  assetFabric.setCatalogFavorite({ sessionId, scopeId, assetId: sea!, favorite: true });
  assetFabric.removeCatalogEntry(sessionId, scopeId, fog!);
  const skies = assetFabric.createCatalogFolder(sessionId, scopeId, 'Skies');
  // Two members give the folder its count of 2, and the picture of the moon its single collection
  // in the expectation below.
  assetFabric.addFolderMembers(sessionId, skies, [rain!, moon!.assetId]);

  // Compares names and counts instead of ids. The scope id dates from before the deletion and is
  // used after it too, so the reopened project has to list its folders under the same scope.
  const describe = (session: string) => [
    assetFabric.searchAssets(session).items.map((item) => [item.name, item.favorite, item.collectionIds.length]),
    assetFabric.listFolders(session, scopeId).map(({ name, memberCount }) => [name, memberCount]),
  ];
  // The canvas goes, and its picture stays in the library.
  const canvas = services.workspaceCreation.createVevavi('Sketches', projectId);
  importFile(canvas.sessionId, 'star.png', 'star');
  services.workspaceVevaviDeletion.delete(canvas.vevaviId, { deleteWorkspaceDirectory: true });
  const before = describe(sessionId);
  await services.repairProjectFiles(new AbortController().signal, projectId);
  services.projectDeletion.delete(projectId);
  // With the imported copies of the installation gone, the reopened project has to manage with
  // what its own folder holds.
  rmSync(join(folder, 'managed-imports'), { recursive: true });
  const opened = open(root, 'Film');
  expect(describe(opened.sessionId)).toEqual(before);
  // Checks the recorded state itself, so that the comparison above cannot pass on a library that
  // was wrong from the start. Other materials may be listed besides these two.
  expect(before).toEqual([
    expect.arrayContaining([
      ['海.png', true, 0],
      ['moon.png', false, 1],
    ]),
    [['Skies', 2]],
  ]);
});

it('stays when its folder cannot be completed, until the user asks again', () => {
  const { services, projectId, root, write } = openFilm();
  const exists = () => services.workspaceCatalog.projectExists(projectId);
  write('Shot 1');
  const sessions = join(root, '.ambrel/sessions');
  // The directory has to go first, as a link cannot be created where something already exists.
  rmSync(sessions, { recursive: true });
  symlinkSync('/', sessions);
  expect(() => services.projectDeletion.delete(projectId)).toThrow('symbolic link');
  expect(exists()).toBe(true);
  // The link is still in place, so the folder is no more writable than before. Asking a second
  // time is what lets the project go.
  services.projectDeletion.delete(projectId);
  expect(exists()).toBe(false);
});

it('takes along what was done after a first attempt had failed', () => {
  const { services, projectId, root, write, open, titles } = openFilm();
  write('Shot 1');
  // Puts the first card into the folder while it can still be written. The second card comes after
  // the link and the third after the failure, so the final deletion has to save both.
  services.projectPackageSchedule.persistProjectPackage(projectId);
  const sessions = join(root, '.ambrel/sessions');
  rmSync(sessions, { recursive: true });
  symlinkSync('/', sessions);
  write('Shot 2');
  expect(() => services.projectDeletion.delete(projectId)).toThrow('symbolic link');
  // Removes the link itself and leaves its target alone, so the sessions can be written again.
  rmSync(sessions);
  write('Shot 3');
  services.projectDeletion.delete(projectId);
  expect(titles(open(root, 'Film').vevaviId)).toEqual(['Shot 1', 'Shot 2', 'Shot 3']);
});

// All three folders are written completely and then moved away. They differ only in what happens
// in between: nothing, a new name that the folder does not have yet, or an inspection of the
// deletion while the folder is still there.
it('goes at once when its folder is away and complete, or was thrown away', () => {
  const [complete, changed, thrownAway] = [openFilm(), openFilm(), openFilm()];
  for (const { write, services, projectId, root } of [complete, changed, thrownAway]) {
    write('Shot 1');
    services.vevaviWorkspacePersistence.flush();
    services.projectPackageSchedule.persistProjectPackage(projectId);
    // Each project has its own root, so comparing roots tells which of the three this is. The
    // renaming has to follow the persisting, or the folder would be complete.
    if (root === changed.root) services.workspaceCatalog.renameProject(projectId, 'Movie', '2030');
    if (root === thrownAway.root) services.projectDeletion.inspect(projectId);
    renameSync(root, `${root} away`);
  }
  const remove = ({ services, projectId }: typeof complete) => services.projectDeletion.delete(projectId);
  // The new name exists only in the store and can no longer be written to the folder, so this
  // deletion is refused.
  expect(() => remove(changed)).toThrow('Project working directory is unavailable');
  for (const film of [complete, thrownAway]) expect(() => remove(film)).not.toThrow();
});
