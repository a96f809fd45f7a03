/*
 * Checks how projects and canvases come into being, against a real database and real folders in a
 * temporary workspace. Each test calls setUp for a workspace of its own, acts through the creation
 * service, then compares what it answers with the catalog rows and the files on disk. Restoring a
 * packed project is replaced by a recorder, so those tests look at the request that was handed
 * over and not at restored rows. Failures are staged by spying on a collaborator for one call or
 * by moving, deleting or damaging folders between calls.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { workspaceIn } from './workspace-fixture.js';

function setUp() {
  const workspace = createWorkspaceDatabase();
  /** An empty folder that the user could choose. */
  const chooseFolder = (name: string) => {
    const path = join(workspace.folder, name);
    mkdirSync(path);
    return { path, name };
  };
  return { ...workspaceIn(workspace), chooseFolder };
}

/**
 * Replaces the package file of a project folder. The default id belongs to no project in the
 * catalog; a test that wants the package to match an existing project passes that project's id.
 */
const writePackage = (projectRoot: string, canvases: object[], id = 'package') =>
  writeJsonAtomic(join(projectRoot, '.ambrel/project.json'), {
    schema: 'ambrel.project.v1',
    id,
    name: 'Packed',
    canvases,
  });
/**
 * Only an entry for a package: no test makes this folder, which works because restoring is merely
 * recorded.
 */
const packedVevavi = { id: 'packed', title: 'Packed', directory: 'Vevavies/Packed' };

describe('a new project', () => {
  it('has its folder and a canvas with a conversation, which is open', () => {
    const { creation, chooseFolder, catalog, vevavi, session, writtenPackages } = setUp();
    const folder = chooseFolder('chosen');
    const created = creation.createProjectWithFolder(' Spring \t campaign ', folder);
    const { projectId, vevaviId, sessionId } = created;
    // Outer whitespace goes and the inner run of space, tab, space becomes one space. The project
    // is named by this text, while the folder keeps its own name, "chosen".
    expect(catalog.listProjectFolders()).toEqual([{ projectId, path: folder.path, name: 'Spring campaign' }]);
    expect(vevavi(vevaviId)).toEqual({ title: 'Untitled canvas', directory: 'Vevavies/Untitled canvas' });
    expect(readdirSync(join(folder.path, 'Vevavies/Untitled canvas'))).toEqual(['.ambrel-vevavi.json']);
    expect(session(sessionId)).toMatchObject({ vevavi_id: vevaviId, project_id: projectId });
    expect(writtenPackages).toEqual([projectId]);
    expect(['project', 'vevavi', 'session'].map((name) => catalog.getMetadata(`active_${name}_id`))).toEqual([
      ...[projectId, vevaviId, sessionId],
    ]);
  });

  // The limit is inclusive: 80 characters pass and 81 fail. A name of whitespace alone counts as
  // empty, because it is trimmed first.
  it.each([
    ['x'.repeat(80), true],
    ['x'.repeat(81), false],
    [' \n ', false],
  ])('may be called %j: %s', (name, isAllowed) => {
    const { creation, managedProjectsRoot } = setUp();
    const create = () => creation.createManagedProject(name);
    if (isAllowed) expect(create).not.toThrow();
    else expect(create).toThrow('Project name must contain 1 to 80 characters');
    // The root for managed projects appears with the first project, so its absence shows that a
    // refused name fails before anything is made on disk.
    expect(existsSync(managedProjectsRoot)).toBe(isAllowed);
  });

  it('without a chosen folder gets one of its own, which goes again when nothing comes of it', () => {
    const { createProject, creation, managedProjectsRoot, conversations, vevaviFolders, catalog } = setUp();
    // Characters that are awkward in folder names become hyphens, so "Cats: a/b" turns into "Cats-
    // a-b". The second project of that name finds the folder taken and gets the suffix 2.
    expect(createProject('Cats: a/b').projectRoot).toBe(join(managedProjectsRoot, 'Cats- a-b'));
    expect(createProject('Cats: a/b').projectRoot).toBe(join(managedProjectsRoot, 'Cats- a-b 2'));

    // Fails while the records are being made, before the commit. The spy lasts for one call, so
    // the next creation runs normally again.
    vi.spyOn(conversations, 'createRecords').mockImplementationOnce(() => {
      throw new Error('no session');
    });
    expect(() => creation.createManagedProject('Dogs')).toThrow('no session');
    // The two are the folders of the Cats projects; the one for Dogs has been removed again.
    expect(readdirSync(managedProjectsRoot)).toHaveLength(2);
    // After the commit, folder and project stay.
    vi.spyOn(vevaviFolders, 'tryToPersist').mockImplementationOnce(() => {
      throw new Error('disk full');
    });
    // The error still reaches the caller, although the project exists by now. Removing the folder
    // at this point would leave a catalog entry that points nowhere.
    expect(() => creation.createManagedProject('Dogs')).toThrow('disk full');
    expect(catalog.findProjectIdByFolderPath(join(managedProjectsRoot, 'Dogs'))).toBeDefined();
    expect(existsSync(join(managedProjectsRoot, 'Dogs'))).toBe(true);
  });

  it('takes the name whose empty folder a crash has left, but no empty folder of the user', () => {
    const { createProject, creation, managedProjectsRoot, conversations } = setUp();
    const folder = join(managedProjectsRoot, 'Dogs');
    vi.spyOn(conversations, 'createRecords').mockImplementationOnce(() => {
      throw new Error('killed');
    });
    // This attempt fails in an orderly way and removes its folder, so the next step puts back by
    // hand what a killed process would have left.
    expect(() => creation.createManagedProject('Dogs')).toThrow('killed');
    // A process that is killed tidies nothing up.
    mkdirSync(join(folder, 'Vevavies'), { recursive: true });
    expect(createProject('Dogs').projectRoot).toBe(folder);

    // Nobody tried to create a project called Cats before, so this bare folder counts as the
    // user's and the new project moves on to "Cats 2".
    mkdirSync(join(managedProjectsRoot, 'Cats'));
    expect(createProject('Cats').projectRoot).toBe(join(managedProjectsRoot, 'Cats 2'));
  });
});

