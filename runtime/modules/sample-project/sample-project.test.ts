/*
 * Takes the sample project through first starts, new releases, changes of language, damage and
 * deletion, on a real database and real folders. Before each test a separate installation makes a
 * small template, and a new workspace is set up around it. Calling start() stands for a launch of
 * the application: it builds new services on the same connection, so what one start leaves to the
 * next lies in the database and on disk. Between starts the tests change the template, its release
 * text, the metadata or the project's folder. They then judge the outcome by SQL, by the files and
 * by the selected session.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createWorkspaceStore } from '../../store/store.js';
import { openInstallation } from '../../testing/portable-project-fixture.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { sampleVevaviTitles } from './sample-project.js';
import { seededVevavies } from './seeded-vevavies.js';

/**
 * Written out here, not imported, so a change of the product's constant makes these tests fail.
 * The template is found only under this folder name.
 */
const sampleName = 'Sample Workflows';

/** A sample as the application brings it along. */
function createTemplate(root: string) {
  const { services, addText, importFile, rootOf } = openInstallation();
  // The project comes with a first canvas and a session. That canvas is the "Untitled canvas"
  // whose Brief.md some tests overwrite later.
  const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject(sampleName);
  addText(vevaviId, 'Brief', 'Rain, then light.');
  importFile(sessionId, 'Ona.png', 'Ona');
  services.workspaceCreation.createVevavi('Casting', projectId);
  services.vevaviWorkspacePersistence.flush();
  services.projectPackageSchedule.persistProjectPackage(projectId);
  cpSync(rootOf(projectId), join(root, sampleName), { recursive: true });
  // Lies beside the project folder, not in it. Without this file readSampleTemplate reports no
  // template at all, however whole the folder is.
  writeFileSync(join(root, 'release.txt'), 'first');
}

