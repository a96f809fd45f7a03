/*
 * Runs the updater against a fake update mechanism, a scripted release service and a fake clock,
 * so that neither network nor installer takes part. openUpdater hands a test what it steers by:
 * service.answer decides what the next check hears, and mechanism.emit plays the events of the
 * platform. The test then looks at the snapshot, the collected error messages and the install
 * callbacks. A check has to accept a release first if later events are to show its notes and
 * download address.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UpdateMechanism } from '../../packages/desktop-shell/index.js';
import { createDesktopAppUpdater, type DesktopUpdaterSettings } from './create-desktop-app-updater.js';

class FakeMechanism extends EventEmitter implements UpdateMechanism {
  setFeedURL = vi.fn();
  checkForUpdates = vi.fn();
  quitAndInstall = vi.fn();
}

/**
 * Has to equal what acceptRelease puts together: the expected base address without its closing
 * slash, then platform and arch. The comparison is exact.
 */
const feedUrl = 'https://updates.invalid/global-prod/darwin/arm64';
/**
 * 900 seconds is the shortest wait that parseReleaseStatus accepts; a failing case below goes one
 * under it.
 */
const upToDate = { status: 'up_to_date', currentVersion: '1.0.0', channel: 'global-prod', checkAfterSeconds: 900 };
const newer = {
  ...upToDate,
  status: 'required',
  feedUrl,
  latestVersion: '1.1.0',
  minimumSupportedVersion: '1.0.0',
  downloadUrl: 'https://ambrel.invalid/Ambrel.DMG',
  releaseNotes: 'Faster',
};

// The updater waits on timers from ten seconds up to hours, so the clock has to be fake before an
// updater is opened.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openUpdater(changes: Partial<DesktopUpdaterSettings> = {}) {
  const mechanism = new FakeMechanism();
  const errors: string[] = [];
  // The answer is read when the request comes, so a test can change it between two checks. It is
  // typed unknown to let malformed answers through.
  const service = { answer: upToDate as unknown, asked: [] as string[] };
  const beforeInstall = vi.fn(async () => {});
  const onInstallFailed = vi.fn();
  const updater = createDesktopAppUpdater({
    platformUpdates: mechanism,
    statusApiUrl: 'https://api.invalid/v1/desktop/releases/status',
    expectedFeedBaseUrl: 'https://updates.invalid/global-prod/',
    channel: 'global-prod',
    currentVersion: '1.0.0',
    platform: 'darwin',
    arch: 'arm64',
    packaged: true,
    downloadDirectory: '',
    hostExecutablePath: '',
    quit() {},
    installerFetch: fetch,
    async fetchReleaseStatus(url) {
      service.asked.push(url);
      return { success: true, data: service.answer };
    },
    onChange() {},
    onError: (error) => void errors.push((error as Error).message),
    beforeInstall,
    onInstallFailed,
    ...changes,
  });
  // Narrows the type for the lines below, and gives the last test a message to expect on a
  // platform without an updater.
  if (!updater) throw new Error('There is no updater');
  // Runs even when an expectation fails. A second dispose returns at once, so a test may also
  // dispose the updater itself.
  onTestFinished(() => updater.dispose());
  return { updater, mechanism, service, errors, beforeInstall, onInstallFailed };
}

test('a newer version is offered, made ready, and installed once the user asks, after the runtime has finished', async () => {
  const { updater, mechanism, service, beforeInstall } = openUpdater();
  service.answer = newer;
  const offered = { availableVersion: '1.1.0', required: true, downloadUrl: 'https://ambrel.invalid/Ambrel.DMG' };
  // The mechanism has not emitted anything yet: checkNow settles in 'checking', with the offer
  // already in the snapshot.
  expect(await updater.checkNow()).toEqual({ state: 'checking', currentVersion: '1.0.0', ...offered });
  expect(service.asked).toEqual([
    'https://api.invalid/v1/desktop/releases/status?currentVersion=1.0.0&channel=global-prod&platform=darwin&arch=arm64',
  ]);
  expect(mechanism.setFeedURL).toHaveBeenCalledWith({ url: `${feedUrl}/RELEASES.json`, serverType: 'json' });
  // Knowing of a release is not enough; install wants the state 'ready'.
  expect(await updater.install()).toBe(false);

  // The event carries no name or notes, so version and 'Faster' have to come from the release that
  // the service announced.
  mechanism.emit('update-available', {});
  expect(updater.snapshot()).toMatchObject({ state: 'downloading', userMessage: 'Faster', ...offered });
  // Far beyond the 60 seconds that the mechanism has for its first answer. That limit ended with
  // 'update-available', so a slow download is not taken for a failure.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  mechanism.emit('update-downloaded', { releaseName: '1.1.0' });
  // In 'ready' a check gives back the snapshot as it is, without a new round that would lose the
  // finished download.
  expect(await updater.checkNow()).toMatchObject({ state: 'ready', ...offered });
  expect(beforeInstall).not.toHaveBeenCalled();
  // The first call marks the installation as begun before it waits for beforeInstall, so the
  // second finds the mark and gets false.
  expect(await Promise.all([updater.install(), updater.install()])).toEqual([true, false]);
  expect(mechanism.quitAndInstall).toHaveBeenCalledTimes(1);
  expect(beforeInstall).toHaveBeenCalledTimes(1);
});

