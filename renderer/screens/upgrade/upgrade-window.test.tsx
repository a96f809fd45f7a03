// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { AppUpdateSnapshot, DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { DesktopUpgradeWindowRoot } from './desktop-upgrade-window-root.js';
import { upgradeCopy } from './upgrade-copy.js';

/**
 * The base that most rows below spread and then give another state. Taken as it stands, it adds no
 * update button, not even to data that are too new.
 */
const disabled: AppUpdateSnapshot = { state: 'disabled', currentVersion: '1.3.0' };
/**
 * There is nothing to try again here, so the buttons that tell one row from the next come from the
 * app update and from canRestoreBackup.
 */
const tooNew: DesktopUpgradeSnapshot = { phase: 'failed', failureCode: 'data_too_new', canRetry: false };
/**
 * Sets the three flags for retrying, restoring and opening the backups, so all three buttons are
 * expected at once. The tests below recognise this failure by the words “Ambrel cannot start right
 * now”.
 */
const runtimeFailed: DesktopUpgradeSnapshot = {
  phase: 'failed',
  failureCode: 'runtime_start_failed',
  canRetry: true,
  canRestoreBackup: true,
  canOpenBackupDirectory: true,
};

// One test switches to fake timers. Putting the real ones back here, and not at its end, also
// works when an expectation in it throws.
afterEach(() => void vi.useRealTimers());

/**
 * The window is drawn on the given bridge, so an answer for its first reads must be set before
 * this is called. `buttons` and `text` are functions because the page changes after each push, and
 * a list taken once would be stale.
 */
async function openWindow(bridge = new FakeAmbrelDesktop()) {
  const { container, unmount } = renderPage(<DesktopUpgradeWindowRoot />, { bridge });
  // Lets the promises of the first reads settle inside `act`, so that their state updates are
  // drawn before a test looks.
  await act(async () => {});
  const buttons = () => [...container.querySelectorAll('button')];
  return { ...pageUser(container), bridge, buttons, text: () => container.textContent, unmount };
}

// Each row holds an upgrade, an app update and the buttons expected for the pair, from label to
// the bridge method that a press must call. The order of the keys counts, since the labels are
// compared as a list from first to last.
test.each<[DesktopUpgradeSnapshot, AppUpdateSnapshot, Record<string, string>]>([
  [{ phase: 'migrating', canRetry: false }, disabled, {}],
  [{ phase: 'failed', failureCode: 'backup_failed', canRetry: true }, disabled, { 'Try again': 'retryDesktopUpgrade' }],
  [
    runtimeFailed,
    disabled,
    {
      'Try again': 'retryDesktopUpgrade',
      'Restore the backup': 'restoreDesktopUpgradeBackup',
      'Open backups': 'openDesktopUpgradeBackupDirectory',
    },
  ],
  [
    { ...runtimeFailed, canOpenBackupDirectory: false, startsAnew: true },
    disabled,
    { 'Try again': 'retryDesktopUpgrade', 'Start anew': 'restoreDesktopUpgradeBackup' },
  ],
  [tooNew, disabled, {}],
  [tooNew, { ...disabled, state: 'idle' }, { 'Check for updates': 'checkForAppUpdate' }],
  [
    { phase: 'failed', failureCode: 'migration_failed', failureReason: 'Unknown status: paused', canRetry: true },
    disabled,
    { 'Try again': 'retryDesktopUpgrade' },
  ],
  [tooNew, { ...disabled, state: 'error' }, { 'Check for updates': 'checkForAppUpdate' }],
  [tooNew, { ...disabled, state: 'ready' }, { 'Restart to update': 'installAppUpdate' }],
  [
    tooNew,
    { ...disabled, state: 'error', downloadUrl: '…' },
    { 'Download manually': 'openAppUpdateDownload', 'Check for updates': 'checkForAppUpdate' },
  ],
  // An upgrade that went too far can be undone as well.
  [{ ...tooNew, canRestoreBackup: true }, disabled, { 'Restore the backup': 'restoreDesktopUpgradeBackup' }],
])('%o with %o offers %o', async (upgrade, update, offered) => {
  const { bridge, buttons, press, text } = await openWindow();
  // The fake does not keep these two snapshots for later reads, so they have to be pushed once the
  // window is open and listening.
  act(() => {
    bridge.pushUpgrade(upgrade);
    bridge.pushAppUpdate(update);
  });
  // Expected after each failure, whatever its code, and behind the buttons of the row. While
  // migrating nothing is offered, so the list must be empty.
  const always =
    upgrade.phase === 'failed' ? { 'View logs': 'openDesktopUpgradeLogs', 'Quit Ambrel': 'quitDesktopUpgrade' } : {};
  const all = Object.entries({ ...offered, ...always });
  expect(text()).toContain(upgrade.failureReason ?? '');
  const names = all.map(([name]) => name);
  // Added to the labels but not to `all`, so the loop below does not press it and expects no
  // bridge method of it.
  if (upgrade.phase === 'failed') names.push('Report this problem'); // opens a dialog of its own
  expect(buttons().map(({ textContent }) => textContent)).toEqual(names);
  // Looks at the last recorded call, so a button that called something else after its own method
  // would fail here too.
  for (const [name, method] of all) {
    await press(name);
    expect(bridge.calls.at(-1)?.method).toBe(method);
  }
});

