/*
 * Plays whole updates for Windows with the real updater and the real installer mechanism, against
 * services on this machine and files in a temporary folder. openWindowsApplication joins them, and
 * its check scripts the services' answers, starts a check and waits until the mechanism has
 * finished as well. The feed is asked twice in a full update, first for the metadata and then for
 * the installer, so the order of the scripted feed answers decides which of them goes wrong. The
 * installer is a small shell script, started as a real process.
 */
import { spawn } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Agent } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ScriptedAnswer } from '../../packages/local-services/index.js';
import { openServices } from '../../packages/local-services/testing/open-services.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { DesktopAppUpdater } from './desktop-app-updater.js';
import { releaseFeedFor } from './release-feed.js';
import { WindowsInstallerUpdater } from './windows-installer-updater.js';

const currentVersion = '0.1.24';
const channel = 'global-prod';

/** An application on Windows, whose release service and feed answer on this machine. */
async function openWindowsApplication() {
  const { services } = await openServices();
  const { apiBaseUrl, secureBaseUrl, certificateFile } = services.addresses;
  // The feed answers over a secure connection with the services' own certificate, which fetch has
  // to be told about.
  const dispatcher = new Agent({ connect: { ca: readFileSync(certificateFile) } });
  onTestFinished(() => dispatcher.destroy());
  // Has to agree with feedUrl below, or acceptRelease would refuse the release before the feed is
  // asked.
  const expectedFeedBaseUrl = `${secureBaseUrl}/desktop-updates/${channel}`;
  const feedUrl = `${expectedFeedBaseUrl}/win32/x64`;
  const folder = temporaryFolder();
  const quit = vi.fn();
  const beforeInstall = vi.fn(async () => {});
  const onInstallFailed = vi.fn();
  const updater = new DesktopAppUpdater({
    currentVersion,
    channel,
    platform: 'win32',
    arch: 'x64',
    packaged: true,
    feed: releaseFeedFor('win32')!,
    mechanism: new WindowsInstallerUpdater({
      currentVersion,
      downloadDirectory: join(folder, 'updates'),
      installDirectory: folder,
      quit,
      // Adds the certificate to the requests of the mechanism. The status request further down
      // goes without it.
      fetchImpl: (url, options) => fetch(url, { ...options, dispatcher } as RequestInit),
      startInstaller: ((path: string, values: string[], options: object) => {
        // The downloaded file is written without the right to execute, which other systems ask
        // for.
        chmodSync(path, 0o755); // Windows starts whatever is called .exe
        return spawn(path, values, options);
      }) as typeof spawn,
    }),
    statusApiUrl: `${apiBaseUrl}/v1/desktop/releases/status`,
    expectedFeedBaseUrl,
    // The HTTP status is not looked at, so an answer of 503 fails by its body.
    fetchReleaseStatus: async (url, signal) => (await fetch(url, { signal })).json(),
    onChange() {},
    onError() {},
    beforeInstall,
    onInstallFailed,
  });
  onTestFinished(() => updater.dispose());
  // Repeats the version and channel of the build and keeps the wait within its range, as
  // parseReleaseStatus demands. The updater itself does not compare versions; that falls to the
  // mechanism with the feed's metadata.
  const data = {
    status: 'available',
    currentVersion,
    channel,
    checkAfterSeconds: 3_600,
    feedUrl,
    latestVersion: '99.0.0',
    minimumSupportedVersion: '0.1.0',
    downloadUrl: 'https://ambrel.invalid/download/Ambrel.exe',
  };
  return {
    updater,
    folder,
    feedUrl,
    quit,
    beforeInstall,
    onInstallFailed,
    /** Resolves when the user can do something again. */
    async check(...answers: ScriptedAnswer[]) {
      // The good status answer comes last. A test that scripts a faulty one puts it in front, and
      // since a check asks the service once, the good one then stays unused.
      await services.script(...answers, { service: 'release-status', body: { success: true, data } });
      await updater.checkNow();
      // checkNow settles when the mechanism has been asked, not when it is done, so 'checking' and
      // 'downloading' have to be waited out.
      await expect.poll(() => updater.snapshot().state).toMatch(/^(?:idle|ready|error)$/);
      // Removes answers left over from this check, which the next one would otherwise receive.
      await services.reset();
      return updater.snapshot();
    },
  };
}

/**
 * Lets the feed give its normal answer. In front of a faulty one it stands for the metadata, so
 * that the fault strikes the installer.
 */
const usual = { service: 'update-feed' } as const;

