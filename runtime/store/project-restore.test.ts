/*
 * Checks that a project folder written by one installation opens in another with the same content,
 * and what happens when the folder was changed, cut short or tampered with on the way. Most tests
 * start from one full project, copy its folder to a second installation while it is closed there,
 * alter the copy and then open it. They compare descriptions of both projects, or look into the
 * tables and files. Three outcomes recur: the folder opens completely, it opens without a part and
 * a notice says so, or it is refused and nothing changes.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  cpSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { describe, expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { promptReferenceToken } from '../../shared/generation/prompt-references.js';
import { noteFileWrite } from '../modules/vevavi-files/file-write-notes.js';
import { describeWithoutIds, type Installation, openInstallation } from '../testing/portable-project-fixture.js';

/** A project with something of everything. */
function createFullProject(app: Installation) {
  const { services } = app;
  const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Film');
  const plan = app.addText(vevaviId, 'Plan', 'Rain, then light.');
  const sky = app.importFile(sessionId, 'sky.png', 'blue');
  // Created only to be trashed, so that the folder also carries a file in its trash, which a later
  // test replaces by a link.
  const gone = app.addText(vevaviId, 'Gone', 'Not needed.');
  services.vevaviNodeTrash.remove(vevaviId, [gone]);
  services.vevaviRelations.connect(vevaviId, [{ source: plan, target: sky }]);
  services.vevaviGrouping.createGroup(vevaviId, { title: 'Group', nodeIds: [plan, sky] });
  // The prompt refers to the picture by a token that contains its id. Where a copy gets new ids,
  // such a reference inside a text has to follow.
  services.vevaviNodeCreations.addDraft({
    sessionOrVevaviId: vevaviId,
    requestedKind: 'image',
    generation: { kind: 'image', model: 'z-image', parameters: { 'aspect-ratio': '16:9' } },
    initial: { prompt: `A lantern under ${promptReferenceToken(sky)}` },
    sourceNodeIds: [sky, plan],
  });
  services.vevaviViewPersistence.persistViewport(vevaviId, { x: 1, y: 2, zoom: 0.5 });
  services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: 'Draw it' });
  const runId = services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi', vevaviNodeId: sky });
  // The later tests look for this word to tell that the transcript itself came along.
  app.write(sessionId, 'known');
  app.endRun(sessionId, runId);
  // A second conversation on the same canvas, bound to the picture, so that the tie between the
  // two is part of the package as well.
  const about = services.sessionCreation.create({ vevaviId, options: { boundNodeId: sky } });
  app.write(about, 'about the sky');
  // Gives the project an archived canvas beside the open one; it also serves as the second place
  // for a duplicated card below.
  const second = services.workspaceCreation.createVevavi('Archive', projectId);
  services.workspaceCatalogLifecycle.archiveVevavi(second.vevaviId);
  // Pending canvas files go to disk before the package is written, so that a copy taken afterwards
  // holds both in the same state.
  services.vevaviWorkspacePersistence.flush();
  services.projectPackageSchedule.persistProjectPackage(projectId);
  return { projectId, vevaviId, sessionId, plan, sky, projectRoot: app.rootOf(projectId) };
}

