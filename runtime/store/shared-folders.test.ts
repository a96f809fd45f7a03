/*
 * Runs two installations, each with a database of its own, that share a project by nothing but its
 * folder. Work is done through the services of one side, its folder is copied to the other, and
 * that side has to take the newer state over. Both are then compared by the titles of canvases and
 * cards and by the texts of messages, not by rows. The cases cover taking turns, copies that
 * arrive in part, files changed in the file manager, failed writes, an older database, and changes
 * on both sides at once.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { readPortableProjectManifest } from '../project-folder/portable-manifests.js';
import { type Installation, openInstallation } from '../testing/portable-project-fixture.js';
import { Person } from './person-fixture.js';
import { createProjectStart } from './start-up-steps.js';
import { createWorkspaceStore } from './store.js';

/** What a person sees of the project in this folder, by titles. */
function look({ services }: Installation, projectId: string) {
  const { canvases } = services.workspaceCatalogQueries.snapshot();
  const { sessions } = services.conversationSessionQueries.snapshot();
  return Object.fromEntries(
    canvases
      .filter((vevavi) => vevavi.projectId === projectId)
      .map(({ id, title }) => {
        // A canvas without a conversation makes the next line throw, so a lost session fails the
        // test too.
        const session = sessions.find(({ vevaviId }) => vevaviId === id)!;
        const texts = services.conversationTimeline.listText(session.id).map(({ content }) => content);
        // Card titles come first and message texts after them; expected lists have to keep that
        // order.
        return [title, [...services.vevaviStateReads.getVevavi(id).nodes.map(({ data }) => data.title), ...texts]];
      }),
  );
}

/**
 * Looks the canvas up by its present title in a new snapshot, so it also finds one that the other
 * machine created or renamed. With no match, the caller fails as soon as it reads a property.
 */
const canvasOf = ({ services }: Installation, projectId: string, title: string) =>
  services.workspaceCatalogQueries
    .snapshot()
    .canvases.find((vevavi) => vevavi.projectId === projectId && vevavi.title === title)!;

function say({ services }: Installation, projectId: string, title: string, content: string): void {
  const { sessions } = services.conversationSessionQueries.snapshot();
  const vevaviId = services.workspaceCatalogQueries
    .snapshot()
    .canvases.find((vevavi) => vevavi.projectId === projectId && vevavi.title === title)!.id;
  const { id } = sessions.find((session) => session.vevaviId === vevaviId)!;
  services.conversationTimeline.addMessage({ sessionId: id, role: 'user', kind: 'message', content });
}

/** The application ends, its folder reaches the other machine, and the one there starts. */
function handOver(from: { app: Installation; root: string }, to: { app: Installation; root: string }): void {
  // Both write what is still pending into the folder. Without them the copy would carry an older
  // state, and the comparison afterwards would fail for work that had not left the database.
  from.app.services.vevaviWorkspacePersistence.flush();
  from.app.services.projectPackageSchedule.flush();
  // The target is replaced, not merged: files that the sender no longer has disappear, and so does
  // whatever the receiver alone had written there.
  rmSync(to.root, { recursive: true, force: true });
  cpSync(from.root, to.root, { recursive: true, preserveTimestamps: true });
  // Throwing here turns a failed takeover into a failed test. The takeover comes before the
  // repairs below, as in the start of a project, so that these do not write into the folder from
  // the older database.
  to.app.services.workspaceCreation.takeOverNewerProjects({
    onFailure: ({ error }) => {
      throw error;
    },
  });
  to.app.services.workspaceVevaviPathOperations.alignReadableDirectories();
  to.app.services.workspaceCreation.recoverMissingVevavies();
  to.app.services.workspaceProjectionReconciliation.run();
}

/**
 * Home creates the project with one card, and the studio opens the copied folder. The first
 * handover finds no such project in the studio's database; it is the opening that adds it, under
 * the same project id. Canvases keep their ids as well, which is why tests below use one canvas id
 * on both sides.
 */
