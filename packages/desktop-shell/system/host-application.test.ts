/*
 * Checks how an application built by `shellFixture` deals with the system around it: single
 * instances, notes on starts, desktop entry, quitting, and the user's folders and languages. The
 * tests use real files, sockets and processes in temporary folders, and steer the code through
 * environment variables. These are read at the time of the call, so a test may stub them after it
 * has built the shell; the hook below resets them.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { shellFixture } from '../testing/shell-fixture.js';
import { temporaryFolder } from '../testing/temporary-folder.js';
import { noteStart } from './crash-dump-notes.js';

afterEach(() => vi.unstubAllEnvs());

it('lets one instance run for each data folder, and tells it of the others', async () => {
  const folder = temporaryFolder();
  const first = shellFixture(folder);
  const second = shellFixture(temporaryFolder());
  const onSecond = vi.fn();
  expect(await first.shell.application.acquireSingleInstance(onSecond)).toBe(true);
  expect(await second.shell.application.acquireSingleInstance(vi.fn())).toBe(true); // another folder
  const late = shellFixture(folder).shell.application;
  expect(await late.acquireSingleInstance(vi.fn())).toBe(false);
  await vi.waitFor(() => expect(onSecond).toHaveBeenCalledOnce());
});

// The second value says how long the other process stays busy, in milliseconds; with 0 it is dead
// before the new starts begin.
it.runIf(process.platform === 'linux').each([
  ['was killed', 0],
  ['ends, and answers nobody any more', 1_000],
])('lets one instance take the place of another that %s', async (_how, endsAfterMs) => {
  const folder = temporaryFolder();
  vi.stubEnv('TMPDIR', temporaryFolder());
  await shellFixture(folder).shell.application.acquireSingleInstance(vi.fn());
  // This first start only serves to learn the socket's file name, which is the same for the same
  // data folder under another `TMPDIR`.
  const [socket = ''] = readdirSync(shellFixture(folder).shell.application.userFolder('temporary'));

  vi.stubEnv('TMPDIR', temporaryFolder());
  const { application } = shellFixture(folder).shell;
  const path = join(application.userFolder('temporary'), socket);
  // The busy loop keeps the process from answering connections, and SIGKILL leaves it no chance to
  // remove its socket file. `writeSync` gets the word out before the loop blocks everything else.
  const ends = `require('net').createServer().listen(${JSON.stringify(path)}, () => {
    require('fs').writeSync(1, 'listening');
    for (const end = Date.now() + ${endsAfterMs}; Date.now() < end; );
    process.kill(process.pid, 'SIGKILL');
  })`;
  const other = spawn(process.execPath, ['-e', ends]);
  await once(endsAfterMs ? other.stdout : other, endsAfterMs ? 'data' : 'exit');
  expect(lstatSync(path).isSocket()).toBe(true);
  // Three starts compete for the abandoned socket and exactly one may win. Which one is open,
  // hence the sorting, which puts `false` before `true`.
  const starts = [1, 2, 3].map(() => shellFixture(folder).shell.application.acquireSingleInstance(vi.fn()));
  expect((await Promise.all(starts)).sort()).toEqual([false, false, true]);
});

it('says beside the crash dumps which start they belong to, and keeps the list short', () => {
  const folder = join(temporaryFolder(), 'dumps');
  // The starts 0 to 101 are two more than the list keeps, so 0 and 1 drop out and 101 comes last.
  for (let start = 0; start < 102; start += 1) noteStart(folder, { session: String(start) });
  const starts = readFileSync(join(folder, 'starts.jsonl'), 'utf8').trim().split('\n');
  expect(starts).toHaveLength(100);
  expect(JSON.parse(starts.at(-1)!)).toEqual({ startedAt: expect.any(String), session: '101' });
});

it.runIf(process.platform === 'linux')('tells the desktop the icon of its windows', () => {
  const folder = temporaryFolder();
  vi.stubEnv('XDG_DATA_HOME', folder);
  // A headless application writes no desktop entry.
  const { application } = shellFixture(temporaryFolder(), { headless: false }).shell;
  application.setDockIcon('/opt/tea/icon.png', ['/usr/bin/node', '/opt/tea house/start.mjs']);
  const entry = readFileSync(join(folder, 'applications', 'shell-test.desktop'), 'utf8');
  expect(entry).toContain('\nIcon=/opt/tea/icon.png\nStartupWMClass=shell-test\n');
  expect(entry).toContain('\nExec="/usr/bin/node" "/opt/tea house/start.mjs"\nNoDisplay=false\n');
});

it('asks every listener before it quits', async () => {
  const { application } = shellFixture(temporaryFolder()).shell;
  // The real `exit` would end the test run.
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  const drained = vi.fn(() => true);
  const release = application.onBeforeQuit(() => false);
  application.onBeforeQuit(drained);
  application.quit();
  // The listener before it has already refused, yet this one must be asked too.
  expect(drained).toHaveBeenCalledOnce();
  release();
  application.quit();
  // `exit` waits for `close` first, so the call comes later. A single `[0]` also proves that the
  // refused quit ended nothing.
  await vi.waitFor(() => expect(exit.mock.calls).toEqual([[0]]));
  exit.mockRestore();
});

it.runIf(process.platform === 'linux')("knows the user's folders and languages", () => {
  const folder = temporaryFolder();
  const { shell } = shellFixture(folder);
  mkdirSync(join(folder, 'config'));
  writeFileSync(join(folder, 'config', 'user-dirs.dirs'), '# chosen\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n');
  vi.stubEnv('HOME', folder);
  vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'));
  expect(shell.application.userFolder('documents')).toBe(join(folder, 'Dokumente'));
  // The file names no folder for downloads, so the default below the home folder holds.
  expect(shell.application.userFolder('downloads')).toBe(join(folder, 'Downloads'));

  vi.stubEnv('LANGUAGE', 'fr:zh_TW');
  // Empty values count as unset; without these stubs the settings of the machine could get into
  // the result.
  vi.stubEnv('LC_ALL', '');
  vi.stubEnv('LC_MESSAGES', '');
  vi.stubEnv('LANG', 'de_AT.UTF-8');
  expect(shell.application.systemLanguages()).toEqual(['fr', 'zh-TW', 'de-AT']);
});

it.runIf(process.platform === 'linux')('keeps its temporary files from other users, who share the folder', () => {
  const folder = temporaryFolder();
  const { application } = shellFixture(folder).shell;
  vi.stubEnv('TMPDIR', folder);
  const own = application.userFolder('temporary');
  // The mask strips the file type from the mode and leaves the permissions.
  expect(statSync(own).mode & 0o777).toBe(0o700);
  expect(application.userFolder('temporary')).toBe(own);

  // Somebody who was there first, with a folder that they can still change or with a link to one.
  const refusal = `Other users have access to ${own}. Remove it, or set TMPDIR to a folder of your own`;
  chmodSync(own, 0o777);
  expect(() => application.userFolder('temporary')).toThrow(refusal);
  rmSync(own, { recursive: true });
  // The link leads to a folder of the test's own and is refused all the same.
  symlinkSync(folder, own);
  expect(() => application.userFolder('temporary')).toThrow(refusal);
});