describe('a project folder', () => {
  it('opens elsewhere as the same project', () => {
    const [home, away] = [openInstallation(), openInstallation()];
    const { projectId, projectRoot, sessionId } = createFullProject(home);
    const copy = join(away.folder, 'Film');
    cpSync(projectRoot, copy, { recursive: true });
    const opened = away.open(copy);
    // Nothing with this id is listed in the other installation, so the project keeps it and the
    // descriptions can be compared with ids and all.
    expect(opened.projectId).toBe(projectId);
    expect(away.describe(projectId)).toEqual(home.describe(projectId));
    expect(readFileSync(away.readTranscript(sessionId), 'utf8')).toContain('known');
  });

  it('has a conversation without a title named by its first prompt', () => {
    const [home, away] = [openInstallation(), openInstallation()];
    const { projectId, sessionId } = home.services.workspaceCreation.createManagedProject('Film');
    home.services.projectPackageSchedule.persistProjectPackage(projectId);
    cpSync(home.rootOf(projectId), join(away.folder, 'Film'), { recursive: true });
    away.open(join(away.folder, 'Film'));
    // The conversation came over untitled, so the first prompt still becomes its title, just as it
    // would have at home.
    expect(away.services.sessionSettings.prepareTitle(sessionId, 'Draw a lantern')).toBe('Draw a lantern');
  });

  it('brings along what its cards got from the library', async () => {
    const [home, away] = [openInstallation(), openInstallation()];
    const { services } = home;
    const other = services.workspaceCreation.createManagedProject('Moon');
    // The picture belongs to another project, which is not copied. The card in the second project
    // only gets it through the library.
    home.importFile(other.sessionId, 'moon.png', 'yellow');
    const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Film');
    // One file has been imported so far, so the first row is its version.
    const [moon] = home.rows('asset_fabric_versions');
    await services.materialProjections.projectVersion(sessionId, String(moon!.id));
    services.projectPackageSchedule.persistProjectPackage(projectId);
    cpSync(home.rootOf(projectId), join(away.folder, 'Film'), { recursive: true });
    const opened = away.open(join(away.folder, 'Film'));
    const [card] = away.services.vevaviStateReads.getVevavi(vevaviId).nodes;
    const { id, assetRef } = card!.data.items![0]!;
    const file = away.services.runtimeAssetAccess.resolveArtifactAccess(opened.sessionId, id, assetRef!);
    // The bytes have to come from the copied folder, since the other installation has seen neither
    // the first project nor its library.
    expect(readFileSync(file.runtimeLocator, 'utf8')).toBe('yellow');
  });

  it('opens again after its project was deleted', () => {
    const app = openInstallation();
    const { projectId, projectRoot } = createFullProject(app);
    // Described before the deletion, as there is nothing left in the database to describe
    // afterwards.
    const before = describeWithoutIds(app, projectId);
    app.services.projectDeletion.delete(projectId);
    // This is the original folder, not a copy, so deleting the project must have left the folder
    // in place. The id is free again and is used once more.
    expect(app.open(projectRoot).projectId).toBe(projectId);
    expect(describeWithoutIds(app, projectId).content).toEqual(before.content);
    expect(app.services.conversationSessionQueries.snapshot().sessions).toHaveLength(2);
  });

  it('gets ids of its own when its project is listed already, and leaves that alone', () => {
    const app = openInstallation();
    const { projectId, projectRoot } = createFullProject(app);
    const before = app.describe(projectId);
    const copy = join(app.folder, 'Film copy');
    cpSync(projectRoot, copy, { recursive: true });
    const second = app.open(copy);
    const [own, other] = [describeWithoutIds(app, projectId), describeWithoutIds(app, second.projectId)];
    // Equal content with the ids taken out, then no id in common: together they show that the copy
    // is complete and yet independent. The line after that makes sure the listed project wasn't
    // touched.
    expect(other.content).toEqual(own.content);
    expect(own.ids.filter((id) => other.ids.includes(id))).toEqual([]);
    expect(app.describe(projectId)).toEqual(before);
    expect(readFileSync(app.readTranscript(second.sessionId), 'utf8')).toContain('known');
  });
});

/** A copy of such a project on another machine, still closed. */
function receiveProject() {
  const [home, away] = [openInstallation(), openInstallation()];
  const project = createFullProject(home);
  const folder = join(away.folder, 'Film');
  // The times of the files are kept, so the copy differs from what was sent only where a test
  // changes it.
  cpSync(project.projectRoot, folder, { recursive: true, preserveTimestamps: true });
  // Joins below the received folder. A name that begins with a slash works too, which the tests
  // use that cut the root off a full path.
  return { ...project, home, away, folder, path: (...names: string[]) => join(folder, ...names) };
}

type Received = ReturnType<typeof receiveProject>;

/**
 * Relative to the project folder, with forward slashes, the form in which file moves, links and
 * notices name it as well.
 */
const canvas = 'Vevavies/Untitled canvas';

/**
 * Covers two kinds of file at once: the project manifest has `canvases` and `package`, the
 * manifest of a canvas has `nodes`. A given file holds only its own part, so a change must touch
 * no other.
 */
interface StoredManifest {
  nodes: { path: string }[];
  canvases: object[];
  package: object;
}

/**
 * The callback changes the parsed object in place. What it returns is ignored, so handing back a
 * new object would have no effect.
 */
function changeJson(path: string, change: (value: StoredManifest) => void): void {
  const value = JSON.parse(readFileSync(path, 'utf8')) as StoredManifest;
  change(value);
  writeFileSync(path, JSON.stringify(value));
}

/**
 * Writes straight into the copied checkpoint. better-sqlite3 enforces foreign keys by default,
 * which would stop some of these changes, so they are switched off. The connection is closed
 * before the folder is opened, leaving no lock behind.
 */
function changeState({ path }: Received, sql: string): void {
  const database = new Database(path('.ambrel/project-state.sqlite'));
  database.pragma('foreign_keys = OFF');
  database.exec(sql);
  database.close();
}

