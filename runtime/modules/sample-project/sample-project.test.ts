import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createWorkspaceStore } from '../../store/store.js';
import { openInstallation } from '../../testing/portable-project-fixture.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';

const sampleName = 'Sample Workflows';

/** A sample as the application brings it along. */
function createTemplate(root: string) {
  const { services, addText, rootOf } = openInstallation();
  const { projectId, vevaviId } = services.workspaceCreation.createManagedProject(sampleName);
  addText(vevaviId, 'Brief', 'Rain, then light.');
  services.workspaceCreation.createVevavi('Casting', projectId);
  services.vevaviWorkspacePersistence.flush();
  services.projectPackageSchedule.flush(projectId);
  cpSync(rootOf(projectId), join(root, sampleName), { recursive: true });
  writeFileSync(join(root, 'release.txt'), 'first');
}

function openWorkspace() {
  const { connection, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const [template, projects] = [join(folder, 'template'), join(folder, 'Projects')];
  createTemplate(template);
  const start = () => {
    const { services } = createWorkspaceStore(connection, {
      schemaReady: true,
      bootstrap: 'deferred',
      managedProjectsRoot: projects,
      sampleVevaviRoot: template,
    });
    services.sampleWorkspaceBootstrap.run();
    return services;
  };
  const listProjects = () =>
    connection
      .prepare<[], { id: string; name: string; path: string }>(
        `SELECT projects.id, name, canonical_path AS path
         FROM projects JOIN project_folder_bindings ON project_id = projects.id ORDER BY projects.rowid`,
      )
      .all();
  return {
    template,
    start,
    listProjects,
    sample: () => listProjects().find(({ name }) => name === sampleName)!,
    path: (...names: string[]) => join(projects, ...names),
    release: (name: string) => writeFileSync(join(template, 'release.txt'), name),
  };
}

let workspace: ReturnType<typeof openWorkspace>;
beforeEach(() => {
  workspace = openWorkspace();
});

type Services = ReturnType<typeof workspace.start>;
const firstVevaviId = (services: Services) => services.conversationSessionQueries.snapshot().sessions[0]!.vevaviId;
const selection = (services: Services) => services.workspaceCatalog.getMetadata('active_session_id');

describe('the sample project', () => {
  it('is there at the first start, open, and stays as it is at the next', () => {
    const services = workspace.start();
    const { sessions } = services.conversationSessionQueries.snapshot();
    expect(workspace.listProjects()).toMatchObject([{ name: sampleName, path: workspace.path(sampleName) }]);
    expect(sessions.map(({ id }) => id)).toContain(selection(services));
    const files = readdirSync(workspace.path());
    const { sessionId } = services.workspaceCreation.createManagedProject('Mine');
    services.sessionActivation.activateSession(sessionId);
    expect(selection(workspace.start())).toBe(sessionId);
    expect(workspace.listProjects()).toHaveLength(2);
    expect(files).toEqual([sampleName]);
  });

  it('is replaced by that of a new release when nobody has touched it, without moving the selection', () => {
    const services = workspace.start();
    const { sessionId } = services.workspaceCreation.createManagedProject('Mine');
    services.sessionActivation.activateSession(sessionId);
    const manifest = join(workspace.template, sampleName, 'Vevavies/Casting/New.md');
    writeFileSync(manifest, 'New in this release');
    workspace.release('second');
    expect(selection(workspace.start())).toBe(sessionId);
    expect(existsSync(workspace.path(sampleName, 'Vevavies/Casting/New.md'))).toBe(true);
    expect(workspace.listProjects()).toHaveLength(2);
    expect(readdirSync(workspace.path()).sort()).toEqual(['Mine', sampleName]);
  });

  it.each<[string, (services: Services) => void]>([
    ['was renamed', (services) => services.workspaceCatalogLifecycle.renameProject(workspace.sample().id, 'My film')],
    [
      'has a new card',
      (services) => {
        const data = { title: 'Mine' };
        services.vevaviNodeCreations.addNode({ sessionOrVevaviId: firstVevaviId(services), kind: 'artifact', data });
      },
    ],
    [
      'has lost a canvas to the archive',
      (services) => services.workspaceCatalogLifecycle.archiveVevavi(firstVevaviId(services)),
    ],
    [
      'was talked about',
      (services) =>
        services.conversationTimeline.addMessage({
          sessionId: selection(services)!,
          role: 'user',
          kind: 'message',
          content: 'Nice',
        }),
    ],
    ['has a file of the user', () => writeFileSync(workspace.path(sampleName, 'notes.txt'), 'mine')],
    [
      'was edited by another program',
      () => writeFileSync(workspace.path(sampleName, 'Vevavies/Untitled Vevavi/Brief.md'), 'mine'),
    ],
  ])('stays for good when it %s', (_, change) => {
    const services = workspace.start();
    const { id } = workspace.sample();
    change(services);
    for (const release of ['second', 'third']) {
      workspace.release(release);
      workspace.start();
    }
    expect(workspace.listProjects()).toMatchObject([{ id, path: workspace.path(sampleName) }]);
  });

  it('comes back after its deletion while there is other work, with what was done in its folder', () => {
    const services = workspace.start();
    services.workspaceCreation.createManagedProject('Mine');
    writeFileSync(workspace.path(sampleName, 'notes.txt'), 'mine');
    services.projectDeletion.delete(workspace.sample().id);
    workspace.release('second');
    const next = workspace.start();
    expect(readFileSync(join(workspace.sample().path, 'notes.txt'), 'utf8')).toBe('mine');
    for (const { id } of workspace.listProjects()) next.projectDeletion.delete(id);
    workspace.start();
    expect(workspace.listProjects()).toEqual([]);
  });
});

describe('the start goes on', () => {
  beforeEach(() => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    onTestFinished(() => warn.mockRestore());
  });

  it.each<[string, (template: string) => void]>([
    ['is missing', (template) => rmSync(template, { recursive: true })],
    ['is damaged', (template) => writeFileSync(join(template, sampleName, '.ambrel/project.json'), '{')],
    ['lacks a part', (template) => rmSync(join(template, sampleName, '.ambrel/project-state.sqlite'))],
  ])('when the template %s, and the next one tries again', (_, damage) => {
    const copy = `${workspace.template} copy`;
    cpSync(workspace.template, copy, { recursive: true });
    damage(workspace.template);
    workspace.start();
    expect(workspace.listProjects()).toEqual([]);
    expect(existsSync(workspace.path(sampleName))).toBe(false);
    cpSync(copy, workspace.template, { recursive: true });
    workspace.start();
    expect(workspace.listProjects()).toHaveLength(1);
  });

  it('beside a folder of the same name, which is not touched', () => {
    mkdirSync(workspace.path(sampleName), { recursive: true });
    writeFileSync(workspace.path(sampleName, 'thesis.txt'), 'years of work');
    workspace.start();
    expect(workspace.sample().path).toBe(workspace.path(`${sampleName} 2`));
    expect(readdirSync(workspace.path(sampleName))).toEqual(['thesis.txt']);
  });

  it('where projects have no place', () => {
    writeFileSync(workspace.path(), 'not a folder');
    workspace.start();
    expect(workspace.listProjects()).toEqual([]);
  });
});
