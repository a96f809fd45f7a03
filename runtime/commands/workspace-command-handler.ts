/*
 * Carries out commands on projects, canvases, the material library and the shell by passing them
 * to services. Each area has a function that builds its table of actions, and the way these tables
 * are nested decides what is published after a command. Deleting needs the most care with order:
 * what must survive is saved first, then the record goes, and only then what depended on it.
 * Creating works the other way round, since a conversation must exist before a model can be set
 * for it.
 */
import type { EnsureSessionModel } from '../agent/engine/ensure-session-model.js';
import { endBrowserOfGoneSession } from '../browser/kept-browser.js';
import type { ImportedAsset } from '../modules/vevavi/ports/vevavi-document-host.js';
import { withCopiesAhead } from '../project-folder/copies-ahead.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import type { Services } from '../store/store-services.js';
import { type CommandActions, createCommandHandler, publishAfter, publishAnyway } from './command-handler.js';

export interface WorkspaceCommandDependencies {
  ensureSessionModel: EnsureSessionModel;
  projectShell: Pick<ProjectShellService, 'run' | 'cancel'>;
  publisher: Pick<RuntimeStatePublisher, 'notifySnapshot' | 'notifyWorkspaceSnapshot'>;
  services: Services<
    | 'workspaceCreation'
    | 'workspaceCatalogLifecycle'
    | 'workspaceVevaviDeletion'
    | 'projectDeletion'
    | 'projectArtifactDeliveryService'
    | 'repairProjectFiles'
    | 'sessionActivation'
    | 'sessions'
    | 'assetFabric'
    | 'managedAssetImports'
    | 'materialProjections'
    | 'recoverPersonalLibrary'
    | 'projectWorkspaceQueries'
    | 'vevaviNodeCreations'
    | 'vevaviStateReads'
    | 'vevaviFileScan'
    | 'vevaviWorkspacePersistence'
    | 'cardCopies'
    | 'activeWorkspaceQueries'
  >;
}

/** Projects and their canvases, the material library, files from outside, and the shell. */
export function createWorkspaceCommandHandler(dependencies: WorkspaceCommandDependencies) {
  const { projectShell, publisher } = dependencies;
  // The nesting decides the publishing. Library and shell actions sit in both wrappers and so
  // publish the snapshot as well as the workspace list, while project and canvas actions publish
  // the list alone. `shell.cancel` stands outside and publishes nothing here. An action moved to
  // another table changes what pages are told.
  return createCommandHandler({
    ...publishAnyway(publisher.notifyWorkspaceSnapshot, {
      // The folders of projects are written after the commit, and that may fail.
      ...projectActions(dependencies),
      ...vevaviActions(dependencies),
      ...publishAfter(publisher.notifySnapshot, { ...libraryActions(dependencies), ...shellActions(dependencies) }),
    }),
    'shell.cancel': ({ sessionId, runId }) => projectShell.cancel(sessionId, runId),
  });
}

function projectActions({ services, ensureSessionModel }: WorkspaceCommandDependencies) {
  const { workspaceCreation, workspaceCatalogLifecycle, projectDeletion } = services;
  return {
    'project.create': ({ name, folder }) => {
      // With a folder, the project is opened there, and without one the application manages its
      // place. Both ways answer the id of a first conversation, which the next step needs.
      const created = folder
        ? workspaceCreation.createProjectWithFolder(name, folder)
        : workspaceCreation.createManagedProject(name);
      ensureSessionModel(created.sessionId);
      return created;
    },
    'project.rename': ({ projectId, name }) => {
      workspaceCatalogLifecycle.renameProject(projectId, name);
      return { projectId };
    },
    'project.delete': async ({ projectId }) => {
      // What only the library of this machine has would be missing when the folder is opened again.
      await services.repairProjectFiles(new AbortController().signal, projectId);
      // Reached only when the repair has succeeded. If it fails, the command fails and the project
      // stays.
      projectDeletion.delete(projectId);
      // Has to follow the deletion, because it finds the conversations to end by their missing
      // records.
      endBrowserOfDeleted(services);
      return { projectId };
    },
  } satisfies CommandActions;
}