describe('a folder of an older build', () => {
  const titles = ({ away, vevaviId }: Received) =>
    away.services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ data }) => data.title);

  it('opens with its conversations', () => {
    const project = receiveProject();
    const { away, path, folder, projectId } = project;
    // The version stands both in the manifest and in the checkpoint, so the two are set back
    // together to form a folder that agrees with itself.
    changeJson(path('.ambrel/project.json'), (manifest) => Object.assign(manifest.package, { version: 1 }));
    // Undoes the renaming in the checkpoint: the table first, then its column under the table's
    // older name.
    changeState(
      project,
      `UPDATE project_package_metadata SET schema = 'ambrel.project-state.v1', package_version = 1;
       ALTER TABLE agent_runs RENAME TO operation_runs;
       ALTER TABLE operation_runs RENAME COLUMN kernel TO runtime_kind`,
    );
    expect(away.open(folder).projectId).toBe(projectId);
    expect(titles(project)).toEqual(expect.arrayContaining(['Plan', 'sky.png']));
    // The row was stored under `operation_runs.runtime_kind` and has to arrive as
    // `agent_runs.kernel`.
    expect(away.rows('agent_runs')).toMatchObject([{ kernel: 'pi', status: 'completed' }]);
  });

  it('opens without them when they were not kept there', () => {
    const project = receiveProject();
    const { away, path, folder, projectId } = project;
    for (const name of ['project-state.sqlite', 'assets', 'sessions'])
      rmSync(path('.ambrel', name), { recursive: true });
    changeJson(path('.ambrel/project.json'), (manifest) => Object.assign(manifest, { schema: 'ambrel.project.v1' }));
    changeJson(path(canvas, '.ambrel-vevavi.json'), (manifest) => {
      // In this form paths count from the project and not from the canvas: `Plan.md` becomes
      // `Vevavies/Untitled canvas/Plan.md`. Nodes without a file have no path and stay as they
      // are.
      for (const node of manifest.nodes) if (node.path) node.path = `${canvas}/${node.path}`;
      Object.assign(manifest, { schema: 'ambrel.vevavi.v1' });
    });
    expect(away.open(folder).projectId).toBe(projectId);
    expect(titles(project)).toEqual(expect.arrayContaining(['Plan', 'sky.png']));
    // No checkpoint is left, so the archived state of the second canvas must have been read from
    // the manifests.
    expect(away.rows('canvases')).toMatchObject([{ archived_at: null }, { archived_at: expect.any(String) }]);
  });
});

it('opens with its cards when it was copied without the hidden folder, also beside the original', () => {
  const { home, away, folder, path, projectId } = receiveProject();
  rmSync(path('.ambrel'), { recursive: true });
  // Made before the first folder is opened, so that both are opened in the same bare state,
  // without anything that opening may add.
  const copy = join(home.folder, 'Film copy');
  cpSync(folder, copy, { recursive: true });
  const titles = ({ services, rows }: Installation, ofProject: string) =>
    rows('canvases')
      .filter((vevavi) => vevavi.project_id === ofProject)
      .flatMap(({ id }) => services.vevaviStateReads.getVevavi(String(id)).nodes.map(({ data }) => data.title));
  // The project manifest went with the hidden folder, yet the id is known, so it must come from
  // what is left in the visible folders.
  expect(away.open(folder).projectId).toBe(projectId);
  expect(titles(away, projectId)).toEqual(expect.arrayContaining(['Plan', 'sky.png']));
  const opened = home.open(copy);
  // The home installation still lists the original project, so here the copy can't keep the id.
  expect(opened.projectId).not.toBe(projectId);
  expect(titles(home, opened.projectId!)).toEqual(expect.arrayContaining(['Plan', 'sky.png']));
});