function openTwo() {
  const [home, studio] = [openInstallation(), openInstallation()];
  const { projectId, vevaviId } = home.services.workspaceCreation.createManagedProject('Film');
  const atHome = { app: home, root: home.rootOf(projectId) };
  const atStudio = { app: studio, root: join(studio.folder, 'Film') };
  home.addText(vevaviId, 'Brief', 'One jar');
  handOver(atHome, atStudio);
  expect(studio.open(atStudio.root).projectId).toBe(projectId);
  return { projectId, atHome, atStudio };
}

// The canvas "Cast" passes through both machines: the studio creates it in turn 0, home renames it
// to "People" in turn 1, and the studio deletes it in turn 2. So one canvas is left at the end,
// with a card and a message from each turn.
it('loses nothing when two machines take turns', () => {
  const { projectId, atHome, atStudio } = openTwo();
  const title = 'Untitled canvas';
  for (const [turn, [from, to]] of [
    [atStudio, atHome],
    [atHome, atStudio],
    [atStudio, atHome],
  ].entries()) {
    const { app } = from!;
    app.addText(canvasOf(app, projectId, title).id, `Shot ${turn}`, 'Rain');
    say(app, projectId, title, `Bluer ${turn}`);
    if (turn === 0) app.services.workspaceCreation.createVevavi('Cast', projectId);
    if (turn === 1) app.services.workspaceCatalogLifecycle.renameVevavi(canvasOf(app, projectId, 'Cast').id, 'People');
    if (turn === 2) app.services.workspaceVevaviDeletion.delete(canvasOf(app, projectId, 'People').id);
    const before = look(app, projectId);
    handOver(from!, to!);
    expect(look(to!.app, projectId)).toEqual(before);
  }
  expect(look(atHome.app, projectId)).toEqual({
    [title]: ['Brief', 'Shot 0', 'Shot 1', 'Shot 2', 'Bluer 0', 'Bluer 1', 'Bluer 2'],
  });
  // Work goes on in the same conversations.
  say(atHome.app, projectId, title, 'Done');
  // Nothing is compared after this: it is enough that the taken over canvas and conversation still
  // accept a card and a message without throwing.
  atHome.app.addText(canvasOf(atHome.app, projectId, title).id, 'Credits', 'All');
});

it.each<[string, (services: Installation['services'], vevaviId: string) => void]>([
  ['the project is opened', ({ sessionActivation }, vevaviId) => void sessionActivation.activateVevavi(vevaviId)],
  ['the user comes back to it', ({ sessionActivation }) => sessionActivation.bringActiveProjectUpToDate()],
])('shows what came while the application was open as soon as %s', (_moment, comeBack) => {
  const { projectId, atHome, atStudio } = openTwo();
  const title = 'Untitled canvas';
  // Brings both sides to the same state first, so that the card "Shot" is all that is new in the
  // copies below.
  handOver(atStudio, atHome);
  atStudio.app.addText(canvasOf(atStudio.app, projectId, title).id, 'Shot', 'Rain');
  atStudio.app.services.vevaviWorkspacePersistence.flush();
  atStudio.app.services.projectPackageSchedule.flush();
  // Whatever synchronises the folder brings the files of the cards first, and the canvas may be read in between.
  for (const part of ['Vevavies', '.']) {
    // Copied over the existing folder without a handover, so the test itself calls no takeover.
    // Coming back to the project has to bring it about, even though the look in between has
    // already read the canvas with half of the files.
    cpSync(join(atStudio.root, part), join(atHome.root, part), { recursive: true, preserveTimestamps: true });
    look(atHome.app, projectId);
  }
  comeBack(atHome.app.services, canvasOf(atHome.app, projectId, title).id);
  expect(look(atHome.app, projectId)).toEqual(look(atStudio.app, projectId));
});

