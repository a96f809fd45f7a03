/*
 * Tests the Windows mechanism alone, with a feed made of two answers in memory and an emitter in
 * place of the installer's process. check does one complete round in a fresh folder and gives back
 * how it ended, along with the parts a test needs to go on to the installation. What follows
 * depends on events that the test emits itself: 'spawn' for an installer that has started, 'error'
 * for one that was blocked. Metadata is examined before the download, the bytes after it, and the
 * file once more before the start.
 */
import { EventEmitter } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { downloadInstaller } from './download-installer.js';
import { WindowsInstallerUpdater, type WindowsInstallerUpdaterOptions } from './windows-installer-updater.js';

const feed = 'https://updates.invalid/global-prod/win32/x64';
const installer = Buffer.from('a new version');
/**
 * Agrees with the installer in size and digest. Tests spoil one field of it or the bytes, so that
 * a single rule is broken at a time.
 */
const latest = {
  schema: 'ambrel.windows-update.v1',
  version: '1.1.0',
  installerUrl: `${feed}/Ambrel-1.1.0.exe`,
  sha256: sha256Hex(installer),
  bytes: installer.length,
};

/** Answers how the check has ended. */
async function check(metadata: unknown, content: Uint8Array = installer) {
  // The subfolder does not exist yet, so the download has to create it.
  const downloadDirectory = join(temporaryFolder(), 'updates');
  const asked: string[] = [];
  // Plays the child process. It does nothing until the test emits an event on it.
  const started = Object.assign(new EventEmitter(), { unref: vi.fn() });
  const startInstaller = vi.fn(() => started);
  const quit = vi.fn();
  const updater = new WindowsInstallerUpdater({
    currentVersion: '1.0.0',
    downloadDirectory,
    installDirectory: 'C:\\Program Files\\Ambrel',
    quit,
    fetchImpl: async (url) => {
      asked.push(String(url));
      // Tells the two requests apart by their ending: metadata for '.json', the installer for the
      // rest.
      return String(url).endsWith('.json') ? Response.json(metadata) : new Response(Buffer.from(content));
    },
    startInstaller: startInstaller as unknown as NonNullable<WindowsInstallerUpdaterOptions['startInstaller']>,
  });
  updater.setFeedURL({ url: feed });
  // Each call waits for the next error, so a test can use it again after the check. An emitter
  // also throws when 'error' has no listener.
  const failure = () => new Promise<string>((resolve) => updater.once('error', ({ message }) => resolve(message)));
  // The listeners are in place before the check begins, so that no outcome can be missed.
  const outcome = Promise.race([
    failure(),
    ...['update-not-available', 'update-downloaded'].map(
      (name) => new Promise<string>((resolve) => updater.once(name, () => resolve(name))),
    ),
  ]);
  updater.checkForUpdates();
  const path = join(downloadDirectory, 'ambrel-update-1.1.0.exe');
  return { outcome: await outcome, updater, downloadDirectory, path, asked, started, startInstaller, quit, failure };
}

/**
 * Shared by three cases: another host, a query behind the file name, and an address that is not
 * absolute.
 */
const untrusted = 'Windows update installer URL is not a trusted installer location';

// Version 1.0.0 is the one installed, so it ends quietly, while the others are errors. A digest in
// capitals fails although it means the same bytes, as digests are compared as text.
test.each([
  [{ version: '1.0.0' }, 'update-not-available'],
  [{ version: 'newest' }, 'Windows update metadata version is invalid'],
  [{ schema: 'v2' }, 'Windows update metadata schema is not supported'],
  [{ installerUrl: '' }, 'Windows update installer URL is missing'],
  [{ installerUrl: 'https://elsewhere.invalid/Ambrel.exe' }, untrusted],
  [{ installerUrl: `${feed}/Ambrel.exe?from=elsewhere` }, untrusted],
  [{ installerUrl: 'Ambrel.exe' }, untrusted],
  [{ sha256: latest.sha256.toUpperCase() }, 'Windows update digest is invalid'],
  [{ bytes: 0 }, 'Windows update size is invalid'],
])('with %j in its feed nothing is downloaded', async (change, expected) => {
  const { outcome, asked } = await check({ ...latest, ...change });
  expect(outcome).toBe(expected);
  // The metadata is the one thing asked for, so the refusal came before any request for the
  // installer.
  expect(asked).toEqual([`${feed}/latest.json`]);
});

