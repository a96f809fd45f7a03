/*
 * Moves, copies and replaces project folders behind the back of a running installation, then
 * checks which project each path opens and that nothing is written into a folder belonging to
 * another. A helper creates a project whose text is already in its folder, so that the folder can
 * be copied or opened elsewhere. Titles show what an installation knows of a project, and a
 * snapshot of the files shows whether a folder was touched. Several tests need both, since a
 * project stays readable while its folder is away.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { type Installation, openInstallation } from '../testing/portable-project-fixture.js';

/** A project with one text, whose folder says all of it. */
function createFilm(app: Installation, text: string) {
  const project = app.services.workspaceCreation.createManagedProject('Film');
  app.addText(project.vevaviId, text, text);
  // Flushed before the package is persisted, so that a copy of the folder taken right afterwards
  // already holds the text.
  app.services.vevaviWorkspacePersistence.flush();
  app.services.projectPackageSchedule.persistProjectPackage(project.projectId);
  return { ...project, root: app.rootOf(project.projectId) };
}

const titles = ({ services }: Installation, { vevaviId }: { vevaviId: string }) =>
  services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ data }) => data.title);

/**
 * Pairs each path with its bytes in hex and sorts them, so the order of reading does not matter.
 * The paths include the folder, so only two snapshots of the same folder can be equal; empty
 * folders go unnoticed.
 */
const contentOf = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => [join(parentPath, name), readFileSync(join(parentPath, name), 'hex')])
    .sort();

it("leaves a colleague's project alone that was put in the place of another, and opens both", () => {
  const [app, colleague] = [openInstallation(), openInstallation()];
  const mine = createFilm(app, 'Mine');
  const theirs = createFilm(colleague, 'Theirs');
  // From here on the path that is listed for mine holds the files of theirs.
  renameSync(mine.root, `${mine.root} of last year`);
  cpSync(theirs.root, mine.root, { recursive: true, preserveTimestamps: true });
  const before = contentOf(mine.root);

  // Reading still works without the folder. The steps that follow would each have an occasion to
  // write to the old path, and the snapshot must come out the same after all of them.
  expect(titles(app, mine)).toEqual(['Mine']);
  app.services.workspaceVevaviPathOperations.alignReadableDirectories();
  app.services.workspaceCreation.recoverMissingVevavies();
  app.services.workspaceProjectionReconciliation.run();
  app.services.projectPackageProjections.reconcile({ failOnError: true });
  expect(() => app.addText(mine.vevaviId, 'New', 'New')).toThrow(
    'Another Project lies where the folder of this one was',
  );
  expect(contentOf(mine.root)).toEqual(before);

  const opened = app.open(mine.root, 'Theirs');
  // Theirs keeps its own id, as no other project in this installation has it.
  expect(opened.projectId).toBe(theirs.projectId);
  expect(titles(app, opened)).toEqual(['Theirs']);
  // And mine goes on where it is now, as itself.
  expect(app.open(`${mine.root} of last year`)).toEqual({
    projectId: mine.projectId,
    vevaviId: mine.vevaviId,
    sessionId: mine.sessionId,
  });
  app.addText(mine.vevaviId, 'New', 'New');
  // Just one New: the call that was refused above has left no card behind.
  expect(titles(app, mine)).toEqual(['Mine', 'New']);
  expect(existsSync(join(`${mine.root} of last year`, 'Vevavies/Untitled canvas/New.md'))).toBe(true);
  expect(titles(app, opened)).toEqual(['Theirs']);
});

it('finds its folder again when that is put back', () => {
  const [app, colleague] = [openInstallation(), openInstallation()];
  const [mine, theirs] = [createFilm(app, 'Mine'), createFilm(colleague, 'Theirs')];
  renameSync(mine.root, `${mine.root} away`);
  cpSync(theirs.root, mine.root, { recursive: true });
  app.open(mine.root);
  renameSync(mine.root, `${mine.root} of theirs`);
  renameSync(`${mine.root} away`, mine.root);
  // Mine is not opened again first; the write itself has to notice that its folder is back at the
  // old path.
  app.addText(mine.vevaviId, 'New', 'New');
  expect(titles(app, mine)).toEqual(['Mine', 'New']);
});

it('lets another project begin where nothing is left of it, and finds its folder again when that is put back', () => {
  const app = openInstallation();
  const mine = createFilm(app, 'Mine');
  renameSync(mine.root, `${mine.root} away`);
  mkdirSync(mine.root);
  // The folder is empty, so nothing in it speaks for mine and the path gets a project with a new
  // id. Mine stays listed beside it with its own card.
  const next = app.open(mine.root, 'Next');
  expect(next.projectId).not.toBe(mine.projectId);
  app.addText(next.vevaviId, 'Plan', 'Plan');
  expect([titles(app, mine), titles(app, next)]).toEqual([['Mine'], ['Plan']]);
  renameSync(mine.root, `${mine.root} next`);
  renameSync(`${mine.root} away`, mine.root);
  app.addText(mine.vevaviId, 'New', 'New');
  expect(titles(app, mine)).toEqual(['Mine', 'New']);
});

it('opens a copy of a listed project as another one, which may be written at once', () => {
  const app = openInstallation();
  const mine = createFilm(app, 'Mine');
  cpSync(mine.root, `${mine.root} copy`, { recursive: true });
  const copy = app.open(`${mine.root} copy`);
  // A folder that was moved keeps its ids, but here mine still lies in its place, so the copy has
  // to get others.
  expect(copy.projectId).not.toBe(mine.projectId);
  app.addText(copy.vevaviId, 'New', 'New');
  expect([titles(app, copy), titles(app, mine)]).toEqual([['Mine', 'New'], ['Mine']]);
});

it('never writes over what a newer version of the application has written', () => {
  const app = openInstallation();
  const { root, projectId, vevaviId } = createFilm(app, 'Mine');
  const path = join(root, '.ambrel/project.json');
  const manifest = JSON.parse(readFileSync(path, 'utf8'));
  // Only the version number is raised, so the refusals below can come from nothing else.
  writeFileSync(path, JSON.stringify({ ...manifest, package: { ...manifest.package, version: 3 } }));
  const before = contentOf(root);
  expect(titles(app, { vevaviId })).toEqual(['Mine']);
  expect(() => app.addText(vevaviId, 'New', 'New')).toThrow('A newer version of Ambrel has written this Project');
  app.services.workspaceCreation.takeOverNewerProjects();
  app.services.workspaceProjectionReconciliation.run();
  app.services.projectPackageProjections.reconcile({ failOnError: true });
  // Deleting goes through without an error, and yet the folder must stay byte for byte as it was.
  expect(() => app.services.projectDeletion.delete(projectId)).not.toThrow();
  expect(contentOf(root)).toEqual(before);
});

it('takes no folder for a project that Ambrel itself has in another', () => {
  const app = openInstallation();
  const { root } = createFilm(app, 'Mine');
  // A new folder inside that of a canvas is refused like the canvas folder itself.
  const inner = join(root, 'Vevavies/Untitled canvas/Shots');
  mkdirSync(inner);
  for (const folder of ['.ambrel', 'Vevavies', 'Vevavies/Untitled canvas'].map((name) => join(root, name))) {
    expect(() => app.open(folder)).toThrow('A Vevavi has this folder');
  }
  expect(() => app.open(inner)).toThrow('A Vevavi has this folder');
  // Lying directly under the root, outside the folders tried above, this one may become a project
  // of its own.
  mkdirSync(join(root, 'sound'));
  expect(() => app.open(join(root, 'sound'))).not.toThrow();
});