test('an update on its way disables its button', async () => {
  const { bridge, buttons } = await openWindow();
  act(() => bridge.pushUpgrade(tooNew));
  // Both states are pushed to the same window, one after the other. The update button stands
  // first, ahead of the logs and quit buttons, hence index 0.
  for (const state of ['checking', 'downloading'] as const) {
    act(() => bridge.pushAppUpdate({ ...disabled, state }));
    expect(buttons()[0]?.disabled).toBe(true);
  }
});

test('no late, failed or missing answer takes the ways out away', async () => {
  vi.useFakeTimers();
  const bridge = new FakeAmbrelDesktop();
  // A placeholder until the window reads for the first time. The promise below then puts its own
  // `resolve` here, and the test decides when that read is answered.
  let answerFirstRead = (_snapshot: DesktopUpgradeSnapshot) => {};
  bridge.answer('getDesktopUpgradeSnapshot', () => new Promise((resolve) => (answerFirstRead = resolve)));
  bridge.answer('getAppInfo', () => new Promise(() => {}));
  const first = await openWindow(bridge);
  expect(first.text()).toContain('Checking the local data…');
  act(() => bridge.pushUpgrade(runtimeFailed));
  // The read is answered after the push. The older “preparing” must be dropped, or it would hide
  // the buttons of the failure.
  await act(async () => answerFirstRead({ phase: 'preparing', canRetry: false }));
  expect(first.text()).toContain('Ambrel cannot start right now');
  first.unmount();

  let reads = 0;
  bridge.answer('getDesktopUpgradeSnapshot', async () => {
    // The first read of the second window fails and the next one succeeds, with no push to help.
    reads += 1;
    if (reads === 1) throw new Error('not ready');
    return runtimeFailed;
  });
  const second = await openWindow(bridge);
  // useHostSnapshot repeats a failed read after 500 ms, so one second covers the first repeat. The
  // async form also lets the promises between timers settle.
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(second.text()).toContain('Ambrel cannot start right now');
});

test('says when a way out has failed, and does not take it twice at once', async () => {
  const { bridge, button, press, text } = await openWindow();
  let fail = (_reason: Error) => {};
  // Stays pending until `fail` is called, which leaves time to see the button disabled while the
  // restore is under way.
  const restored = new Promise<void>((_, reject) => {
    fail = reject;
  });
  bridge.answer('restoreDesktopUpgradeBackup', () => restored);
  act(() => bridge.pushUpgrade(runtimeFailed));
  await press('Restore the backup');
  expect(button('Restore the backup')).toHaveProperty('disabled', true);
  await act(async () => fail(new Error('No space left on the disk')));
  expect(text()).toContain('That did not work, and your data are as they were.');
  expect(button('Restore the backup')).toHaveProperty('disabled', false);
  // The failure is also logged, and that call comes after the one that tried to restore.
  expect(bridge.calls.at(-1)?.method).toBe('reportClientLog');
});

test('says where data lie that cannot be read, and how old their backup is', async () => {
  // Noon in UTC falls on March 5 in time zones from UTC−12 up to, but not including, UTC+12, so
  // the expected date does not hang on most machines' settings.
  const upgrade = {
    phase: 'failed',
    failureCode: 'data_unavailable',
    canRetry: true,
    dataFolder: '/data/state',
    canRestoreBackup: true,
    backupMadeAt: '2026-03-05T12:00:00.000Z',
  } as const;
  const { bridge, text } = await openWindow();
  act(() => bridge.pushUpgrade(upgrade));
  expect(text()).toContain('The data are in /data/state. Nothing there was deleted.');
  expect(text()).toContain('The last backup was made on Mar 5, 2026');
});

// The last row has neither an update nor a version yet, and must read like a check under way. The
// two error rows differ only in downloadUrl, which decides between a failed update and a failed
// check.
test.each<[AppUpdateSnapshot | undefined, string | undefined, string]>([
  [{ ...disabled, state: 'checking' }, '1.3.0', 'Looking for a version that can read this data…'],
  [{ ...disabled, state: 'downloading', availableVersion: '2.4.0' }, '1.3.0', 'Preparing Ambrel 2.4.0.'],
  [{ ...disabled, state: 'ready' }, '1.3.0', 'Ambrel update is ready.'],
  [{ ...disabled, state: 'error', downloadUrl: '…' }, '1.3.0', 'The automatic update did not finish.'],
  [{ ...disabled, state: 'error' }, '1.3.0', 'Updates cannot be checked right now.'],
  [{ ...disabled, state: 'idle' }, '1.3.0', 'Version 1.3.0 cannot read this data.'],
  [undefined, undefined, 'Looking for a version that can read this data…'],
])('for data that are too new, %o of version %s reads “%s”', (update, currentVersion, text) => {
  // Calls the copy directly, without a window, as only the words for the update matter here.
  expect(upgradeCopy('en-US', tooNew, { update, currentVersion }).update).toContain(text);
});
