/*
 * Runs the project actions on real folders in a temporary place, with the runtime, the dialogs and
 * the system replaced by mocks. One helper builds a project folder with a valid manifest and a
 * clock that tests set by hand. The tests follow a folder from its choice to the creation of a
 * project, then through deletion, including deletions that stop halfway and are finished by a
 * simulated restart. The last ones cover the refusals before a move to the trash and the showing
 * of folders and files.
 */
import { cpSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ShellDialogs, ShellSystem, ShellWindow } from '../../packages/desktop-shell/index.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { openAssetAccess } from '../asset-access/testing/fake-asset-runtime.js';
import { PictureCopies } from '../previews/picture-copies.js';
import type { WindowAccess } from '../windows/desktop-window-manager.js';
import { finishProjectDeletions } from './interrupted-project-deletions.js';
import { ProjectActions } from './project-actions.js';
import { loadProjectCovers, saveProjectCover } from './project-cover-store.js';
import { ProjectFolderSelectionRegistry } from './project-folder-selection-registry.js';
import { validateProjectTrashTarget } from './validate-project-trash-target.js';
import { VevaviNodeFileReveal } from './vevavi-node-file-reveal.js';

/**
 * The actions only hand the window on to the dialog, so an empty object will do.
 */
const owner = {} as ShellWindow;
const minute = 60_000;

/**
 * Each call makes its own root, mocks and clock, so tests share no state. Everything lies below
 * root, which lets a test remove or enclose it as a whole.
 */
function openProjects() {
  const root = temporaryFolder();
  const folder = join(root, 'Film');
  mkdirSync(join(folder, '.ambrel'), { recursive: true });
  const writeManifest = (text: string) => writeFileSync(join(folder, '.ambrel', 'project.json'), text);
  // Deletion compares schema and id with the project asked for, so tests that move this folder
  // have to use the id 'project'.
  writeManifest('{"schema":"ambrel.project.v2","id":"project"}');

  const clock = { now: 0 };
  // Time stands still until a test sets clock.now, so the lifetime of ten minutes can be tried to
  // the millisecond.
  const selections = new ProjectFolderSelectionRegistry(10 * minute, () => clock.now);
  // Without further setup both mocks return undefined, which the awaiting code takes as success. A
  // test has to give query an answer before the actions can read fields from it.
  const runtime = { invoke: vi.fn<RuntimeLink['invoke']>(), query: vi.fn<RuntimeLink['query']>() };
  const dialogs = { open: vi.fn<ShellDialogs['open']>().mockResolvedValue([folder]) };
  // Opening resolves to undefined, which means success; a text would be the reason of a failure.
  const system = {
    openPath: vi.fn<ShellSystem['openPath']>().mockResolvedValue(undefined),
    revealPath: vi.fn<ShellSystem['revealPath']>(),
    moveToTrash: vi.fn<ShellSystem['moveToTrash']>(),
  };
  const home = join(root, 'home');
  mkdirSync(home);
  const applicationDataRoot = join(root, 'data');
  // One protected directory does not exist, so the validation also has to cope with a missing one.
  const actions = new ProjectActions({
    getRuntime: () => runtime as unknown as RuntimeLink,
    windows: { locale: 'en-US' } as WindowAccess,
    dialogs: dialogs as unknown as ShellDialogs,
    system: system as unknown as ShellSystem,
    selections,
    protectedDirectories: [home, join(root, 'missing')],
    applicationDataRoot,
    pictureCopies: new PictureCopies(join(root, 'picture-copies')),
  });
  // Plays the next start of the application: it shares only the files below the data root and the
  // runtime mock with the actions.
  const restart = () => finishProjectDeletions(applicationDataRoot, runtime as unknown as RuntimeLink);
  return {
    restart,
    root,
    applicationDataRoot,
    folder,
    home,
    writeManifest,
    clock,
    selections,
    runtime,
    dialogs,
    system,
    actions,
  };
}

