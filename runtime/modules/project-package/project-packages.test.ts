/*
 * Checks how packages get into the folders of projects, with a store of wired services, its
 * database and real files. A new store is opened before each test, along with one project whose id
 * and folder the tests share. A test changes rows or files, starts persist, reconcile or the run
 * of the start, and then compares two sides: the row of the project in project_package_outbox, and
 * what readPackage finds in the folder. The attempts in that row tell a package that was written
 * again from one that was left alone.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { readPortableProjectManifest, readPortableVevaviManifest } from '../../project-folder/portable-manifests.js';
import { readPortableProjectState } from '../../project-folder/project-state-reader.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import {
  prepareSessionTranscript,
  reconcileSessionTranscriptFile,
  resolvePiSessionTranscript,
} from '../conversation/session-storage.js';

let store: ReturnType<typeof openWiredServices>;
let projectId: string;
let projectRoot: string;
beforeEach(() => {
  store = openWiredServices();
  ({ projectId, projectRoot } = addProject('Cats'));
});

/**
 * The inner names hide the shared variables, so these change only where a caller assigns the
 * result to them.
 */
function addProject(name: string) {
  const { projectId, vevaviId } = store.services.workspaceCreation.createManagedProject(name);
  return { projectId, vevaviId, projectRoot: store.services.workspaceCatalog.getProjectRoot(projectId)! };
}

/**
 * Looked up on each call, because every test has a store of its own.
 */
const packages = () => store.services.projectPackageProjections;
/**
 * Changes the row past all services, so that the package falls behind through the database itself
 * and no write is requested.
 */
const rename = (name: string) =>
  store.database.prepare('UPDATE projects SET name = ? WHERE id = ?').run(name, projectId);
/**
 * Pending and projected are equal once a package has all changes. The row must exist: a test that
 * deletes it cannot ask for it here.
 */
const entry = (id = projectId) =>
  store.database
    .prepare<[string], { status: string; pending: number; projected: number; attempts: number; error: string | null }>(
      `SELECT status, pending_revision AS pending, projected_revision AS projected, attempts, error
       FROM project_package_outbox WHERE project_id = ?`,
    )
    .get(id)!;

/**
 * Reads from the shared projectRoot, so a test that looks at another project has to point that
 * variable at it first. Throws when the folder has no manifest of the current schema.
 */
function readPackage() {
  const manifest = readPortableProjectManifest(projectRoot);
  if (manifest?.schema !== 'ambrel.project.v2') throw new Error('The folder has no package');
  return { ...manifest, state: readPortableProjectState(projectRoot, manifest) };
}

/** A file that was put into the folder for an asset. */
function addDelivery(path: string, content: string) {
  // Only records the delivery; the file itself is left to the test. The length counts characters,
  // which equals the bytes as long as the content is plain ASCII.
  const { database, services } = store;
  const [session] = services.conversationSessionQueries.snapshot().sessions;
  const { versionId } = services.assetFabric.ingestAsset(session!.id, {
    ingestKey: path,
    name: 'Cat',
    kind: 'image',
    shape: 'file',
    totalBytes: 1,
    integrityStatus: 'verified',
  });
  // The SELECT has no condition and gives a row for each bound folder, so this fits a store in
  // which one project has a folder.
  database
    .prepare(
      `INSERT INTO project_artifact_deliveries (version_id, project_id, folder_id, relative_path, content_hash,
         total_bytes, status, created_at, updated_at)
       SELECT ?, project_id, id, ?, ?, ?, 'completed', '', '' FROM project_folder_bindings`,
    )
    .run(versionId, path, sha256Hex(content), content.length);
}