function openWorkspace() {
  const { connection, folder, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  // Projects is only named here, not created, so a test can first put a folder or even a plain
  // file in its place.
  const [root, projects] = [join(folder, 'template'), join(folder, 'Projects')];
  // The bootstrap joins the root with the current locale, so each language has its own folder with
  // its own release.txt.
  const template = join(root, 'en-US');
  createTemplate(template);
  // The bootstrap is deferred because the locale has to be set first: run() chooses the template
  // folder by it.
  const start = (locale = 'en-US') => {
    const { services } = createWorkspaceStore(connection, {
      schemaReady: true,
      bootstrap: 'deferred',
      managedProjectsRoot: projects,
      sampleVevaviRoot: root,
    });
    services.setAppLocale(locale);
    services.sampleWorkspaceBootstrap.run();
    return services;
  };
  // The left join keeps projects without a folder. Their path is null, which is how the tests tell
  // a plain sample from one restored from the template.
  const listProjects = () =>
    connection
      .prepare<[], { id: string; name: string; path: string | null }>(
        `SELECT projects.id, name, canonical_path AS path
         FROM projects LEFT JOIN project_folder_bindings ON project_id = projects.id ORDER BY projects.rowid`,
      )
      .all();
  return {
    root,
    template,
    start,
    listProjects,
    // Finds only a sample that has a folder and still bears its first name. The cast holds after a
    // start that restored the template; after a rename or a plain sample there is nothing to find.
    sample: () =>
      listProjects().find(({ name, path }) => name === sampleName && path !== null) as { id: string; path: string },
    // Sorted by id, so that lists from before and after a replacement can be compared directly.
    listSessionIds: (projectId: string) =>
      connection.prepare('SELECT id FROM sessions WHERE project_id = ? ORDER BY id').pluck().all(projectId),
    listVevavies: () => connection.prepare<[], string>('SELECT title FROM canvases ORDER BY title').pluck().all(),
    // Takes away a note that an earlier start left in the database, as if the process had ended
    // before writing it.
    forget: (key: string) => connection.prepare('DELETE FROM metadata WHERE key = ?').run(key),
    // Without names this is the projects root itself; with '..' first it leads out of it, to a
    // folder that counts as the user's own.
    path: (...names: string[]) => join(projects, ...names),
    // Changes the English template only. The bootstrap compares this text and not the files, so a
    // changed template goes unnoticed until it is called.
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
    // Read before 'Mine' exists, so the later comparison also shows that no staging folder was
    // left beside the sample.
    const files = readdirSync(workspace.path());
    const { sessionId } = services.workspaceCreation.createManagedProject('Mine');
    services.sessionActivation.activateSession(sessionId);
    // The release is still 'first', so the second start makes nothing, and the user's session
    // stays selected.
    expect(selection(workspace.start())).toBe(sessionId);
    expect(workspace.listProjects()).toHaveLength(2);
    expect(files).toEqual([sampleName]);
  });

  // The state noted at installation still matches, so the project is deleted, its folder set aside
  // and the new template copied. Since 'Mine' is selected, its session is activated again at the
  // end.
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
    // The folder that was set aside during the replacement must be gone too.
    expect(readdirSync(workspace.path()).sort()).toEqual(['Mine', sampleName]);
  });

  it('speaks the language of the interface, and follows it until somebody works in it', () => {
    const chinese = join(workspace.root, 'zh-CN');
    cpSync(workspace.template, chinese, { recursive: true });
    writeFileSync(join(chinese, sampleName, 'Vevavies/Casting/需求.md'), '雨，然后是光。');
    // The text has to differ from the English 'first': equal release texts would make a change of
    // language look like no change.
    writeFileSync(join(chinese, 'release.txt'), 'first in Chinese');
    const isChinese = () => existsSync(workspace.path(sampleName, 'Vevavies/Casting/需求.md'));
    const sessionIds = () => workspace.listSessionIds(workspace.sample().id);
    workspace.start('en-US');
    expect(isChinese()).toBe(false);
    const first = sessionIds();
    // Each locale differs from the one before, so every round replaces the sample. The
    // conversations must still get the same ids.
    for (const locale of ['zh-CN', 'en-US', 'zh-CN']) {
      workspace.start(locale);
      expect(isChinese()).toBe(locale === 'zh-CN');
      // Messages that the user has begun to write wait under them.
      expect(sessionIds()).toEqual(first);
    }
    // The file alters the project's state. The next start sees 'first' instead of 'first in
    // Chinese', finds that the state no longer matches, and only notes the new release, so the
    // Chinese files stay.
    writeFileSync(workspace.path(sampleName, 'notes.txt'), 'mine');
    workspace.start('en-US');
    expect(isChinese()).toBe(true);
    expect(workspace.listProjects()).toHaveLength(1);
  });

  // Each row is one way of leaving a mark on the sample. All must change the state that the
  // repository reads, or the next release would delete the user's work.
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
    [
      'has a star',
      ({ assetFabric, ...services }) => {
        // The rest object lacks assetFabric, hence the cast; selection() needs nothing but
        // workspaceCatalog.
        const sessionId = selection(services as Services)!;
        const { assetId } = assetFabric.searchAssets(sessionId).items[0]!;
        const scopeId = assetFabric.ensureSessionProject(sessionId);
        assetFabric.setCatalogFavorite({ sessionId, scopeId, assetId, favorite: true });
      },
    ],
    [
      'has a collection',
      ({ assetFabric, ...services }) => {
        const sessionId = selection(services as Services)!;
        assetFabric.createCatalogFolder(sessionId, assetFabric.ensureSessionProject(sessionId), 'Skies');
      },
    ],
    ['has a file of the user', () => writeFileSync(workspace.path(sampleName, 'notes.txt'), 'mine')],
    [
      'was edited by another program',
      () => writeFileSync(workspace.path(sampleName, 'Vevavies/Untitled canvas/Brief.md'), 'mine'),
    ],
  ])('stays for good when it %s', (_, change) => {
    const services = workspace.start();
    // Read before the change, because sample() searches by name and would not find a renamed
    // project.
    const { id } = workspace.sample();
    change(services);
    // Two releases, since they take different ways: at 'second' the state differs and is dropped
    // from the note, at 'third' there is no state left to compare.
    for (const release of ['second', 'third']) {
      workspace.release(release);
      workspace.start();
    }
    expect(workspace.listProjects()).toMatchObject([{ id, path: workspace.path(sampleName) }]);
  });

  it('comes back after its deletion while there is other work, with what was done in its folder', () => {
    const services = workspace.start();
    // Other work must exist. With no sessions left, the start would take the deletion as a wish to
    // have no sample.
    services.workspaceCreation.createManagedProject('Mine');
    writeFileSync(workspace.path(sampleName, 'notes.txt'), 'mine');
    // Deletion leaves the folder on disk. The next start finds it under the sample's name, owned
    // by no project and with the template's project id, and opens it instead of copying over it.
    services.projectDeletion.delete(workspace.sample().id);
    workspace.release('second');
    const next = workspace.start();
    expect(readFileSync(join(workspace.sample().path, 'notes.txt'), 'utf8')).toBe('mine');
    // Now nothing is left, and the workspace is marked as initialized, so the last start makes no
    // sample.
    for (const { id } of workspace.listProjects()) next.projectDeletion.delete(id);
    workspace.start();
    expect(workspace.listProjects()).toEqual([]);
  });
});