test('a page creates a project in the folder that the user chose, without naming it', async () => {
  const { actions, runtime, folder, dialogs, writeManifest } = openProjects();
  const selection = (await actions.selectProjectFolder(owner, 1))!;
  expect(selection.folder).toEqual({ name: 'Film', displayPath: folder });
  expect(dialogs.open).toHaveBeenCalledWith(
    expect.objectContaining({ owner, choose: 'folder', createFolder: true, title: 'Select Project working folder' }),
  );

  // The first attempt fails in the runtime, and the same selection has to work again afterwards.
  runtime.invoke.mockRejectedValueOnce(new Error('Taken'));
  const { selectionId } = selection;
  await expect(actions.createProject('Film', selectionId, 1)).rejects.toThrow('Taken');
  // Both calls start before either ends. The first marks the selection as in use on its way to the
  // runtime, so the second is refused instead of creating another project.
  const [created, twice] = await Promise.allSettled([
    actions.createProject('  My \n film ', selectionId, 1),
    actions.createProject('Film', selectionId, 1),
  ]);
  expect([created.status, twice.status]).toEqual(['fulfilled', 'rejected']);
  // The project takes the typed name with its white space collapsed, while the folder keeps its
  // own name and path, which the page never sent.
  const command = { type: 'project.create', name: 'My film', folder: { path: folder, name: 'Film' } };
  expect(runtime.invoke).toHaveBeenLastCalledWith(command);
  await expect(actions.createProject('Film', selectionId, 1)).rejects.toThrow('Project working-folder grant expired');

  // A manifest needs only a name to be shown in the choice; schema and id matter for deletion.
  writeManifest('{"name":"Spring: the film"}');
  expect((await actions.selectProjectFolder(owner, 1))?.folder.name).toBe('Spring: the film');

  // An empty list is what a cancelled dialog gives.
  dialogs.open.mockResolvedValue([]);
  expect(await actions.selectProjectFolder(owner, 1)).toBeNull();
  // Eighty characters is the longest name allowed, and null instead of a selection creates a
  // project without a folder.
  await actions.createProject('x'.repeat(80), null, 1);
  expect(runtime.invoke).toHaveBeenLastCalledWith({ type: 'project.create', name: 'x'.repeat(80) });
  // The blank name is empty after trimming, 81 is one too many, and a number is no name at all.
  for (const name of [' ', 'x'.repeat(81), 7]) {
    await expect(actions.createProject(name, undefined, 1)).rejects.toThrow('must contain 1 to 80 characters');
  }
});

test("no project is made among the application's own data, but in the folder of one that it keeps there", async () => {
  const { actions, dialogs, root } = openProjects();
  const data = join(root, 'data');
  for (const path of ['state', 'projects/Film']) mkdirSync(join(data, path), { recursive: true });
  // The check gets nothing but a path, so the folder has to look like application data on disk;
  // this file sees to that.
  writeFileSync(join(data, 'state/storage-layout-v5.json'), '');
  for (const path of ['', 'state', 'projects']) {
    dialogs.open.mockResolvedValue([join(data, path)]);
    await expect(actions.selectProjectFolder(owner, 1)).rejects.toMatchObject({
      code: 'project_folder_in_application_data',
    });
  }
  // The folder of a single project below the data is allowed, though the folder that holds all of
  // them was refused above.
  dialogs.open.mockResolvedValue([join(data, 'projects/Film')]);
  expect(await actions.selectProjectFolder(owner, 1)).toMatchObject({ folder: { name: 'Film' } });
});

test('no project is made of the home of the user, or of what lies around it', async () => {
  const { actions, dialogs, root, home } = openProjects();
  // On POSIX systems homedir reads HOME, so the test has a home of its own inside root and does
  // not depend on the real one.
  vi.stubEnv('HOME', home);
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(join(home, 'Film'));
  // The home itself, its parent and the whole disk: each of them contains the home.
  for (const path of [home, root, '/']) {
    dialogs.open.mockResolvedValue([path]);
    await expect(actions.selectProjectFolder(owner, 1)).rejects.toMatchObject({ code: 'project_folder_around_home' });
  }
  dialogs.open.mockResolvedValue([join(home, 'Film')]);
  expect(await actions.selectProjectFolder(owner, 1)).toMatchObject({ folder: { name: 'Film' } });
});