function vevaviActions({ services, ensureSessionModel }: WorkspaceCommandDependencies) {
  const { workspaceCreation, workspaceCatalogLifecycle: lifecycle } = services;
  return {
    'vevavi.create': ({ projectId, title }) => {
      const { vevaviId, sessionId } = workspaceCreation.createVevavi(title, projectId);
      ensureSessionModel(sessionId);
      // `projectId` is answered only if the command had one. A canvas made without it gets no such
      // field, even if the service has put it into some project.
      return { vevaviId, sessionId, ...(projectId !== undefined && { projectId }) };
    },
    'vevavi.rename': ({ vevaviId, title }) => {
      lifecycle.renameVevavi(vevaviId, title);
      return { vevaviId };
    },
    'vevavi.setPinned': ({ vevaviId, pinned }) => {
      lifecycle.setVevaviPinned(vevaviId, pinned);
      return { vevaviId };
    },
    'vevavi.archive': ({ vevaviId }) => {
      lifecycle.archiveVevavi(vevaviId);
      return { vevaviId };
    },
    'vevavi.restore': ({ vevaviId }) => {
      lifecycle.restoreVevavi(vevaviId);
      return { vevaviId };
    },
    'vevavi.delete': async ({ vevaviId, deleteWorkspaceDirectory }) => {
      // Nobody has checked the field, and files that are gone do not come back.
      const options = { deleteWorkspaceDirectory: deleteWorkspaceDirectory === true };
      // The library goes on listing pictures of the canvas, and some may be in its folder alone.
      // On a full disk, the user may delete them to make room.
      let deleteCopies: (() => Promise<void>) | undefined;
      // All of this is skipped when the folder stays, since its pictures then stay too.
      if (options.deleteWorkspaceDirectory) {
        // A failure is logged and swallowed, so the deletion goes on without the pictures that
        // could not be kept.
        await services.vevaviFileScan.keepContents(vevaviId).catch((error) => {
          console.error(`Pictures of Vevavi ${vevaviId} go with its folder`, error);
        });
        // Read while the canvas is still on record. After the deletion, its project root could no
        // longer be looked up.
        const workspace = services.vevaviWorkspacePersistence.get(vevaviId);
        // Prepares the removal of the copies without doing it yet. If no workspace is found, it
        // stays undefined and nothing is removed later.
        deleteCopies = workspace && services.cardCopies.ofVevavi(vevaviId, workspace.projectRoot);
      }
      services.workspaceVevaviDeletion.delete(vevaviId, options);
      endBrowserOfDeleted(services);
      // Comes last, so that a deletion that throws leaves the copies untouched.
      await deleteCopies?.();
      return { vevaviId };
    },
    'vevavi.setActive': ({ vevaviId }) => {
      const activated = services.sessionActivation.activateVevavi(vevaviId);
      // Reading takes over what other programs did in its folder. Pages that show it already are not sent it again.
      if (!services.activeWorkspaceQueries.willRead(activated.sessionId)) services.vevaviStateReads.getVevavi(vevaviId);
      return activated;
    },
  } satisfies CommandActions;
}

/**
 * Picks every conversation without a record, so one call covers all that a deleted project or
 * canvas had. Called before the deletion, it would find none of them.
 */
const endBrowserOfDeleted = ({ sessions }: Services<'sessions'>) =>
  endBrowserOfGoneSession((sessionId) => !sessions.findNavigationRecord(sessionId));