test.each([
  [{ success: false }, 'Desktop release API rejected request'],
  [[], 'Desktop release API response invalid'],
  [{ ...upToDate, checkAfterSeconds: 899 }, 'Desktop release status contract invalid'],
  [{ ...upToDate, checkAfterSeconds: 3600.5 }, 'Desktop release status contract invalid'],
  [{ ...upToDate, channel: 'cn-prod' }, 'Desktop release status contract invalid'],
  [{ ...newer, feedUrl: `${feedUrl}/` }, 'Desktop release feed does not match packaged channel'],
  [{ ...newer, latestVersion: '1.1' }, 'Desktop release version invalid'],
  [{ ...newer, downloadUrl: undefined }, 'Desktop release download URL missing'],
  [{ ...newer, downloadUrl: 'https://ambrel.invalid/Ambrel.exe' }, 'Desktop release download URL invalid'],
  [{ ...newer, downloadUrl: 'http://ambrel.invalid/Ambrel.dmg' }, 'Desktop release download URL invalid'],
])('the answer %j offers nothing, and the user can check again', async (answer, message) => {
  // An array or an object with 'success' replaces the complete response. The other cases are put
  // into the data of a successful one by openUpdater.
  const isWhole = Array.isArray(answer) || 'success' in answer;
  const { updater, errors, service } = openUpdater(isWhole ? { fetchReleaseStatus: async () => answer } : {});
  service.answer = answer;
  expect(await updater.checkNow()).toMatchObject({ state: 'error', failureCode: 'check_failed' });
  // Exactly one message: a failed check is reported once.
  expect(errors).toEqual([message]);
  service.answer = upToDate;
  // The state 'error' does not block a new check. Whole responses are left out because their fetch
  // always gives the same answer, whatever service.answer holds.
  if (!isWhole) expect(await updater.checkNow()).toMatchObject({ state: 'idle' });
});

test('a service or mechanism that never answers ends the check, and a broken download can be tried by hand', async () => {
  // This promise never settles and ignores its signal, so the check can end only through the
  // updater's own limit.
  const silent = openUpdater({ fetchReleaseStatus: () => new Promise(() => {}) });
  const check = silent.updater.checkNow();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await check).toMatchObject({ state: 'error', failureCode: 'check_failed' });
  expect(silent.errors).toEqual(['Desktop release API timeout']);

  const { updater, mechanism, service } = openUpdater();
  service.answer = newer;
  await updater.checkNow();
  // The service has answered but the fake mechanism stays silent, which uses up its limit of one
  // minute.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(updater.snapshot()).toMatchObject({ state: 'error', failureCode: 'check_failed' });
  await updater.checkNow();
  // Emitted without a release, which the updater has to bear. It moves the state to 'downloading',
  // and that turns the next error into 'download_failed' instead of 'check_failed'.
  mechanism.emit('update-available');
  mechanism.emit('error', new Error('Broken'));
  expect(updater.snapshot()).toMatchObject({ state: 'error', failureCode: 'download_failed' });
  // The address outlives the failure, so that the user can still download by hand. Its path keeps
  // the capitals it was published with.
  expect(updater.downloadUrl()).toBe('https://ambrel.invalid/Ambrel.dmg'.replace('.dmg', '.DMG'));
  service.answer = upToDate;
  // Compared in full, so that a leftover offer, message or failure code would show.
  expect(await updater.checkNow()).toEqual({ state: 'idle', currentVersion: '1.0.0', checkedAt: expect.any(String) });
});

test('the application comes back when the installer does not start', async () => {
  const { updater, mechanism, onInstallFailed } = openUpdater();
  // No check came before: the event alone makes the updater ready.
  mechanism.emit('update-downloaded', { releaseName: '1.1.0' });
  await updater.install();
  expect(onInstallFailed).not.toHaveBeenCalled();
  // quitAndInstall returned normally, so the failure arrives later as an event, while the
  // installation still counts as begun.
  mechanism.emit('error', new Error('Blocked'));
  expect(onInstallFailed).toHaveBeenCalledTimes(1);
});

test('looks by itself after half a minute, and again when the service says so, until the end', async () => {
  const { updater, service, mechanism } = openUpdater();
  updater.startAutomaticChecks();
  // The second call must not start a second series of checks.
  updater.startAutomaticChecks();
  await vi.advanceTimersByTimeAsync(29_000);
  expect(service.asked).toHaveLength(0);
  // The first check falls between 30 and 60 seconds, so after 29 seconds there is none and after
  // 60 there is one.
  await vi.advanceTimersByTimeAsync(31_000);
  expect(service.asked).toHaveLength(1);
  // The service asked for 15 minutes and up to 30 are added at random, so the second check comes
  // within 45 minutes of the first. A third may fit in as well.
  await vi.advanceTimersByTimeAsync(45 * 60_000);
  expect(service.asked.length).toBeGreaterThanOrEqual(2);
  updater.dispose();
  const asked = service.asked.length;
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  expect(service.asked).toHaveLength(asked);
  // Each listener that the constructor added has to be gone, or the mechanism would keep a
  // disposed updater alive.
  expect(mechanism.eventNames()).toEqual([]);
});

test('builds that cannot be updated promise nothing', async () => {
  const { updater, service } = openUpdater({ packaged: false });
  expect(updater.snapshot()).toEqual({ state: 'disabled', currentVersion: '1.0.0' });
  // Even without a service to ask, a check by hand ends in 'idle' with a time, so the user sees
  // that it took place.
  expect(await updater.checkNow()).toMatchObject({ state: 'idle', checkedAt: expect.any(String) });
  expect(service.asked).toEqual([]);
  expect(() => openUpdater({ platform: 'linux' })).toThrow('There is no updater');
});