describe('the start goes on', () => {
  beforeEach(() => {
    // Failed restores warn on the console. The spy keeps the output quiet and lets a test check
    // the text.
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    onTestFinished(() => warn.mockRestore());
  });

  // A missing template also lacks release.txt and counts as none, without an error. A broken
  // manifest is an error. Both ways, and a missing part, must end in the plain sample.
  it.each<[string, (template: string) => void]>([
    ['is missing', (template) => rmSync(template, { recursive: true })],
    ['is damaged', (template) => writeFileSync(join(template, sampleName, '.ambrel/project.json'), '{')],
    ['lacks a part', (template) => rmSync(join(template, sampleName, '.ambrel/project-state.sqlite'))],
  ])('with empty canvases when the template %s, until it is whole again', (_, damage) => {
    // The name is no locale, so the bootstrap never looks into this copy.
    const copy = `${workspace.template} copy`;
    cpSync(workspace.template, copy, { recursive: true });
    damage(workspace.template);
    // The second start finds a sample of the release 'empty' and wants the same one, so it must
    // not add another project.
    for (const _start of ['first', 'second']) {
      const services = workspace.start();
      expect(workspace.listProjects()).toMatchObject([{ name: sampleName, path: null }]);
      expect(workspace.listVevavies()).toEqual([...sampleVevaviTitles].sort());
      expect(selection(services)).toBeTruthy();
    }
    expect(existsSync(workspace.path(sampleName))).toBe(false);
    // The release is now 'first' instead of 'empty', and the untouched plain sample, which has no
    // folder to set aside, gives way.
    cpSync(copy, workspace.template, { recursive: true });
    workspace.start();
    expect(workspace.listProjects()).toMatchObject([{ path: workspace.path(sampleName) }]);
  });

  // The folder holds no manifest with the sample's project id, so the installation goes on to the
  // next numbered name.
  it('beside a folder of the same name, which is not touched', () => {
    mkdirSync(workspace.path(sampleName), { recursive: true });
    writeFileSync(workspace.path(sampleName, 'thesis.txt'), 'years of work');
    workspace.start();
    expect(workspace.sample().path).toBe(workspace.path(`${sampleName} 2`));
    expect(readdirSync(workspace.path(sampleName))).toEqual(['thesis.txt']);
  });

  it('where projects have no place', () => {
    // A file where the projects root should be makes listing the leftovers fail with ENOTDIR,
    // before anything is copied. The sample without a folder needs no such place.
    writeFileSync(workspace.path(), 'not a folder');
    workspace.start();
    expect(workspace.listProjects()).toMatchObject([{ name: sampleName, path: null }]);
    // The log says why, but not where.
    expect(console.warn).toHaveBeenCalledWith(
      '[Runtime] Packaged sample Project restore failed; using an empty sample Project:',
      'Error (ENOTDIR)',
    );
  });

  // When the new sample cannot be made, the old folder is moved back, opened again and noted with
  // its old release and a new state. That note lets a later release replace it.
  it('with the old sample when the new one is damaged, and replaces it later', () => {
    workspace.start();
    const whole = `${workspace.template} copy`;
    cpSync(workspace.template, whole, { recursive: true });
    rmSync(join(workspace.template, sampleName, '.ambrel/project-state.sqlite'));
    workspace.release('second');
    workspace.start();
    expect(workspace.listProjects()).toMatchObject([{ path: workspace.path(sampleName) }]);
    writeFileSync(join(whole, sampleName, 'Vevavies/Casting/New.md'), 'New in this release');
    cpSync(whole, workspace.template, { recursive: true });
    // Must follow the copy, which brings back release.txt with 'first'. That is the release noted
    // for the old sample, so nothing would be replaced.
    workspace.release('third');
    workspace.start();
    expect(workspace.listProjects()).toHaveLength(1);
    expect(existsSync(workspace.path(sampleName, 'Vevavies/Casting/New.md'))).toBe(true);
    expect(readdirSync(workspace.path())).toEqual([sampleName]);
  });

  it('with the one sample when the process ended before it took note of it', () => {
    workspace.start();
    const [sample] = workspace.listProjects();
    // Without the note the sample is found by its name and gets the release 'unknown', which
    // differs from 'first'. Whether it is then replaced or kept, there must be one project at the
    // same path.
    workspace.forget('sample_project');
    workspace.start();
    expect(workspace.listProjects()).toMatchObject([{ name: sampleName, path: sample!.path }]);
  });
});

