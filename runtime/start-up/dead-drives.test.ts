/*
 * Tries out start-up and requests while the drive under a project's folder stays silent. The two
 * outer tests work with whole runtimes: openWithDrive leaves closed data behind, and its next
 * starts a runtime on that same data, as often as the test asks. The test between them calls
 * watchForDeadDrives directly and observes its callbacks as mocks. Mounts go through mounted,
 * which skips the test where mounting is not permitted and otherwise ends the mount with the test.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished, type TestContext, vi } from 'vitest';
import { mountDeadDrive, mountDrive } from '../../platform/dead-drive-fixture.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { openDataRoot, type startRuntime } from './runtime-process-fixture.js';
import { watchForDeadDrives } from './watch-for-dead-drives.js';

type Runtime = ReturnType<typeof startRuntime>;

const note = (runtime: Runtime, sessionId: string, title: string) =>
  runtime.send({ type: 'vevavi.node.create', sessionId, kind: 'instruction', title, description: title });

const open = (runtime: Runtime, sessionId: string) => runtime.send({ type: 'session.setActive', sessionId });

/** The titles of the cards on the canvas in front. */
const titles = async (runtime: Runtime) => (await runtime.snapshot()).activeVevavi?.nodes.map(({ data }) => data.title);

type Mount = (folder: string) => (() => void) | undefined;

function mounted({ skip }: TestContext, mount: Mount, folder: string): () => void {
  const end = mount(folder);
  if (!end) return skip('only root may mount');
  // A test may also call end itself, as when a drive comes back, so end has to bear a second call.
  onTestFinished(end);
  return end;
}

/** Closed data with two projects, of which that in front lies on a drive of its own and has a text. */
async function openWithDrive() {
  const { folder, start } = openDataRoot();
  const drive = join(folder, 'drive');
  const path = join(drive, 'Dogs');
  mkdirSync(path, { recursive: true });
  const first = start();
  await first.ready;
  const { sessionId: cats = '' } = await first.send({ type: 'project.create', name: 'Cats' });
  const { sessionId: dogs = '' } = await first.send({
    type: 'project.create',
    name: 'Dogs',
    folder: { path, name: 'Dogs' },
  });
  await note(first, dogs, 'Before');
  first.post({ kind: 'runtime.control.shutdown' });
  // The process must have ended before next is used: until then it holds the lock of the
  // workspace, and another start would have to wait for it.
  await first.exit;
  const next = async () => {
    const runtime = start();
    await runtime.ready;
    return runtime;
  };
  return { drive, path, cats, dogs, next };
}

it('opens although the drive of the project in front never answers, and has it back when it does', async (test) => {
  const { drive, cats, dogs, next } = await openWithDrive();
  // The real folder is moved aside with its content, and the silent drive is mounted on an empty
  // one at the same path.
  renameSync(drive, `${drive} away`);
  mkdirSync(drive);
  const end = mounted(test, mountDeadDrive, drive);
  const runtime = await next();
  expect((await runtime.snapshot()).projects.map(({ name }) => name)).toEqual(expect.arrayContaining(['Cats', 'Dogs']));
  expect(await titles(runtime)).toEqual(['Before']);
  await open(runtime, cats);
  await note(runtime, cats, 'Meanwhile');
  runtime.told();

  // The mount ends before the rename, as until then the path leads to the silent drive and not to
  // the empty folder beneath.
  end();
  renameSync(`${drive} away/Dogs`, join(drive, 'Dogs'));
  await vi.waitFor(() => expect(runtime.told()).toContain('snapshot.changed'), 10_000);
  await open(runtime, dogs);
  await note(runtime, dogs, 'After');
  expect(await titles(runtime)).toEqual(['Before', 'After']);
}, 60_000);

it('waits some seconds at most for a drive that has gone away, and finds its folders again when it answers', async (test) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const drive = temporaryFolder();
  mounted(test, mountDrive, drive);
  const folders = ['Dogs', 'Birds'].map((name) => join(drive, name));
  for (const folder of folders) mkdirSync(folder);
  const [tellHost, onSilent, onReturn] = [vi.fn(), vi.fn(), vi.fn()];
  // The path of this test file serves as that of the database: it lies outside the mounted drive,
  // so both folders are on another drive than the database.
  const databasePath = fileURLToPath(import.meta.url);
  const watch = watchForDeadDrives({ databasePath, listFolders: () => folders, tellHost, onSilent, onReturn });
  onTestFinished(watch.end);
  expect(folders.map((folder) => existsSync(folder))).toEqual([true, true]);
  // An answer counts until the turn ends.
  await nextTurn();

  const end = mounted(test, mountDeadDrive, drive);
  expect(folders.map((folder) => existsSync(folder))).toEqual([false, false]);
  // Two folders are silent, yet one call tells of both.
  await vi.waitFor(() => expect(onSilent).toHaveBeenCalledOnce());
  end();
  // Three paths come back, the drive itself and its two folders, in whatever order. Sorted, the
  // drive comes first as the beginning of the others, then Birds, then Dogs.
  await vi.waitFor(() => expect(onReturn.mock.calls.flat().sort()).toEqual([drive, ...folders.toSorted()]), 10_000);
  expect(folders.map((folder) => existsSync(folder))).toEqual([true, true]);
}, 60_000);

it('ends when it is in the middle of a look as the drive goes away, so that the next one can work on', async (test) => {
  const { drive, path, cats, dogs, next } = await openWithDrive();
  const runtime = await next();
  await open(runtime, dogs);
  // Nobody was asked about it: so far the folder lay on the drive of the database.
  mounted(test, mountDeadDrive, drive);
  // Not awaited, since the runtime is expected to end instead of answering.
  void note(runtime, dogs, 'Lost');
  expect(await runtime.exit).toMatchObject({ errors: expect.stringContaining(`does not answer: ${path}`) });

  // The drive is still silent here, as its mount lasts until the test is over.
  const another = await next();
  await open(another, cats);
  await note(another, cats, 'Kept');
  expect(await titles(another)).toEqual(['Kept']);
}, 90_000);