describe('what happened to the folder meanwhile', () => {
  it('counts as an edit of the user where other programs have changed the files of cards', () => {
    const { away, path, folder, vevaviId, plan, sky } = receiveProject();
    // As long as before, so that the size tells nothing.
    const text = readFileSync(path(canvas, 'Plan.md'), 'utf8').replace('Rain', 'Snow');
    // This file is known to the package and differs only in its text; the one after the next line
    // has no record at all.
    writeFileSync(path(canvas, 'Plan.md'), text);
    writeFileSync(path(canvas, 'sky.png'), 'a red one');
    writeFileSync(path(canvas, 'new.md'), 'Found');
    away.open(folder);
    const { nodes } = away.services.vevaviStateReads.getVevavi(vevaviId);
    const node = (id: string) => nodes.find((card) => card.id === id)!;
    expect(node(plan).data.description).toContain('Snow, then light.');
    // The change from outside is a revision of its own, listed before the one the user wrote. The
    // older text therefore stays available.
    expect(node(plan).file!.revisions.map(({ origin }) => origin)).toEqual(['external', 'user']);
    // The new content, `a red one`, has nine bytes, and it counts as the second version of the
    // same item.
    expect(node(sky).data.items).toMatchObject([{ size: 9, version: 2 }]);
    // A file that no card knows becomes a card named after the file.
    expect(nodes.map(({ data }) => data.title)).toContain('new.md');
  });

  it('shows the files that come later than the rest, as where the folder is still being synchronised', () => {
    const project = receiveProject();
    const { away, path, folder, vevaviId, plan, sky } = project;
    // The checkpoint comes from before the last change of the text.
    changeState(
      project,
      `UPDATE vevavi_nodes SET data_json = json_set(data_json, '$.description', 'Sun.') WHERE id = '${plan}'`,
    );
    // Flattens a path into one name: `Vevavies/Untitled canvas/sky.png` becomes `Vevavies-Untitled
    // canvas-sky.png`. Files of the same name from different folders don't collide, and no folders
    // have to be made.
    const lateOf = (name: string) => join(away.folder, name.replaceAll('/', '-'));
    // Collected once and used for both moves, because the listing would come out empty after the
    // first. It also takes in matching files below the hidden folder.
    const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
      /\.(?:md|png)$/.test(name),
    );
    for (const name of files) renameSync(path(name), lateOf(name));
    away.open(folder);
    const { vevaviStateReads, vevaviFileScan } = away.services;
    const read = (nodeId: string) => vevaviStateReads.getVevavi(vevaviId).nodes.find(({ id }) => id === nodeId)!.data;
    // While the files are away, the text comes from the checkpoint, and the picture keeps its item
    // but has no asset to point to.
    expect([read(plan).description, read(sky).items![0]!.assetRef]).toEqual(['Sun.', undefined]);
    for (const name of files) renameSync(lateOf(name), path(name));
    // Reading the card is enough to take in the file that has arrived, and the file wins over the
    // older text of the checkpoint.
    expect(read(plan).description).toContain('Rain, then light.');
    expect(read(sky).items).toMatchObject([{ assetRef: { shape: 'file' }, localPath: path(canvas, 'sky.png') }]);
    // The reads above have already taken in the files, so a scan afterwards reports no change.
    expect(vevaviFileScan.scan(vevaviId)).toBe(false);
  });

  it('leaves the messages of a conversation whose transcript is missing', () => {
    const { away, path, folder, sessionId } = receiveProject();
    rmSync(path('.ambrel/sessions'), { recursive: true });
    away.open(folder);
    // Messages are stored in the checkpoint, apart from the transcript of the agent, and so
    // survive its loss.
    expect(away.services.conversationTimeline.listText(sessionId)).toMatchObject([{ content: 'Draw it' }]);
    expect(away.services.sessionTranscripts.get(sessionId).contentHash).toBeUndefined();
    // Must not throw: writing the package again has to cope with a conversation that has no
    // transcript file.
    away.services.projectPackageSchedule.flush();
  });

  it('may have cut a transcript short', () => {
    const { away, path, folder, projectId, sessionId, home } = receiveProject();
    // Cuts the root of the sender off the full path, so that the rest can be joined to the
    // received folder.
    const transcript = home.readTranscript(sessionId).slice(home.rootOf(projectId).length);
    truncateSync(path(transcript), 5);
    away.open(folder);
    // The size is that of the file as it was found, not the one recorded when the package was
    // written.
    expect(away.services.sessionTranscripts.get(sessionId).byteSize).toBe(5);
  });

  it('is settled first where the application was killed while it worked', () => {
    const { away, home, path, folder, projectId, vevaviId, plan } = receiveProject();
    // A card was on its way into the trash.
    renameSync(path(canvas, 'Plan.md'), path('moved.md'));
    const move = { source: `${canvas}/Plan.md`, target: 'moved.md' };
    writeFileSync(path('.ambrel/file-moves-1.json'), JSON.stringify({ vevaviId, toRevision: 99, moves: [move] }));
    // Another was being written.
    writeFileSync(path(canvas, 'Half.md'), 'half');
    // The hash matches the content of the half-made file, which marks it as written by the
    // application. Without such a note the file would be taken for one that the user had added, as
    // `new.md` is in an earlier test.
    const note = {
      nodeId: plan,
      revisionId: 'next',
      isNewRevision: true,
      path: 'Half.md',
      contentHash: sha256Hex('half'),
    };
    noteFileWrite({ projectRoot: folder, vevaviId }, { entries: [] }, note);
    // The new package was half written, and an agent had gone on.
    cpSync(path('.ambrel/project-state.sqlite'), path('.ambrel/project-state.sqlite.previous'));
    // The checkpoint now claims revision 99 while the project manifest still names the earlier
    // one. The copy under `.previous` is what fits the manifest, and the deleted messages would
    // show up if the wrong file were read.
    const next = new Database(path('.ambrel/project-state.sqlite'));
    next.exec('UPDATE project_package_metadata SET checkpoint_revision = 99; DELETE FROM messages');
    next.close();
    const transcripts = readdirSync(path('.ambrel/sessions'), { recursive: true, encoding: 'utf8' });
    const transcript = transcripts.find((name) => name.endsWith('transcript.jsonl'))!;
    // A transcript longer than recorded is ordinary here, as the agent may write after the last
    // package. It must not count as damage.
    appendFileSync(path('.ambrel/sessions', transcript), '{"text":"more"}\n');

    away.open(folder);
    // One comparison covers the undone move, the choice of checkpoint and the longer transcript
    // together.
    expect(away.describe(projectId)).toEqual(home.describe(projectId));
    expect(existsSync(path('moved.md'))).toBe(false);
    expect(readdirSync(path(canvas))).not.toContain('Half.md');
  });
});

