/*
 * Runs the delivery of versions into a project folder against wired services, a database and real
 * files on disk. Tests call `openProject` for themselves, so the changes they make to files and
 * rows concern a project of their own. The first group turns files of the folder into artifacts,
 * the second looks up files whose delivery rows were inserted by hand, and the third records
 * versions outside the project and has them copied in. Many tests then break something, by
 * deleting, overwriting, linking or moving files, and ask again, so the order of their steps is
 * what they test.
 */
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';

/** A project with a folder and a conversation. */
function openProject() {
  const { services, database, folder } = openWiredServices();
  const { projectId, sessionId } = services.workspaceCreation.createManagedProject('Cats');
  const { id: cwdId, path: root } = services.projectWorkspaceQueries.getByProjectId(projectId).folder!;
  // Writes the same three bytes, `cat`, under whatever path it is given. `deliver` records the
  // hash and size of exactly these bytes, so the two must be changed together.
  const write = (path: string) => {
    const file = join(root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, 'cat');
    return file;
  };
  /** Delivers a version. Without a path, the delivery is still under way. */
  const deliver = (versionId: string, relativePath: string | null) =>
    insertRow(database, 'project_artifact_deliveries', {
      version_id: versionId,
      project_id: projectId,
      folder_id: cwdId,
      relative_path: relativePath,
      content_hash: sha256Hex('cat'),
      total_bytes: 3,
      status: relativePath === null ? 'pending' : 'completed',
      created_at: '',
      updated_at: '',
    });
  const deliveries = services.projectArtifactDeliveryService;
  /** What was made outside the project, listed as a version. */
  const makeVersion = (name: string, content: string): ArtifactItem => {
    // The random file name lets two versions share a name without overwriting each other. It also
    // shows that the name in the project comes from `item.name`, not from this path.
    const localPath = join(folder, `${randomUUID()}.artifact`);
    writeFileSync(localPath, content);
    // `content.length` counts characters, which equals the bytes on disk only while the contents
    // are plain ASCII.
    const item = { id: randomUUID(), name, kind: 'image' as const, localPath, size: content.length };
    const contentHash = sha256Hex(content);
    const recording = {
      sessionId,
      vevaviNodeId: 'node',
      item: { ...item, contentHash },
      metadata: { provider: 'test' },
    };
    // The recorded item carries the `assetRef` whose `versionId` the tests and `statusOf` rely on;
    // the plain `item` above has none.
    return services.artifactVersionRecording.record(recording);
  };
  // Reads the row itself, because the service's lookups return only files that are there and
  // cannot tell a pending delivery from a failed one.
  const statusOf = (item: ArtifactItem) =>
    database
      .prepare('SELECT status, relative_path AS path, error FROM project_artifact_deliveries WHERE version_id = ?')
      .get(item.assetRef!.versionId);
  const repair = () => services.repairProjectFiles(new AbortController().signal);
  const project = { services, database, deliveries, outside: folder, sessionId, cwdId, root };
  return { ...project, write, deliver, makeVersion, statusOf, repair };
}