it('leaves a project of the same name in a folder of the user alone', () => {
  const services = workspace.start();
  for (const { id } of workspace.listProjects()) services.projectDeletion.delete(id);
  const path = workspace.path('..', 'Mine');
  mkdirSync(path);
  services.workspaceCreation.createProjectWithFolder(sampleName, { path, name: 'Mine' });
  // The old note names a deleted project and would lead to a new sample. Without it the search by
  // name comes upon the user's project, which counts as not ours because its folder lies outside
  // the projects root.
  workspace.forget('sample_project');
  workspace.start();
  expect(workspace.listProjects()).toMatchObject([{ name: sampleName, path }]);
  expect(existsSync(path)).toBe(true);
});

describe('an application that brings single pictures', () => {
  it('shows them on the canvases of a project without folder', () => {
    rmSync(workspace.template, { recursive: true });
    for (const { folders, pictures } of seededVevavies) {
      // A picture may lie in any of the listed folders; filling the last one shows that the search
      // goes through to the end.
      const folder = join(workspace.root, folders.at(-1)!);
      mkdirSync(folder, { recursive: true });
      for (const { file } of pictures) writeFileSync(join(folder, file), file);
    }
    const services = workspace.start();
    expect(workspace.listProjects()).toMatchObject([{ name: sampleName, path: null }]);
    const { sessions } = services.conversationSessionQueries.snapshot();
    const canvases = sessions.map(({ vevaviId }) => services.vevaviStateReads.getVevavi(vevaviId));
    const filled = canvases.filter(({ nodes }) => nodes.length > 0);
    // One node for each picture and one edge for each relation: 11 pictures and 13 relations give
    // [11, 13]. Canvases without nodes were filtered out before.
    expect(Object.fromEntries(filled.map(({ title, nodes, edges }) => [title, [nodes.length, edges.length]]))).toEqual({
      'Product Scenes': [11, 13],
      Casting: [6, 6],
    });
    const { id: vevaviId, nodes } = canvases.find(({ title }) => title === 'Casting')!;
    const [item] = nodes[0]!.data.items!;
    const session = sessions.find((candidate) => candidate.vevaviId === vevaviId)!;
    // The path leads to the file in the application's own folder, which shows that the picture was
    // not copied.
    const access = services.runtimeAssetAccess.resolveArtifactAccess(session.id, item!.id, item!.assetRef!);
    expect(access).toMatchObject({ runtimeLocator: join(workspace.root, 'casting-cn/1.webp') });
  });
});

