/*
 * Connects the desktop methods that reach outside the page with the collaborators that carry them
 * out. Three groups of handlers are registered through one shared TrustedChannels: file transfers,
 * projects with their covers, and other pages and settings. A call first passes the sender check,
 * which yields the window, then in some handlers a comparison with the active session, and then
 * goes to the collaborator, whose answer or failure returns to the page. Registration happens
 * once, but the active session is asked for again whenever a handler compares it.
 */
import type { ShellWindow } from '../../packages/desktop-shell/index.js';
import type {
  InstalledMusicPackageCatalog,
  SettingsTarget,
  SkillIntakeImport,
} from '../../shared/contracts/desktop.js';
import type { RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import type { ProjectActions } from '../projects/project-actions.js';
import type { ProjectCoverImage } from '../projects/project-cover-image.js';
import { loadProjectCovers, removeProjectCover, saveProjectCover } from '../projects/project-cover-store.js';
import type { VevaviNodeFileReveal } from '../projects/vevavi-node-file-reveal.js';
import { assertActiveSession } from './active-session.js';
import { type PageAccess, TrustedChannels } from './trusted-channels.js';

/** Files that come in and go out. Whoever carries these out checks the arguments, which come from a page as they are. */
export interface FileTransfers {
  assets: {
    selectAssets(input: {
      sessionId: unknown;
      /**
       * An argument that the page leaves out arrives as undefined: `selectAssets('shown',
       * ['card'], 'library')` gives a `position` of undefined, not a missing handler argument.
       */
      sourceNodeIds?: unknown;
      destination?: unknown;
      position?: unknown;
    }): Promise<RuntimeCommandCompleted | null>;
    importDroppedAssets(sessionId: unknown, paths: unknown, place: unknown): Promise<RuntimeCommandCompleted | null>;
    importGeneratedImage(input: {
      sessionId: unknown;
      name: unknown;
      dataUrl: unknown;
      sourceNodeIds: unknown;
    }): Promise<RuntimeCommandCompleted | null>;
  };
  transfers: {
    exportVevavi(sessionId: unknown): Promise<boolean>;
    importVevavi(sessionId: unknown): Promise<RuntimeCommandCompleted | null>;
  };
  exports: {
    saveArtifact(exportToken: unknown, suggestedTitle: unknown): Promise<boolean>;
    saveArtifacts(items: unknown): Promise<number>;
  };
  clipboard: { copyArtifactFile(exportToken: unknown): Promise<boolean> };
  skills: {
    /**
     * The owner comes from the checked sender and not from the page's arguments, so a page cannot
     * name another window here.
     */
    importSkillForIntake(
      owner: ShellWindow,
      sessionId: unknown,
      sourceKind: unknown,
    ): Promise<SkillIntakeImport | null>;
  };
}

export interface DesktopNativeDependencies extends PageAccess, FileTransfers {
  /**
   * This function, like `openSettings`, `openUrl` and `getMusicPackageCatalog`, is taken out of
   * the object and called on its own, so an implementation must not rely on `this`. Methods of the
   * nested collaborators are called on their objects.
   */
  getActiveSessionId(): string | undefined;
  /**
   * Taken once at registration and given to the cover store as its first argument, so a later
   * change of this property has no effect.
   */
  applicationDataRoot: string;
  projects: ProjectActions;
  nodeFiles: VevaviNodeFileReveal;
  covers: ProjectCoverImage;
  getMusicPackageCatalog(): Promise<InstalledMusicPackageCatalog>;
  openSettings(target?: SettingsTarget): Promise<void>;
  openUrl(url: string): Promise<void>;
  /** Web pages that open in the user's browser. */
  pages: { tools: string; community: string; membership: string };
}

/** What needs the operating system: dialogs, files, other programs and further windows. */
export function registerDesktopNativeIpc(dependencies: DesktopNativeDependencies): void {
  // Handlers registered here, rather than on `dependencies.channels`, get the sender check in
  // front of them and have known failures turned into a PageFailure that carries a code.
  const pages = new TrustedChannels(dependencies);
  moveFiles(pages, dependencies);
  manageProjects(pages, dependencies);
  openOtherPages(pages, dependencies);
}

function moveFiles(pages: TrustedChannels, dependencies: DesktopNativeDependencies): void {
  const { assets, transfers, exports, clipboard, skills, nodeFiles, getActiveSessionId } = dependencies;
  // The getter is called inside the arrow, so the comparison uses the session that is active at
  // the time of the call. Reading it once out here would freeze the session from the time of
  // registration.
  const assertActive = (sessionId: unknown) => assertActiveSession(sessionId, getActiveSessionId());

  // The handler runs inside an awaited try block of TrustedChannels, so a synchronous throw from
  // `assertActive` reaches the page as a rejection, and the collaborator is not called.
  pages.handle('selectAssets', (_window, sessionId, sourceNodeIds, destination, position) => {
    assertActive(sessionId);
    return assets.selectAssets({ sessionId, sourceNodeIds, destination, position });
  });
  pages.handle('importDroppedAssets', (_window, sessionId, paths, place) => {
    assertActive(sessionId);
    return assets.importDroppedAssets(sessionId, paths, place);
  });
  // The session id goes on without a comparison with the active session, as it also does for the
  // skill import and the node file below.
  pages.handle('importGeneratedImage', (_window, sessionId, name, dataUrl, sourceNodeIds) =>
    assets.importGeneratedImage({ sessionId, name, dataUrl, sourceNodeIds }),
  );
  pages.handle('exportVevavi', (_window, sessionId) => {
    assertActive(sessionId);
    return transfers.exportVevavi(sessionId);
  });
  pages.handle('importVevavi', (_window, sessionId) => {
    assertActive(sessionId);
    return transfers.importVevavi(sessionId);
  });
  // Exports and the copied file are named by a token or by items, so these handlers have no
  // session argument to compare.
  pages.handle('saveArtifact', (_window, exportToken, title) => exports.saveArtifact(exportToken, title));
  pages.handle('saveArtifacts', (_window, items) => exports.saveArtifacts(items));
  pages.handle('copyArtifactFile', (_window, exportToken) => clipboard.copyArtifactFile(exportToken));
  pages.handle('importSkillForIntake', (window, sessionId, sourceKind) =>
    skills.importSkillForIntake(window, sessionId, sourceKind),
  );
  pages.handle('revealVevaviNodeFile', (_window, sessionId, nodeId) =>
    nodeFiles.revealVevaviNodeFile(sessionId, nodeId),
  );
}

function manageProjects(pages: TrustedChannels, dependencies: DesktopNativeDependencies): void {
  const { projects, covers, applicationDataRoot } = dependencies;
  // The same page id goes to `selectProjectFolder` and later to `createProject` beside the
  // selection id. That lets `projects` tell whether a selection was made by the page that now
  // wants to use it.
  pages.handle('selectProjectFolder', (window) => projects.selectProjectFolder(window, window.page.id));
  pages.handle('createProject', (window, name, selectionId) =>
    projects.createProject(name, selectionId, window.page.id),
  );
  pages.handle('revealProjectFolder', (_window, projectId) => projects.revealProjectFolder(projectId));
  pages.handle('deleteProject', (_window, projectId, deleteWorkspaceDirectory) =>
    projects.deleteProject(projectId, deleteWorkspaceDirectory),
  );
  pages.handle('createProjectCoverDataUrl', (_window, previewUrl) => covers.createProjectCoverDataUrl(previewUrl));
  // The cover store gets its root from the host in these three handlers. A page supplies the cover
  // or the project id, but has no argument for the directory.
  pages.handle('loadProjectCovers', () => loadProjectCovers(applicationDataRoot));
  pages.handle('saveProjectCover', (_window, cover) => saveProjectCover(applicationDataRoot, cover));
  pages.handle('removeProjectCover', (_window, projectId) => removeProjectCover(applicationDataRoot, projectId));
}

function openOtherPages(pages: TrustedChannels, dependencies: DesktopNativeDependencies): void {
  // Renamed because `pages` already means the channels in this function.
  const { openUrl, openSettings, getMusicPackageCatalog, pages: addresses } = dependencies;
  // The page's arguments are ignored in these three handlers. A page can choose among the
  // configured addresses by choosing the method, but cannot pass one of its own.
  pages.handle('openToolsPage', () => openUrl(addresses.tools));
  pages.handle('openCommunityPage', () => openUrl(addresses.community));
  pages.handle('openMembershipPage', () => openUrl(addresses.membership));
  pages.handle('openSettings', (_window, target) => {
    // The argument's type does not hold across the channel, so the value is compared at run time,
    // which also narrows it for the call below. Leaving it out is allowed, but null throws. A new
    // target in `SettingsTarget` has to be added here as well, or it will be refused.
    if (target !== undefined && target !== 'music-package') throw new Error('Invalid Settings target');
    return openSettings(target);
  });
  pages.handle('getMusicPackageCatalog', () => getMusicPackageCatalog());
}
