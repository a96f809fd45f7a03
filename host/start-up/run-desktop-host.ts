/*
 * Builds the host object, then drives it from start to end. createDesktopHost only connects the
 * parts, which reach each other through functions because the host they share is not complete yet.
 * runDesktopHost registers schemes, the early channels and the listeners, then hands over to the
 * ready sequence, which fills in the updater, sign-in, telemetry and runtime on the same object.
 * The listeners read those fields when an event comes, and the end of the application disposes of
 * whatever exists by then.
 */
import { join } from 'node:path';
import type { DesktopShell } from '../../packages/desktop-shell/index.js';
import { watchDamagedStateFiles } from '../../platform/state-file.js';
import { resourceOrigins } from '../../shared/contracts/resource-origins.js';
import { CopiesUnderWay } from '../import-export/copies-under-way.js';
import { HtmlRenderBroker } from '../previews/html-render-broker.js';
import { ProjectFolderSelectionRegistry } from '../projects/project-folder-selection-registry.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { DesktopWindowManager } from '../windows/desktop-window-manager.js';
import { AccountFollowUp } from './account-follow-up.js';
import { createAssetAccess } from './asset-access.js';
import type { DesktopHost } from './desktop-host.js';
import { DesktopHostShutdown } from './desktop-host-shutdown.js';
import { DesktopUpgradePublisher } from './desktop-upgrade-publisher.js';
import { handleStartupFailure } from './handle-startup-failure.js';
import { registerLifecycleChannels } from './register-lifecycle-channels.js';
import { runReadySequence } from './run-ready-sequence.js';
import type { DesktopHostBeginnings } from './start-desktop-host.js';

/**
 * Ten minutes, as 600,000 milliseconds.
 */
const folderSelectionLifetimeMs = 10 * 60 * 1_000;

/** Everything of the host that its windows need, loaded while the browser starts. */
export function createDesktopHost(beginnings: DesktopHostBeginnings): DesktopHost {
  const { shell, environment, compiledHostDirectory, distribution, log } = beginnings;
  const { application } = shell;
  const { productName, defaultLocale } = distribution;
  const copies = new CopiesUnderWay();

  // The host is declared further down, so these two may only be called after it has been assigned.
  // A part that called one in its constructor would meet a ReferenceError.
  const getRuntime = () => host.runtime;
  const getAuthBroker = () => host.authBroker;
  const assets = createAssetAccess({
    getRuntime,
    // The window manager is created after the asset access and needs it in turn. This function
    // breaks the circle, and gives undefined while there is no main window.
    getMainPageId: () => windows.mainWindow?.page.id,
    cacheRoot: beginnings.paths.cacheRoot,
  });
  const folderSelections = new ProjectFolderSelectionRegistry(folderSelectionLifetimeMs);
  const windows = new DesktopWindowManager({
    shell,
    compiledHostDirectory,
    productName,
    defaultLocale,
    ...windowIcon(shell),
    ...developmentPages(environment),
    resetAssetAccess: () => assets.grants.resetAssetAccess(),
    revokeAssetWindow: (pageId) => assets.grants.revokeAssetWindow(pageId),
    // Folder selections belong to the page that made them and end with its window, even if their
    // lifetime has not run out.
    onMainWindowDestroyed: (pageId) => folderSelections.revokeWindow(pageId),
    onRendererDiagnostic: (level, event, details) => log.writeFrom({ source: 'renderer', level, event, details }),
  });
  // This one object is shared and changed later: the ready sequence assigns its runtime, sign-in,
  // telemetry, updater and layout. A copy made now would miss them.
  const host: DesktopHost = {
    ...beginnings,
    windows,
    assets,
    folderSelections,
    pageAccess: { channels: shell.channels, assertTrustedRenderer: (sender) => windows.assertTrustedRenderer(sender) },
    htmlRenderBroker: new HtmlRenderBroker({ offscreen: shell.offscreen, isReady: () => application.isReady() }),
    upgrade: new DesktopUpgradePublisher({ getUpgradeWindow: () => windows.upgradeWindow }),
    accounts: new AccountFollowUp({ getAuthBroker, getRuntime }),
    copies,
    shutdown: new DesktopHostShutdown({
      copies,
      getRuntime,
      getAuthBroker,
      log,
      // Runs on the host as it is at the end, so it also finds what was added after this line.
      disposeAll: () => disposeAll(host),
      quit: () => application.quit(),
    }),
  };
  return host;
}

/** Leads to the main window, or tells the user why there is none. */
export async function runDesktopHost(host: DesktopHost): Promise<void> {
  // Declares the schemes only. The ready sequence attaches the handlers that answer for assets and
  // music.
  registerSchemes(host.shell);
  // These channels and the listeners below must be in place before the sequence starts, since it
  // may open the upgrade window and can take long.
  registerLifecycleChannels(host);
  host.shell.application.on('activate', () => showMainWindow(host));
  followTheApplicationsEnd(host);
  tellOfDamagedFiles(host);
  try {
    // Awaited within the try, so that a rejection from any step ends up in the failure handling
    // below.
    await runReadySequence(host);
  } catch (reason) {
    await handleStartupFailure(host, reason);
  }
}