test('a chosen folder is for one window and ten minutes', async () => {
  const { actions, clock, selections } = openProjects();
  const choose = async () => (await actions.selectProjectFolder(owner, 1))!.selectionId;
  const refused = (selectionId: string, pageId = 1) =>
    expect(actions.createProject('Film', selectionId, pageId)).rejects.toThrow('Project working-folder grant expired');
  const first = await choose();
  // Another page cannot use the selection even while it is fresh.
  await refused(first, 2);
  // One millisecond over the lifetime. A selection expires only when it is older than ten minutes,
  // so at exactly ten it would still be good.
  clock.now = 10 * minute + 1;
  await refused(first);
  // Registered at the new time and therefore not expired; only the revocation below can be why it
  // is refused.
  const second = await choose();
  selections.revokeWindow(1);
  await refused(second);
});

test('deleting a project moves its folder to the trash first, and takes its cover along', async () => {
  const { actions, runtime, system, folder, applicationDataRoot } = openProjects();
  runtime.query.mockResolvedValue({ directory: folder } as never);
  const dataUrl = 'data:image/webp;base64,AAAA';
  // The second cover shows that deleting one project leaves those of others alone.
  for (const projectId of ['project', 'other']) {
    await saveProjectCover(applicationDataRoot, { projectId, versionId: 'version', updatedAt: '2030', dataUrl });
  }
  await actions.deleteProject('project', true);
  expect(Object.keys(await loadProjectCovers(applicationDataRoot))).toEqual(['other']);
  expect(system.moveToTrash).toHaveBeenCalledWith(folder);
  expect(runtime.invoke).toHaveBeenCalledWith({ type: 'project.delete', projectId: 'project' });
  // Vitest numbers calls across all mocks, so the two numbers tell which call came first.
  expect(system.moveToTrash.mock.invocationCallOrder[0]).toBeLessThan(runtime.invoke.mock.invocationCallOrder[0]!);

  // Without the option the folder stays, so the count of moves is still the one from the deletion
  // above.
  await actions.deleteProject('project', undefined);
  expect(system.moveToTrash).toHaveBeenCalledOnce();
  // A truthy text is not taken for consent to move the folder.
  await expect(actions.deleteProject('project', 'yes')).rejects.toThrow('Project deletion option is invalid');
  await expect(actions.deleteProject('', true)).rejects.toThrow('Project is invalid');
});

/** The failure with which the runtime refuses a missing project. */
const projectMissing = new RuntimeFailureError({
  diagnostic: 'Project does not exist',
  error: { category: 'unknown', source: 'system', detail: { code: 'project_missing' } },
});

describe('a project whose folder is in the trash', () => {
  const deletion = { type: 'project.delete', projectId: 'project' };

  /** The folder goes, and then the runtime fails. */
  async function openHalfDeleted() {
    const projects = openProjects();
    const { actions, runtime, system, folder } = projects;
    const trashed = `${folder} in the trash`;
    // The trash is a new name beside the folder: the old path is empty afterwards, while its
    // parent still exists.
    system.moveToTrash.mockImplementation(async (path) => renameSync(path, trashed));
    // One answer serves both queries: directory is read when deleting, folder when a restart
    // finishes the deletion.
    runtime.query.mockResolvedValue({ directory: folder, folder: { path: folder } } as never);
    // Fails only once, so the project is left without its folder and later attempts can succeed.
    runtime.invoke.mockRejectedValueOnce(new Error('Disk full'));
    await expect(actions.deleteProject('project', true)).rejects.toThrow('Disk full');
    // Forgets the failed call but keeps the mock working, so the tests count from zero.
    runtime.invoke.mockClear();
    return { ...projects, trashed };
  }

  test('is deleted when the user tries again', async () => {
    const { actions, runtime, restart } = await openHalfDeleted();
    // The folder is already away, so this succeeds only because the note lets the action skip the
    // move; a second rename would fail.
    await actions.deleteProject('project', true);
    expect(runtime.invoke.mock.calls).toEqual([[deletion]]);
    // The successful retry has dropped the note, so a restart finds nothing to do and the count
    // stays at one.
    await restart();
    expect(runtime.invoke).toHaveBeenCalledOnce();
  });

  test('is deleted by the next start at which that succeeds', async () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { runtime, restart } = await openHalfDeleted();
    runtime.invoke.mockRejectedValueOnce(new Error('Disk full'));
    // The first start fails and keeps the note, the second deletes the project, and the third has
    // no note left: two calls and one logged error.
    for (let start = 0; start < 3; start += 1) await restart();
    expect(runtime.invoke.mock.calls).toEqual([[deletion], [deletion]]);
    expect(error).toHaveBeenCalledOnce();
    error.mockRestore();
  });

  // Each change makes the noted deletion out of date, so the next start has to drop the note
  // without deleting the project.
  test.each<[string, (projects: Awaited<ReturnType<typeof openHalfDeleted>>) => void]>([
    ['the user has taken the folder back', ({ folder, trashed }) => renameSync(trashed, folder)],
    [
      'it has another folder',
      ({ runtime }) => void runtime.query.mockResolvedValue({ folder: { path: '/b' } } as never),
    ],
    ['it is gone', ({ runtime }) => void runtime.query.mockRejectedValue(projectMissing)],
  ])('is let be when %s', async (_, change) => {
    const projects = await openHalfDeleted();
    change(projects);
    await projects.restart();
    // Takes the folder away once more. Had the first restart kept the note, a folder that was
    // taken back and is now missing could look like one in the trash. With force, the cases where
    // it is missing anyway pass too.
    rmSync(projects.folder, { recursive: true, force: true });
    await projects.restart();
    expect(projects.runtime.invoke).not.toHaveBeenCalled();
  });

  test('waits for a drive that is away', async () => {
    const { root, runtime, restart } = await openHalfDeleted();
    const data = join(root, 'data');
    // The data lies below root as well, so it is copied aside before root disappears.
    cpSync(data, `${root} data`, { recursive: true });
    rmSync(root, { recursive: true });
    // Now even the parent of the folder is missing, as when a drive is not connected, and a
    // missing folder proves nothing about the trash.
    await finishProjectDeletions(`${root} data`, runtime as unknown as RuntimeLink);
    expect(runtime.invoke).not.toHaveBeenCalled();
    // Copying the data back creates root again. The parent is there and the folder is not, so the
    // restart may finish the deletion.
    cpSync(`${root} data`, data, { recursive: true });
    rmSync(`${root} data`, { recursive: true });
    await restart();
    expect(runtime.invoke).toHaveBeenCalledWith(deletion);
  });
});