describe('all or nothing', () => {
  const filesIn = (folder: string) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => statSync(join(folder, name)).isFile())
      .map((name) => [name, readFileSync(join(folder, name), 'latin1')])
      .sort();

  it.each([
    ...['canvases', 'sessions', 'vevavi_nodes', 'node_revisions', 'agent_runs'],
    ...['artifact_versions', 'session_transcripts', 'messages', 'metadata'],
  ])('leaves everything as it was when %s cannot be written, and works at the next try', (table) => {
    // The same installation keeps the original project, so opening the copy takes the path with
    // new ids, where the most has to be written.
    const app = openInstallation();
    const { projectRoot } = createFullProject(app);
    const copy = join(app.folder, 'Film copy');
    cpSync(projectRoot, copy, { recursive: true });
    const state = () => [app.database.serialize().length, filesIn(copy), app.rows('projects'), app.rows('metadata')];
    const before = state();
    // For this table the failure is set on updates, for the others on inserts.
    const event = table === 'metadata' ? 'UPDATE' : 'INSERT';
    // A temporary trigger belongs to this connection and stays out of the stored schema. ABORT
    // makes the statement fail with the given text, which must come through to the caller
    // unchanged. Since the tables are filled one after another, each name makes the work stop at a
    // different point.
    app.database.exec(
      `CREATE TEMP TRIGGER full BEFORE ${event} ON ${table} BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`,
    );
    expect(() => app.open(copy)).toThrow('The disk is full');
    app.database.exec('DROP TRIGGER full');
    // Compares the bytes of the copied folder and the rows of two tables, so files made on the way
    // must have been removed again.
    expect(state().slice(1)).toEqual(before.slice(1));
    expect(app.open(copy)).toMatchObject({ projectId: expect.any(String) });
    // The original and one copy: the failed try has left no second entry.
    expect(app.rows('projects')).toHaveLength(2);
  });
});

it('removes the transcripts that an interrupted try has copied, and no others', () => {
  const { away, folder, path, sessionId, vevaviId } = receiveProject();
  // Follows the layout inside the package, so that the test can place a transcript for a
  // conversation that doesn't exist.
  const inSessions = (session: string) => `.ambrel/sessions/canvases/${vevaviId}/sessions/${session}/transcript.jsonl`;
  cpSync(path(inSessions(sessionId)), path(inSessions('copy')));
  // The list names both files, but one of them belongs to a conversation of the package. Being
  // listed is therefore not enough to be deleted, or a real transcript would be lost.
  writeFileSync(path('.ambrel/transcript-copies.json'), JSON.stringify([inSessions('copy'), inSessions(sessionId)]));
  away.open(folder);
  expect([sessionId, 'copy'].map((session) => existsSync(path(inSessions(session))))).toEqual([true, false]);
});

