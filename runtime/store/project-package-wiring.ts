/*
 * Builds the services that write projects into their folders as packages, read them back, and
 * settle what other installations did to a shared folder. Writing goes from the schedule to the
 * projection service, while restoring and the shared folders work the other way, from the folder
 * into the database. One repository of known packages is common to these three, so they agree on
 * which package was seen last. The sample workspace is built on top of the same restore service.
 * Writing and shared folders depend on each other, so one side is looked up at the time of the
 * call.
 */
import { dirname } from 'node:path';
import { PortableProjectRestoreService } from '../modules/project-package/portable-project-restore-service.js';
import { ProjectPackageProjectionService } from '../modules/project-package/project-package-projection-service.js';
import { ProjectPackageSchedule } from '../modules/project-package/project-package-schedule.js';
import { SharedFolderService } from '../modules/project-package/shared-folder-service.js';
import { SQLitePortableProjectRestoreRepository } from '../modules/project-package/sqlite-portable-project-restore-repository.js';
import { SQLiteProjectPackageProjectionRepository } from '../modules/project-package/sqlite-project-package-projection-repository.js';
import { SQLiteWorkspaceProjectionReconciliationRepository } from '../modules/project-package/sqlite-workspace-projection-reconciliation-repository.js';
import { WorkspaceProjectionReconciliationService } from '../modules/project-package/workspace-projection-reconciliation-service.js';
import { SampleProjectMaker } from '../modules/sample-project/sample-project-maker.js';
import { SampleVevaviSeeder } from '../modules/sample-project/sample-vevavi-seeder.js';
import { SampleWorkspaceBootstrapService } from '../modules/sample-project/sample-workspace-bootstrap-service.js';
import { SQLiteSampleWorkspaceRepository } from '../modules/sample-project/sqlite-sample-workspace-repository.js';
import type { PortableProjects } from '../modules/workspace/workspace-neighbours.js';
import { FileIdentityCache } from '../project-folder/file-identity-cache.js';
import type { ProjectPackageDescriptor } from '../project-folder/project-package.js';
import type { AgentExecutionServices } from './agent-execution-wiring.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { AssetServices } from './asset-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import type { VevaviFileServices } from './vevavi-file-wiring.js';
import type { WorkspaceServices } from './workspace-wiring.js';

export interface ProjectPackageServices {
  projectPackageProjections: ProjectPackageProjectionService;
  projectPackageSchedule: ProjectPackageSchedule;
  workspaceProjectionReconciliation: WorkspaceProjectionReconciliationService;
  /**
   * Other parts get only `restore`. The `replace` of the same object is left to the shared
   * folders, which are handed it inside the wiring.
   */
  portableProjectRestore: Pick<PortableProjects, 'restore'>;
  sharedFolders: SharedFolderService;
  sampleWorkspaceBootstrap: SampleWorkspaceBootstrapService;
}

/**
 * Everything in `built` is passed on during this call and must exist already. `services` is
 * different: it is read later, from within a callback, because it is to hold what this function
 * returns.
 */