/** Only Windows shows an icon of our choice on its windows. */
function windowIcon({ application }: DesktopShell): { windowIconPath?: string } {
  // An empty object adds no option when it is spread into those of the window manager.
  if (process.platform !== 'win32') return {};
  const { packaged, resourcesRoot, applicationRoot } = application;
  // A packaged application has the icon directly in its resources; any other takes it from assets
  // under the application root.
  const folder = packaged ? resourcesRoot : join(applicationRoot, 'assets');
  return { windowIconPath: join(folder, 'ambrel-desktop.ico') };
}

function developmentPages({ AMBREL_DEV_SERVER_URL, AMBREL_OPEN_DEVTOOLS }: NodeJS.ProcessEnv) {
  // An unset or empty address leaves both options out, so the switch for the developer tools has
  // no effect alone. With an address, only the exact value "1" opens them.
  if (!AMBREL_DEV_SERVER_URL) return {};
  return { developmentServerUrl: AMBREL_DEV_SERVER_URL, openDeveloperTools: AMBREL_OPEN_DEVTOOLS === '1' };
}

function registerSchemes({ schemes }: DesktopShell): void {
  schemes.register([
    { scheme: 'ambrel-asset', origin: resourceOrigins['ambrel-asset'], fetchable: true },
    { scheme: 'ambrel-html-verify', origin: resourceOrigins['ambrel-html-verify'], fetchable: false },
    { scheme: 'ambrel-music', origin: resourceOrigins['ambrel-music'], fetchable: true },
  ]);
}

function tellOfDamagedFiles({ shell, windows }: DesktopHost): void {
  watchDamagedStateFiles((path) => {
    // The texts are looked up when a file turns out damaged, so they follow the locale that the
    // windows have at that time.
    const title = desktopHostCopy(windows.locale, 'error.damagedFile.title');
    const message = desktopHostCopy(windows.locale, 'error.damagedFile.message', { path });
    // Nobody waits for the answer, and the log says the same.
    shell.dialogs.showError(title, message).catch(() => {});
  });
}

function followTheApplicationsEnd({ shell, shutdown, windows, copies }: DesktopHost): void {
  const { application, dialogs } = shell;
  // Its windows vanish, and the user should hear why. One that was about to open would never close.
  application.onChildGone(() => {
    shutdown.expectQuit();
    // The key completes the name of the text: "title" becomes "error.browserGone.title". The box
    // comes first, then the copies under way are awaited, then the application quits. A box that
    // fails to open is logged and does not stop that chain.
    const text = (key: 'title' | 'message') => desktopHostCopy(windows.locale, `error.browserGone.${key}`);
    void dialogs
      .showError(text('title'), text('message'))
      .catch((error) => console.error('[Windows] the error box did not open', error))
      .then(() => copies.settled())
      .then(() => application.quit());
  });
  // Closing the last window during a copy quits only after the copy has settled. If a main window
  // is there again by then, or a quit is already under way, nothing more happens.
  application.on('all-windows-closed', () => {
    // Whoever opens the application again meanwhile goes on in it.
    void copies.settled().then(() => windows.mainWindow || shutdown.quitting || application.quit());
  });
  // The answer of the shutdown is returned to the shell, so the shutdown decides on each attempt
  // to quit.
  application.onBeforeQuit(() => shutdown.allowsQuit());
  // The runtime has ended by then: the updater drains it first.
  application.on('quit-for-update', () => shutdown.disposeDesktopHostResources());
}

function disposeAll({ assets, folderSelections, updater, telemetry, authBroker, startedAt }: DesktopHost): void {
  // The closing event has to be tracked before telemetry is disposed of. Updater, telemetry and
  // sign-in may be missing after an early end, hence the optional calls.
  telemetry?.track('app.close', { session_duration_ms: Date.now() - startedAt });
  assets.grants.resetAssetAccess();
  folderSelections.clear();
  updater?.dispose();
  telemetry?.dispose();
  authBroker?.dispose();
}

/**
 * Shows the window to a user who asks for the application that runs already. While it starts, its window comes by
 * itself.
 */
export function showMainWindow({ windows, upgrade }: Pick<DesktopHost, 'windows' | 'upgrade'>): void {
  // With no main window, a new one opens only after the start has been completed. In any earlier
  // phase the call does nothing, which avoids a second window beside the one that the ready
  // sequence creates.
  if (windows.mainWindow) windows.focusMainWindow();
  else if (upgrade.snapshot.phase === 'completed') {
    // Callers do not wait for the window, so a failure is logged here and does not become an
    // unhandled rejection.
    windows.createMainWindow().catch((error) => console.error('[Windows] the main window did not open', error));
  }
}
