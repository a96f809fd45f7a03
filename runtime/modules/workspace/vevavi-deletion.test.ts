/*
 * Tests what the deletion of a canvas or a project leaves behind in the rows, in the folders on
 * disk and in the stored selection. `setUp` gives each test its own workspace and wires the SQLite
 * repository, the retention participants and the deletion filesystem into both deletion services;
 * only the measurements and the count of kept materials are mocks. Some tests break a step on
 * purpose and then call what a next start would call, to prove that a deleted canvas does not come
 * back.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { AssetFabricSQLite } from '../asset-fabric/asset-fabric-sqlite.js';
import { SQLiteAgentSessionRetentionParticipant } from '../session-retention/sqlite-agent-session-retention-participant.js';
import { SQLiteArtifactSessionRetentionParticipant } from '../session-retention/sqlite-artifact-session-retention-participant.js';
import { SQLiteCapabilitySessionRetentionParticipant } from '../session-retention/sqlite-capability-session-retention-participant.js';
import { SQLiteDurableTaskSessionRetentionParticipant } from '../session-retention/sqlite-durable-task-session-retention-participant.js';
import { WorkspaceSessionRetentionCoordinator } from '../session-retention/workspace-session-retention-coordinator.js';
import { NodeWorkspaceVevaviDeletionFilesystem } from './node-workspace-vevavi-deletion-filesystem.js';
import { ProjectDeletionService } from './project-deletion-service.js';
import { SQLiteWorkspaceDeletionRepository } from './sqlite-workspace-deletion-repository.js';
import { workspaceIn } from './workspace-fixture.js';
import { WorkspaceVevaviDeletionService } from './workspace-vevavi-deletion-service.js';

/** A project with one canvas. No other canvas of the workspace has a conversation. */
function setUp() {
  const workspace = workspaceIn(createWorkspaceDatabase());
  const { database, ports, now, insert, pathPorts } = workspace;
  // Both services receive this same object, and it is returned as well, so a test can spy on its
  // filesystem or look at its mocks.
  const deletionPorts = {
    ...ports,
    repository: new SQLiteWorkspaceDeletionRepository(database),
    sessionRetention: new WorkspaceSessionRetentionCoordinator([
      new SQLiteAgentSessionRetentionParticipant(database),
      new SQLiteArtifactSessionRetentionParticipant(),
      new SQLiteCapabilitySessionRetentionParticipant(database),
      new SQLiteDurableTaskSessionRetentionParticipant(database),
    ]),
    assetFabric: new AssetFabricSQLite({ database, now }),
    measurements: { clearVevavi: vi.fn() },
    projectMaterials: { countKeptMaterials: vi.fn() },
    filesystem: new NodeWorkspaceVevaviDeletionFilesystem(),
  };
  const project = workspace.createProject('Campaign');
  // The trash lies inside the project folder, so it moves along when a test renames that folder.
  const trash = join(project.projectRoot, '.ambrel/trash/deleted-canvases');
  return {
    ...workspace,
    ...project,
    deletionPorts,
    trash,
    pathPorts,
    vevavies: new WorkspaceVevaviDeletionService(deletionPorts),
    projects: new ProjectDeletionService(deletionPorts),
    // Gives the project, the canvas and the session, in this order, with undefined for each key
    // that is not stored.
    selection: () => ['project', 'vevavi', 'session'].map((name) => workspace.catalog.getMetadata(`active_${name}_id`)),
    /** Adds a card with a revision, which the schema protects, and its file. */
    addCard: (vevaviId: string, id: string) => {
      insert('vevavi_nodes', { id, vevavi_id: vevaviId, kind: 'artifact', x: 0, y: 0, data_json: '{}' });
      insert('node_revisions', {
        id: `${id}-1`,
        node_id: id,
        revision_number: 1,
        origin: 'user',
        availability: 'workspace',
        created_at: now(),
      });
      const { vevaviRoot } = workspace.vevaviFolders.get(vevaviId)!;
      // The file is what makes the folder count as used: a canvas without a card leaves nothing in
      // the trash.
      writeFileSync(join(vevaviRoot, `${id}.md`), id);
      workspace.vevaviFolders.persist(vevaviId);
    },
  };
}