// A colleague's work arrives while an approval is pending and an edit of a picture has begun. Both
// must still work afterwards with the ids they were given before the takeover.
it('goes on with its work while a colleague changes the project', async () => {
  const me = new Person();
  me.create('Film');
  const { id: projectId, root } = me.projects[0]!;
  const vevaviId = me.canvasesOf(projectId)[0]!;
  const sessionId = me.sessionOf(vevaviId);
  const { nodeId, versionId } = await me.paint(vevaviId, 'Sea');
  // Crops a square of 2 by 2 that starts at the given left edge; 0 and 2 give two squares side by
  // side.
  const half = (left: number) => ({ versionId, format: 'png', crop: { left, top: 0, width: 2, height: 2 } });
  await me.beginWork(vevaviId, nodeId).transform(half(0), half(2));
  // Begun before the handover and used after it, to show that the card and the version it refers
  // to outlast the takeover.
  const { transform } = me.beginWork(vevaviId, nodeId);
  const asking = me.ask(sessionId);
  const atHome = { app: me.app, root };
  const atStudio = { app: openInstallation(), root: join(openInstallation().folder, 'Film') };
  handOver(atHome, atStudio);
  atStudio.app.open(atStudio.root);
  atStudio.app.addText(vevaviId, 'Shot', 'Rain');
  say(atStudio.app, projectId, 'Untitled canvas', 'Bluer');

  // These tables hold records of home's own work. The takeover must leave their rows exactly as
  // they were, although it changes the project around them.
  const owned = ['agent_tool_calls', 'artifact_object_manifests', 'agent_activity_events', 'vevavi_revisions'];
  const before = owned.map((table) => me.app.rows(table));
  handOver(atStudio, atHome);
  expect(owned.map((table) => me.app.rows(table))).toEqual(before);
  expect([...me.lookAt(vevaviId).keys()]).toEqual(expect.arrayContaining(['Shot', 'Bluer', 'Sea']));
  const pictures = () => me.cardsOf(vevaviId).filter(({ data }) => data.title.startsWith('Sea'));
  // The painted picture and its two crops make 3; the crop made after the takeover makes 4.
  expect(pictures()).toHaveLength(3);
  expect(me.app.services.agentRunReads.get(asking)).toMatchObject({ status: 'waiting_approval' });
  me.answer(asking);
  await transform(half(0));
  expect(pictures()).toHaveLength(4);
});

it('shows a picture that a colleague has thrown away in the trash alone, also before its file has left the canvas', () => {
  const { projectId, atHome, atStudio } = openTwo();
  const vevaviId = canvasOf(atStudio.app, projectId, 'Untitled canvas').id;
  const { sessions, vevaviNodeTrash, vevaviStateReads, vevaviWorkspacePersistence } = atStudio.app.services;
  const nodeId = atStudio.app.importFile(sessions.findLatestVevaviSessionId(vevaviId)!, 'sky.png', 'blue');
  handOver(atStudio, atHome);
  // The canvas has the same place within both folders, so exchanging the root gives home's copy of
  // the file.
  const path = join(
    vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot.replace(atStudio.root, atHome.root),
    'sky.png',
  );
  expect(vevaviStateReads.getVevavi(vevaviId).nodes.map(({ id }) => id)).toContain(nodeId);

  vevaviNodeTrash.remove(vevaviId, [nodeId]);
  vevaviWorkspacePersistence.flush();
  atStudio.app.services.projectPackageSchedule.flush();
  expect(existsSync(path)).toBe(true);
  // A plain copy deletes nothing, so the picture still lies in home's canvas folder while the
  // package already has it in the trash. A handover would remove the file and hide this case.
  cpSync(atStudio.root, atHome.root, { recursive: true, preserveTimestamps: true });
  const { workspaceCreation, vevaviStateReads: reads, runtimeAssetAccess, sessions: mine } = atHome.app.services;
  workspaceCreation.takeOverNewerProjects();
  const { nodes, trash } = reads.getVevavi(vevaviId);
  // The file that was left behind must not come back as a new card beside "Brief".
  expect([nodes.map(({ data }) => data.title), trash.map(({ id }) => id)]).toEqual([['Brief'], [nodeId]]);
  const [item] = trash[0]!.data.items!;
  const sessionId = mine.findLatestVevaviSessionId(vevaviId)!;
  // The card in the trash must still lead to its content, or restoring it would bring back an
  // empty picture.
  const { runtimeLocator } = runtimeAssetAccess.resolveArtifactAccess(sessionId, item!.id, item!.assetRef!);
  expect(readFileSync(runtimeLocator, 'utf8')).toBe('blue');
});