describe('a chosen folder', () => {
  it('that a project has opens that project, on a canvas that is not archived', () => {
    const { creation, lifecycle, chooseFolder, conversations, insert } = setUp();
    const folder = chooseFolder('chosen');
    const first = creation.createProjectWithFolder('One', folder);
    const { projectId, vevaviId } = first;
    const archived = creation.createVevavi('Archived', projectId);
    // A conversation about a node needs the node to exist first. It gives the canvas a second,
    // later conversation, which reopening must not pick in place of the main one.
    insert('vevavi_nodes', { id: 'note', vevavi_id: vevaviId, kind: 'artifact', x: 0, y: 0, data_json: '{}' });
    conversations.create({ vevaviId, options: { boundNodeId: 'note' } });
    lifecycle.archiveVevavi(archived.vevaviId);
    // The comparison includes the session, so it would fail for the archived canvas as well as for
    // the conversation about the note. The new name "Two" makes no second project.
    expect(creation.createProjectWithFolder('Two', folder)).toEqual(first);
  });

  it('of a project that has lost its last canvas gives it a new one', () => {
    const { creation, chooseFolder, database, vevavi } = setUp();
    const folder = chooseFolder('chosen');
    const { projectId } = creation.createProjectWithFolder('One', folder);
    // The fixture records package writes without making a file, so the test writes one itself. It
    // has the project's own id and lists no canvases, which leaves nothing to restore.
    writePackage(folder.path, [], projectId);
    // Sessions refer to canvases, so they are deleted first.
    database.exec('DELETE FROM sessions; DELETE FROM canvases');
    const reopened = creation.createProjectWithFolder('Two', folder);
    expect(reopened).toMatchObject({ projectId, sessionId: expect.any(String) });
    // The folder of the deleted canvas is still on disk, so the plain name is taken and the new
    // canvas gets the next one.
    expect(vevavi(reopened.vevaviId)?.directory).toBe('Vevavies/Untitled canvas 2');
  });

  it('that holds a project is restored, and one whose project is damaged is left alone', () => {
    const { creation, chooseFolder, restores, count } = setUp();
    const folder = chooseFolder('packed');
    writePackage(folder.path, [packedVevavi]);
    expect(creation.createProjectWithFolder('Mine', folder).projectId).toBe('restored');
    // The name the user typed is passed on, not "Packed" from the package.
    expect(restores).toEqual([
      { name: 'Mine', folderInput: folder, manifest: expect.objectContaining({ id: 'package' }) },
    ]);
    const projects = count('projects');
    // The entry has a number for an id and neither title nor directory, so the package is refused
    // before a project is added.
    writePackage(folder.path, [{ id: 7 }]);
    expect(() => creation.createProjectWithFolder('Mine', folder)).toThrow(
      'Project manifest contains an invalid Vevavi',
    );
    expect(count('projects')).toBe(projects);
  });
});

