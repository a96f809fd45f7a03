/*
 * Checks what can be done with canvases and projects in the catalog: renaming, pinning, archiving,
 * restoring, binding a folder, and choosing the conversation to open. Most tests start from
 * `setUp`, act through the lifecycle service and read the outcome from the catalog, the database
 * or `writtenPackages`, which collects the projects whose package was written. One test uses the
 * fully wired services instead, because it needs a real project folder that can disappear and
 * return.
 */
import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { workspaceIn } from './workspace-fixture.js';

/**
 * Adds two canvases to the project 'project', each with a conversation. The fixture also holds a
 * canvas whose id is literally 'second'; it has no conversation and is not the one in the variable
 * `second`.
 */
function setUp() {
  const workspace = workspaceIn(createWorkspaceDatabase());
  const { creation, catalog, writtenPackages } = workspace;
  const [first, second] = ['First', 'Second'].map((title) => creation.createVevavi(title, 'project'));
  // Drops the writes caused by creating the canvases, so that a test sees only its own. The array
  // is emptied in place because the workspace holds the same one.
  writtenPackages.length = 0;
  return {
    ...workspace,
    first: first!,
    second: second!,
    // A function, so that each call reads the ids as they are at that moment.
    selection: () => [catalog.getMetadata('active_vevavi_id'), catalog.getMetadata('active_session_id')],
  };
}

describe('a canvas without a folder', () => {
  // Outer spaces go and inner runs shrink to one, characters unfit for file names stay, and 100
  // letters are cut to 80.
  it.each([
    ['  Two   words ', 'Two words'],
    ['a/b:c', 'a/b:c'],
    ['x'.repeat(100), 'x'.repeat(80)],
  ])('renamed to %j is called %j', (title, expected) => {
    const { lifecycle, vevavi, first } = setUp();
    lifecycle.renameVevavi(first.vevaviId, title);
    expect(vevavi(first.vevaviId)?.title).toBe(expected);
    expect(() => lifecycle.renameVevavi(first.vevaviId, ' ')).toThrow('Vevavi name cannot be empty');
  });
});

describe('the list of canvases', () => {
  it('begins with those that were pinned last', () => {
    const { lifecycle, catalog, first, second } = setUp();
    // Only the top two, since the fixture has canvases of its own further down.
    const top = () => catalog.listActiveVevaviIds().slice(0, 2);
    lifecycle.setVevaviPinned(first.vevaviId, true);
    lifecycle.setVevaviPinned(second.vevaviId, true);
    expect(top()).toEqual([second.vevaviId, first.vevaviId]);
    // Pinning a pinned canvas again counts as a new pin and moves it to the top.
    lifecycle.setVevaviPinned(first.vevaviId, true);
    expect(top()).toEqual([first.vevaviId, second.vevaviId]);
    // `first` was pinned last, yet a trip through the archive costs it the lead.
    lifecycle.archiveVevavi(first.vevaviId);
    lifecycle.restoreVevavi(first.vevaviId);
    lifecycle.renameVevavi(second.vevaviId, 'Touched');
    expect(top()).toEqual([second.vevaviId, first.vevaviId]);
  });
});

describe('a canvas that is archived', () => {
  it('hands over to one that can be opened, and in the end to none', () => {
    const { lifecycle, first, second, selection, writtenPackages, database, catalog } = setUp();
    // `second` is the active canvas here, so archiving `first` leaves the selection alone, and
    // restoring it does not take the selection back.
    lifecycle.archiveVevavi(first.vevaviId);
    expect(selection()).toEqual([second.vevaviId, second.sessionId]);
    lifecycle.restoreVevavi(first.vevaviId);
    expect(selection()).toEqual([second.vevaviId, second.sessionId]);
    // Pinned and without a conversation: first in the list.
    database.exec("UPDATE canvases SET pinned_at = '2050' WHERE id = 'second'");
    // The canvas 'second' now leads the list but has no conversation to open, so the selection
    // passes over it to `first`.
    lifecycle.archiveVevavi(second.vevaviId);
    expect(selection()).toEqual([first.vevaviId, first.sessionId]);
    // Only canvases without a conversation remain, so nothing is selected any more, while the
    // project stays active.
    lifecycle.archiveVevavi(first.vevaviId);
    expect(selection()).toEqual(['', '']);
    expect(catalog.getMetadata('active_project_id')).toBe('project');
    // One write for each of the three archivings and the one restoring; the direct SQL update
    // causes none.
    expect(writtenPackages).toEqual(Array(4).fill('project'));
  });

  it('can only be restored', () => {
    const { lifecycle, first } = setUp();
    const { vevaviId } = first;
    expect(() => lifecycle.restoreVevavi(vevaviId)).toThrow('Archived Vevavi does not exist');
    lifecycle.archiveVevavi(vevaviId);
    // Wrapped in functions because `toThrow` has to make each call itself.
    for (const change of [
      () => lifecycle.renameVevavi(vevaviId, 'New'),
      () => lifecycle.setVevaviPinned(vevaviId, false),
      () => lifecycle.archiveVevavi(vevaviId),
    ]) {
      expect(change).toThrow('Vevavi does not exist or is archived');
    }
  });

  it('needs no files, which hear of it when their drive is back', () => {
    const { workspaceCreation, workspaceCatalog, workspaceCatalogLifecycle, projectPackageProjections } =
      openWiredServices().services;
    const { projectId, vevaviId } = workspaceCreation.createManagedProject('Film');
    const projectRoot = workspaceCatalog.getProjectRoot(projectId)!;
    const listed = () => readPortableProjectManifest(projectRoot)?.canvases[0];
    // Moving the folder aside stands for a drive that is not connected.
    renameSync(projectRoot, `${projectRoot} away`);
    workspaceCatalogLifecycle.archiveVevavi(vevaviId);
    workspaceCatalogLifecycle.restoreVevavi(vevaviId);
    workspaceCatalogLifecycle.setVevaviPinned(vevaviId, true);
    // The last step decides what the manifest must show later: the canvas ends up archived.
    workspaceCatalogLifecycle.archiveVevavi(vevaviId);
    // None of the changes may create the folder anew at its old path.
    expect(existsSync(projectRoot)).toBe(false);
    renameSync(`${projectRoot} away`, projectRoot);
    // The returned manifest still tells the state from before the move; only `reconcile` brings it
    // up to date.
    expect(listed()).not.toHaveProperty('archivedAt');
    projectPackageProjections.reconcile();
    expect(listed()).toHaveProperty('archivedAt');
  });

  it.each(['agent', 'shell'])('is not one in which the %s is at work', (worker) => {
    const { lifecycle, first, addRun, insert, database, vevavi } = setUp();
    // A run that waits for approval blocks archiving just as a running one does.
    if (worker === 'agent') addRun('run', first.sessionId, 'waiting_approval');
    else {
      insert('shell_runs', {
        id: 'run',
        session_id: first.sessionId,
        project_id: 'project',
        command: '',
        cwd_id: '',
        cwd_label: '',
        access: 'read',
        status: 'running',
        output: '',
        started_at: '',
      });
    }
    const archive = () => lifecycle.archiveVevavi(first.vevaviId);
    expect(archive).toThrow('Stop the running tasks in this Vevavi before continuing');
    // The refusal must leave the canvas in place, not half archived.
    expect(vevavi(first.vevaviId)).toBeDefined();
    // Both tables are updated whichever worker is tested; the one without runs is simply not
    // affected. Failed and timed out count as ended.
    database.exec("UPDATE agent_runs SET status = 'failed'; UPDATE shell_runs SET status = 'timed_out'");
    expect(archive).not.toThrow();
  });
});

