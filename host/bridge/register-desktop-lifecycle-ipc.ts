/*
 * Registers the channels for logs, telemetry, application info, bug reports, the upgrade window
 * and updates, all on one `TrustedChannels`. Input from a page is tested first and then cast, so
 * the casts hold only as far as the tests go. Messages that expect no answer are dropped when
 * malformed, while requests reject. The upgrade snapshot and the updater are fetched anew for each
 * request, so the answers follow the state at that moment and registration can come before an
 * updater exists.
 */
import { mkdir } from 'node:fs/promises';
import type { ShellApplication, ShellSystem } from '../../packages/desktop-shell/index.js';
import type {
  AppInfo,
  AppUpdateSnapshot,
  BugFeedbackInput,
  DesktopLogLevel,
  DesktopUpgradeSnapshot,
} from '../../shared/contracts/desktop.js';
import { absent, anyOf, flag, oneOf, record, text, words } from '../../shared/contracts/value-tests.js';
import { isAppLocale } from '../../shared/copy/locale.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import type { DrainReason } from '../runtime-link/agent-runtime-client.js';
import { type PageAccess, TrustedChannels } from './trusted-channels.js';

/** What the pages need of the application's updates. Without a way to update there is none. */
export interface AppUpdates {
  snapshot(): AppUpdateSnapshot;
  checkNow(): Promise<AppUpdateSnapshot>;
  install(): Promise<boolean>;
  /**
   * Undefined means that there is nothing to open, and the request then ends quietly.
   */
  downloadUrl(): string | undefined;
}

export interface DesktopLifecycleDependencies extends PageAccess {
  application: Pick<ShellApplication, 'version' | 'relaunch' | 'exit'>;
  system: Pick<ShellSystem, 'openPath' | 'openUrl'>;
  distribution: Pick<DistributionConfig, 'productName' | 'buildNumber' | 'market' | 'defaultLocale'>;
  logsRoot: string;
  writeRendererLog(level: DesktopLogLevel, event: string, details?: unknown): void;
  trackTelemetry(name: string, properties: Record<string, unknown>): void;
  getUpgradeSnapshot(): DesktopUpgradeSnapshot;
  /**
   * May give undefined at first and an updater later, so callers must not keep the result from
   * registration.
   */
  getUpdater(): AppUpdates | undefined;
  restoreBackup(): Promise<void>;
  openBackupDirectory(): Promise<void>;
  drainRuntime(reason: DrainReason): Promise<void>;
  killRuntime(): void;
  submitBugFeedback(input: BugFeedbackInput): Promise<{ reportId: string }>;
}

/**
 * `details` is not tested and reaches the log writer as unknown data.
 */
const isLogEntry = record({ level: oneOf('debug', 'info', 'warn', 'error'), event: words(200) });
const isTelemetryName = text(64);
const isTelemetryProperties = anyOf(absent, isRecord);
const isBugFeedback = record({ description: isDescription, includeClientLogs: flag, locale: isAppLocale });

/** What pages can ask from the first moment on, whatever becomes of the start: the upgrade window needs no more. */
export function registerDesktopLifecycleIpc(dependencies: DesktopLifecycleDependencies): void {
  const { application, distribution, writeRendererLog, trackTelemetry, submitBugFeedback } = dependencies;
  const pages = new TrustedChannels(dependencies);

  pages.receive('reportClientLog', (entry) => {
    // The page waits for no answer, so there is nobody to throw to.
    if (!isLogEntry(entry)) return;
    const { level, event, details } = entry as { level: DesktopLogLevel; event: string; details?: unknown };
    writeRendererLog(level, event, details);
  });
  pages.receive('trackTelemetryEvent', (name, properties) => {
    if (!isTelemetryName(name) || !isTelemetryProperties(properties)) return;
    // The test lets absent properties through; they become an empty object here, so the
    // collaborator can rely on a record.
    trackTelemetry(name as string, (properties ?? {}) as Record<string, unknown>);
  });
  pages.handle('getAppInfo', (): AppInfo => {
    const { productName, buildNumber, market, defaultLocale } = distribution;
    // Leaves the key out altogether when there is no build number, instead of sending it as
    // undefined.
    const build = buildNumber === undefined ? {} : { buildNumber };
    return { productName, version: application.version, ...build, market, locale: defaultLocale };
  });
  pages.handle('submitBugFeedback', (_window, input) => {
    if (!isBugFeedback(input)) throw new Error('Invalid bug feedback');
    // Passed on as it came: trimming serves only to measure the description.
    return submitBugFeedback(input as BugFeedbackInput);
  });
  answerUpgradeWindow(pages, dependencies);
  answerAboutUpdates(pages, dependencies);
}

