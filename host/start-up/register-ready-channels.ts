/*
 * Registers the channels that pages use once the workspace is prepared: sign-in first, then the
 * runtime, then projects, files, covers, music and links. The runtime and the sign-in are passed
 * as functions that read the host at each call, so a page reaches whichever one is there at that
 * time.
 */
import { registerDesktopAuthIpc } from '../bridge/register-desktop-auth-ipc.js';
import { type FileTransfers, registerDesktopNativeIpc } from '../bridge/register-desktop-native-ipc.js';
import { registerDesktopRuntimeIpc } from '../bridge/register-desktop-runtime-ipc.js';
import { resolveMembershipPageUrl } from '../distribution/distribution-config.js';
import { communityPageUrl } from '../distribution/distribution-profiles.js';
import { loadMusicPackageCatalog } from '../previews/music-package-broker.js';
import { ProjectActions } from '../projects/project-actions.js';
import { ProjectCoverImage } from '../projects/project-cover-image.js';
import { VevaviNodeFileReveal } from '../projects/vevavi-node-file-reveal.js';
import type { DesktopHost } from './desktop-host.js';
import { fileTransfers } from './file-transfers.js';
import { pauseAgents } from './pause-agents.js';

/** Called once the runtime has answered: no command of a page can meet one that is not there. */
export function registerReadyChannels(host: DesktopHost): void {
  const { pageAccess, assets, accounts, windows } = host;
  const getAuthBroker = () => host.authBroker;
  // Made once and passed on: the runtime channels take its clipboard, and the native channels take
  // all of it.
  const transfers = fileTransfers(host);

  // The host is passed at the time of the call, so the runtime that is asked for running sessions,
  // and restarted if there is one, is the current one. Failures end in the log and not here.
  registerDesktopAuthIpc({ ...pageAccess, getAuthBroker, pauseAgents: () => pauseAgents(host) });
  registerDesktopRuntimeIpc({
    ...pageAccess,
    getAuthBroker,
    getRuntime: () => host.runtime,
    grants: assets.grants,
    library: assets.library,
    clipboard: transfers.clipboard,
    refreshAccountAfterUsage: (source) => accounts.refreshAccountAfterUsage(source),
    setLocale: (locale) => windows.setLocale(locale),
  });
  registerNativeChannels(host, transfers);
}

function registerNativeChannels(host: DesktopHost, transfers: FileTransfers): void {
  const { shell, pageAccess, distribution, paths, windows, assets, folderSelections: selections } = host;
  const { application, system, dialogs } = shell;
  const { applicationDataRoot } = paths;
  const { grants } = assets;
  // Project actions and file reveals outlive this call, so they get a way to ask for the runtime
  // and not the runtime itself.
  const getRuntime = () => host.runtime;
  // The user's own top folders count as protected along with the application data root. They are
  // resolved here once, not for each project action.
  const userFolders = (['home', 'documents', 'desktop', 'downloads'] as const).map((name) =>
    application.userFolder(name),
  );

  registerDesktopNativeIpc({
    ...pageAccess,
    ...transfers,
    applicationDataRoot,
    getActiveSessionId: () => grants.activeAssetGrantSessionId,
    projects: new ProjectActions({
      getRuntime,
      windows,
      dialogs,
      system,
      selections,
      protectedDirectories: [...userFolders, applicationDataRoot],
      applicationDataRoot,
      pictureCopies: assets.pictureCopies,
    }),
    nodeFiles: new VevaviNodeFileReveal({ getRuntime, grants, system }),
    covers: new ProjectCoverImage(assets),
    // The catalog is loaded anew for each request. While the host has no layout, the answer says
    // that nothing is installed, with empty lists that a page can still go through.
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