describe('a project', () => {
  it('is renamed in its package too', () => {
    const { lifecycle, database, writtenPackages } = setUp();
    lifecycle.renameProject('project', ' New  name ');
    expect(database.prepare("SELECT name FROM projects WHERE id = 'project'").pluck().get()).toBe('New name');
    expect(writtenPackages).toEqual(['project']);
    expect(() => lifecycle.renameProject('project', '\t')).toThrow('Project name cannot be empty');
    expect(() => lifecycle.renameProject('gone', 'New')).toThrow('Project does not exist');
  });

  it('keeps its name while its folder is away', () => {
    const { lifecycle, database, createProject } = setUp();
    const { projectId, projectRoot } = createProject('Film');
    rmSync(projectRoot, { recursive: true });
    // The missing folder stops the rename as a whole: the name in the database must not run ahead
    // of the one in the package.
    expect(() => lifecycle.renameProject(projectId, 'New')).toThrow('Project working directory is unavailable');
    expect(database.prepare('SELECT name FROM projects WHERE id = ?').pluck().get(projectId)).toBe('Film');
  });

  it('gets one folder, which no other project has', () => {
    const { lifecycle, catalog, managedProjectsRoot } = setUp();
    const [a, b] = ['a', 'b'].map((name) => join(managedProjectsRoot, name)) as [string, string];
    const bind = (projectId: string, path: string, name = 'Folder') =>
      lifecycle.bindProjectFolder(projectId, { path, name });
    expect(() => bind('project', 'relative')).toThrow('Project folder path is invalid');
    // Neither refused attempt may leave a binding behind, or the next call could not succeed.
    expect(() => bind('project', a, ' ')).toThrow('Project folder name is invalid');
    expect(bind('project', a)).toBe(true);
    // A folder that another project has is answered with false, whereas invalid input, an unknown
    // project and a second folder for the same project throw.
    expect(bind('other', a)).toBe(false);
    expect(() => bind('project', b)).toThrow('Project already has a bound working folder');
    expect(() => bind('gone', b)).toThrow('Project does not exist');
    expect(['project', 'other'].map((id) => catalog.getProjectRoot(id))).toEqual([a, undefined]);
  });
});

describe('the selection', () => {
  it('takes the id of a canvas or of a conversation', () => {
    const { catalog, first } = setUp();
    const ids = [first.vevaviId, first.sessionId, 'gone'].map((id) => catalog.resolveVevaviId(id));
    expect(ids).toEqual([first.vevaviId, first.vevaviId, undefined]);
  });

  it('returns to the conversation of the canvas that was used last', () => {
    const { catalog, activation, conversations, first, second } = setUp();
    const { vevaviId, sessionId } = first;
    const later = conversations.create({ vevaviId });
    // Created after `later`, but for the library agent, so it must not be picked as the
    // conversation used last.
    const library = conversations.create({ vevaviId, options: { agentDefinitionId: 'material-library-agent' } });
    expect(activation.activateVevavi(vevaviId).sessionId).toBe(later);
    // A conversation asked for by id wins over the latest one if it belongs to the canvas.
    expect(catalog.getVevaviActivation(vevaviId, sessionId)?.sessionId).toBe(sessionId);
    // A library conversation, one of another canvas and an unknown id are not errors: each falls
    // back to `later`.
    for (const unsuitable of [library, second.sessionId, 'gone']) {
      expect(catalog.getVevaviActivation(vevaviId, unsuitable)?.sessionId).toBe(later);
    }
    // A canvas without conversations still gives its project, just no `sessionId`.
    expect(catalog.getVevaviActivation('second')).toEqual({ projectId: 'project' });
  });
});