describe('a hostile folder', () => {
  // Opening a named pipe for reading waits until somebody writes to it, so code that doesn't look
  // at the file type first would hang here rather than fail. `force` allows for a file that isn't
  // there, such as the journal.
  const pipeAt = (path: string) => {
    rmSync(path, { recursive: true, force: true });
    execFileSync('mkfifo', [path]);
  };

  // Each row has a name, a part of the message that proves the right check refused it, and the
  // change to the closed copy. The worked-out column would yield a billion characters, two for
  // each of 500,000,000 bytes, whenever it is read, and the view would run a function in place of
  // a table. Both have to be refused by their form, before their rows are read.
  it.each<[string, string, (project: Received) => void]>([
    ['a pipe as its manifest', 'manifest file is invalid', ({ path }) => pipeAt(path('.ambrel/project.json'))],
    [
      'a pipe as its checkpoint',
      'not an importable regular file',
      ({ path }) => pipeAt(path('.ambrel/project-state.sqlite')),
    ],
    [
      'a pipe beside its checkpoint',
      'not an importable regular file',
      ({ path }) => pipeAt(path('.ambrel/project-state.sqlite-journal')),
    ],
    [
      'the same canvas many times',
      'contains a duplicated Vevavi',
      ({ path }) =>
        changeJson(path('.ambrel/project.json'), ({ canvases }) => {
          // All of these are the same object, but JSON writes it out 100,000 times. The refusal
          // must come without working through a canvas for each entry.
          canvases.push(...Array<object>(100_000).fill(canvases[0]!));
        }),
    ],
    [
      'the same card on two canvases',
      'two records of one identity',
      ({ path }) => {
        // The cards of the first canvas are put into the manifest of the archived one too, so each
        // manifest is valid alone and only both together contradict each other.
        const { nodes } = JSON.parse(readFileSync(path(canvas, '.ambrel-vevavi.json'), 'utf8'));
        changeJson(path('Vevavies/Archive', '.ambrel-vevavi.json'), (manifest) => {
          manifest.nodes = nodes;
        });
      },
    ],
    [
      'a damaged checkpoint',
      'file is not a database',
      ({ path }) => writeFileSync(path('.ambrel/project-state.sqlite'), 'x'.repeat(10_000), { flag: 'r+' }),
    ],
    [
      'a column that is worked out',
      'has an unknown form',
      (project) =>
        changeState(project, `ALTER TABLE messages ADD COLUMN more TEXT AS (hex(zeroblob(500000000))) VIRTUAL`),
    ],
    [
      'a view',
      'has an unknown form',
      (project) =>
        changeState(project, 'DROP TABLE vevavi_views; CREATE VIEW vevavi_views AS SELECT load_extension(1)'),
    ],
  ])('with %s is refused, and nothing changes', (_, message, tamper) => {
    const project = receiveProject();
    tamper(project);
    const refusal = { code: 'project_folder_unreadable', message: expect.stringContaining(message) };
    // All rows share one code, so callers can tell an unreadable folder from other failures
    // without reading the message.
    expect(() => project.away.open(project.folder)).toThrow(expect.objectContaining(refusal));
    expect(project.away.rows('projects')).toEqual([]);
  });

  // Growing a file to 2 ** 40 bytes takes up hardly any space on file systems with sparse files,
  // but reading it whole would exhaust the memory. The size has to be looked at first.
  it.each<[string, (manifest: string) => void]>([
    ['is a pipe', pipeAt],
    ['has no end', (manifest) => truncateSync(manifest, 2 ** 40)],
    ['is cut short', (manifest) => truncateSync(manifest, 100)],
    [
      'names a file elsewhere',
      (manifest) =>
        changeJson(manifest, ({ nodes }) => {
          // Three steps up lead out of the canvas, its parent and the project. Such a path makes
          // the whole manifest count as damaged, not just this node.
          nodes[0]!.path = '../../../secret.md';
        }),
    ],
  ])('shows a canvas as it was last backed up when its manifest %s, and says so', async (_, damage) => {
    const { home, away, folder, path, projectId } = receiveProject();
    damage(path(canvas, '.ambrel-vevavi.json'));
    away.open(folder);
    // The checkpoint holds the canvas as well, so nothing is missing compared with the sender.
    expect(away.describe(projectId)).toEqual(home.describe(projectId));
    // The notice isn't there yet when opening returns. Waiting for the next turn of the event loop
    // lets it be written.
    await new Promise((resolve) => setImmediate(resolve));
    expect(away.rows('messages').at(-1)!.content).toContain('last backed up there: Untitled canvas.');
    // Its manifest is made anew.
    away.services.vevaviWorkspacePersistence.flush();
    expect(JSON.parse(readFileSync(path(canvas, '.ambrel-vevavi.json'), 'utf8')).nodes).toHaveLength(4);
  });

  const assetList = '.ambrel/assets/manifest.json';

  // For a text pattern `replace` changes the first match only, so a single entry without its
  // fields is enough to set the list aside.
  it.each<[string, (list: string) => void]>([
    ['is a pipe', pipeAt],
    ['is cut short', (list) => truncateSync(list, 100)],
    ['is missing', (list) => rmSync(list)],
    [
      'has a damaged entry',
      (list) => writeFileSync(list, readFileSync(list, 'utf8').replace('"versions": []', '"versions": [{}]')),
    ],
  ])('opens without its list of assets when that %s, and says so once', async (_, damage) => {
    const { home, away, folder, path, projectId } = receiveProject();
    damage(path(assetList));
    // Noted before opening, which moves the damaged list away. In the case where it is missing,
    // there is nothing to be found later either.
    const wasThere = existsSync(path(assetList));
    away.open(folder);
    expect(away.describe(projectId)).toEqual(home.describe(projectId));
    await new Promise((resolve) => setImmediate(resolve));
    const notices = away.rows('messages').filter(({ id }) => String(id).startsWith('notice.'));
    // An array pattern must match in length too, so this also proves that there is exactly one
    // notice.
    expect(notices).toMatchObject([{ content: expect.stringContaining('without the list of its library') }]);
    // The notice tells where the old parts were put. The path is relative to the project folder
    // and ends at the first space.
    const [, kept] = /moved to (\S+)/.exec(String(notices[0]!.content))!;
    expect(existsSync(path(kept!, 'assets/manifest.json'))).toBe(wasThere);
    away.services.projectPackageSchedule.persistProjectPackage(projectId);
    // The next package brings a list made from the database, again with the one material of the
    // project.
    expect(JSON.parse(readFileSync(path(assetList), 'utf8')).library.materials).toHaveLength(1);
  });

  it.each<[string, (transcript: string) => void]>([
    ['is a pipe', pipeAt],
    ['has no end', (transcript) => truncateSync(transcript, 2 ** 40)],
  ])('opens without a transcript that %s, and the agent can go on there', async (_, damage) => {
    const { home, away, folder, path, projectId, sessionId } = receiveProject();
    const transcript = path(home.readTranscript(sessionId).slice(home.rootOf(projectId).length));
    damage(transcript);
    // The inode tells whether this is still the same file; its content can't be compared, since
    // reading the pipe would block.
    const { ino } = statSync(transcript);
    away.database.exec(
      `CREATE TEMP TRIGGER full BEFORE INSERT ON messages BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`,
    );
    expect(() => away.open(folder)).toThrow('The disk is full');
    // The unusable transcript may be replaced only once opening has succeeded. After a failed try
    // the very same file is still in its place.
    expect(statSync(transcript).ino).toBe(ino);
    away.database.exec('DROP TRIGGER full');
    away.open(folder);
    expect(away.describe(projectId)).toEqual(home.describe(projectId));
    await new Promise((resolve) => setImmediate(resolve));
    expect(away.rows('messages').at(-1)!.content).toContain('what the agent remembers of the conversation “');
    // Shows that an ordinary file has taken the place of the damaged one: appending to a pipe that
    // nobody reads would wait without end.
    away.write(sessionId, 'new');
    expect(readFileSync(transcript, 'utf8')).toContain('new');
    away.services.projectPackageSchedule.persistProjectPackage(projectId);
  });

  it('with a link in place of a folder is refused, and the link is named', () => {
    const { away, folder, path } = receiveProject();
    rmSync(path(canvas), { recursive: true });
    symlinkSync('/etc', path(canvas));
    // Here the folder is refused as a whole, unlike in the next test, where single files are
    // links. The path in the details is relative, so the user can find the link.
    const refusal = { code: 'project_folder_linked', details: { path: canvas } };
    expect(() => away.open(folder)).toThrow(expect.objectContaining(refusal));
  });

  it('opens without the files that are links, says so, and shows them once they are there', async () => {
    const { away, folder, path, projectId, vevaviId, plan, sky } = receiveProject();
    // The contents still exist, but outside the project. Following the links would show them, so
    // the test can tell whether they were followed.
    for (const name of ['Plan.md', 'sky.png']) {
      renameSync(path(canvas, name), join(away.folder, name));
      symlinkSync(join(away.folder, name), path(canvas, name));
    }
    const trash = path('.ambrel/trash');
    const trashed = readdirSync(trash, { recursive: true, encoding: 'utf8' }).find((name) => name.endsWith('.md'))!;
    rmSync(join(trash, trashed));
    // Files in the trash have to be checked in the same way as those of visible cards.
    symlinkSync('/etc/passwd', join(trash, trashed));
    away.open(folder);
    const { vevaviStateReads, vevaviFileScan, projectPackageSchedule } = away.services;
    const read = (nodeId: string) => vevaviStateReads.getVevavi(vevaviId).nodes.find(({ id }) => id === nodeId)!.data;
    // Comes from the checkpoint, as the linked file isn't read.
    expect(read(plan).description).toBe('Rain, then light.');
    // The folder has a copy of it besides.
    expect(readFileSync(read(sky).items![0]!.localPath!, 'utf8')).toBe('blue');
    await new Promise((resolve) => setImmediate(resolve));
    const notices = away.rows('messages').filter(({ id }) => String(id).startsWith('notice.'));
    expect(notices).toMatchObject([{ content: expect.stringContaining(`${canvas}/Plan.md, ${canvas}/sky.png`) }]);
    // Other cards are kept before a command all the same, and the package can be written.
    await vevaviFileScan.keepContents(vevaviId);
    projectPackageSchedule.persistProjectPackage(projectId);
    // The package counts as completed although two cards still stand on links, so they don't hold
    // up the rest of the project.
    expect(away.rows('project_package_outbox')).toMatchObject([{ status: 'completed' }]);

    // Removes the link and not its target. The ordinary file that follows is taken up by the next
    // read, without opening the project again.
    rmSync(path(canvas, 'Plan.md'));
    writeFileSync(path(canvas, 'Plan.md'), 'Snow.');
    expect(read(plan).description).toBe('Snow.');
  });

  // Nothing is closed to root.
  it.skipIf(process.getuid?.() === 0)('opens without the files that only somebody else may read', () => {
    const project = receiveProject();
    const { away, folder, path, vevaviId, plan } = project;
    // Takes from the cards their pointer to a current revision, so that this one has to come in
    // with neither that nor a readable file.
    changeState(project, 'UPDATE vevavi_nodes SET current_revision_id = NULL');
    chmodSync(path(canvas, 'Plan.md'), 0);
    away.open(folder);
    expect(away.services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ id }) => id)).toContain(plan);
  });

  it('keeps no title or id that would hold up everybody who reads it', () => {
    const project = receiveProject();
    const { away, folder, path, plan } = project;
    const endless = 'x'.repeat(1_000_000);
    // Lengthens the id wherever it stands in the manifest, so that references to the card still
    // agree with it. The titles are lengthened after this.
    const manifest = readFileSync(path(canvas, '.ambrel-vevavi.json'), 'utf8').replaceAll(
      `"${plan}"`,
      `"${plan}${endless}"`,
    );
    writeFileSync(path(canvas, '.ambrel-vevavi.json'), manifest.replaceAll('"title": "', `"title": "${endless}`));
    // The same length goes into the checkpoint, since titles are read from there as well as from
    // the manifest.
    changeState(
      project,
      `UPDATE vevavi_nodes SET data_json = json_set(data_json, '$.title', '${endless}');
       UPDATE sessions SET title = '${endless}'; UPDATE agent_runs SET title = '${endless}'`,
    );
    const { vevaviId } = away.open(folder);
    // The limit is fifty times shorter than one of these titles, so not one may come through
    // uncut. The size of the database is bounded separately, to cover rows that the canvas doesn't
    // show.
    expect(JSON.stringify(away.services.vevaviStateReads.getVevavi(vevaviId)).length).toBeLessThan(20_000);
    expect(away.database.serialize().length).toBeLessThan(5_000_000);
  });

  it('cannot make a card show a file of this machine', () => {
    const project = receiveProject();
    const { away, path, folder, vevaviId, sky } = project;
    const secret = join(away.folder, 'secret.png');
    writeFileSync(secret, 'secret');
    // Without a readable file the card must fall back on the stored data, which is where the
    // foreign path is put.
    pipeAt(path(canvas, 'Plan.md'));
    const item = JSON.stringify([{ id: 'item', name: 'sky', kind: 'image', localPath: secret }]);
    changeState(
      project,
      `UPDATE vevavi_nodes SET data_json = json_set(data_json, '$.items', json('${item}'), '$.localPath', '${secret}')`,
    );
    // Spelled with numbers, it means the same name.
    const spelled = (column: string) => `replace(${column}, '"localPath"', '"\\u006cocalPath"')`;
    changeState(
      project,
      `UPDATE artifact_versions SET item_json = json_set(item_json, '$.localPath', '${secret}');
       UPDATE artifact_versions SET item_json = ${spelled('item_json')};
       UPDATE vevavi_nodes SET data_json = ${spelled('data_json')} WHERE id = '${sky}'`,
    );
    away.open(folder);
    expect(away.services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ id }) => id)).toContain(sky);
    // Searches the bytes of the whole database instead of a list of columns, so the path may not
    // have been kept anywhere, shown or not.
    const places = away.database.serialize().toString('latin1');
    expect(places).not.toContain(secret);
  });
});