/** Actions that leave the user where they are, which may be another canvas by now. */
function libraryActions({ services }: WorkspaceCommandDependencies) {
  // Most of these actions change the library and answer nothing. Those that put cards on a canvas
  // answer what was placed.
  const { assetFabric, materialProjections, vevaviNodeCreations } = services;
  return {
    'material.library.project': async ({ sessionId, versionId }) => {
      const { nodeId } = await materialProjections.projectVersion(sessionId, versionId);
      return { nodeIds: [nodeId] };
    },
    'material.library.projectMany': async ({ sessionId, versionIds, position }) => {
      // One call places all versions from a shared position, and the ids answered are those of the
      // cards that were placed.
      const placed = await materialProjections.projectVersions(sessionId, versionIds, position);
      return { nodeIds: placed.map(({ nodeId }) => nodeId) };
    },
    'material.library.recover': ({ sessionId, damagedDatabase }) => {
      services.recoverPersonalLibrary(sessionId, damagedDatabase);
    },
    'material.library.favorite.set': ({ sessionId, scopeId, assetId, favorite }) => {
      assetFabric.setCatalogFavorite({ sessionId, scopeId, assetId, favorite });
    },
    'material.library.collection.create': ({ sessionId, scopeId, name }) => {
      assetFabric.createCatalogFolder(sessionId, scopeId, name);
    },
    'material.library.collection.members.add': ({ sessionId, collectionId, assetIds }) => {
      assetFabric.addFolderMembers(sessionId, collectionId, assetIds);
    },
    'material.library.collection.members.remove': ({ sessionId, collectionId, assetIds }) => {
      assetFabric.removeFolderMembers(sessionId, collectionId, assetIds);
    },
    'material.library.delete': ({ sessionId, scopeId, assetId }) => {
      assetFabric.removeCatalogEntry(sessionId, scopeId, assetId);
    },
    'material.library.restore': ({ sessionId, scopeId, assetId }) => {
      assetFabric.restoreCatalogEntry(sessionId, scopeId, assetId);
    },
    'asset.addMany': async ({ sessionId, assets, destination, ...place }) => {
      // Files meant for the library make no card, so `place` is not used and nothing is answered.
      if (destination === 'library') {
        const listed = await vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, assets);
        const versionIds = listed.map(({ versionId }) => versionId);
        // Delivery goes by version id, and those ids exist only once the files are listed in the
        // library.
        await services.projectArtifactDeliveryService.deliverMaterials(sessionId, versionIds);
        return;
      }
      // Takes the files as a parameter, because the two ways below differ in which ones they pass:
      // managed copies or the originals.
      const add = (files: readonly ImportedAsset[]) =>
        vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets: files, ...place });
      const { folder } = services.projectWorkspaceQueries.get(sessionId);
      if (!folder) {
        // Nobody else keeps them for a project of an early release, and a picture from the clipboard is gone in a moment.
        const kept: ImportedAsset[] = [];
        // Copied one after the other, which keeps the order of the files. Cards are added only
        // after the last copy, so a failure on the third of five leaves no card on the canvas.
        for (const asset of assets) kept.push(await services.managedAssetImports.copy(asset));
        return add(kept);
      }
      const files = assets.map(({ localPath }) => localPath);
      // The adding is passed as a function and not started here, so that `withCopiesAhead` has the
      // paths and the project's root before any card is made.
      return withCopiesAhead({ files, projectRoot: folder.path }, () => add(assets));
    },
  } satisfies CommandActions;
}

function shellActions({ services, projectShell }: WorkspaceCommandDependencies) {
  return {
    /** A command that fails or takes too long is an outcome that its run shows. */
    'shell.run': async ({ sessionId, command, cwdId, access, timeoutMs }) => {
      // The conversation becomes the active one before the command starts. If that fails, nothing
      // is run.
      services.sessionActivation.activateSession(sessionId);
      // The action lasts as long as the run does, which is why cancelling is a command of its own.
      // The result is not passed on.
      await projectShell.run({ sessionId, command, cwdId, access, timeoutMs });
    },
  } satisfies CommandActions;
}