test('a folder that cannot go to the trash keeps its project, also when it is moved later', async () => {
  const { actions, runtime, system, folder, restart } = openProjects();
  runtime.query.mockResolvedValue({ directory: folder } as never);
  system.moveToTrash.mockRejectedValue(new Error('No trash here'));
  await expect(actions.deleteProject('project', true)).rejects.toMatchObject({
    message: 'No trash here',
    code: 'project_folder_not_trashed',
  });
  // A failure with this code tells the user what to install, so it has to arrive unchanged and not
  // wrapped as the one above.
  const missing = { code: 'system_program_missing', details: { program: 'gio (libglib2.0-bin)' } };
  system.moveToTrash.mockRejectedValue(Object.assign(new Error('The program gio is missing'), missing));
  await expect(actions.deleteProject('project', true)).rejects.toMatchObject(missing);
  // The folder is missing from its old path, just as if it were in the trash. Only because the
  // failed moves dropped their notes does the restart leave the project alone.
  renameSync(folder, `${folder} 2`);
  await restart();
  expect(runtime.invoke).not.toHaveBeenCalled();
});

// Each row has a function that prepares the disk and returns the directory the runtime will name,
// with a part of the message expected.
test.each<[string, string, (projects: ReturnType<typeof openProjects>) => string | undefined]>([
  ['that the project has not', 'Project has no bound directory to move to Trash', () => undefined],
  ['of the user', 'is too broad', ({ home }) => home],
  ['that holds one of the user', 'is too broad', ({ root }) => root],
  ['that is the whole disk', 'is too broad', () => '/'],
  [
    "with the application's own data",
    'holds data of Ambrel itself',
    ({ root }) => {
      const state = join(root, 'data/state');
      mkdirSync(state, { recursive: true });
      writeFileSync(join(state, 'storage-layout-v5.json'), '');
      return state;
    },
  ],
  [
    'behind a link',
    'is not a deletable regular directory',
    ({ root, folder }) => {
      // The link leads to a folder with a valid manifest, so it is refused for being a link and
      // for nothing else.
      symlinkSync(folder, join(root, 'link'));
      return join(root, 'link');
    },
  ],
  [
    'without a manifest',
    'is missing a trusted Ambrel manifest',
    ({ root }) => {
      mkdirSync(join(root, 'other'));
      return join(root, 'other');
    },
  ],
])('never moves a folder to the trash %s', async (_, message, prepare) => {
  const projects = openProjects();
  const { actions, runtime, system } = projects;
  runtime.query.mockResolvedValue({ directory: prepare(projects) } as never);
  await expect(actions.deleteProject('project', true)).rejects.toThrow(message);
  // The refusal has to come before both steps: neither the folder nor the project may be touched.
  expect(system.moveToTrash).not.toHaveBeenCalled();
  expect(runtime.invoke).not.toHaveBeenCalled();
});

