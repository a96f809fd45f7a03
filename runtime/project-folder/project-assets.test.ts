/*
 * Checks the asset manifest of a project against a workspace database and real files. The setup
 * records deliveries and puts their files in place by hand. Tests then disturb files, folders or
 * the manifest and look at what a write lists, what a read accepts, and what becomes of the
 * delivery rows. A delivery is given up when its file is gone or has become a link, but not when
 * the file merely cannot be reached.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { fileContentIdentity, writeJsonAtomic } from './atomic-files.js';
import { projectAssetManifestExists, readProjectAssetManifest, writeProjectAssetManifest } from './project-assets.js';
import { createProject, noon } from './project-fixture.js';

function setUp() {
  const project = createProject(createWorkspaceDatabase());
  const { database, projectRoot, insert, write } = project;
  insert('asset_fabric_tenants', { id: 'tenant', kind: 'local', created_at: noon });
  const deliver = (id: string, content: string, shape = 'file') => {
    insert('asset_fabric_objects', { id: `asset-${id}`, tenant_id: 'tenant', shape, created_at: noon });
    // The version says 1 byte whatever the content, while the delivery row below has the true
    // length. The manifest is expected to give the latter: 3 for `red`.
    insert('asset_fabric_versions', {
      id,
      asset_id: `asset-${id}`,
      version_number: 1,
      name: `${id}.png`,
      media_kind: 'image',
      manifest_digest: sha256Hex(id),
      total_bytes: 1,
      item_count: 1,
      integrity_status: 'verified',
      created_at: noon,
    });
    insert('project_artifact_deliveries', {
      version_id: id,
      project_id: 'project',
      folder_id: 'folder',
      relative_path: `outputs/images/${id}.png`,
      content_hash: sha256Hex(content),
      total_bytes: content.length,
      status: 'completed',
      created_at: noon,
      updated_at: noon,
    });
    write(`outputs/images/${id}.png`, content);
  };
  return {
    ...project,
    deliver,
    manifestPath: join(projectRoot, '.ambrel/assets/manifest.json'),
    // A test can pass its own `identity` to make the reading of a file fail.
    writeManifest: (identity = fileContentIdentity) =>
      writeProjectAssetManifest({
        source: database,
        projectId: 'project',
        projectRoot,
        revision: 3,
        updatedAt: noon,
        identity,
      }),
    // Matches the revision 3 that writeManifest records, since a read with another checkpoint,
    // such as 4, is refused.
    readManifest: (checkpointRevision = 3) =>
      readProjectAssetManifest({ projectRoot, projectId: 'project', checkpointRevision }),
    deliveries: () =>
      database.prepare('SELECT version_id, status, relative_path FROM project_artifact_deliveries').raw().all(),
  };
}

describe('the asset manifest', () => {
  it('lists what was delivered, and is proven when it is read', () => {
    const { deliver, writeManifest, readManifest, projectRoot, write } = setUp();
    expect(projectAssetManifestExists(projectRoot)).toBe(false);
    expect(writeManifest().versions).toEqual([]);
    // Delivered in reverse, so that the order `a`, `b` below cannot come from the order of
    // insertion.
    deliver('b', 'blue');
    deliver('a', 'red');
    const manifest = writeManifest();
    expect(manifest.versions.map(({ versionId }) => versionId)).toEqual(['a', 'b']);
    expect(manifest.versions[0]).toEqual({
      versionId: 'a',
      assetId: 'asset-a',
      shape: 'file',
      name: 'a.png',
      mediaKind: 'image',
      manifestDigest: sha256Hex('a'),
      contentDigest: sha256Hex('red'),
      totalBytes: 3,
      integrityStatus: 'verified',
      replica: { relativeLocator: 'outputs/images/a.png', role: 'output' },
    });
    expect(readManifest()).toEqual(manifest);
    expect(projectAssetManifestExists(projectRoot)).toBe(true);
    expect(() => readManifest(4)).toThrow('Project Asset manifest identity or revision is invalid');

    // Four bytes like `blue`, so the size still agrees and the digest has to show the change.
    write('outputs/images/b.png', 'grey');
    expect(() => readManifest()).toThrow(
      'Project Asset replica does not match the manifest: locator="outputs/images/b.png", expectedBytes=4, actualBytes=4',
    );
  });

  it('clears away what is left of one that a crash interrupted', () => {
    const { writeManifest, manifestPath, write } = setUp();
    write('.ambrel/assets/manifest.json.tmp-0d7c4a3e-3b1a-4c11-9f57-2f6d1f9b0c55', '{');
    writeManifest();
    expect(readdirSync(dirname(manifestPath))).toEqual(['manifest.json']);
  });

  it('counts as missing where the folder holds a pipe in its place', async () => {
    const { writeManifest, manifestPath, projectRoot } = setUp();
    // The pipe offers a valid manifest, so a reader that opened it could well answer true. The
    // false below shows that the kind of file decides.
    const content = JSON.stringify(writeManifest());
    rmSync(manifestPath);
    execFileSync('mkfifo', [manifestPath]);
    // Without it, whoever reads the pipe would wait for ever.
    const writer = spawn('sh', ['-c', 'exec printf %s "$1" > "$0"', manifestPath, content], { stdio: 'ignore' });
    onTestFinished(() => void writer.kill());
    expect(projectAssetManifestExists(projectRoot)).toBe(false);
    // Started late, it would write into the new manifest.
    writer.kill();
    // Killing merely sends a signal, so the test waits until the process has ended. The exit event
    // comes in a later turn, and listening from here does not miss it.
    await once(writer, 'exit');
    writeManifest();
    expect(projectAssetManifestExists(projectRoot)).toBe(true);
  });

  it('drops files that are no longer what was delivered, and remembers where the edited ones are', () => {
    const { deliver, writeManifest, deliveries, projectRoot } = setUp();
    for (const id of ['edited', 'gone', 'kept', 'linked']) deliver(id, id);
    const path = (id: string) => join(projectRoot, `outputs/images/${id}.png`);
    rmSync(path('gone'));
    // After these four steps `linked` is a link to `moved`, which no longer exists, and `edited`
    // holds the text `linked`. That is 6 bytes, as many as `edited` had, so its size gives nothing
    // away.
    renameSync(path('linked'), path('moved'));
    symlinkSync(path('moved'), path('linked'));
    rmSync(path('edited'));
    renameSync(path('moved'), path('edited'));
    expect(writeManifest().versions.map(({ versionId }) => versionId)).toEqual(['kept']);
    // An edited file keeps its status and path although the manifest leaves it out. A missing
    // file, or a link in its place, costs the delivery both.
    expect(deliveries()).toEqual([
      ['edited', 'completed', 'outputs/images/edited.png'],
      ['gone', 'failed', null],
      ['kept', 'completed', 'outputs/images/kept.png'],
      ['linked', 'failed', null],
    ]);
  });

  it('gives no delivery up when the drive is gone, cannot be read or cannot be written', () => {
    const { deliver, writeManifest, deliveries, projectRoot, manifestPath } = setUp();
    deliver('film', 'film');
    const before = deliveries();
    // This error ends the whole write, whereas an `EACCES` for one file, in the next test, leaves
    // out just that file.
    const unreadable = vi.fn(() => {
      throw new Error('EIO: i/o error, read');
    });
    expect(() => writeManifest(unreadable)).toThrow('EIO');

    // With its file gone, `film` would be marked failed by a write that succeeds. Here the
    // manifest cannot be put in place, so the row has to stay as it was.
    rmSync(join(projectRoot, 'outputs'), { recursive: true });
    // No file can take this place. (A read-only folder would not stop a test that runs as root.)
    mkdirSync(join(manifestPath, 'occupied'), { recursive: true });
    expect(() => writeManifest()).toThrow('rename');

    renameSync(projectRoot, `${projectRoot}-unplugged`);
    expect(() => writeManifest()).toThrow('Project working directory is unavailable');
    expect(deliveries()).toEqual(before);
  });

  it('leaves out alone what is behind a link or closed to us, and lists it again later', () => {
    const { deliver, writeManifest, deliveries, projectRoot, readManifest } = setUp();
    for (const id of ['closed', 'kept']) deliver(id, id);
    const before = deliveries();
    const refusing = vi.fn((path: string) => {
      if (path.endsWith('closed.png')) throw Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' });
      return fileContentIdentity(path);
    });
    expect(writeManifest(refusing).versions.map(({ versionId }) => versionId)).toEqual(['kept']);

    const listed = writeManifest();
    // The files stay whole and can still be opened, but the way to them now leads through a link
    // to a folder beside the project.
    const outputs = join(projectRoot, 'outputs');
    renameSync(outputs, `${projectRoot} outputs`);
    symlinkSync(`${projectRoot} outputs`, outputs);
    const { projectId, checkpointRevision } = listed;
    // The manifest on disk still lists both files at this point. Without `leaveOutChanged`, a
    // replica that fails its check makes the read throw.
    const opened = readProjectAssetManifest({ projectRoot, projectId, checkpointRevision, leaveOutChanged: true });
    expect(opened.versions).toEqual([]);
    expect(writeManifest().versions).toEqual([]);
    // A link in place of the folder costs no delivery, unlike a link in place of the file itself.
    // The rows must survive, or the files could not be listed again below.
    expect(deliveries()).toEqual(before);
    // Removes the link alone, so that the real folder can take its name again.
    rmSync(outputs);
    renameSync(`${projectRoot} outputs`, outputs);
    expect(writeManifest()).toEqual(listed);
    expect(readManifest()).toEqual(listed);
  });

  it('refuses what is no file version', () => {
    const { deliver, writeManifest } = setUp();
    deliver('folder', 'folder', 'folder');
    expect(() => writeManifest()).toThrow('Project Asset manifest entry is invalid');
  });

  it('is brought to the present form when it is read', () => {
    const { deliver, writeManifest, readManifest, manifestPath, projectRoot } = setUp();
    deliver('a', 'red');
    const { versions, ...members } = writeManifest();
    const transitional = { ...members, schema: 'ambrel.project-assets.v1' };
    writeJsonAtomic(manifestPath, {
      ...transitional,
      versions: [{ ...versions[0], integrityStatus: 'unverified_legacy' }],
    });
    // The file is there, yet in its older form it counts as missing.
    expect(projectAssetManifestExists(projectRoot)).toBe(false);
    expect(readManifest().versions[0]!.integrityStatus).toBe('unverified');
    // The read above has already rewritten the file: its text is taken here before the second read
    // runs.
    expect(JSON.parse(readFileSync(manifestPath, 'utf8'))).toEqual(readManifest());

    // Has no `versions` member at all, which is read as an empty list.
    writeJsonAtomic(manifestPath, transitional);
    expect(readManifest().versions).toEqual([]);
    writeJsonAtomic(manifestPath, { ...members, versions: [versions[0], versions[0]] });
    expect(readManifest).toThrow('Project Asset manifest contains a duplicate version');
    const escaping = { ...versions[0], replica: { relativeLocator: '../a.png', role: 'output' } };
    writeJsonAtomic(manifestPath, { ...members, versions: [escaping] });
    expect(readManifest).toThrow('Project relative path is invalid');
  });
});