describe('a new canvas', () => {
  it('is called like its folder, and never takes that of another canvas', () => {
    const { createProject, creation, vevavi, catalog } = setUp();
    const { projectId, projectRoot } = createProject('Campaign');
    const titleOf = (title: string, owner = projectId) => vevavi(creation.createVevavi(title, owner).vevaviId)?.title;
    // The title follows the folder name, in which the slash has become a hyphen.
    expect(titleOf('a/b')).toBe('a-b');
    expect(titleOf('a/b')).toBe('a-b 2');
    rmSync(join(projectRoot, 'Vevavies/a-b'), { recursive: true });
    // With its folder gone, "a-b" looks free on disk, but the catalog still gives it to the first
    // canvas. Both places are consulted, so the third canvas becomes "a-b 3" and cannot end up in
    // the folder of the first.
    expect(titleOf('a/b')).toBe('a-b 3');
    // This project has no folder, so the slash may stay and only the whitespace is tidied.
    expect(titleOf(' a/b  c', 'other')).toBe('a/b c');
    expect(() => creation.createVevavi('', 'gone')).toThrow('Project does not exist');
    // The failed call for the unknown project has left the selection where the creation before it
    // put it.
    expect(catalog.getMetadata('active_project_id')).toBe('other');
  });

  it('waits until the drive of its project is back', () => {
    const { createProject, creation, count } = setUp();
    const { projectId, projectRoot } = createProject('Campaign');
    // Moving the folder away stands for a drive that is not connected.
    renameSync(projectRoot, `${projectRoot} away`);
    const canvases = count('canvases');
    expect(() => creation.createVevavi('New', projectId)).toThrow('Project working directory is unavailable');
    // No folder may be made at the old place, and no canvas may be recorded that has none.
    expect([existsSync(projectRoot), count('canvases')]).toEqual([false, canvases]);
  });

  it('in an empty project whose folder lists canvases gives way to them', () => {
    const { createProject, creation, restores, database } = setUp();
    const { projectId, projectRoot } = createProject('Campaign');
    database.exec('DELETE FROM sessions; DELETE FROM canvases');
    writePackage(projectRoot, [packedVevavi]);
    expect(creation.createVevavi('New', projectId).vevaviId).toBe('restored');
    expect(restores).toMatchObject([{ name: 'Packed', options: { existingProjectId: projectId } }]);
    expect(creation.recoverMissingVevavies()).toBe(0);
  });
});

describe('a canvas that is on disk but not in the catalog', () => {
  // The given fields are spread last, so they can replace the defaults. Each caller supplies the
  // id and the project, on which recovery decides.
  function addFolder(projectRoot: string, name: string, manifest: object) {
    writeJsonAtomic(join(projectRoot, 'Vevavies', name, '.ambrel-vevavi.json'), {
      schema: 'ambrel.vevavi.v2',
      title: name,
      nodes: [],
      edges: [],
      ...manifest,
    });
  }

  it('is restored at the start, unless another project or two folders claim it', () => {
    const { createProject, creation, restores } = setUp();
    const { projectId, projectRoot, vevaviId } = createProject('Campaign');
    addFolder(projectRoot, 'Lost', { id: 'lost', projectId, updatedAt: '2030' });
    addFolder(projectRoot, 'Foreign', { id: 'foreign one', projectId: 'elsewhere' });
    // This id is already in the catalog, so the folder is a copy and not a lost canvas.
    addFolder(projectRoot, 'Copy', { id: vevaviId, projectId });
    // Two folders with the same id leave open which is the real one, so neither is restored.
    for (const name of ['Twin', 'Twin 2']) addFolder(projectRoot, name, { id: 'twin', projectId });
    expect(creation.recoverMissingVevavies()).toBe(1);
    // The request lists the lost canvas alone and names the existing project. With activate false,
    // a start does not change what the user has open.
    expect(restores).toEqual([
      {
        name: 'Campaign',
        folderInput: { path: projectRoot, name: 'Campaign' },
        manifest: {
          schema: 'ambrel.project.v1',
          id: projectId,
          name: 'Campaign',
          canvases: [{ id: 'lost', title: 'Lost', directory: 'Vevavies/Lost', updatedAt: '2030' }],
        },
        options: { existingProjectId: projectId, activate: false },
      },
    ]);
  });

  it('comes back also when the folders of other projects are damaged or away', () => {
    const { createProject, creation, restores } = setUp();
    const [away, damaged, sound] = ['Away', 'Damaged', 'Sound'].map(createProject);
    renameSync(away!.projectRoot, `${away!.projectRoot} on a drive`);
    renameSync(join(damaged!.projectRoot, 'Vevavies'), join(damaged!.projectRoot, 'elsewhere'));
    symlinkSync(join(damaged!.projectRoot, 'elsewhere'), join(damaged!.projectRoot, 'Vevavies'));
    // A package that cannot be parsed must not keep the canvas folders beside it from being read.
    writeFileSync(join(sound!.projectRoot, '.ambrel/project.json'), '{');
    addFolder(sound!.projectRoot, 'Lost', { id: 'lost', projectId: sound!.projectId });

    // Without a failure handler the damaged project ends the run before Sound is reached, which is
    // why Sound is restored only once below.
    expect(() => creation.recoverMissingVevavies()).toThrow('Project path must not traverse a symbolic link');
    const onFailure = vi.fn();
    expect(creation.recoverMissingVevavies({ onFailure })).toBe(1);
    expect(restores.map(({ name }) => name)).toEqual(['Sound']);
    // The missing folder of Away is passed over silently; only the damaged project is reported.
    expect(onFailure).toHaveBeenCalledExactlyOnceWith({ projectId: damaged!.projectId, error: expect.any(Error) });
    expect(existsSync(away!.projectRoot)).toBe(false);
  });
});
