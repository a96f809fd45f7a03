/*
 * Connects the channels that pages call to the parts of the host, in two stages. The lifecycle
 * channels come first and work while most of the host is still empty; the auth, runtime and native
 * ones follow. Whatever may appear later, such as the updater, the runtime or the sign-in, is
 * handed over as a function that reads the host when it is called, so a registration never holds
 * on to an old value.
 */
import { registerDesktopAuthIpc } from '../bridge/register-desktop-auth-ipc.js';
import { registerDesktopLifecycleIpc } from '../bridge/register-desktop-lifecycle-ipc.js';
import { registerDesktopNativeIpc } from '../bridge/register-desktop-native-ipc.js';
import { registerDesktopRuntimeIpc } from '../bridge/register-desktop-runtime-ipc.js';
import type { PageAccess } from '../bridge/trusted-channels.js';
import { resolveMembershipPageUrl } from '../distribution/distribution-config.js';
import { communityPageUrl } from '../distribution/distribution-profiles.js';
import { loadMusicPackageCatalog } from '../previews/music-package-broker.js';
import { ProjectActions } from '../projects/project-actions.js';
import { ProjectCoverImage } from '../projects/project-cover-image.js';
import { VevaviNodeFileReveal } from '../projects/vevavi-node-file-reveal.js';
import type { DesktopHost } from './desktop-host.js';
import { fileTransfersToCome, notBuiltYet } from './not-built-yet.js';

/** For the upgrade window, which needs them before anything else has started. */
export function registerLifecycleChannels(host: DesktopHost): void {
  const { shell, distribution, paths, log, upgrade, shutdown } = host;
  registerDesktopLifecycleIpc({
    ...pageAccess(host),
    ...{ application: shell.application, system: shell.system, distribution, logsRoot: paths.logsRoot },
    writeRendererLog: (level, event, details) => log.writeFrom({ source: 'renderer', level, event, details }),
    // Before telemetry has started the event is dropped. The page gets no result either way, since
    // void discards it.
    trackTelemetry: (name, properties) => void host.telemetry?.track(name, properties),
    // A function and not the snapshot itself, so each question gets the phase that was published
    // last.
    getUpgradeSnapshot: () => upgrade.snapshot,
    getUpdater: () => host.updater,
    restoreBackup: () => upgrade.restoreBackup(),
    openBackupDirectory: () => upgrade.openBackupDirectory(),
    drainRuntime: (reason) => shutdown.drainRuntime(reason),
    // Does nothing while no runtime has been created yet.
    killRuntime: () => host.runtime?.stop(),
    // Always throws, so a page that submits feedback gets "Sending bug reports is not built yet"
    // as the error.
    submitBugFeedback: () => notBuiltYet('Sending bug reports'),
  });
}

/** Once the runtime has answered: no command of a page can meet one that is not there. */
export function registerReadyChannels(host: DesktopHost): void {
  const { assets, accounts, windows } = host;
  const access = pageAccess(host);
  // Shared by the auth and the runtime channels, so both see the same broker at the time of a
  // call.
  const getAuthBroker = () => host.authBroker;

  registerDesktopAuthIpc({ ...access, getAuthBroker });
  registerDesktopRuntimeIpc({
    ...access,
    getAuthBroker,
    getRuntime: () => host.runtime,
    grants: assets.grants,
    library: assets.library,
    clipboard: fileTransfersToCome.clipboard,
    refreshAccountAfterUsage: (source) => accounts.refreshAccountAfterUsage(source),
    setLocale: (locale) => windows.setLocale(locale),
  });
  registerNativeChannels(host, access);
}

function registerNativeChannels(host: DesktopHost, access: PageAccess): void {
  const { shell, distribution, paths, windows, assets, folderSelections: selections } = host;
  const { application, system, dialogs } = shell;
  const { applicationDataRoot } = paths;
  const { grants } = assets;
  const getRuntime = () => host.runtime;
  // Looked up once, at registration. Together with the application's own data root they make five
  // protected directories for the project actions.
  const userFolders = (['home', 'documents', 'desktop', 'downloads'] as const).map((name) =>
    application.userFolder(name),
  );

  registerDesktopNativeIpc({
    ...access,
    ...fileTransfersToCome,
    applicationDataRoot,
    // Read for each call, because the active session changes while the registration stays.
    getActiveSessionId: () => grants.activeAssetGrantSessionId,
    projects: new ProjectActions({
      ...{ getRuntime, windows, dialogs, system, selections },
      protectedDirectories: [...userFolders, applicationDataRoot],
    }),
    nodeFiles: new VevaviNodeFileReveal({ getRuntime, grants, system }),
    covers: new ProjectCoverImage(assets),
    // Without a storage layout there is no folder to read from. The page then gets an empty
    // catalog marked as not installed, not an error.
    getMusicPackageCatalog: async () =>
      host.layout
        ? loadMusicPackageCatalog(host.layout.artifactRoot)
        : { installed: false, categories: [], tracks: [] },
    openSettings: (target) => windows.createSettingsWindow(target),
    openUrl: (url) => system.openUrl(url),
    pages: {
      tools: `${distribution.webBaseUrl}/`,
      community: communityPageUrl,
      membership: resolveMembershipPageUrl(distribution),
    },
  });
}

/**
 * The check is wrapped in a function so that it runs as a method of the window manager and keeps
 * its own state.
 */
function pageAccess({ shell, windows }: DesktopHost): PageAccess {
  return { channels: shell.channels, assertTrustedRenderer: (sender) => windows.assertTrustedRenderer(sender) };
}