/** Each action does nothing while the snapshot does not offer it: a click may come late. */
function answerUpgradeWindow(pages: TrustedChannels, dependencies: DesktopLifecycleDependencies): void {
  const { application, system, logsRoot, getUpgradeSnapshot, restoreBackup, openBackupDirectory } = dependencies;
  const offers = (action: 'canRetry' | 'canRestoreBackup' | 'canOpenBackupDirectory') => {
    const snapshot = getUpgradeSnapshot();
    // The phase and the flag must both agree. Comparing with `true` turns a missing flag into a
    // refusal: `{ phase: 'failed', canRetry: false }` offers none of the three.
    return snapshot.phase === 'failed' && snapshot[action] === true;
  };

  pages.handle('getDesktopUpgradeSnapshot', getUpgradeSnapshot);
  pages.handle('retryDesktopUpgrade', async () => {
    if (!offers('canRetry')) return;
    // A runtime that still lives would keep its successor away from the data.
    await dependencies.drainRuntime('upgrade-retry');
    // Reached only once draining has succeeded; if it rejects, the application keeps running and
    // the page gets the error. Exit comes last because it ends this process.
    application.relaunch();
    application.exit(0);
  });
  pages.handle('restoreDesktopUpgradeBackup', async () => {
    if (offers('canRestoreBackup')) await restoreBackup();
  });
  pages.handle('openDesktopUpgradeBackupDirectory', async () => {
    if (offers('canOpenBackupDirectory')) await openBackupDirectory();
  });
  pages.handle('openDesktopUpgradeLogs', async () => {
    // The folder may not exist yet. With `recursive`, missing parents are created and an existing
    // folder is no error.
    await mkdir(logsRoot, { recursive: true });
    // `openPath` reports a failure through its result, so any non-empty answer is turned into an
    // error for the page.
    if (await system.openPath(logsRoot)) throw new Error('Failed to open the Ambrel log directory');
  });
  pages.handle('quitDesktopUpgrade', () => {
    // Needs no offer from the snapshot, so quitting works in every phase. The runtime is killed
    // first, as nothing can be counted on after the exit.
    dependencies.killRuntime();
    application.exit(0);
  });
}

function answerAboutUpdates(pages: TrustedChannels, dependencies: DesktopLifecycleDependencies): void {
  const { application, system, getUpdater } = dependencies;
  // Read once at registration, so `application` must be complete by then. It serves only the
  // answers given without an updater.
  const { version: currentVersion } = application;

  pages.handle('getAppUpdateSnapshot', (): AppUpdateSnapshot => {
    return getUpdater()?.snapshot() ?? { state: 'disabled', currentVersion };
  });
  pages.handle('checkForAppUpdate', async (): Promise<AppUpdateSnapshot> => {
    const updater = getUpdater();
    return updater ? updater.checkNow() : { state: 'idle', currentVersion, checkedAt: new Date().toISOString() };
  });
  // `void` discards the updater's boolean, so the page learns only that the request ended or
  // failed.
  pages.handle('installAppUpdate', async () => void (await getUpdater()?.install()));
  pages.handle('openAppUpdateDownload', async () => {
    const url = getUpdater()?.downloadUrl();
    if (url) await system.openUrl(url);
  });
}

/** Counted as the user counts: a picture character is one. */
function isDescription(value: unknown): boolean {
  // Spreading splits the string by code points, not UTF-16 units: `😀` has length 2 but counts as
  // 1. Anything but a string counts as 0 and so fails the lower limit.
  const length = typeof value === 'string' ? [...value.trim()].length : 0;
  // Both limits are inclusive and apply after trimming: ` ab ` counts 2 and passes, ` a ` counts 1
  // and does not.
  return length >= 2 && length <= 4_000;
}