describe('the package of a project', () => {
  it('gives all changes since the last one the same revision', () => {
    const { projected } = entry();
    // Nothing has changed yet, so this writing keeps the revision.
    packages().persist(projectId);
    expect(entry()).toMatchObject({ status: 'completed', projected });
    // If the last package had revision 1, these three changes together make 2, not 4.
    for (const name of ['A', 'B', 'C']) rename(name);
    packages().persist(projectId);
    expect(entry()).toMatchObject({ status: 'completed', projected: projected + 1, pending: projected + 1 });
    expect(readPackage()).toMatchObject({ name: 'C', package: { checkpointRevision: projected + 1 } });
  });

  it('stays whole when a new one fails, which has the same revision once it succeeds', () => {
    const { projected } = entry();
    const before = readPackage();
    // Fails after the checkpoint was written: no path may leave the project.
    addDelivery('../cat.png', 'cat');
    rename('Dogs');
    expect(() => packages().persist(projectId)).toThrow('Project relative path is invalid');
    expect(entry()).toMatchObject({ status: 'failed', error: 'Project relative path is invalid', projected });
    expect(readPackage()).toEqual(before);

    // With the bad path gone, the next try succeeds. It still gets projected + 1, because the
    // failed one has used up no revision.
    store.database.exec('DELETE FROM project_artifact_deliveries');
    packages().persist(projectId);
    expect(entry()).toMatchObject({ status: 'completed', error: null, projected: projected + 1 });
    expect(readPackage().name).toBe('Dogs');
  });

  it('lists every canvas with its folder, also one that had none', () => {
    const { database } = store;
    // Put in directly, so this canvas has never had a folder. The list begins with the oldest, and
    // the empty created_at sorts before any real time.
    database
      .prepare(
        `INSERT INTO canvases (id, project_id, title, archived_at, created_at, updated_at)
         VALUES ('old', ?, 'Old', '2030-01-01', '', '')`,
      )
      .run(projectId);
    rmSync(join(projectRoot, 'Vevavies/Untitled canvas/.ambrel-vevavi.json'));
    packages().persist(projectId);
    expect(readPackage().canvases).toMatchObject([
      { id: 'old', title: 'Old', directory: 'Vevavies/Old', archivedAt: '2030-01-01' },
      { title: 'Untitled canvas', directory: 'Vevavies/Untitled canvas' },
    ]);
  });

  it('has the transcripts as they are, wherever an agent wrote them and however its run ended', () => {
    const { services, folder } = store;
    const agentDataRoot = join(folder, 'agent');
    const lateId = services.workspaceCreation.createProject('Late');
    const { sessionId } = services.workspaceCreation.createVevavi('First', lateId);
    // Finds the place anew for each text, because the project has no folder at the first write and
    // has one at the second.
    const write = (text: string) => {
      const place = resolvePiSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
      mkdirSync(place.directory, { recursive: true });
      appendFileSync(place.transcriptPath, text);
    };
    write('one');
    reconcileSessionTranscriptFile(services.sessionTranscripts, agentDataRoot, sessionId);
    // Lets readPackage look into this project instead of the one from beforeEach.
    projectRoot = join(folder, 'Late');
    mkdirSync(projectRoot);
    services.workspaceCatalogLifecycle.bindProjectFolder(lateId, { path: projectRoot, name: 'Late' });
    packages().persist(lateId);
    expect(readPackage().state.transcripts).toMatchObject([{ byte_size: 3, content_hash: sha256Hex('one') }]);
    // A crash: nobody records what was written last.
    write('two');
    // The size grows from 3 to 6 bytes although only the first write was recorded, so persist has
    // to look at the file itself.
    packages().persist(lateId);
    expect(readPackage().state.transcripts).toMatchObject([{ byte_size: 6, content_hash: sha256Hex('onetwo') }]);
  });

  it('tells nobody where the folder lay', () => {
    const { services, folder } = store;
    const { id: sessionId } = services.conversationSessionQueries.snapshot().sessions[0]!;
    const { transcriptPath } = prepareSessionTranscript(services.sessionTranscripts, join(folder, 'agent'), sessionId);
    const header = { type: 'session', id: 'a', parentId: null, timestamp: '', format: 'pi-jsonl-v1' };
    const message = `${JSON.stringify({ type: 'message', message: 'In /home/zoë' })}\n`;
    // The folder holds quotes and a letter of two bytes, so its length in the file differs from
    // its length as a string. The message names a path too, which has to stay.
    writeFileSync(transcriptPath, `${JSON.stringify({ ...header, cwd: '/home/zoë "z"/Cats' })}\n${message}`);
    reconcileSessionTranscriptFile(services.sessionTranscripts, join(folder, 'agent'), sessionId);
    // Taken before the package is written. The same size is expected afterwards though cwd is
    // gone, so its room must be filled within the line, before the closing brace, with something
    // that JSON.parse skips.
    const { size } = statSync(transcriptPath);

    packages().persist(projectId);
    const text = readFileSync(transcriptPath, 'utf8');
    expect(JSON.parse(text.split('\n')[0]!)).toEqual(header);
    expect(text.endsWith(`}\n${message}`)).toBe(true);
    expect(readPackage().state.transcripts).toMatchObject([{ byte_size: size, content_hash: sha256Hex(text) }]);
  });

  it('tells nobody the tokens that tools have printed, once the task has ended', () => {
    const { services, folder } = store;
    const agentDataRoot = join(folder, 'agent');
    const { id: sessionId } = services.conversationSessionQueries.snapshot().sessions[0]!;
    const { transcriptPath } = prepareSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
    // The letters of two bytes around the token would reveal a mix-up of bytes and characters,
    // since the stars would then land in the wrong place.
    const line = (token: string) => `${JSON.stringify({ type: 'message', text: `Zoë:\n${token}\nÜber` })}\n`;
    const token = `sk-${'a1'.repeat(20)}`;
    writeFileSync(transcriptPath, line('first') + line(token));
    const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
    // The run has not ended, so the token has to survive this package.
    packages().persist(projectId);
    expect(readFileSync(transcriptPath, 'utf8')).toContain(token);

    services.agentRunUpdates.update(runId, { status: 'completed' });
    // Appended after the end of the run. The next package must replace the 43 characters of the
    // token by as many stars and leave both neighbouring lines as they are.
    writeFileSync(transcriptPath, line('last'), { flag: 'a' });
    packages().persist(projectId);
    const text = readFileSync(transcriptPath, 'utf8');
    expect(text).toBe(line('first') + line('*'.repeat(token.length)) + line('last'));
    expect(readPackage().state.transcripts).toMatchObject([{ content_hash: sha256Hex(text) }]);
  });

  it('takes the place of whatever stands there, also of a pipe that nobody writes to', () => {
    const path = join(store.folder, 'From elsewhere');
    mkdirSync(join(path, '.ambrel/assets'), { recursive: true });
    const pipes = ['.ambrel/project-state.sqlite', '.ambrel/assets/manifest.json'].map((name) => join(path, name));
    // Opening a pipe for reading blocks until somebody writes to it, so code that opened these
    // would hang the test instead of failing it.
    for (const pipe of pipes) execFileSync('mkfifo', [pipe]);
    store.services.workspaceCreation.createProjectWithFolder('Elsewhere', { path, name: 'Elsewhere' });
    expect(pipes.map((pipe) => statSync(pipe).isFile())).toEqual([true, true]);
  });

  it('is nothing for a project without folder, and is not made in place of one that is away', () => {
    const { workspaceCreation } = store.services;
    const plainId = workspaceCreation.createProject('Plain');
    // Returns without an error and without counting an attempt.
    packages().persist(plainId);
    expect(entry(plainId)).toMatchObject({ status: 'pending', attempts: 0 });

    renameSync(projectRoot, `${projectRoot} away`);
    expect(() => packages().persist(projectId)).toThrow('Project working directory is unavailable');
    // A folder that is away is no failure here, even with failOnError, whereas persist for that
    // one project throws. Neither may create the folder again.
    packages().reconcile({ failOnError: true });
    expect(existsSync(projectRoot)).toBe(false);
  });

  it('comes into the empty folder of an earlier release, but into none where a drive was mounted', () => {
    const old = addProject('Old');
    // Without its row, the project looks like one that has never had a package.
    store.database.prepare('DELETE FROM project_package_outbox WHERE project_id = ?').run(old.projectId);
    // Both folders are now equally empty, so only the row in the database can tell the two
    // projects apart.
    for (const root of [projectRoot, old.projectRoot]) {
      rmSync(root, { recursive: true });
      mkdirSync(root);
    }
    packages().beginUnwrittenFolders();
    // A package is on record for this project, so its empty folder counts as unavailable and has
    // to stay empty.
    expect(() => packages().persist(projectId)).toThrow('Project working directory is unavailable');
    expect(readdirSync(projectRoot)).toEqual([]);
    packages().persist(old.projectId);
    expect(existsSync(join(old.projectRoot, '.ambrel/project.json'))).toBe(true);
  });
});