describe('a file of the project folder as an artifact', () => {
  it('comes with what its version will be checked against', () => {
    const { deliveries, sessionId, cwdId, write } = openProject();
    const localPath = write('pictures/cat.png');
    const candidate = (input: { projectRelativePath: string; name?: string; kind?: 'file' }) =>
      deliveries.createProjectFileArtifactCandidate(sessionId, { cwdId, ...input });
    const file = { localPath, size: 3, contentHash: sha256Hex('cat') };
    // A backslash counts as a separator, so this reaches the same file as the slash path below.
    // The blank name falls back to `cat.png`, and without a given kind the result is `image`.
    const item = candidate({ projectRelativePath: 'pictures\\cat.png', name: ' ' });
    expect(item).toEqual({ id: expect.any(String), name: 'cat.png', kind: 'image', ...file });
    // A given name is trimmed and a given kind wins over the one found for the file.
    const named = candidate({ projectRelativePath: 'pictures/cat.png', name: ' My cat ', kind: 'file' });
    expect(named).toEqual({ id: expect.any(String), name: 'My cat', kind: 'file', ...file });
    expect(named.id).not.toBe(item.id);
  });

  it('may lie behind a link that stays in the project', () => {
    const { deliveries, sessionId, cwdId, root, write } = openProject();
    const localPath = write('pictures/cat.png');
    // A link to a folder is followed, and the candidate carries the path in `pictures`, not the
    // one through `linked`.
    symlinkSync(join(root, 'pictures'), join(root, 'linked'));
    const input = { cwdId, projectRelativePath: 'linked/cat.png' };
    expect(deliveries.createProjectFileArtifactCandidate(sessionId, input)).toMatchObject({ localPath });
  });

  const denormal = 'Project file must use a normalized relative path';
  it.each([
    ['', denormal],
    ['/cat.png', denormal],
    ['../cat.png', denormal],
    ['a/./cat.png', denormal],
    ['a//cat.png', denormal],
    ['cat\0.png', denormal],
    ['dog.png', 'Project file does not exist'],
    ['cat.png/dog.png', 'Project file does not exist'],
    ['pictures', 'Project file is not a regular file'],
    ['link.png', 'Project file is not a regular file'],
    ['away/secret.png', 'Project file escapes the working directory through a symbolic link'],
  ])('is refused at %j', (projectRelativePath, message) => {
    // The whole setting is built for each row, so a path is refused for its own reason and not
    // because something is absent. `cat.png/dog.png`, for example, goes through a file that does
    // exist.
    const { deliveries, sessionId, cwdId, root, outside, write } = openProject();
    write('pictures/cat.png');
    // The link leads to a regular file inside the project, so it is refused for being a link
    // itself. Only folders on the way may be links.
    symlinkSync(write('cat.png'), join(root, 'link.png'));
    writeFileSync(join(outside, 'secret.png'), 'secret');
    symlinkSync(outside, join(root, 'away'));
    const create = () => deliveries.createProjectFileArtifactCandidate(sessionId, { cwdId, projectRelativePath });
    // An `Error` makes `toThrow` compare the whole message, while a string would also match a part
    // of it.
    expect(create).toThrow(new Error(message));
  });

  it('is refused for the folder of another project, and while the drive is away', () => {
    const { services, deliveries, sessionId, cwdId, root, write } = openProject();
    write('cat.png');
    const other = services.workspaceCreation.createManagedProject('Dogs');
    const input = { cwdId, projectRelativePath: 'cat.png' };
    expect(() => deliveries.createProjectFileArtifactCandidate(other.sessionId, input)).toThrow(
      'Project file cwdId does not belong to the current Project',
    );
    // Moving the folder away stands for a drive that is not connected: the project still knows the
    // path, but nothing is there.
    renameSync(root, `${root} away`);
    expect(() => deliveries.createProjectFileArtifactCandidate(sessionId, input)).toThrow(
      'Project working directory is unavailable',
    );
  });
});

describe('the delivered file of a version', () => {
  it('is found in the project of the conversation', () => {
    const { services, deliveries, sessionId, cwdId, write, deliver } = openProject();
    for (const name of ['one', 'two']) write(`outputs/${name}.png`);
    deliver('one', 'outputs/one.png');
    // Stored with a backslash, yet expected back with a slash.
    deliver('two', 'outputs\\two.png');
    deliver('three', null);
    const one = { cwdId, projectRelativePath: 'outputs/one.png' };
    const two = { cwdId, projectRelativePath: 'outputs/two.png' };
    // Asks out of order, twice for `one`, for `three`, which is still pending, and for `four`,
    // which has no delivery. Only the two completed ones come back with a file.
    const found = deliveries.projectFilesForVersions(sessionId, ['two', 'one', 'one', 'three', 'four']);
    expect(Object.fromEntries(found)).toEqual({ one, two });
    expect(deliveries.projectFileForVersion(sessionId, 'one')).toEqual(one);
    const other = services.workspaceCreation.createManagedProject('Dogs');
    expect(deliveries.projectFileForVersion(other.sessionId, 'one')).toBeUndefined();
  });

  it.each<[string, (file: string, root: string) => void]>([
    ['deleted', (file) => rmSync(file)],
    ['changed', (file) => writeFileSync(file, 'another cat')],
    [
      'replaced by a link',
      (file) => {
        // The link leads to the very same bytes, so neither size nor content can give it away; the
        // link has to be noticed.
        renameSync(file, `${file}.old`);
        symlinkSync(`${file}.old`, file);
      },
    ],
    ['out of reach with its drive', (_file, root) => renameSync(root, `${root} away`)],
  ])('is no longer found once it is %s', (_case, change) => {
    const { deliveries, sessionId, root, write, deliver } = openProject();
    const file = write('cat.png');
    deliver('cat', 'cat.png');
    // Without this check the last expectation could pass for a file that was never found at all.
    expect(deliveries.projectFileForVersion(sessionId, 'cat')).toBeDefined();
    change(file, root);
    expect(deliveries.projectFileForVersion(sessionId, 'cat')).toBeUndefined();
  });

  it('is not looked for outside the project, and does not hide the others', () => {
    const { deliveries, sessionId, root, write, deliver } = openProject();
    // The file exists and matches the recorded hash and size, so only its place outside the root
    // can keep it from being found.
    writeFileSync(join(root, '../cat.png'), 'cat');
    write('cat.png');
    deliver('outside', '../cat.png');
    deliver('inside', 'cat.png');
    expect([...deliveries.projectFilesForVersions(sessionId, ['outside', 'inside']).keys()]).toEqual(['inside']);
  });
});