describe('a canvas that is deleted', () => {
  it('leaves its folder in the trash of the project, if there was anything in it', () => {
    const { vevavies, creation, lifecycle, addCard, projectId, projectRoot, trash, count } = setUp();
    const sessions = count('sessions');
    // Each round creates a canvas, names it 'Poster' and deletes it. 'first' and 'second' have a
    // card and go to the trash, where the second needs another name, 'Poster 2'. 'unused' has no
    // card, and 'unwanted' has one but is deleted together with its directory, so neither shows up
    // there.
    for (const id of ['first', 'second', 'unused', 'unwanted']) {
      const { vevaviId } = creation.createVevavi('Poster', projectId);
      lifecycle.renameVevavi(vevaviId, 'Poster');
      if (id !== 'unused') addCard(vevaviId, id);
      vevavies.delete(vevaviId, { deleteWorkspaceDirectory: id === 'unwanted' });
    }
    // This is the canvas that came with the project; the four others have left no folder.
    expect(readdirSync(join(projectRoot, 'Vevavies'))).toEqual(['Untitled canvas']);
    expect(readdirSync(trash)).toEqual(['Poster', 'Poster 2']);
    expect(readdirSync(join(trash, 'Poster 2'))).toEqual(['.ambrel-vevavi.json', 'second.md']);
    // Each new canvas brought sessions with it, and the count is back to what it was before the
    // loop.
    expect(count('sessions')).toBe(sessions);
    expect(count('node_revisions')).toBe(0);
  });

  it('hands over to the canvas that was used last, of its own project if possible', () => {
    const { vevavies, creation, lifecycle, projectId, vevaviId, catalog, insert, selection, database } = setUp();
    const archived = creation.createVevavi('Archived', projectId);
    const next = creation.createVevavi('Next', projectId);
    // Created last, so it is the active canvas when the first deletion runs.
    const elsewhere = creation.createVevavi('Elsewhere', 'other');
    lifecycle.archiveVevavi(archived.vevaviId);
    // Without a conversation it cannot be opened, and must not hold up the deletion.
    const times = { created_at: '2050', updated_at: '2050' };
    // Its date of 2050 would put it first by last use, so it is passed over only because it has no
    // session.
    insert('canvases', { id: 'mute', project_id: projectId, title: '', ...times });

    // The deleted canvas is not the active one, so the selection stays on 'Elsewhere' although its
    // own project still has 'Next'.
    vevavies.delete(vevaviId);
    expect(selection()).toEqual(['other', elsewhere.vevaviId, elsewhere.sessionId]);
    const last = creation.createVevavi('Last', projectId);
    // Now the active canvas goes. 'Next' wins over 'Elsewhere' because it is of the same project,
    // and 'Archived' is not considered.
    vevavies.delete(last.vevaviId);
    expect(selection()).toEqual([projectId, next.vevaviId, next.sessionId]);
    expect(catalog.getMetadata(`active_session_for_vevavi:${last.vevaviId}`)).toBeUndefined();
    // Only 'Archived' and 'mute' are left in this project, and neither can be opened, so the
    // choice falls on the other project.
    vevavies.delete(next.vevaviId);
    expect(selection()).toEqual(['other', elsewhere.vevaviId, elsewhere.sessionId]);
    // Nothing can be opened any more: the project remains selected, while the canvas and the
    // session are cleared.
    vevavies.delete(elsewhere.vevaviId);
    expect(selection()).toEqual(['other', undefined, undefined]);
    // Two of the five are 'Archived' and 'mute'. The other three were in the workspace before and
    // have no conversation, so they were never chosen.
    expect(database.prepare('SELECT count(*) FROM canvases').pluck().get()).toBe(5);
  });

  it('does not return at the next start because its package or folder could not be written', () => {
    const { vevavies, projectPackages, addCard, vevaviId, trash, creation, restores, projectRoot, projectId } = setUp();
    addCard(vevaviId, 'note');
    const failure = new Error('disk full');
    // The expectation inside the mock fixes the order: the folder has left `Vevavies` before the
    // package is written.
    vi.spyOn(projectPackages, 'persistProjectPackage').mockImplementationOnce(() => {
      // The process may end here as well.
      expect(readdirSync(join(projectRoot, 'Vevavies'))).toEqual([]);
      throw failure;
    });
    // The error reaches the caller, but the deletion stands and the folder is in the trash.
    expect(() => vevavies.delete(vevaviId)).toThrow(failure);
    expect(readdirSync(trash)).toEqual(['Untitled canvas']);

    const { vevaviId: second } = creation.createVevavi('Second', projectId);
    addCard(second, 'second');
    // A plain file now has the name of the trash folder, so nothing can be moved into it.
    renameSync(trash, `${trash} before`);
    writeFileSync(trash, 'no folder');
    expect(() => vevavies.delete(second)).toThrow();
    // The folder had to stay, but `.ambrel-vevavi.json` is no longer in it, and the recovery below
    // counts no canvas to bring back.
    expect(readdirSync(join(projectRoot, 'Vevavies/Second'))).toEqual(['second.md']);
    expect(creation.recoverMissingVevavies()).toBe(0);
    expect(restores).toEqual([]);
  });

  it('does not return at the next start because the process ended between its rows and its folder', () => {
    const { vevavies, deletionPorts, addCard, vevaviId, trash, creation, restores, projectRoot, projectId } = setUp();
    addCard(vevaviId, 'note');
    // Throws once in place of moving the folder, when the rows are already deleted; this is the
    // state a killed process would leave.
    vi.spyOn(deletionPorts.filesystem, 'preserve').mockImplementationOnce(() => {
      throw new Error('killed');
    });
    expect(() => vevavies.delete(vevaviId)).toThrow('killed');
    // Unlike after a failed move, `.ambrel-vevavi.json` is still there, so the folder looks like
    // that of a living canvas.
    expect(readdirSync(join(projectRoot, 'Vevavies/Untitled canvas'))).toEqual(['.ambrel-vevavi.json', 'note.md']);

    // Another deletion that runs to its end must not make the workspace forget the interrupted
    // one.
    vevavies.delete(creation.createVevavi('Another', projectId).vevaviId);
    // The first start finds the drive away.
    renameSync(projectRoot, `${projectRoot} away`);
    // With the project folder away, this call can neither fail nor drop the pending deletion; the
    // second call has to find it again and finish it.
    vevavies.finishInterrupted();
    renameSync(`${projectRoot} away`, projectRoot);
    vevavies.finishInterrupted();
    expect(readdirSync(join(trash, 'Untitled canvas'))).toEqual(['.ambrel-vevavi.json', 'note.md']);
    expect(creation.recoverMissingVevavies()).toBe(0);
    expect(restores).toEqual([]);
    // The new canvas gets the folder name of the deleted one. A further call must leave it alone,
    // which shows that the finished deletion is no longer pending.
    creation.createVevavi();
    vevavies.finishInterrupted();
    expect(readdirSync(join(projectRoot, 'Vevavies'))).toEqual(['Untitled canvas']);
  });

  it('stays while there is work under way or its folder is away', () => {
    const { vevavies, projects, addRun, sessionId, vevaviId, projectId, projectRoot, database, vevavi } = setUp();
    // A run that is only queued already blocks the deletion of its canvas, and both inspecting and
    // deleting its project.
    addRun('run', sessionId, 'queued');
    expect(() => vevavies.delete(vevaviId)).toThrow('Stop the running Vevavi tasks before deletion');
    expect(() => projects.inspect(projectId)).toThrow('Stop the running Project tasks before deletion');
    expect(() => projects.delete(projectId)).toThrow('Stop the running Project tasks before deletion');
    // Takes the first obstacle away, so that the next refusal can only come from the missing
    // folder.
    database.exec("UPDATE agent_runs SET status = 'failed'");
    renameSync(projectRoot, `${projectRoot} away`);
    expect(() => vevavies.delete(vevaviId)).toThrow('Project working directory is unavailable');
    // The refused deletion has not created the folder anew either.
    expect(existsSync(projectRoot)).toBe(false);
    expect(vevavi(vevaviId)).toBeDefined();
    expect(() => vevavies.delete('gone')).toThrow('Vevavi does not exist');
  });

  // The accepted form is a folder directly below `Vevavies`. The four cases are a folder beside
  // it, `Vevavies` itself, one level too deep, and a path that leads out of the project.
  it.each(['.ambrel', 'Vevavies', 'Vevavies/a/b', '../elsewhere'])('never takes the folder %s with it', (directory) => {
    const { deletionPorts, vevaviFolders, vevaviId, projectRoot } = setUp();
    const { filesystem } = deletionPorts;
    const workspace = { ...vevaviFolders.get(vevaviId)!, directory };
    // The folders do exist, so the refusals rest on the path and not on something missing.
    mkdirSync(join(projectRoot, directory), { recursive: true });
    // `Vevavies/a/b` was just created and holds nothing, yet it is not reported as empty, so no
    // caller can take it for one to be dropped.
    expect(filesystem.isEmpty(workspace)).toBe(false);
    expect(() => filesystem.delete(workspace)).toThrow('Vevavi directory is invalid; deletion refused');
    expect(() => filesystem.preserve(workspace)).toThrow('Vevavi directory is invalid; retention refused');
  });
});

