/*
 * Exercises the transcript service and the reconciling functions against a workspace database and
 * files on disk. The tests follow a transcript from the choice of its place, through the recording
 * of its contents, to its move into the project's folder. Each test calls `setUp` for its own
 * database and folders and works through the closures it returns. The order of `create` and
 * `bindProjectFolder` matters, because the place is chosen when the record is made.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { conversationsIn } from './conversation-fixture.js';
import { reconcileProjectTranscripts } from './reconcile-project-transcripts.js';
import {
  piSessionStorageLocation,
  prepareSessionTranscript,
  reconcileSessionTranscriptFile,
  resolvePiSessionTranscript,
} from './session-storage.js';

/**
 * The project starts without a bound folder, although its directory exists on disk. A session gets
 * the scope 'project' from the start only if `bindProjectFolder` runs before `create`.
 */
function setUp() {
  const conversations = conversationsIn(createWorkspaceDatabase());
  const { folder, transcripts, sessions, creation, bindFolder } = conversations;
  const [agentDataRoot, projectRoot] = [join(folder, 'agent'), join(folder, 'project')];
  mkdirSync(join(projectRoot, '.ambrel'), { recursive: true });
  // Resolves the path from the record at each call, so the result changes once a transcript has
  // moved. Tests that need the old path keep the value that `write` returned.
  const pathOf = (sessionId: string) =>
    resolvePiSessionTranscript(transcripts, agentDataRoot, sessionId).transcriptPath;
  return {
    ...conversations,
    agentDataRoot,
    projectRoot,
    pathOf,
    create: (preferredId: string, boundNodeId?: string) =>
      creation.create({ vevaviId: 'canvas', preferredId, options: { boundNodeId } }),
    /** Writes a transcript as a run of the agent leaves it. */
    write: (sessionId: string, content: string) => {
      const path = pathOf(sessionId);
      // Creating a session does not promise a directory for its transcript, so the parent is made
      // first.
      mkdirSync(join(path, '..'), { recursive: true });
      writeFileSync(path, content);
      return path;
    },
    bindProjectFolder: () => bindFolder(projectRoot),
    reconcileFile: (sessionId: string) => reconcileSessionTranscriptFile(transcripts, agentDataRoot, sessionId),
    reconcileProject: () => reconcileProjectTranscripts({ transcripts, sessions, agentDataRoot, projectId: 'project' }),
  };
}

it('waits for nobody at a pipe that stands in the place of a transcript', () => {
  // Opening a pipe for reading normally blocks until somebody opens it for writing, so a careless
  // read would hang this test instead of failing it. The contents are recorded beforehand to show
  // that the pipe neither changes nor clears the digest and size.
  const { create, write, transcripts, reconcileFile, reconcileProject, bindProjectFolder } = setUp();
  bindProjectFolder();
  create('a');
  const path = write('a', 'words\n');
  reconcileFile('a');
  const before = transcripts.get('a');
  rmSync(path);
  execFileSync('mkfifo', [path]);
  reconcileProject();
  expect(transcripts.get('a')).toEqual(before);
});