it.each<[string, { isOpen: boolean; isEdited?: boolean; isRemoved?: boolean; minutes?: number }]>([
  ['renamed', { isOpen: true }],
  ['edited and renamed', { isOpen: true, isEdited: true }],
  ['deleted', { isOpen: true, isRemoved: true }],
  ['renamed with the application closed', { isOpen: false }],
  ['edited and renamed some time ago, with the application closed,', { isOpen: false, isEdited: true, minutes: 6 }],
])('takes over at once what was done in a project of which a file was %s in the file manager', (_change, options) => {
  const { projectId, atHome, atStudio } = openTwo();
  const title = 'Untitled canvas';
  const { app } = atStudio;
  const { id: vevaviId } = canvasOf(app, projectId, title);
  const nodeId = app.addText(vevaviId, 'Shot', 'Rain');
  handOver(atStudio, atHome);
  // Asks for the file's path while the card still has its file; after the change below it might no
  // longer be found under this name.
  const { filePath } = app.services.vevaviDocuments.findDocumentNode(vevaviId, nodeId)!;
  const folder = app.services.vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot;
  const path = join(folder, filePath!);
  if (options.isRemoved) rmSync(path);
  // Lets the open application notice a deletion. In the other cases the file is still unchanged
  // here, and the rename follows after the package has been written.
  look(app, projectId);
  say(app, projectId, title, 'Bluer');
  app.services.projectPackageSchedule.flush();
  if (options.isEdited) writeFileSync(path, 'Fog');
  if (options.isEdited) look(app, projectId);
  if (!options.isRemoved) renameSync(path, join(folder, 'Take.md'));
  const files = readdirSync(folder);
  // Nobody can tell whose file it was when it has another name and another content.
  const found = options.isEdited ? ['Shot', 'Take.md'] : ['Take'];
  // An open application reads the folder again and its own view is the measure. For a closed one
  // the result is written out by hand, since looking would let the studio take the change in: a
  // mere rename gives the card the title "Take", while an edit as well leaves "Shot" and adds
  // "Take.md".
  const now = options.isOpen ? look(app, projectId) : { [title]: ['Brief', ...found, 'Bluer'] };

  // There, the files of the cards may come first.
  cpSync(atStudio.root, atHome.root, { recursive: true, preserveTimestamps: true });
  // Moves the date alone, by 6 × 60,000 ms in the last case, so that the change in the folder lies
  // some time back. Timers stay real, and the clock is put back even when the test fails.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + (options.minutes ?? 0) * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  handOver(atStudio, atHome);
  expect(look(atHome.app, projectId)).toEqual(now);
  // Equal file names show that the takeover neither wrote "Shot.md" a second time nor left the old
  // name beside the new one.
  expect(readdirSync(folder.replace(atStudio.root, atHome.root)).toSorted()).toEqual(files.toSorted());
});

it('takes over at once what was done in a canvas whose folder was renamed with the application closed', () => {
  const { projectId, atHome, atStudio } = openTwo();
  const { services } = atStudio.app;
  const { id: vevaviId } = canvasOf(atStudio.app, projectId, 'Untitled canvas');
  atStudio.app.importFile(services.sessions.findLatestVevaviSessionId(vevaviId)!, 'sky.png', 'blue');
  say(atStudio.app, projectId, 'Untitled canvas', 'Bluer');
  const today = look(atStudio.app, projectId);
  services.vevaviWorkspacePersistence.flush();
  services.projectPackageSchedule.flush();
  const folder = services.vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot;
  // Renamed after both flushes, so what was written into the project still speaks of the old
  // folder name.
  renameSync(folder, join(folder, '../Board'));
  handOver(atStudio, atHome);
  expect(look(atHome.app, projectId)).toEqual(today);
});

