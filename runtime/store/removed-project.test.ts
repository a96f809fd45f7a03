import { renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openInstallation } from '../testing/portable-project-fixture.js';

function openFilm() {
  const app = openInstallation();
  const { services } = app;
  const project = services.workspaceCreation.createManagedProject('Film');
  const root = app.rootOf(project.projectId);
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
  services.projectDeletion.delete(projectId);
  const opened = open(root, 'Film');
  expect(titles(opened.vevaviId)).toEqual(['Opening']);
  expect(JSON.stringify(describe(opened.projectId))).toContain('Another one');
});

it('lists a material once that was placed on a canvas from the library', async () => {
  const { services, projectId, sessionId, vevaviId, importFile, open, root } = openFilm();
  const elsewhere = services.workspaceCreation.createManagedProject('Moon');
  importFile(elsewhere.sessionId, 'moon.png', 'moon');
  const materials = (session: string) => services.assetFabric.searchAssets(session, {}).items.map(({ name }) => name);
  const [moon] = services.assetFabric.searchAssets(elsewhere.sessionId, {}).items;
  await services.materialProjections.projectVersion(sessionId, moon!.versionId);
  const shown = services.vevaviStateReads.getVevavi(vevaviId).nodes;
  services.projectDeletion.delete(projectId);
  const before = materials(elsewhere.sessionId);
  const opened = open(root, 'Film');
  expect(services.vevaviStateReads.getVevavi(opened.vevaviId).nodes).toHaveLength(shown.length);
  expect(materials(opened.sessionId)).toEqual(before);
});

it('keeps the materials that stood in its library alone', async () => {
  const { services, projectId, sessionId, folder, open, root } = openFilm();
  const localPath = join(folder, '海.png');
  writeFileSync(localPath, 'sea');
  const sea = { id: 'sea', name: '海.png', kind: 'image', localPath, size: 3 } as const;
  await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [sea]);
  await services.repairProjectFiles(new AbortController().signal, projectId);
  services.projectDeletion.delete(projectId);
  rmSync(join(folder, 'managed-imports'), { recursive: true });
  const { items } = services.assetFabric.searchAssets(open(root, 'Film').sessionId);
  expect(items.map(({ name, integrityStatus }) => [name, integrityStatus])).toEqual([['海.png', 'unverified']]);
});

it('stays when its folder cannot be completed, until the user asks again', () => {
  const { services, projectId, root, write } = openFilm();
  const exists = () => services.workspaceCatalog.projectExists(projectId);
  write('Shot 1');
  const sessions = join(root, '.ambrel/sessions');
  rmSync(sessions, { recursive: true });
  symlinkSync('/', sessions);
  expect(() => services.projectDeletion.delete(projectId)).toThrow('symbolic link');
  expect(exists()).toBe(true);
  services.projectDeletion.delete(projectId);
  expect(exists()).toBe(false);
});

it('goes at once when its folder is away and complete, or was thrown away', () => {
  const [complete, changed, thrownAway] = [openFilm(), openFilm(), openFilm()];
  for (const { write, services, projectId, root } of [complete, changed, thrownAway]) {
    write('Shot 1');
    services.vevaviWorkspacePersistence.flush();
    services.projectPackageSchedule.persistProjectPackage(projectId);
    if (root === changed.root) services.workspaceCatalog.renameProject(projectId, 'Movie', '2030');
    if (root === thrownAway.root) services.projectDeletion.inspect(projectId);
    renameSync(root, `${root} away`);
  }
  const remove = ({ services, projectId }: typeof complete) => services.projectDeletion.delete(projectId);
  expect(() => remove(changed)).toThrow('Project working directory is unavailable');
  for (const film of [complete, thrownAway]) expect(() => remove(film)).not.toThrow();
});