test('only bytes that were checked are kept', async () => {
  // The installer has 13 bytes. Without its first one the message reads 12/13; 13 zero bytes have
  // the right size and so get as far as the digest.
  const size = installer.length;
  for (const [content, expected] of [
    [installer.subarray(1), `Windows installer size mismatch: ${size - 1}/${size}`],
    [Buffer.alloc(size), 'Windows installer digest does not match the published release'],
  ] as const) {
    const { outcome, downloadDirectory } = await check(latest, content);
    expect(outcome).toBe(expected);
    // Reading the folder also shows that it was created; neither the installer nor its '.part'
    // file is in it.
    expect(readdirSync(downloadDirectory)).toEqual([]);
  }
});

test('an installer that the last start has left is not fetched again, unless it was changed', async () => {
  const { path } = await check(latest);
  // Makes a new response for each call, because a body can be read once.
  const fetchAgain = vi.fn(async () => new Response(installer));
  await downloadInstaller(latest, path, fetchAgain);
  // The file on disk has the published digest, so downloadInstaller returns before it asks.
  expect(fetchAgain).not.toHaveBeenCalled();
  writeFileSync(path, 'something else');
  // Now the digest differs, so the file is fetched and replaced instead of being used.
  await downloadInstaller(latest, path, fetchAgain);
  expect(readFileSync(path)).toEqual(installer);
});

test('a checked installer starts in the folder of the application, which then ends', async () => {
  const { outcome, updater, path, started, startInstaller, quit } = await check(latest);
  expect(outcome).toBe('update-downloaded');
  expect(readFileSync(path)).toEqual(installer);
  updater.quitAndInstall();
  // The file is checked again first, which takes time, so the start does not follow within
  // quitAndInstall itself.
  await expect.poll(() => startInstaller.mock.calls).toHaveLength(1);
  // The folder contains a space and is still one argument, without quotes around it.
  expect(startInstaller).toHaveBeenCalledWith(path, ['/UPDATE', '/D=C:\\Program Files\\Ambrel'], expect.anything());
  // A start that was merely asked for may still fail, so the application ends only after 'spawn'.
  expect(quit).not.toHaveBeenCalled();
  started.emit('spawn');
  await expect.poll(() => quit.mock.calls).toHaveLength(1);
});

test('an installer that was changed or is blocked leaves the application open', async () => {
  const changed = await check(latest);
  expect(existsSync(changed.path)).toBe(true);
  writeFileSync(changed.path, 'something else');
  changed.updater.quitAndInstall();
  // The listener is added after the call and still hears the error, because reading the file again
  // takes at least one turn of the event loop.
  expect(await changed.failure()).toBe('Windows installer has changed since it was downloaded');
  expect(changed.startInstaller).not.toHaveBeenCalled();
  // After the refusal no installer counts as ready any more, so a further attempt throws at once
  // instead of emitting an error.
  expect(() => changed.updater.quitAndInstall()).toThrow('No verified Windows installer is ready');

  const blocked = await check(latest);
  blocked.updater.quitAndInstall();
  await expect.poll(() => blocked.startInstaller.mock.calls).toHaveLength(1);
  // Listens before the next line, since emit calls its listeners at once.
  const failure = blocked.failure();
  blocked.started.emit('error', new Error('Blocked by the system'));
  expect(await failure).toBe('Blocked by the system');
  // The application stays open, as 'spawn' never came.
  expect(blocked.quit).not.toHaveBeenCalled();
});