it.each([
  ['the first', { isFirst: true }],
  ['later', { isFirst: false }],
])(
  'takes over %s work of a colleague whose retouched picture had come before the last start',
  async (_which, options) => {
    const me = new Person();
    me.create('Film');
    const { id: projectId, root } = me.projects[0]!;
    const [vevaviId] = me.canvasesOf(projectId);
    await me.paint(vevaviId!, 'Sea');
    const atHome = { app: me.app, root };
    const atStudio = { app: openInstallation(), root: join(openInstallation().folder, 'Film') };
    handOver(atHome, atStudio);
    atStudio.app.open(atStudio.root);
    if (!options.isFirst) {
      atStudio.app.addText(vevaviId!, 'Shot', 'Rain');
      handOver(atStudio, atHome);
    }

    const picture = 'outputs/images/Sea.png';
    // Both folders get the same picture with the same time, 10 seconds back, as if it had been
    // synchronised before home starts. Neither side has recorded the new content yet.
    for (const folder of [atStudio.root, root]) {
      writeFileSync(join(folder, picture), 'bluer');
      const someTimeAgo = new Date(Date.now() - 10_000);
      utimesSync(join(folder, picture), someTimeAgo, someTimeAgo);
    }
    // Runs the whole start of this project at home, which meets the changed picture before the
    // colleague's next work arrives.
    createProjectStart(me.app.services)(projectId);
    atStudio.app.addText(vevaviId!, 'Next', 'Snow');
    handOver(atStudio, atHome);
    expect([...me.lookAt(vevaviId!).keys()]).toContain('Next');
    // A copy set aside would mean that the retouched picture had been taken for home's own work,
    // and the two sides for being in conflict.
    expect(existsSync(join(root, '.ambrel/kept'))).toBe(false);
  },
);

it('takes over the work of a colleague after a package could not be written that said nothing new', () => {
  const { projectId, atHome, atStudio } = openTwo();
  handOver(atStudio, atHome);
  const manifest = join(atHome.root, '.ambrel/project.json');
  rmSync(manifest);
  // Nothing can take the place of a folder with files.
  cpSync(join(atHome.root, 'Vevavies'), manifest, { recursive: true });
  const { projectPackageProjections } = atHome.app.services;
  // Fails twice, since a repeated failure must not count as a change at home either. The handover
  // below replaces the whole folder and with it the obstacle; home then has to follow the studio
  // without seeing a conflict.
  for (const _ of ['at the start', 'later']) expect(() => projectPackageProjections.persist(projectId)).toThrow();
  say(atStudio.app, projectId, 'Untitled canvas', 'Bluer');
  handOver(atStudio, atHome);
  expect(look(atHome.app, projectId)).toEqual(look(atStudio.app, projectId));
});

it('leaves a package alone that was written anew and says nothing else, which would go to and fro for ever', () => {
  const { projectId, atHome, atStudio } = openTwo();
  handOver(atStudio, atHome);
  // Writes the package again although nothing in the project has changed since the handover.
  atStudio.app.services.projectPackageSchedule.persistProjectPackage(projectId);
  handOver(atStudio, atHome);
  // Both sides must name the same state afterwards. If home answered with a package of its own,
  // the studio would have something to take over in turn.
  expect(atHome.app.services.projectPackageProjections.wholeSince(projectId)).toBe(
    atStudio.app.services.projectPackageProjections.wholeSince(projectId),
  );
});

it('shows the newer state of its folders after an older database was put back', () => {
  const { projectId, atHome } = openTwo();
  const title = 'Untitled canvas';
  const { app, root } = atHome;
  // Keeps the database as it was before the day's work; the folders go on to receive that work.
  const morning = app.database.serialize();
  app.addText(canvasOf(app, projectId, title).id, 'Today', 'Rain');
  say(app, projectId, title, 'Bluer');
  const today = look(app, projectId);
  app.services.vevaviWorkspacePersistence.flush();
  app.services.projectPackageSchedule.flush();

  const path = join(app.folder, 'put-back.sqlite');
  writeFileSync(path, morning);
  // The same folders as those of the running application, so that the old database meets the newer
  // files.
  const folders = { agentDataRoot: join(app.folder, 'agent'), managedProjectsRoot: join(app.folder, 'Projects') };
  // No takeover is called here: opening the store and looking at the project have to be enough to
  // show today's work.
  const store = createWorkspaceStore(path, { schemaReady: true, ...folders });
  onTestFinished(() => store.close());
  const { services } = store;
  expect(look({ ...app, services }, projectId)).toEqual(today);
  expect(readPortableProjectManifest(root)!.canvases).toHaveLength(1);
});

