/*
 * Checks project file commits from the input to the file on disk, against a real workspace
 * database and a real folder. The helper open builds a new workspace for each test that needs one;
 * tasks are then added, run, and in the crash tests begun in a child process that gets killed
 * before run takes them up again. The remaining tests look at the plan, the limits of the input
 * and the identities that must stay stable.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { describe, expect, it, onTestFinished } from 'vitest';
import { ProjectWriteBoundary } from '../project-tools/project-write-tools.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import type { ToolEffectExecution } from '../tool-runtime/tool-effects.js';
import { toolReceiptId } from '../tool-runtime/tool-receipt.js';
import {
  createProjectFileCommitDurableTaskSpec,
  decodeProjectFileCommitDurableTaskInput,
  normalizeProjectFileCommitInput,
  type ProjectFileCommitCapability,
  projectFileCommitDurableTaskId,
} from './project-file-commit-adapter.js';
import { openProjectFileCommits } from './project-file-commit-fixture.js';

const edit = 'project.file.edit.commit';
const write = 'project.file.write.commit';

function open() {
  const { connection, path: databasePath, folder, dispose } = createWorkspaceDatabase();
  // Registered right after creation, so the workspace is disposed of even when a later step of the
  // setup or the test throws.
  onTestFinished(dispose);
  const commits = openProjectFileCommits(connection, folder);
  const { sessionId, projectId } = commits.services.workspaceCreation.createManagedProject('Project');
  // The folder comes from the same query service that the adapter asks, so file is the place where
  // a commit of notes.md must land.
  const projectRoot = commits.services.projectWorkspaceQueries.get(sessionId).folder!.path;
  const file = join(projectRoot, 'notes.md');
  return {
    ...commits,
    sessionId,
    projectId,
    projectRoot,
    file,
    // The content is empty because planning and availability depend on the capability, the session
    // and the path, not on the words to be written.
    context: (capability: string, path: string) => {
      const input = { path, content: '' };
      return { capability, specVersion: 1, sessionId, input };
    },
    /** The runtime begins the task and is killed, and a new one takes it up. */
    async killAt(phase: 'running' | 'completed', taskId: string) {
      // The child is given the database path and the folder, so it works on the same task and the
      // same files as this process.
      const process = fileURLToPath(new URL('./project-file-commit-crash-process.ts', import.meta.url));
      // An exit event carries the code and then the signal; the code is skipped because a killed
      // process has none.
      const [, signal] = await once(fork(process, [databasePath, folder, taskId, phase]), 'exit');
      // Guards the crash tests themselves: a child that ended by an ordinary exit or an error
      // would not have simulated a crash.
      expect(signal).toBe('SIGKILL');
      // The dead child cannot give back its lease, so it is made to expire here. The next run then
      // counts as attempt 2.
      commits.port.expireLeases();
    },
  };
}

describe('a commit', () => {
  it('writes the file and completes its receipt', async () => {
    const { add, run, receipts, sessionId, projectRoot } = open();
    // Looks like somebody's home folder, but is a place in the project.
    const path = 'src/home/index.ts';
    // The folders src/home do not exist yet, so this also shows that a commit creates missing
    // parents.
    const id = await add(write, sessionId, { path, content: 'hello' });
    const contentHash = '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824';
    expect(await run(id)).toEqual({ attempt: 1, status: 'completed', output: { path, byteSize: 5, contentHash } });
    expect(readFileSync(join(projectRoot, path), 'utf8')).toBe('hello');
    // The receipt id is derived from the task id and the word commit, which lets the test find the
    // receipt without being handed it.
    const event = receipts.listEvents(toolReceiptId(id, 'commit')).at(-1);
    expect(event).toMatchObject({ type: 'project-file.committed', payload: { path } });
  });

  it('of an edit is refused when the file is no longer the one that was read', async () => {
    const { add, run, sessionId, projectRoot, file } = open();
    writeFileSync(file, 'read');
    // The identity is taken while the file holds "read". Any later change by somebody else makes
    // it stale, which is what the next write to the file brings about.
    const { identity: expectedIdentity } = await new ProjectWriteBoundary({ projectRoot }).readForEdit('notes.md');
    const id = await add(edit, sessionId, { path: 'notes.md', content: 'ours', expectedIdentity });
    writeFileSync(file, 'theirs');
    expect(await run(id)).toMatchObject({
      status: 'failed',
      error: 'Project edit file changed after reading; overwrite was rejected',
    });
    expect(readFileSync(file, 'utf8')).toBe('theirs');
  });
});