describe('the sample of the first builds', () => {
  const legacyName = '样品工作流';
  // Stands in for the old sample with the content of the current template, under the old name and
  // in a folder of the test's choice.
  const openLegacy = (services: Services, path: string) => {
    cpSync(join(workspace.template, sampleName), path, { recursive: true });
    return services.workspaceCreation.createProjectWithFolder(legacyName, { path, name: legacyName });
  };
  /** Starts a workspace as such a build has left it. */
  const startLater = () => {
    // The first start of the test has already been through the removal; this lets the next one
    // look again.
    workspace.forget('legacy_sample_project_removed');
    workspace.start();
    return workspace.listProjects().map(({ name }) => name);
  };

  it('goes with its folder', () => {
    openLegacy(workspace.start(), workspace.path(legacyName));
    expect(startLater()).toEqual([sampleName]);
    expect(existsSync(workspace.path(legacyName))).toBe(false);
  });

  it.each<[string, string, (services: Services, vevaviId: string) => void]>([
    ['lies in a folder of the user', '../Mine', () => {}],
    ['has a file of the user', legacyName, () => writeFileSync(workspace.path(legacyName, 'notes.txt'), 'mine')],
    [
      'was edited by another program',
      legacyName,
      () => writeFileSync(workspace.path(legacyName, 'Vevavies/Untitled canvas/Brief.md'), 'mine'),
    ],
    [
      'was worked in',
      legacyName,
      ({ vevaviNodeCreations }, vevaviId) =>
        vevaviNodeCreations.addNode({ sessionOrVevaviId: vevaviId, kind: 'artifact', data: { title: 'Mine' } }),
    ],
  ])('stays when it %s', (_, folder, change) => {
    const services = workspace.start();
    // The arguments are evaluated first, so the folder and its project exist before the change
    // writes into them.
    change(services, openLegacy(services, workspace.path(folder)).vevaviId);
    expect(startLater()).toEqual([sampleName, legacyName]);
    expect(existsSync(workspace.path(folder))).toBe(true);
  });
});

it('finds the file of a card again that was away', () => {
  const { vevaviStateReads, assetFabric, sampleWorkspaceBootstrap, ...services } = workspace.start();
  const sessionId = services.workspaceCatalog.getMetadata('active_session_id')!;
  const { vevaviId } = services.workspaceCatalog.getSessionActivation(sessionId)!;
  // Text cards may have no items, so the search runs over all nodes for the first card with a
  // file.
  const [item] = vevaviStateReads.getVevavi(vevaviId).nodes.flatMap(({ data }) => data.items ?? []);
  const { versionId } = item!.assetRef!;
  expect(sampleWorkspaceBootstrap.repairSampleAssetReplicas()).toBe(0);
  // Only the records go offline; the file stays where it is, so the repair can find it.
  for (const { replicaId } of assetFabric.listAvailableReplicas(sessionId, versionId)) {
    assetFabric.markReplicaOffline(sessionId, versionId, replicaId);
  }
  expect(sampleWorkspaceBootstrap.repairSampleAssetReplicas()).toBe(1);
  // The one replica now available is registered under the sample's own connector.
  expect(assetFabric.listAvailableReplicas(sessionId, versionId)).toMatchObject([{ connectorId: 'sample.workspace' }]);
});