describe('the place of a transcript', () => {
  it('is not made while the folder of the project is away', () => {
    const { create, transcripts, agentDataRoot, projectRoot, bindProjectFolder } = setUp();
    bindProjectFolder();
    create('a');
    renameSync(projectRoot, `${projectRoot} away`);
    const prepare = () => prepareSessionTranscript(transcripts, agentDataRoot, 'a');
    expect(prepare).toThrow('Project working directory is unavailable');
    // Making the transcript's directory recursively would have brought the absent project folder
    // back as an empty one, hiding that the real folder is elsewhere.
    expect(existsSync(projectRoot)).toBe(false);
    renameSync(`${projectRoot} away`, projectRoot);
    expect(existsSync(prepare().directory)).toBe(true);
  });

  it('is below the agent data while the project has no folder, else in that folder', () => {
    const { create, transcripts, agentDataRoot, projectRoot, pathOf, bindProjectFolder } = setUp();
    // Sessions 'a' and 'b' get their place before the folder is bound and keep it, while 'c' and
    // 'd/e' come after and belong to the package. The second of each pair is bound to a node,
    // which gives it another path.
    create('a');
    create('b', 'card');
    bindProjectFolder();
    create('c');
    create('d/e', 'card');
    const canvas = join(agentDataRoot, 'accounts/local/projects/project/canvases/canvas');
    const packaged = join(projectRoot, '.ambrel/sessions/canvases/canvas');
    // The id 'd/e' holds a slash and would span two directories, so its directory is named 'id-'
    // plus the digest of the id.
    expect(['a', 'b', 'c', 'd/e'].map(pathOf)).toEqual([
      join(canvas, 'sessions/a/transcript.jsonl'),
      join(canvas, 'node-sessions/card/b/transcript.jsonl'),
      join(packaged, 'sessions/c/transcript.jsonl'),
      join(packaged, `nodes/card/sessions/id-${sha256Hex('d/e')}/transcript.jsonl`),
    ]);
    // The two layouts are numbered independently: 3 below the agent data, 2 in the package. The
    // revision is 1 before any contents have been recorded.
    expect(transcripts.get('a')).toMatchObject({ accountKey: 'local', layoutVersion: 3, revision: 1 });
    expect(transcripts.get('c')).toMatchObject({ accountKey: 'project_package', layoutVersion: 2, revision: 1 });
    expect(transcripts.listStorage('other')).toEqual([]);
    expect(transcripts.listStorage().map(({ sessionId }) => sessionId)).toEqual(['a', 'b', 'c', 'd/e']);
  });

  it('is known for sessions that came without a record', () => {
    const { create, transcripts, database } = setUp();
    create('a');
    const before = transcripts.get('a');
    // The record that is made anew equals the lost one, times included, because `ensure` takes the
    // session's creation time and not the current one.
    database.exec('DELETE FROM session_transcripts');
    expect(transcripts.get('a')).toEqual(before);
    expect(() => transcripts.get('gone')).toThrow('Conversation does not exist');
  });

  it('is never that of another session', () => {
    const { create, transcripts, database, agentDataRoot } = setUp();
    create('a');
    const storage = transcripts.getStorage('a');
    // The locator still names 'a', so it cannot be used with the identity of 'b'.
    expect(() => piSessionStorageLocation(agentDataRoot, { ...storage, sessionId: 'b' })).toThrow(
      'PI Session transcript locator does not match the Session identity',
    );
    const { relativeLocator, ...identity } = storage;
    expect(() => piSessionStorageLocation(agentDataRoot, { ...identity, storageScope: 'project' })).toThrow(
      'PI Session Project transcript is missing the Project root',
    );
    // The row is altered behind the service's back, with a locator that climbs out of its folder.
    // `getStorage` derives the expected locator and refuses the difference.
    database.exec("UPDATE session_transcripts SET relative_locator = 'accounts/../../secrets'");
    expect(() => transcripts.getStorage('a')).toThrow('Conversation record does not match the current conversation');
  });
});

describe('the record of a transcript', () => {
  it('counts its contents', () => {
    const { create, write, reconcileFile, pathOf } = setUp();
    create('a');
    // A session whose transcript has not been written yet is no error: the record comes back
    // without a digest.
    expect(reconcileFile('a')).not.toHaveProperty('contentHash');
    write('a', 'one\n');
    // The first contents keep revision 1, and recording them again does not count. Only the change
    // from 4 to 8 bytes below raises it to 2.
    expect(reconcileFile('a')).toMatchObject({ revision: 1, contentHash: sha256Hex('one\n'), byteSize: 4 });
    expect(reconcileFile('a').revision).toBe(1);
    write('a', 'one\ntwo\n');
    expect(reconcileFile('a')).toMatchObject({ revision: 2, byteSize: 8 });
    expect(existsSync(pathOf('a'))).toBe(true);
  });

  it('takes nothing but the identity of a file', () => {
    const { create, pathOf, reconcileFile, transcripts } = setUp();
    create('a');
    const hash = sha256Hex('');
    // Each entry breaks one condition: an upper-case digest, a digest followed by a line break, a
    // negative size and a fractional size.
    for (const file of [
      { contentHash: hash.toUpperCase(), byteSize: 0 },
      { contentHash: `${hash}\n`, byteSize: 0 },
      { contentHash: hash, byteSize: -1 },
      { contentHash: hash, byteSize: 0.5 },
    ]) {
      expect(() => transcripts.recordFile('a', file)).toThrow('Session transcript file metadata is invalid');
    }
    // A directory in the transcript's place must be reported, not treated like a file that is
    // missing.
    mkdirSync(pathOf('a'), { recursive: true });
    expect(() => reconcileFile('a')).toThrow('PI Session a transcript is not a regular file');
  });
});