describe('a result', () => {
  it('comes into the project folder once, under its name', async () => {
    const { deliveries, sessionId, cwdId, root, makeVersion } = openProject();
    // Same name but different content: the second must get a free name, `Cat 2.png`, instead of
    // replacing the first.
    const items = [makeVersion('Cat.png', 'cat'), makeVersion('Cat.png', 'dog')];
    const delivered = await deliveries.syncGeneratedArtifactsToProject(sessionId, items);
    expect(delivered).toMatchObject([
      { relativePath: 'outputs/images/Cat.png', reused: false, role: 'output' },
      { relativePath: 'outputs/images/Cat 2.png', reused: false },
    ]);
    const versionId = items[1]!.assetRef!.versionId;
    const location = { cwdId, projectRelativePath: 'outputs/images/Cat 2.png' };
    // A version that is already delivered keeps its place. One without a delivery would go to
    // `assets/images`, as the tests further down show.
    expect(await deliveries.ensureProjectFileForVersion(sessionId, versionId)).toEqual(location);
    // Both run at once, and each must find its existing file instead of making another copy.
    const again = Promise.all(items.map((item) => deliveries.syncGeneratedArtifactsToProject(sessionId, [item])));
    expect(await again).toMatchObject([[{ reused: true }], [{ reused: true }]]);
    expect(readdirSync(join(root, 'outputs/images')).sort()).toEqual(['Cat 2.png', 'Cat.png']);
  });

  it('can be read by whoever may read the project folder, unlike our own copy', async () => {
    const { deliveries, sessionId, root, makeVersion } = openProject();
    const item = makeVersion('Cat.png', 'cat');
    chmodSync(item.localPath!, 0o600);
    await deliveries.syncGeneratedArtifactsToProject(sessionId, [item]);
    // The mask drops the execute bits, which a folder has and a file lacks. With a folder of 0o755
    // and a file of 0o644, both sides give 0o644.
    const modeOf = (path: string) => statSync(join(root, path)).mode & 0o666;
    expect(modeOf('outputs/images/Cat.png')).toBe(modeOf('outputs/images'));
  });

  it('comes after a crash before the copy was made, and not again once the user has deleted it', async () => {
    const { services, deliveries, sessionId, root, makeVersion, statusOf, repair } = openProject();
    const [deleted, planned] = [makeVersion('Deleted.png', 'cat'), makeVersion('Planned.png', 'dog')];
    await deliveries.syncGeneratedArtifactsToProject(sessionId, [deleted]);
    rmSync(join(root, 'outputs/images/Deleted.png'));
    // The package of the project no longer lists it.
    services.projectPackageSchedule.persistProjectPackage(services.projectWorkspaceQueries.get(sessionId).id);
    // The missing file has turned the completed delivery into a failed one without a path. The
    // repair below must not take it for one that still has to be copied.
    expect(statusOf(deleted)).toMatchObject({ status: 'failed', path: null });
    // Only notes the delivery as pending and copies nothing, which is the state a crash between
    // the two steps leaves behind.
    deliveries.prepareProjectArtifactDeliveries(sessionId, [planned]);
    expect(statusOf(planned)).toMatchObject({ status: 'pending' });
    // The process ended while it copied.
    writeFileSync(join(root, `outputs/images/.${planned.contentHash}.tmp`), 'd');
    await repair();
    expect(readFileSync(join(root, 'outputs/images/Planned.png'), 'utf8')).toBe('dog');
    // Neither the deleted picture has come back nor has the half-written temporary file stayed.
    expect(readdirSync(join(root, 'outputs/images'))).toEqual(['Planned.png']);
    expect(services.conversationTimeline.listText(sessionId)).toEqual([]);
  });

  it('waits until there is a place for it', async () => {
    const { deliveries, sessionId, root, outside, makeVersion, statusOf, repair } = openProject();
    const item = makeVersion('Cat.png', 'cat');
    symlinkSync(outside, join(root, 'outputs'));
    await expect(deliveries.syncGeneratedArtifactsToProject(sessionId, [item])).rejects.toThrow(
      'delivery did not complete: Cat.png：Project outputs path is not a trusted directory',
    );
    expect(statusOf(item)).toMatchObject({ status: 'failed', path: null });
    // Without `strict`, a failed delivery is left out of the result instead of making the call
    // throw.
    expect(await deliveries.syncGeneratedArtifactsToProject(sessionId, [item], { strict: false })).toEqual([]);
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    await repair();
    // The repair reports the failure as a single warning and goes on, so one blocked file does not
    // make it throw.
    expect(warn).toHaveBeenCalledOnce();
    // Removes the link only; the folder it leads to stays.
    rmSync(join(root, 'outputs'));
    renameSync(root, `${root} away`);
    // With the whole folder away this pass can copy nothing, but it must leave the delivery in a
    // state from which the next pass completes it.
    await repair();
    renameSync(`${root} away`, root);
    await repair();
    expect(statusOf(item)).toEqual({ status: 'completed', path: 'outputs/images/Cat.png', error: null });
  });

  it('is there again when its file has been synchronised to its end', async () => {
    const { deliveries, sessionId, makeVersion } = openProject();
    const item = makeVersion('Cat.png', 'cat');
    const deliver = () => deliveries.ensureProjectFileForVersion(sessionId, item.assetRef!.versionId);
    // Two of three bytes stand for a file that is still being synchronised. The refusal must not
    // be final, since the same call succeeds once the content is whole.
    writeFileSync(item.localPath!, 'ca');
    await expect(deliver()).rejects.toThrow('currently unavailable');
    writeFileSync(item.localPath!, 'cat');
    expect(await deliver()).toMatchObject({ projectRelativePath: 'assets/images/Cat.png' });
  });

  it('is copied from a file that still holds it', async () => {
    const { services, deliveries, sessionId, root, outside, makeVersion } = openProject();
    const item = makeVersion('Cat.png', 'cat');
    const { versionId } = item.assetRef!;
    // `cow` is as long as `cat`, so the size still fits and only the hash shows that the content
    // is another.
    writeFileSync(item.localPath!, 'cow');
    await expect(deliveries.ensureProjectFileForVersion(sessionId, versionId)).rejects.toThrow('currently unavailable');
    const runtimeLocator = join(outside, 'second copy');
    // Registers a second copy before its file exists. Being listed as available is not enough: the
    // next call is still refused until the bytes are there.
    services.assetFabric.recordAvailableFileReplica(sessionId, versionId, { connectorId: 'test', runtimeLocator });
    await expect(deliveries.ensureProjectFileForVersion(sessionId, versionId)).rejects.toThrow('currently unavailable');
    writeFileSync(runtimeLocator, 'cat');
    expect(await deliveries.ensureProjectFileForVersion(sessionId, versionId)).toMatchObject({
      projectRelativePath: 'assets/images/Cat.png',
    });
    expect(existsSync(join(root, 'outputs'))).toBe(false);
    // The version already lies under `assets/images`. The role is part of a delivery's identity,
    // so asking for it as an output is refused instead of moving or doubling it.
    await expect(deliveries.syncGeneratedArtifactsToProject(sessionId, [item])).rejects.toThrow('identity conflicts');
  });
});