test('whatever goes wrong on the way, nothing unchecked is kept and the next check brings the update', async () => {
  const { updater, folder, check, beforeInstall } = await openWindowsApplication();
  // The code tells how far the update came: before the metadata is accepted it is 'check_failed',
  // and from the start of the download 'download_failed'.
  const faults: [failureCode: string, ...ScriptedAnswer[]][] = [
    ['check_failed', { service: 'release-status', status: 503, body: 'Busy' }],
    ['check_failed', { service: 'release-status', fault: 'disconnect' }],
    ['check_failed', { service: 'update-feed', status: 404 }],
    ['check_failed', { service: 'update-feed', body: '{"schema":', fault: 'disconnect' }],
    ['download_failed', usual, { service: 'update-feed', status: 500 }],
    ['download_failed', usual, { service: 'update-feed', body: 'This stands for an installer.', fault: 'disconnect' }],
    ['download_failed', usual, { service: 'update-feed', body: 'This stands for another installer.' }],
  ];
  // One updater goes through all the faults, which also shows that an error leaves the way open
  // for the next check.
  for (const [failureCode, ...answers] of faults) {
    expect(await check(...answers), JSON.stringify(answers)).toMatchObject({ state: 'error', failureCode });
    // The folder is first made when a download begins, so after the early faults it may not exist.
    const kept = existsSync(join(folder, 'updates')) ? readdirSync(join(folder, 'updates')) : [];
    // Not even a '.part' file may remain: the bytes are held in memory until size and digest are
    // right.
    expect(kept).toEqual([]);
  }
  expect(await check()).toMatchObject({ state: 'ready', availableVersion: '99.0.0', required: false });
  // The file has been renamed, so nothing but the finished installer is there.
  expect(readdirSync(join(folder, 'updates'))).toEqual(['ambrel-update-99.0.0.exe']);
  expect(beforeInstall).not.toHaveBeenCalled();
  expect(updater.downloadUrl()).toBe('https://ambrel.invalid/download/Ambrel.exe');
});

test('a feed that falls silent in the middle of the installer is given up', async () => {
  // Just these two are fake, so the network and the processes go on in real time. It has to happen
  // before the updater sets its first timer.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { updater, check } = await openWindowsApplication();
  // Not awaited yet: the check cannot end until the clock is moved on below.
  const checked = check(usual, { service: 'update-feed', body: 'This stands for an installer.', fault: 'hang' });
  await expect.poll(() => updater.snapshot().state).toBe('downloading');
  await expect
    .poll(async () => {
      // Each look moves the clock on by ten seconds, so the limit of 60 seconds of silence is
      // passed after a few looks. A chunk that still arrives starts it again.
      await vi.advanceTimersByTimeAsync(10_000);
      return updater.snapshot();
    })
    .toMatchObject({ state: 'error', failureCode: 'download_failed' });
  // Lets the first check reset the services before the second one scripts them.
  await checked;
  expect(await check()).toMatchObject({ state: 'ready' });
});

// The first line names the program that runs the script. One that does not exist makes the start
// fail in the system itself, after spawn has returned.
test.each([
  ['#!/bin/sh', true],
  ['#!/there/is/no/such/program', false],
])('an installer that begins with %s starts: %s; otherwise the application comes back', async (start, starts) => {
  const { updater, folder, feedUrl, check, ...called } = await openWindowsApplication();
  // Writes the arguments it was started with to a file, so the test can read them afterwards.
  const installer = `${start}\necho "$@" > '${folder}/installed'\n`;
  // Replaces the feed's usual metadata, with a version above 0.1.24 and the digest of this script.
  // The length counts characters, which equals bytes as long as script and folder name are ASCII.
  const latest = {
    schema: 'ambrel.windows-update.v1',
    version: '1.0.0',
    installerUrl: `${feedUrl}/Ambrel.exe`,
    sha256: sha256Hex(Buffer.from(installer)),
    bytes: installer.length,
  };
  await check({ service: 'update-feed', body: latest }, { service: 'update-feed', body: installer });
  // True in both cases: it says that the start was handed over, and a failure follows as an event.
  expect(await updater.install()).toBe(true);
  const { quit, onInstallFailed, beforeInstall } = called;
  // Exactly one of the two happens: the application ends, or it gets its runtime back.
  await expect
    .poll(() => [quit, onInstallFailed].map(({ mock }) => mock.calls.length))
    .toEqual(starts ? [1, 0] : [0, 1]);
  // The runtime is given up before the start is tried, so this holds for the failing installer
  // too.
  expect(beforeInstall).toHaveBeenCalledOnce();
  expect(updater.snapshot().state).toBe(starts ? 'ready' : 'error');
  const installed = join(folder, 'installed');
  // The script is a process of its own and may write later than 'spawn' is reported, so its file
  // is waited for. echo adds the line break.
  if (starts)
    await expect.poll(() => existsSync(installed) && readFileSync(installed, 'utf8')).toBe(`/UPDATE /D=${folder}\n`);
});