describe('before a package is written', () => {
  it('records what a crash left unrecorded', () => {
    const { create, write, bindProjectFolder, reconcileProject, transcripts } = setUp();
    bindProjectFolder();
    for (const id of ['a', 'b']) create(id);
    // The file is written but `reconcileFile` is not called, as when the process stops between the
    // two. Session 'b' has no file at all and must stay without a size.
    write('a', 'one\n');
    reconcileProject();
    expect(transcripts.get('a').byteSize).toBe(4);
    expect(transcripts.get('b')).not.toHaveProperty('byteSize');
    const { updatedAt } = transcripts.get('a');
    // Unchanged contents must not touch the record again, so the time of the first pass remains.
    reconcileProject();
    expect(transcripts.get('a').updatedAt).toBe(updatedAt);
  });

  it('moves the transcripts of a project that got its folder late', () => {
    const { create, write, bindProjectFolder, reconcileProject, transcripts, pathOf, projectRoot } = setUp();
    for (const id of ['a', 'b']) create(id);
    const original = write('a', 'one\n');
    // Without a bound folder there is nowhere to move to, so this pass leaves the file in place.
    reconcileProject();
    expect(pathOf('a')).toBe(original);

    bindProjectFolder();
    reconcileProject();
    expect(pathOf('a').startsWith(projectRoot)).toBe(true);
    expect(readFileSync(pathOf('a'), 'utf8')).toBe('one\n');
    expect(transcripts.get('a')).toMatchObject({ storageScope: 'project', layoutVersion: 2, byteSize: 4 });
    // A session without a file moves as well: its record changes scope, so that its first
    // transcript is written into the package.
    expect(transcripts.get('b').storageScope).toBe('project');
    // The old file is required to be gone only after this further pass. The pass that moves the
    // record may still be rolled back, as the next test shows, and the old file is then needed.
    reconcileProject();
    expect(existsSync(original)).toBe(false);
    expect(existsSync(pathOf('a'))).toBe(true);
  });

  it('loses no transcript when the caller’s change is rolled back', () => {
    const { create, write, bindProjectFolder, reconcileProject, pathOf, unitOfWork } = setUp();
    create('a');
    const original = write('a', 'one\n');
    bindProjectFolder();
    const change = () =>
      unitOfWork.run(() => {
        // The pass joins the caller's transaction, so the error undoes the changed record but
        // cannot undo what happened to files.
        reconcileProject();
        throw new Error('the change failed');
      });
    expect(change).toThrow('the change failed');
    expect(pathOf('a')).toBe(original);
    // The agent goes on at the old place after the rollback. The next pass must bring over these 8
    // bytes, and not settle for a copy of the earlier 4 that the failed change may have left in
    // the package.
    write('a', 'one\ntwo\n');
    reconcileProject();
    expect(readFileSync(pathOf('a'), 'utf8')).toBe('one\ntwo\n');
  });

  it('leaves a transcript where an agent is writing it', () => {
    const { create, write, bindProjectFolder, reconcileProject, pathOf, addRun, database, projectRoot } = setUp();
    create('a');
    const original = write('a', 'one\n');
    // The unfinished run holds the transcript in place; once its status is 'completed', the same
    // call moves it.
    addRun('run', 'a', 'running');
    bindProjectFolder();
    reconcileProject();
    expect(pathOf('a')).toBe(original);
    database.exec("UPDATE agent_runs SET status = 'completed'");
    reconcileProject();
    expect(pathOf('a').startsWith(projectRoot)).toBe(true);
  });
});