describe('reconciling', () => {
  const change = (file: string, content: string) => writeFileSync(join(projectRoot, '.ambrel', file), content);

  // The damages are functions because projectId and projectRoot have no values yet when this table
  // is built.
  it.each<[string, () => void]>([
    ['is behind', () => rename('Dogs')],
    ['failed', () => packages().recordFailure(projectId, new Error('Disk full'))],
    ['lacks its asset manifest', () => rmSync(join(projectRoot, '.ambrel/assets/manifest.json'))],
    ['has that of an older build', () => change('assets/manifest.json', '{"schema":"ambrel.project-assets.v1"}')],
    ['lacks its manifest', () => rmSync(join(projectRoot, '.ambrel/project.json'))],
    ['has a damaged one', () => change('project.json', '{')],
    [
      'has one of an older build',
      () =>
        change('project.json', JSON.stringify({ schema: 'ambrel.project.v1', id: projectId, name: 'a', canvases: [] })),
    ],
  ])('writes a package that %s', (_, damage) => {
    const { attempts } = entry();
    damage();
    packages().reconcile();
    expect(entry()).toMatchObject({ status: 'completed', attempts: attempts + 1 });
    expect(readPackage().id).toBe(projectId);
    // The second run must find nothing to do; another writing would make it attempts + 2.
    packages().reconcile();
    expect(entry()).toMatchObject({ attempts: attempts + 1 });
  });

  it('goes on after a failure, and tells of it as it is asked to', () => {
    const [second, third] = [addProject('Second'), addProject('Third')];
    // With a link to the root directory in place of the sessions, these two packages cannot be
    // written, while the third can.
    for (const root of [projectRoot, second.projectRoot]) {
      rmSync(join(root, '.ambrel/sessions'), { recursive: true });
      symlinkSync('/', join(root, '.ambrel/sessions'));
    }
    // Has no condition, so the packages of all three projects fall behind at once.
    store.database.exec("UPDATE projects SET name = 'Changed'");
    packages().reconcile();
    expect([projectId, second.projectId, third.projectId].map((id) => entry(id).status)).toEqual([
      ...['failed', 'failed', 'completed'],
    ]);
    const onFailure = vi.fn();
    // The error comes only after all were tried and names both projects; onFailure has heard of
    // each by then.
    expect(() => packages().reconcile({ onFailure, failOnError: true })).toThrow(
      `Project Package projection migration failed: ${projectId}, ${second.projectId}`,
    );
    expect(onFailure.mock.calls.map(([failure]) => failure.projectId)).toEqual([projectId, second.projectId]);
  });

  it('keeps long reasons short', () => {
    // Of the 5,000 characters, the row keeps 2,000.
    packages().recordFailure(projectId, new Error('x'.repeat(5_000)));
    expect(entry().error).toHaveLength(2_000);
  });
});