it('loses nothing where both have changed the project, and says where the other one lies', async () => {
  const { projectId, atHome, atStudio } = openTwo();
  const title = 'Untitled canvas';
  say(atStudio.app, projectId, title, 'From the studio');
  atStudio.app.addText(canvasOf(atStudio.app, projectId, title).id, 'Shot', 'Rain');
  say(atHome.app, projectId, title, 'From home');
  // What was written at home is gone from the folder when that of the studio takes its place.
  atHome.app.services.vevaviWorkspacePersistence.flush();
  atHome.app.services.projectPackageSchedule.flush();
  // In each round the receiver keeps its own work, "mine", and the sender's, "theirs", is set
  // aside in the receiver's folder. The second round swaps the roles.
  for (const [from, to, mine, theirs] of [
    [atStudio, atHome, 'From home', 'From the studio'],
    [atHome, atStudio, 'From the studio', 'From home'],
  ] as const) {
    // However often they meet, there is one copy and one notice.
    for (const more of ['', ' again']) {
      if (more) say(from.app, projectId, title, theirs + more);
      handOver(from, to);
    }
    expect(look(to.app, projectId)[title]).toContain(mine);
    // Gives work that was put off until after the takeover a turn before the notices are read.
    await new Promise((resolve) => setImmediate(resolve));
    const notices = to.app.rows('messages').filter(({ role }) => role === 'system');
    expect(notices).toHaveLength(1);
    const kept = readdirSync(join(to.root, '.ambrel/kept')).map((name) => join(to.root, '.ambrel/kept', name));
    // The sender's folder is copied with its own kept copies, so there may be several; the notice
    // tells which one belongs to this conflict.
    const path = kept.find((folder) => String(notices[0]!.content).includes(folder))!;
    const opened = to.app.open(path);
    // The copy opens as a project of its own. Under the same id it would collide with the project
    // that it was set aside from.
    expect(opened.projectId).not.toBe(projectId);
    // The second message must be there too: the one copy follows the sender's later work and does
    // not stay at the first meeting.
    expect(look(to.app, opened.projectId)[title]).toEqual(expect.arrayContaining([theirs, `${theirs} again`]));
  }
});

it('is shared again after both have changed it, once one of them has removed it and imports the folder', () => {
  const { projectId, atHome, atStudio } = openTwo();
  const title = 'Untitled canvas';
  // The same text, but written on each side separately, so the two have parted nevertheless.
  for (const { app } of [atHome, atStudio]) say(app, projectId, title, 'Bluer');
  handOver(atHome, atStudio);
  handOver(atStudio, atHome);
  say(atHome.app, projectId, title, 'Greener');
  handOver(atHome, atStudio);
  // Handing the folder over does not end the conflict: the studio stays with its own state.
  expect(look(atStudio.app, projectId)[title]).not.toContain('Greener');

  // Takes the project out of the studio's database. Its folder has to stay, since the next
  // handover copies from it.
  atStudio.app.services.projectDeletion.delete(projectId);
  handOver(atStudio, atHome);
  say(atHome.app, projectId, title, 'Redder');
  handOver(atHome, atStudio);
  // With no state of its own left to defend, the studio imports the folder as it is, and from here
  // on both follow each other again.
  atStudio.app.open(atStudio.root);
  for (const [from, to] of [
    [atStudio, atHome],
    [atHome, atStudio],
  ] as const) {
    say(from.app, projectId, title, 'As it was');
    handOver(from, to);
    expect(look(to.app, projectId)).toEqual(look(from.app, projectId));
  }
  expect(look(atStudio.app, projectId)[title]).toContain('Redder');
});