describe('a commit whose process is killed', () => {
  it('before the file was written writes it once', async () => {
    const { add, run, killAt, sessionId, file } = open();
    const id = await add(write, sessionId, { path: 'notes.md', content: 'ours' });
    await killAt('running', id);
    // Proves that the kill came before the write; otherwise the second attempt would have nothing
    // left to do and the test would show little.
    expect(existsSync(file)).toBe(false);
    expect(await run(id)).toMatchObject({ attempt: 2, status: 'completed' });
    expect(readFileSync(file, 'utf8')).toBe('ours');
  });

  it('after the file was written leaves it as it is', async () => {
    const { add, run, killAt, sessionId, file } = open();
    const id = await add(write, sessionId, { path: 'notes.md', content: 'ours' });
    await killAt('completed', id);
    // The inode number tells a file left alone from one replaced by a new file with the same
    // words, which comparing the content could not.
    const written = statSync(file).ino;
    expect(await run(id)).toMatchObject({ attempt: 2, status: 'completed', output: { path: 'notes.md' } });
    expect(statSync(file).ino).toBe(written);
  });

  it('does not undo what the user has done since', async () => {
    const { add, run, killAt, sessionId, file } = open();
    // The file exists beforehand, so three states follow each other: "old", then "ours" from the
    // killed attempt, then "theirs" from the user. The second attempt must stop at the last one.
    writeFileSync(file, 'old');
    const id = await add(write, sessionId, { path: 'notes.md', content: 'ours' });
    await killAt('completed', id);
    expect(readFileSync(file, 'utf8')).toBe('ours');
    writeFileSync(file, 'theirs');
    expect(await run(id)).toMatchObject({
      status: 'failed',
      error: 'Project write target changed before commit; overwrite was rejected',
    });
    expect(readFileSync(file, 'utf8')).toBe('theirs');
  });
});

describe('the plan', () => {
  it('holds one file, whatever its path is written like', () => {
    const { adapter, context, projectRoot } = open();
    const keyOf = (path: string) => adapter.plan(context(write, path)).resourceKeys;
    // Both spellings lead to the same target: src/.. cancels out, and the absolute path points
    // into the project root. Equal keys make the two commits compete for one resource.
    expect(keyOf('src/../notes.md')).toEqual(keyOf(join(projectRoot, 'notes.md')));
    expect(keyOf('notes.md')).not.toEqual(keyOf('src/notes.md'));
    // The call is wrapped in a function because plan itself throws, so a forbidden path never gets
    // as far as an effect.
    expect(() => keyOf('../notes.md')).toThrow('External Project path is not authorized for writing');
    expect(() => keyOf('.git/config')).toThrow('Agent cannot directly write to protected Project directories');
  });

  it('binds the effect', async () => {
    const { adapter, handler, context, sessionId, projectRoot } = open();
    const { effects } = adapter.plan(context(write, 'notes.md'));
    const request = { path: 'other.md', content: 'ours' };
    // The effect was planned for notes.md while the request names other.md. The handler works out
    // the scope from the request again, finds another one and must refuse before anything is
    // written.
    const execution = { capability: write, sessionId, request, effect: effects[0] } as unknown as ToolEffectExecution;
    await expect(handler.execute(execution)).rejects.toThrow('Project file commit effect grant is invalid');
    expect(existsSync(join(projectRoot, 'other.md'))).toBe(false);
  });

  it('needs a project with a folder', () => {
    const { adapter, context, services } = open();
    const project = services.workspaceCreation.createProject('Without a folder');
    const { sessionId } = services.workspaceCreation.createVevaviRecords('Canvas', project);
    // The session with a folder comes first as the control: it shows that the refusals below are
    // due to what was changed in the context.
    expect(adapter.availability(context(write, 'a'))).toEqual({ available: true });
    const reason = 'Current Session is not bound to a Project Folder';
    expect(adapter.availability({ ...context(edit, 'a'), sessionId })).toEqual({ available: false, reason });
    // A blank session or another spec version fails the general contract check, which comes before
    // the folder lookup, so no reason is given.
    expect(adapter.availability({ ...context(edit, 'a'), sessionId: ' ' })).toEqual({ available: false });
    expect(adapter.availability({ ...context(edit, 'a'), specVersion: 2 })).toEqual({ available: false });
  });
});