export function wireProjectPackages(
  { database, clock, now, createId, options, services }: StoreContext,
  built: StoreFoundation &
    AssetFoundationServices &
    ConversationServices &
    WorkspaceServices &
    VevaviDocumentServices &
    VevaviFileServices &
    AssetServices &
    AgentExecutionServices,
): ProjectPackageServices {
  const vevaviFolders = built.vevaviWorkspacePersistence;
  // Has to stay a single instance. The projection service, the restore service and the shared
  // folders all get it, together with the one file identity cache behind it.
  const knownPackages = new SQLiteProjectPackageProjectionRepository(
    database,
    new FileIdentityCache(options.fileIdentityCachePath),
  );
  // The shared folder service doesn't exist yet at this point, and it needs the schedule, which
  // needs these projections. The arrow function breaks that circle by looking up
  // `services.sharedFolders` at each call, so nothing may ask `mayWrite` until the wiring is
  // complete.
  const projections = new ProjectPackageProjectionService({
    repository: knownPackages,
    sharedFolders: { mayWrite: (projectId) => services.sharedFolders.mayWrite(projectId) },
    // The user learns of it by a notice in the project, which lists the paths.
    onClosed: (projectId, paths) => built.workspaceNotices.tellOfFiles(projectId, 'notice.closedFiles', paths),
    keepEditedFiles: built.keepEditedFiles,
    vevaviFolders,
    transcripts: built.sessionTranscripts,
    sessions: built.sessions,
    // Whoever starts the store without agents names no folder for them.
    agentDataRoot: options.agentDataRoot ?? dirname(database.name),
    now,
  });
  const projectPackages = new ProjectPackageSchedule({
    projections,
    // A package that can't be written is logged and not thrown from here. The database already
    // holds the change, so only the folder lags behind, and a later request writes the current
    // state.
    onFailure: ({ projectId, error }) => {
      // After the end of the store, the next start writes them.
      if (!database.open) return;
      console.error(`The package of project ${projectId} is behind; its next change or start tries again`, error);
    },
  });
  // Kept in a variable because the shared folders below read the card places from it too.
  const restoreRepository = new SQLitePortableProjectRestoreRepository(database);
  // Gets the same creation and session services that ordinary work uses, besides its own
  // repository. It also shares `knownPackages` with the writing side, so both go by the same
  // record of packages.
  const portableProjectRestore = new PortableProjectRestoreService({
    repository: restoreRepository,
    filesystemCheckpoint: built.filesystemCheckpoint,
    assetFabric: built.assetFabric,
    assetIngest: built.artifactAssetIngest,
    versions: built.artifactVersionRecording,
    projectFiles: built.projectArtifactDeliveryService,
    nodeRevisions: built.nodeRevisionRepository,
    creation: built.workspaceCreation,
    sessions: built.sessionCreation,
    activation: built.sessionActivation,
    measurements: built.vevaviGeometryMeasurements,
    knownPackages,
    vevaviFolders,
    onDamagedVevavies: (projectId, titles) =>
      built.workspaceNotices.tellOfFiles(projectId, 'notice.damagedVevavies', titles),
    // `parts` are listed as the files of the notice, while `path` is a value for its text,
    // separate from that list.
    onLeftOut: (projectId, parts, path) =>
      built.workspaceNotices.tellOfFiles(projectId, 'notice.leftOut', parts, { path }),
    conversationCopy: built.conversationCopy,
    workspaceCopy: built.workspaceCopy,
    now,
    createId,
  });
  // Takes the key first and returns the callback, so two outcomes share one body. The notice is
  // given the time of the package that was found, not the present time.
  const tell =
    (key: 'notice.keptBeside' | 'notice.unreadable') =>
    (projectId: string, path: string, found: ProjectPackageDescriptor) =>
      built.workspaceNotices.tellOfProject(projectId, key, { path }, found.updatedAt);
  // The order of the entries doesn't matter, as they reach each other through the constants above
  // or through arrow functions.
  return {
    sharedFolders: new SharedFolderService({
      catalog: built.workspaceCatalog,
      knownPackages,
      listCardPaths: (projectId) => restoreRepository.listCardPlaces(projectId).map(({ path }) => path),
      // The constant has the full class as its type, which is why `replace` can be reached here
      // although the returned interface hides it.
      replace: (project, manifest) => portableProjectRestore.replace(project, manifest),
      // Closes the circle: a shared folder may request a package, the schedule hands it to the
      // projections, and these ask the shared folders whether they may write.
      requestPackage: (projectId) => projectPackages.request(projectId),
      // A store started without this option simply tells nobody.
      onTakenOver: () => options.onProjectTakenOver?.(),
      onSetAside: tell('notice.keptBeside'),
      onUnreadable: tell('notice.unreadable'),
      // Passed as a function because the answer changes from call to call; a plain value would
      // freeze the state during wiring.
      isInTransaction: () => database.inTransaction,
      // Taken from the clock of the store, so that a clock supplied from outside governs this
      // service as well.
      nowMs: () => clock.now().getTime(),
    }),
    projectPackageProjections: projections,
    projectPackageSchedule: projectPackages,
    workspaceProjectionReconciliation: new WorkspaceProjectionReconciliationService({
      repository: new SQLiteWorkspaceProjectionReconciliationRepository(database),
      vevaviFolders,
      projections,
    }),
    portableProjectRestore,
    sampleWorkspaceBootstrap: new SampleWorkspaceBootstrapService({
      catalog: built.workspaceCatalog,
      repository: new SQLiteSampleWorkspaceRepository(database),
      maker: new SampleProjectMaker({
        catalog: built.workspaceCatalog,
        unitOfWork: built.unitOfWork,
        creation: built.workspaceCreation,
        portableProjects: portableProjectRestore,
        seeder: new SampleVevaviSeeder({
          assetFabric: built.assetFabric,
          identity: built.vevaviDocumentIdentity,
          documents: built.vevaviDocuments,
          copy: built.workspaceCopy,
          createId,
        }),
        now,
        createId,
      }),
      projectDeletion: built.projectDeletion,
      activation: built.sessionActivation,
      assetFabric: built.assetFabric,
      sampleVevaviRoot: options.sampleVevaviRoot,
      managedProjectsRoot: options.managedProjectsRoot,
    }),
  };
}
