/*
 * Builds the object through which a page talks to the host, on top of the few primitives of
 * `PageBridge`. Requests go through `ask`, which looks up the method's channel and returns the
 * host's promise; subscriptions go through `listen`, which hands back whatever ends them. Log
 * entries and telemetry are sent without waiting for an answer. Nothing is validated here and no
 * state is kept, so arguments reach the host as the page gave them, apart from dropped files,
 * which are first turned into paths.
 */
import type { PageBridge } from '../../packages/desktop-shell/index.js';
import type { AmbrelDesktop, DroppedFile } from '../../shared/contracts/desktop.js';
import { desktopChannels } from './desktop-channels.js';

/**
 * Ties each channel lookup to the contract: a misspelled name does not compile. A valid name of
 * another method does, since the answer's type is taken from the place of the call, so the key and
 * the name passed to `ask` or `listen` must be kept equal by hand.
 */
type Method = keyof AmbrelDesktop;

/**
 * What pages know of the host. Each method is one message; the host checks everything. Only the named parameters travel,
 * so that a method may serve as an event handler as it is.
 */
export function createDesktopBridge(page: PageBridge): AmbrelDesktop {
  // The host's handlers answer as the methods promise.
  const ask = <Answer>(method: Method, ...values: unknown[]) =>
    page.invoke(desktopChannels[method], ...values) as Promise<Answer>;
  // The payload is cast and not checked, and the listener is wrapped so that it gets the payload
  // as its single argument.
  const listen = <Payload>(method: Method, listener: (payload: Payload) => void) =>
    page.subscribe(desktopChannels[method], (payload) => listener(payload as Payload));

  return {
    // `send` gives no promise, so a page cannot learn whether the host kept or dropped the entry.
    reportClientLog: (entry) => page.send(desktopChannels.reportClientLog, entry),
    trackTelemetryEvent: (name, properties) => page.send(desktopChannels.trackTelemetryEvent, name, properties),
    getAppInfo: () => ask('getAppInfo'),
    getDesktopUpgradeSnapshot: () => ask('getDesktopUpgradeSnapshot'),
    subscribeDesktopUpgrade: (listener) => listen('subscribeDesktopUpgrade', listener),
    retryDesktopUpgrade: () => ask('retryDesktopUpgrade'),
    restoreDesktopUpgradeBackup: () => ask('restoreDesktopUpgradeBackup'),
    openDesktopUpgradeBackupDirectory: () => ask('openDesktopUpgradeBackupDirectory'),
    openDesktopUpgradeLogs: () => ask('openDesktopUpgradeLogs'),
    quitDesktopUpgrade: () => ask('quitDesktopUpgrade'),
    getAppUpdateSnapshot: () => ask('getAppUpdateSnapshot'),
    checkForAppUpdate: () => ask('checkForAppUpdate'),
    installAppUpdate: () => ask('installAppUpdate'),
    openAppUpdateDownload: () => ask('openAppUpdateDownload'),
    submitBugFeedback: (input) => ask('submitBugFeedback', input),
    subscribeAppUpdate: (listener) => listen('subscribeAppUpdate', listener),
    getAuthSnapshot: () => ask('getAuthSnapshot'),
    signIn: () => ask('signIn'),
    signOut: () => ask('signOut'),
    refreshAccount: () => ask('refreshAccount'),
    subscribeAuth: (listener) => listen('subscribeAuth', listener),
    openToolsPage: () => ask('openToolsPage'),
    openCommunityPage: () => ask('openCommunityPage'),
    openMembershipPage: () => ask('openMembershipPage'),
    openSettings: (target) => ask('openSettings', target),
    subscribeSettingsTarget: (listener) => listen('subscribeSettingsTarget', listener),
    getMusicPackageCatalog: () => ask('getMusicPackageCatalog'),
    // Failures of a command come back as a value with `ok: false`, so callers must look at the
    // result and not rely on a rejection alone.
    invoke: (command) => ask('invoke', command),
    persistVevaviViewport: (sessionId, viewport) => ask('persistVevaviViewport', sessionId, viewport),
    listArtifactFamilies: (query) => ask('listArtifactFamilies', query),
    getArtifactFamily: (sessionId, familyId) => ask('getArtifactFamily', sessionId, familyId),
    getWorkspaceCapabilities: (sessionId) => ask('getWorkspaceCapabilities', sessionId),
    importSkillForIntake: (sessionId, sourceKind) => ask('importSkillForIntake', sessionId, sourceKind),
    listMaterialLibrary: (query) => ask('listMaterialLibrary', query),
    listProjectCoverCandidates: (query) => ask('listProjectCoverCandidates', query),
    selectProjectFolder: () => ask('selectProjectFolder'),
    createProject: (name, selectionId) => ask('createProject', name, selectionId),
    revealProjectFolder: (projectId) => ask('revealProjectFolder', projectId),
    // The default is filled in here, so the host gets an explicit `false` when the page leaves the
    // choice out, and the folder is deleted only on request.
    deleteProject: (projectId, deleteWorkspaceDirectory = false) =>
      ask('deleteProject', projectId, deleteWorkspaceDirectory),
    selectAssets: (sessionId, sourceNodeIds, destination, position) =>
      ask('selectAssets', sessionId, sourceNodeIds, destination, position),
    subscribeAssetImport: (listener) => listen('subscribeAssetImport', listener),
    // The paths have to be known before the message goes out. If looking one up fails, the promise
    // rejects and nothing is sent.
    importDroppedAssets: async (sessionId, files, place) =>
      ask('importDroppedAssets', sessionId, await pathsOf(page, files), place),
    importGeneratedImage: (sessionId, name, dataUrl, sourceNodeIds) =>
      ask('importGeneratedImage', sessionId, name, dataUrl, sourceNodeIds),
    exportVevavi: (sessionId) => ask('exportVevavi', sessionId),
    importVevavi: (sessionId) => ask('importVevavi', sessionId),
    createProjectCoverDataUrl: (previewUrl) => ask('createProjectCoverDataUrl', previewUrl),
    loadProjectCovers: () => ask('loadProjectCovers'),
    saveProjectCover: (record) => ask('saveProjectCover', record),
    removeProjectCover: (projectId) => ask('removeProjectCover', projectId),
    saveArtifact: (exportToken, suggestedTitle) => ask('saveArtifact', exportToken, suggestedTitle),
    saveArtifacts: (items) => ask('saveArtifacts', items),
    copyArtifactFile: (exportToken) => ask('copyArtifactFile', exportToken),
    revealVevaviNodeFile: (sessionId, nodeId) => ask('revealVevaviNodeFile', sessionId, nodeId),
    subscribe: (listener) => listen('subscribe', listener),
  };
}

/** The page never sees a path, and files that it made itself have none. */
async function pathsOf(page: PageBridge, files: readonly DroppedFile[]): Promise<string[]> {
  // `Promise.all` keeps the order of the files, whichever lookup finishes first.
  const paths = await Promise.all(files.map((file) => page.filePath(file)));
  // Drops undefined and empty paths alike: files with the paths `/b`, none and `/a` become `['/b',
  // '/a']`. The list may end up empty and is sent even so.
  return paths.filter(Boolean);
}
