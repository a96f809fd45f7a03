/*
 * Drives the lifecycle channels as a page would, with collaborators that only note what they were
 * asked to do. `open` registers the channels for one upgrade snapshot and returns the page with a
 * shared list of steps, so a test can check which actions ran and in which order. The tests cover
 * the answers without an updater, the actions of the upgrade window, and the checks on logs,
 * telemetry and bug reports.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { BugFeedbackInput, DesktopUpgradeSnapshot } from '../../shared/contracts/desktop.js';
import { registerDesktopLifecycleIpc } from './register-desktop-lifecycle-ipc.js';
import { connectPage } from './testing/connected-page.js';

/**
 * The default snapshot offers no action, which suits tests that are not about the offers.
 */
function open(upgrade: DesktopUpgradeSnapshot = { phase: 'starting', canRetry: false }) {
  const page = connectPage();
  /** What the host does, in that order. */
  const steps: string[] = [];
  // `void` hides the new length that `push` returns. In `openPath` above all this matters, since
  // the handler takes any truthy answer for a failure.
  const step = (name: string) => () => void steps.push(name);
  const writeRendererLog = vi.fn();
  const trackTelemetry = vi.fn();
  registerDesktopLifecycleIpc({
    ...page.access,
    application: { version: '1.2.3', relaunch: step('relaunch'), exit: (code) => void steps.push(`exit ${code}`) },
    system: { openPath: async (path) => void steps.push(`open ${path}`), openUrl: async () => {} },
    distribution: { productName: 'Ambrel', market: 'cn', defaultLocale: 'zh-CN' },
    logsRoot: join(temporaryFolder(), 'logs'),
    writeRendererLog,
    trackTelemetry,
    getUpgradeSnapshot: () => upgrade,
    // Without an updater, the update channels must answer from their fallbacks.
    getUpdater: () => undefined,
    restoreBackup: async () => step('restore')(),
    openBackupDirectory: async () => step('backups')(),
    drainRuntime: async (reason) => void steps.push(`drain for ${reason}`),
    killRuntime: step('kill'),
    // Echoes the description as the report's id, so that a test sees the text that arrived.
    submitBugFeedback: async ({ description }) => ({ reportId: description }),
  });
  return { ...page, steps, writeRendererLog, trackTelemetry };
}

test('tells which application this is, and that it cannot update itself', async () => {
  const { desktop } = open();
  expect(await desktop.getAppInfo()).toEqual({
    productName: 'Ambrel',
    version: '1.2.3',
    market: 'cn',
    locale: 'zh-CN',
  });
  // The two fallbacks differ: the snapshot says `disabled`, while a check answers `idle` with the
  // time it was made.
  expect(await desktop.getAppUpdateSnapshot()).toEqual({ state: 'disabled', currentVersion: '1.2.3' });
  expect(await desktop.checkForAppUpdate()).toMatchObject({ state: 'idle', checkedAt: expect.any(String) });
  // Both must simply resolve; a rejection would fail the test.
  await desktop.installAppUpdate();
  await desktop.openAppUpdateDownload();
});

test('the upgrade window can do what its snapshot offers, and nothing more', async () => {
  const all = { canRetry: true, canRestoreBackup: true, canOpenBackupDirectory: true };
  const press = async (snapshot: DesktopUpgradeSnapshot) => {
    const { desktop, steps } = open(snapshot);
    await desktop.openDesktopUpgradeBackupDirectory();
    await desktop.restoreDesktopUpgradeBackup();
    await desktop.retryDesktopUpgrade();
    return steps;
  };
  // Every flag is set here, so the phase alone holds the actions back.
  expect(await press({ phase: 'completed', ...all })).toEqual([]);
  // The two flags that are missing must count as not offered.
  expect(await press({ phase: 'failed', canRetry: false })).toEqual([]);
  // The runtime first: it would keep the next one away from the data.
  const retry = ['drain for upgrade-retry', 'relaunch', 'exit 0'];
  expect(await press({ phase: 'failed', ...all })).toEqual(['backups', 'restore', ...retry]);
});

test('the upgrade window can always show the logs and quit', async () => {
  const { desktop, steps } = open();
  await desktop.openDesktopUpgradeLogs();
  await desktop.quitDesktopUpgrade();
  // Quitting kills the runtime without draining it, and works in the phase `starting` too.
  expect(steps).toEqual([expect.stringMatching(/^open .*logs$/), 'kill', 'exit 0']);
});

test('drops log entries and events that are none', () => {
  const { desktop, writeRendererLog, trackTelemetry } = open();
  const log = (entry: unknown) => desktop.reportClientLog(entry as never);
  // Empty, blank, one character over the limit of 200, and not a string.
  for (const event of ['', ' ', 'a'.repeat(201), 1]) log({ level: 'info', event });
  for (const entry of [undefined, null, [], { level: 'fatal', event: 'a' }]) log(entry);
  log({ level: 'warn', event: 'a'.repeat(200), details: { a: 1 } });
  expect(writeRendererLog.mock.calls).toEqual([['warn', 'a'.repeat(200), { a: 1 }]]);

  const track = desktop.trackTelemetryEvent as (...args: unknown[]) => void;
  // One character over the limit of 64; the next call fails because an array is no record of
  // properties.
  track('a'.repeat(65));
  track('opened', []);
  // Properties may be left out, and the host then gets an empty object.
  track('opened');
  expect(trackTelemetry.mock.calls).toEqual([['opened', {}]]);
});

test.each([
  [{ description: '😀'.repeat(4_000) }, true],
  [{ description: ' ab ' }, true],
  [{ description: ' a ' }, false],
  [{ description: 'a'.repeat(4_001) }, false],
  [{ description: 'ab', includeClientLogs: 'yes' }, false],
  [{ description: 'ab', locale: 'de-DE' }, false],
])('checks a bug report (case %#)', async (change, isValid) => {
  const { desktop } = open();
  const input = { includeClientLogs: true, locale: 'en-US', ...change } as BugFeedbackInput;
  const report = desktop.submitBugFeedback(input);
  // The text arrives untrimmed: ` ab ` is measured as two characters but comes back with its
  // spaces. The 4,000 emoji pass although their string length is 8,000.
  if (isValid) expect(await report).toEqual({ reportId: change.description });
  else await expect(report).rejects.toThrow('Invalid bug feedback');
});