describe('the start', () => {
  // Sets the time of the file a second ahead, so that the change shows even right after a writing
  // and with equal length, as with "dog" for "cat". utimesSync counts in seconds, hence the
  // division.
  const damageLater = (file: string, content: string) => {
    const path = join(projectRoot, '.ambrel', file);
    writeFileSync(path, content);
    const later = Date.now() / 1000 + 1;
    utimesSync(path, later, later);
  };
  const run = (onFailure?: () => void) => store.services.workspaceProjectionReconciliation.run({ onFailure });
  const manifestPath = (root = projectRoot) => join(root, 'Vevavies/Untitled canvas/.ambrel-vevavi.json');

  it('writes the folders of all canvases again, and goes on when one is bad', () => {
    const good = addProject('Good');
    const manifest = readFileSync(manifestPath(good.projectRoot), 'utf8');
    writeFileSync(manifestPath(good.projectRoot), 'damaged');
    const away = addProject('Away');
    renameSync(away.projectRoot, `${away.projectRoot} now`);
    rmSync(manifestPath());
    // A directory under the name of the manifest makes reading or writing it as a file fail with
    // EISDIR, until it is removed below.
    mkdirSync(manifestPath());

    const onFailure = vi.fn();
    run(onFailure);
    // Only the blocked manifest is reported: the damaged one is simply replaced, and the folder
    // that is away is passed over.
    expect(onFailure.mock.calls).toEqual([[{ projectId, error: expect.any(Error) }]]);
    expect(readFileSync(manifestPath(good.projectRoot), 'utf8')).toBe(manifest);
    expect(existsSync(away.projectRoot)).toBe(false);
    // Without a listener, the same failure is thrown.
    expect(() => run()).toThrow('EISDIR');

    // No package goes out with a canvas that is not up to date.
    expect(entry().status).toBe('failed');
    rename('Dogs');
    expect(() => packages().persist(projectId)).toThrow('EISDIR');
    rmSync(manifestPath(), { recursive: true });
    packages().persist(projectId);
    expect(readPackage().name).toBe('Dogs');
  });

  it('writes only the canvases of projects that have changed since, and packages never without them', () => {
    const { services } = store;
    const write = vi.spyOn(services.vevaviWorkspacePersistence, 'persistVevaviManifest');
    const { vevaviId } = addProject('Dogs');
    // The spy still calls the real method, so making the project may have left calls that must not
    // count.
    write.mockClear();
    run();
    expect(write).not.toHaveBeenCalled();

    const data = { title: 'Note' };
    const nodeId = services.vevaviNodeCreations.addNode({ sessionOrVevaviId: vevaviId, kind: 'artifact', data });
    services.projectPackageSchedule.flush();
    // The canvas of the other project has not changed, so its manifest is not written.
    expect(write.mock.calls).toEqual([[vevaviId]]);
    const { projectRoot, directory } = services.vevaviWorkspacePersistence.get(vevaviId)!;
    expect(readPortableVevaviManifest(projectRoot, directory).nodes).toMatchObject([{ id: nodeId }]);
    store.database.exec(`UPDATE vevavi_nodes SET x = 5`);
    run();
    // Counted on from the flush: one call there and one in this run.
    expect(write).toHaveBeenCalledTimes(2);
  });

  // Each damage is done to a package that was whole. For the other installation the folder stays
  // as it is, and the row is set to a revision that the package does not carry.
  it.each<[string, () => void]>([
    ['lacks its checkpoint', () => rmSync(join(projectRoot, '.ambrel/project-state.sqlite'))],
    ['has a damaged one', () => damageLater('project-state.sqlite', 'damaged')],
    ['names no files any more', () => damageLater('assets/manifest.json', '{"versions":[]}')],
    [
      'was written by another installation',
      () => store.database.exec('UPDATE project_package_outbox SET projected_revision = 9'),
    ],
    ['lost a delivered file', () => rmSync(join(projectRoot, 'outputs/images/cat.png'))],
    ['another delivered file of the same length', () => damageLater('../outputs/images/cat.png', 'dog')],
  ])('leaves whole packages alone, and writes one that %s', (_, damage) => {
    // File and record have to agree in length and hash, or the first run would already find
    // something to write.
    mkdirSync(join(projectRoot, 'outputs/images'), { recursive: true });
    writeFileSync(join(projectRoot, 'outputs/images/cat.png'), 'cat');
    addDelivery('outputs/images/cat.png', 'cat');
    packages().persist(projectId);
    const { attempts } = entry();
    run();
    expect(entry()).toMatchObject({ attempts });
    damage();
    run();
    expect(entry()).toMatchObject({ status: 'completed', attempts: attempts + 1 });
    // Needs no expectation, as it throws when the folder has no package that can be read.
    readPackage();
  });
});
