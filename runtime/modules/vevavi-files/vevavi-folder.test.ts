/*
 * Checks how canvases are kept in folders on disk: which folder a canvas gets, what its manifest
 * says, and what happens when folders are renamed, go missing or hold leftovers of broken writes.
 * Each test opens a real project folder and database through the fixture, acts through the
 * services, then compares the disk with what they report. A restart is played by starting second
 * services on the same database and folder. Manifest writes are delayed, so tests flush them or
 * run the timers before reading one.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { readPortableVevaviManifest } from '../../project-folder/portable-manifests.js';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';
import { startCanvasServices } from '../../testing/canvas-services.js';

afterEach(() => void vi.restoreAllMocks());

it('gives each canvas a folder of its own, which it keeps', () => {
  const { services, database, projectRoot, workspace } = openCanvasFolder();
  const { vevaviId } = services.workspaceCreation.createVevavi('Moodboard', workspace.projectId);
  // Goes past the service that creates canvases, so these rows have no folder until the first
  // lookup has to choose one.
  const newVevavi = (title: string, id: string) =>
    database
      .prepare(`INSERT INTO canvases (id, project_id, title, created_at, updated_at) VALUES (?, ?, ?, '', '')`)
      .run(id, workspace.projectId, title);
  newVevavi('Moodboard', 'second');
  // As a folder name this title would lead out of Vevavies, so a substitute name is expected.
  newVevavi('..', 'third');
  const folders = services.vevaviWorkspacePersistence;
  expect(folders.get('second')).toMatchObject({ directory: 'Vevavies/Moodboard 2', vevaviTitle: 'Moodboard' });
  // Asking again must give the same folder, not count on to another free name.
  expect(folders.get('second')).toMatchObject({ directory: 'Vevavies/Moodboard 2' });
  expect(folders.get('third')).toMatchObject({ directory: 'Vevavies/Vevavi' });
  rmSync(join(projectRoot, 'Vevavies/Moodboard'), { recursive: true });
  expect(existsSync(folders.get(vevaviId)!.vevaviRoot)).toBe(true);
});

it('writes what another machine needs to rebuild the canvas', () => {
  const { services, addText, importFile, fillText, vevaviId, workspace, node, requestedPackages } = openCanvasFolder();
  const plan = addText('Plan', 'One');
  fillText(plan, 'Two');
  const sky = importFile('sky.png', 'blue');
  const draft = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, sourceNodeIds: [plan] });
  // The group must stay out of the manifest's nodes: toMatchObject ignores extra keys but compares
  // the lengths of arrays.
  services.vevaviGrouping.createGroup(vevaviId, { title: 'Group', nodeIds: [] });
  services.vevaviNodeTrash.remove(vevaviId, [sky]);
  services.vevaviViewPersistence.persistViewport(vevaviId, { x: 1, y: 2, zoom: 0.5 });

  services.vevaviWorkspacePersistence.flush();
  const manifest = readPortableVevaviManifest(workspace.projectRoot, workspace.directory);
  expect(manifest).toMatchObject({
    schema: 'ambrel.vevavi.v2',
    id: vevaviId,
    title: workspace.vevaviTitle,
    view: { background: 'dots', viewport: { x: 1, y: 2, zoom: 0.5 } },
    nodes: [
      { id: plan, path: 'Plan.md', title: 'Plan', revisions: [{ number: 2 }, { number: 1 }] },
      { id: sky, path: 'sky.png', trashPath: `.ambrel/trash/${sky}/sky.png`, trashedAt: expect.any(String) },
      { id: draft, title: '', revisions: [], frame: { width: expect.any(Number) } },
    ],
    edges: [{ source: plan, target: draft }],
  });
  const [portable] = manifest.nodes;
  expect(portable!.frame).toMatchObject(node(plan).position);
  expect(portable!.revisions).toEqual(JSON.parse(JSON.stringify(node(plan).file!.revisions)));
  // An exact list, because toMatchObject above would let an additional key pass unnoticed.
  expect(Object.keys(portable!)).toEqual(['id', 'path', 'currentRevisionId', 'title', 'frame', 'revisions']);
  expect(new Set(requestedPackages)).toEqual(new Set([workspace.projectId]));
});

it('writes its manifest once for many changes, as soon as the user pauses', () => {
  // Must come before the folder is opened, so that timers set during the setup are fake as well.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { services, addText, workspace, vevaviId } = openCanvasFolder();
  const nodeId = addText('Plan', 'One');
  // Lets writes still pending from the setup happen before the spy starts counting.
  vi.runAllTimers();
  const write = vi.spyOn(services.vevaviWorkspacePersistence, 'persistVevaviManifest');
  for (let x = 1; x <= 40; x += 1) {
    services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId, x, y: 0 }] });
    // The 40 moves take 640 ms with 16 ms between them. A shorter delay counted from the first
    // move would already have written by then.
    vi.advanceTimersByTime(16);
  }
  expect(write).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(write).toHaveBeenCalledOnce();
  const { nodes } = readPortableVevaviManifest(workspace.projectRoot, workspace.directory);
  expect(nodes).toMatchObject([{ id: nodeId, frame: { x: 40 } }]);
});

// What stands at the project's path meanwhile: nothing, an empty folder, or foreign content. That
// a folder exists there does not prove that it is the project.
it.each([
  ['', () => {}],
  [', with an empty folder in its place', (place: string) => mkdirSync(place)],
  [', with another drive in its place', (place: string) => mkdirSync(join(place, 'Photos'), { recursive: true })],
])('leaves a project alone whose drive is away%s', (_, leave) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { addText, fillText, read, files, services, database, folder, projectRoot, vevaviId } = openCanvasFolder();
  const nodeId = addText('Plan', 'One');
  const before = read();
  // Undefined tells a missing folder from an empty one, so creating the folder would show up as a
  // change.
  const listFolder = () => (existsSync(projectRoot) ? readdirSync(projectRoot, { recursive: true }) : undefined);
  renameSync(projectRoot, `${projectRoot} away`);
  leave(projectRoot);
  const left = listFolder();
  const next = startCanvasServices(database, folder).services;
  expect(next.vevaviStateReads.getVevavi(vevaviId)).toEqual(before);
  expect(() => fillText(nodeId, 'Two')).toThrow('Project working directory is unavailable');
  // A move needs no file, so it succeeds while the text edit above is refused, and it must not
  // touch the disk.
  services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId, x: 5, y: 5 }] });
  expect(listFolder()).toEqual(left);

  // Clears the place for the rename back. In the first case nothing is there, hence force.
  rmSync(projectRoot, { recursive: true, force: true });
  renameSync(`${projectRoot} away`, projectRoot);
  expect(read().nodes).toMatchObject([{ position: { x: 5, y: 5 }, file: before.nodes[0]!.file }]);
  expect(files()).toEqual({ 'Plan.md': '# Plan\n\nOne\n' });
});

it('finds the folder of a canvas again that somebody has renamed, unless two claim to be it', () => {
  const { services, vevaviId, vevaviRoot, addText, pathOf, read, files } = openCanvasFolder();
  addText('Plan', 'One');
  writeFileSync(pathOf('sky.png'), 'blue');
  const before = read();
  // The manifest carries the id of the canvas, so it has to be in the folder before that loses its
  // name.
  services.vevaviWorkspacePersistence.flush();
  renameSync(vevaviRoot, `${vevaviRoot} of mine`);
  expect(read()).toEqual(before);
  expect(Object.keys(files())).toEqual(['Plan.md', 'sky.png']);
  expect(existsSync(`${vevaviRoot} of mine`)).toBe(false);

  // Both copies hold the same manifest. Once the original is gone, neither may be preferred, so
  // the canvas shows no files.
  for (const name of ['a', 'b']) cpSync(vevaviRoot, join(vevaviRoot, '..', name), { recursive: true });
  rmSync(vevaviRoot, { recursive: true });
  services.vevaviWorkspacePersistence.get(vevaviId);
  expect(files()).toEqual({});
});

it('does not make the folder of a project anew, even when it held no canvas yet', () => {
  const { services, database, vevaviId, projectRoot } = openCanvasFolder();
  // Makes the canvas look as if it never had a folder, so a missing project cannot be noticed by a
  // missing canvas folder.
  database.exec('UPDATE canvases SET directory_path = NULL');
  rmSync(projectRoot, { recursive: true });
  const { vevaviWorkspacePersistence: folders } = services;
  expect(() => folders.get(vevaviId)).toThrow('Project working directory is unavailable');
  // Where the lookup throws, writing the manifest gives up quietly.
  expect(folders.persistVevaviManifest(vevaviId)).toBeUndefined();
  expect(existsSync(projectRoot)).toBe(false);
});

it('does nothing for a project without a folder', () => {
  const { services, database, vevaviId, projectRoot, addText } = openCanvasFolder();
  // Without this row the project has no folder at all, which is no error: lookups give undefined
  // and cards can still be added.
  database.exec('DELETE FROM project_folder_bindings');
  rmSync(projectRoot, { recursive: true });
  const nodeId = addText('Plan', 'One');
  expect(services.vevaviWorkspacePersistence.get(vevaviId)).toBeUndefined();
  expect(services.vevaviWorkspacePersistence.persistVevaviManifest(vevaviId)).toBeUndefined();
  expect(services.vevaviStateReads.getVevavi(vevaviId).nodes).toMatchObject([{ id: nodeId }]);
  expect(existsSync(projectRoot)).toBe(false);
});

/** Opens folders without notes of what was under way, as after a power cut. */
it.each<[string, Record<string, string>, string]>([
  ['a lost file', { 'Plan.md.rollback': 'One' }, 'One'],
  ['a file with content that no row has', { 'Plan.md': 'Half', 'Plan.md.rollback': 'One' }, 'One'],
  ['a file that is right', { 'Plan.md': 'One', 'Plan.md.rollback': 'Older' }, 'One'],
  ['an edit that nobody has seen', { 'Plan.md': 'Edited', 'Plan.md.rollback': 'Older' }, 'Edited'],
])('clears up at the next start beside %s', async (_name, left, text) => {
  const { fillText, addText, database, folder, vevaviId, files, pathOf, projectRoot } = openCanvasFolder();
  const nodeId = addText('Plan', '');
  fillText(nodeId, 'One');
  rmSync(pathOf('Plan.md'));
  const id = '0d7c4a3e-3b1a-4c11-9f57-2f6d1f9b0c55';
  // Half and Edited are both unknown to the database. What differs is the rollback: One is the
  // recorded text and is put back, while Older is not, so the edit stays.
  for (const [name, content] of Object.entries(left)) {
    writeFileSync(pathOf(name.replace('rollback', `rollback-${id}`)), `${content}\n`);
  }
  // A temporary file without a finished one must vanish and not become a card.
  writeFileSync(pathOf(`sky.png.tmp-${id}`), 'half a picture');
  const { nodes } = startCanvasServices(database, folder).services.vevaviStateReads.getVevavi(vevaviId);
  expect(nodes).toMatchObject([{ id: nodeId }]);
  expect(files()).toEqual({ 'Plan.md': `${text}\n` });
  // One of the files left becomes Plan.md and the other is set aside: two give 1, the lost file
  // gives 0.
  const aside = Object.keys(left).length - 1;
  // With 0 both sides stop at 0, so the recovery folder is not read when nothing was put there.
  expect(aside && readdirSync(join(projectRoot, '.ambrel/trash/recovered'))).toEqual(aside && ['Plan.md']);
  // Gives work that the start has put off a turn to finish before messages are counted.
  await new Promise((resolve) => setImmediate(resolve));
  const told = database.prepare("SELECT content FROM messages WHERE content LIKE '%.ambrel/trash/recovered/Plan.md%'");
  expect(told.all()).toHaveLength(aside);
});