// Text that merely breaks off is reported as a missing manifest, malformed text as an invalid one.
// The rest is valid JSON that fails on its content: no object, another id, another schema.
test.each([
  ['{', 'Project directory is missing a trusted Ambrel manifest'],
  ['{]', 'Project directory contains an invalid Ambrel manifest'],
  ['null', 'Project directory does not match the current Project identity'],
  ['{"schema":"ambrel.project.v2","id":"other"}', 'Project directory does not match the current Project identity'],
  ['{"schema":"ambrel.project.v3","id":"project"}', 'Project directory does not match the current Project identity'],
])('a folder with the manifest %s is not this project', async (manifest, message) => {
  const { folder, writeManifest } = openProjects();
  writeManifest(manifest);
  // With no protected directories, only the manifest can be the reason for a refusal.
  const target = { projectId: 'project', directory: folder, protectedDirectories: [] };
  await expect(validateProjectTrashTarget(target)).rejects.toThrow(message);
});

test('shows the folder of a project', async () => {
  const { actions, runtime, system, folder } = openProjects();
  runtime.query.mockResolvedValue({ id: 'project', folder: { path: folder } } as never);
  expect(await actions.revealProjectFolder('project')).toBe(true);
  system.openPath.mockResolvedValue('No program');
  await expect(actions.revealProjectFolder('project')).rejects.toThrow(
    'Failed to open the Project working folder: No program',
  );
  // The mock still answers for 'project', so the ids differ and the folder is not opened.
  await expect(actions.revealProjectFolder('other')).rejects.toThrow('Project has no bound working folder');
  runtime.query.mockResolvedValue({ id: 'project', folder: { path: join(folder, 'missing') } } as never);
  await expect(actions.revealProjectFolder('project')).rejects.toMatchObject({
    message: 'Project working folder is unavailable',
    code: 'project_folder_unavailable',
  });
});

test('shows the file of a card in the session that is in front', async () => {
  const { folder, runtime, system } = openProjects();
  const { grants } = openAssetAccess(folder);
  // Makes 'session' the one in front; the reveal is accepted only for the current session.
  grants.rotateAssetGrantGeneration('session');
  const getRuntime = () => runtime as unknown as RuntimeLink;
  const reveal = new VevaviNodeFileReveal({ getRuntime, grants, system: system as unknown as ShellSystem });
  const show = (sessionId: unknown, nodeId: unknown) => reveal.revealVevaviNodeFile(sessionId, nodeId);
  const runtimeLocator = join(folder, 'card.png');
  const location = { sessionId: 'session', vevaviId: 'canvas', nodeId: 'card', runtimeLocator };
  runtime.query.mockResolvedValue(location as never);

  // The runtime names a file that has not been written yet, so the first attempt has to fail.
  await expect(show('session', 'card')).rejects.toThrow('The current Node file is unavailable');
  writeFileSync(runtimeLocator, '');
  expect(await show('session', 'card')).toBe(true);
  expect(system.revealPath).toHaveBeenCalledWith(runtimeLocator);
  // An unusable node id is answered with false, while a session that is not in front is an error.
  expect(await show('session', 7)).toBe(false);
  await expect(show('other', 'card')).rejects.toThrow('Node file reveal input is invalid');
  // The runtime answers for 'card', which is not the node that was asked for.
  await expect(show('session', 'another')).rejects.toThrow('Node file reveal result is invalid');
  // Switches the session while the query is under way, so the check before the call passes and the
  // one after it has to catch the change.
  runtime.query.mockImplementation(async () => {
    grants.rotateAssetGrantGeneration('other');
    return location as never;
  });
  await expect(show('session', 'card')).rejects.toThrow('Session changed while revealing the file');
  // Only the one good request got as far as the system; all the refusals came before it.
  expect(system.revealPath).toHaveBeenCalledOnce();
});