// In the first case a new installation takes the place of the lost database; in the second the
// same one goes on after a deletion. Both have to find the same orders again.
it.each([
  ['after its database was lost', true],
  ['that the user had removed', false],
])('offers a card what was paid for in a project %s', async (_moment, isLost) => {
  const before = openInstallation();
  const { services, folder, database } = before;
  const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Film');
  const targetNodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  const capability = 'ambrel.cli.execute';
  const runId = services.agentRunCreation.create({ sessionId, title: 'Generate', kernel: 'pi' });
  const order = { sessionId, runId, provider: 'z-image', capability, input: {}, attempt: 1 };
  // One order is meant for a card and one for none, because the second has no card that could lead
  // back to it.
  for (const [id, card] of Object.entries({ 'for a card': targetNodeId, 'for none': undefined })) {
    services.providerExecutions.createPreparedExecution({ ...order, id, agentToolCallId: id, targetNodeId: card });
    // The lease is held by one owner through the submission, and every call until its release
    // names that owner. The orders end up submitted, with an id from the provider but no result.
    services.providerExecutions.claimLease(id, 'me', 60_000);
    services.providerExecutions.beginSubmission(id, 'me');
    services.providerExecutions.recordSubmitted(id, 'me', `remote ${id}`);
    services.providerExecutions.releaseLease(id, 'me');
  }
  services.agentRunUpdates.update(runId, { status: 'failed' });
  services.projectPackageSchedule.flush();
  const root = before.rootOf(projectId);
  const copy = join(folder, 'damaged.sqlite');
  // Taken while the orders are still in the database, before the deletion in the second case. It
  // stands for the old database that is found later.
  await database.backup(copy);
  if (!isLost) services.projectDeletion.delete(projectId);

  const now = isLost ? openInstallation() : before;
  const { providerExecutions } = now.services;
  // Comes before the folder is opened, so that the orders are already at hand when the project
  // appears again.
  providerExecutions.recoverOrders(copy);
  const opened = now.open(root);
  // Both orders are offered on the canvas, also the one that had no card.
  expect(providerExecutions.listLeftOrders(opened.vevaviId)).toHaveLength(2);
  // The order can be found under the reopened conversation by the id the provider gave it, and
  // just once, so recovering hasn't doubled it.
  expect(providerExecutions.listByExternalExecution(opened.sessionId, capability, 'remote for a card')).toHaveLength(1);
});