describe('the input', () => {
  const identity = { dev: '1', ino: '2', size: '0', mode: '33188', mtimeNs: '3', ctimeNs: '4' };
  const file = { path: 'a.txt', content: '' };

  it('is the same however often it is read', () => {
    // Both values sit exactly on their limits. A space and 4095 letters make 4096 characters, and
    // é takes two bytes in UTF-8, so 8 × 1024 × 1024 of them make 16777216 bytes. The leading
    // space must survive, since it is part of the file name.
    const whole = { path: ` ${'a'.repeat(4095)}`, content: 'é'.repeat(8 * 1024 * 1024) };
    const input = normalizeProjectFileCommitInput(edit, { ...whole, expectedIdentity: identity });
    expect(input).toEqual({ ...whole, expectedIdentity: identity });
    const { items } = createProjectFileCommitDurableTaskSpec({ capability: edit, sessionId: 'session', input });
    // Encoding for the task store and decoding again must give back an equal input, or a resumed
    // task would commit something else than was ordered.
    expect(decodeProjectFileCommitDurableTaskInput(edit, items[0]!.input)).toEqual({ sessionId: 'session', input });
  });

  // The oversized cases go one past the limits: 4097 characters, and 16777217 bytes. An identity
  // belongs to edits alone, and its fields must be non-empty strings with no extra key, so the
  // number 0 is refused although "0" is fine.
  it.each<[ProjectFileCommitCapability, unknown, string]>([
    [write, [], 'project.file.write.commit must be an object'],
    [write, { ...file, expectedIdentity: identity }, 'does not support field expectedIdentity'],
    [write, { ...file, path: ' ' }, 'Project file commit path is invalid'],
    [write, { ...file, path: 'a'.repeat(4097) }, 'Project file commit path is invalid'],
    [write, { ...file, content: `${'é'.repeat(8 * 1024 * 1024)}a` }, 'must not exceed 16777216 bytes'],
    [edit, file, 'Project edit identity must be an object'],
    [edit, { ...file, expectedIdentity: { ...identity, size: '' } }, 'Project edit identity is invalid'],
    [edit, { ...file, expectedIdentity: { ...identity, size: 0 } }, 'Project edit identity is invalid'],
    [edit, { ...file, expectedIdentity: { ...identity, more: '1' } }, 'Project edit identity is invalid'],
  ])('of %s is refused (%#)', (capability, value, message) => {
    // A string given to toThrow matches as part of the message, so some rows state just the
    // telling piece.
    expect(() => normalizeProjectFileCommitInput(capability, value)).toThrow(message);
  });

  it('names its conversation and its call', () => {
    const spec = { capability: write, input: file } as const;
    expect(() => createProjectFileCommitDurableTaskSpec({ ...spec, sessionId: ' ' })).toThrow(
      'Project file commit sessionId cannot be empty',
    );
    expect(() => decodeProjectFileCommitDurableTaskInput(write, { options: file })).toThrow(
      'Project file commit Durable Task input is missing sessionId',
    );
    expect(() => projectFileCommitDurableTaskId(write, 'run', '')).toThrow(
      'Project file commit identity cannot be empty',
    );
    // The run and the call are the same, so the capability alone has to keep the two ids apart.
    expect(projectFileCommitDurableTaskId(write, 'run', 'call')).not.toBe(
      projectFileCommitDurableTaskId(edit, 'run', 'call'),
    );
  });
});

// These values are pinned because stored calls are found by them. A failure here means that a
// change to the contract or to the id derivation would cut existing records off.
it('keeps the identities under which calls are stored', () => {
  const { adapter } = open();
  expect(adapter.digest).toBe('0cc7862264a6670af2236350980297202022e75f5545ecad06e2f7aad145d5b1');
  expect(projectFileCommitDurableTaskId(edit, 'run', 'call')).toBe(
    'b0219db4ad8c90320e8b4950e1e75dac97718f2dff39df376d8ce92d49019eff',
  );
});