describe('a project that is deleted', () => {
  it('keeps its folder, and the record of what was done in it', () => {
    const { projects, projectId, projectRoot, vevaviId, sessionId, addCard, addRun, ...workspace } = setUp();
    const { creation, selection, count, database, deletionPorts } = workspace;
    addCard(vevaviId, 'note');
    // A completed run does not stand in the way, unlike the queued one in the test above.
    addRun('run', sessionId, 'completed');
    const other = creation.createVevavi('Other', 'other');
    // The newest one is of the material library.
    workspace.conversations.create({
      vevaviId: other.vevaviId,
      options: { agentDefinitionId: 'material-library-agent' },
    });
    // The ids of the canvases, which the repository also collects, are not part of what the
    // service returns.
    expect(projects.inspect(projectId)).toEqual({
      projectId,
      projectName: 'Campaign',
      directory: projectRoot,
      sessionIds: [sessionId],
    });
    projects.delete(projectId);
    // The conversation of the material library is newer, but a plain one is preferred, so the
    // canvas opens with its own session.
    expect(selection()).toEqual(['other', other.vevaviId, other.sessionId]);
    expect(existsSync(join(projectRoot, 'Vevavies/Untitled canvas/note.md'))).toBe(true);
    // The run keeps the id of its session although the session itself has been deleted.
    expect(database.prepare('SELECT session_id FROM agent_runs').pluck().all()).toEqual([sessionId]);
    expect(count('project_folder_bindings')).toBe(0);
    expect(deletionPorts.measurements.clearVevavi).toHaveBeenCalledWith(vevaviId);
    expect(() => projects.inspect(projectId)).toThrow('Project does not exist');
    // With the last project that has a conversation gone, the project key is cleared as well,
    // unlike after the deletion of a last canvas.
    projects.delete('other');
    expect(selection()).toEqual([undefined, undefined, undefined]);
  });

  it('keeps its folder while other projects lie in it', () => {
    const { projects, projectId, projectRoot, creation } = setUp();
    const addProject = (name: string, path: string) => {
      mkdirSync(path, { recursive: true });
      return creation.createProjectWithFolder(name, { path, name });
    };
    // Lies two levels down and 'Tea' one level, so both depths are covered.
    const coffee = addProject('Coffee', join(projectRoot, 'Work/Coffee'));
    addProject('Tea', join(projectRoot, 'Tea'));
    // Its path begins with the same characters as the project folder but lies next to it. A mere
    // comparison of prefixes would list it with the others.
    addProject('Beside', `${projectRoot} 2`);
    expect(() => projects.inspect(projectId)).toThrow(
      expect.objectContaining({ code: 'project_folder_holds_projects', details: { projects: 'Coffee, Tea' } }),
    );
    // Lying within the folder of another project is no obstacle; only a folder that holds other
    // projects is reported.
    expect(projects.inspect(coffee.projectId).directory).toBe(join(projectRoot, 'Work/Coffee'));
    // The nested projects stop the inspection but not the deletion, which ends here without an
    // error.
    projects.delete(projectId);
  });

  it('may have lost all its conversations', () => {
    const { projects, projectId, vevaviId, addCard, database, count } = setUp();
    addCard(vevaviId, 'note');
    // Leaves the card and its revision behind without any session.
    database.exec('DELETE FROM sessions');
    projects.delete(projectId);
    // The revisions are found through the canvases of the project, so they go even when no session
    // leads to them.
    expect(count('node_revisions')).toBe(0);
  });
});
