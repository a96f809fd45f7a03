/*
 * Builds the services that keep the canvas and the files in its project folder in step, along with
 * those that follow the agent's work on the canvas. They share one set of dependencies, among them
 * the file journal, the record of files just seen and the list of interrupted moves, so what one
 * service notes there the others can find. Changes to the document go through the coordinator made
 * by the document wiring, which has to run first. Notices and failures leave through callbacks in
 * the same set.
 */
import { VevaviViewPersistenceService } from '../modules/vevavi/application/vevavi-view-persistence-service.js';
import type { NodeRevisionRepository } from '../modules/vevavi/ports/node-revision-repository.js';
import { SQLiteNodeRevisionRepository } from '../modules/vevavi/sqlite/sqlite-node-revision-repository.js';
import { SQLiteVevaviOperationRepository } from '../modules/vevavi-agent/sqlite-vevavi-operation-repository.js';
import { SQLiteVevaviProvenanceRepository } from '../modules/vevavi-agent/sqlite-vevavi-provenance-repository.js';
import { VevaviAgentContextService } from '../modules/vevavi-agent/vevavi-agent-context-service.js';
import { VevaviOperationProjectionService } from '../modules/vevavi-agent/vevavi-operation-projection-service.js';
import { VevaviOperationRecoveryService } from '../modules/vevavi-agent/vevavi-operation-recovery-service.js';
import { VevaviProvenanceService } from '../modules/vevavi-agent/vevavi-provenance-service.js';
import { InterruptedFileMoves } from '../modules/vevavi-files/interrupted-file-moves.js';
import type { KeptFile } from '../modules/vevavi-files/recover-vevavi-file-backups.js';
import { SQLiteVevaviWorkspacePersistenceRepository } from '../modules/vevavi-files/sqlite-vevavi-workspace-persistence-repository.js';
import { VevaviContentKeeper } from '../modules/vevavi-files/vevavi-content-keeper.js';
import { VevaviFileBindingService } from '../modules/vevavi-files/vevavi-file-binding-service.js';
import { VevaviFileJournalService } from '../modules/vevavi-files/vevavi-file-journal-service.js';
import { VevaviFileScanService } from '../modules/vevavi-files/vevavi-file-scan-service.js';
import { VevaviFoundFiles } from '../modules/vevavi-files/vevavi-found-files.js';
import { VevaviNodeCurrentRevisionService } from '../modules/vevavi-files/vevavi-node-current-revision-service.js';
import { VevaviNodeRevisionMaterializationService } from '../modules/vevavi-files/vevavi-node-revision-materialization-service.js';
import { VevaviWorkspacePersistenceService } from '../modules/vevavi-files/vevavi-workspace-persistence-service.js';
import { JustSeenFiles } from '../project-folder/just-seen-files.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import { createVevaviHost } from './vevavi-host.js';
import type { WorkspaceServices } from './workspace-wiring.js';

export interface VevaviFileServices {
  nodeRevisionRepository: NodeRevisionRepository;
  vevaviFileJournal: VevaviFileJournalService;
  vevaviWorkspacePersistence: VevaviWorkspacePersistenceService;
  vevaviViewPersistence: VevaviViewPersistenceService;
  vevaviFileBindings: VevaviFileBindingService;
  vevaviNodeCurrentRevisions: VevaviNodeCurrentRevisionService;
  vevaviFileScan: VevaviFileScanService;
  vevaviOperationProjections: VevaviOperationProjectionService;
  vevaviOperationRecovery: VevaviOperationRecoveryService;
  vevaviAgentContext: VevaviAgentContextService;
  vevaviProvenance: VevaviProvenanceService;
  /**
   * The instance that the services here work with, handed out so that others use it too. A new one
   * would know nothing of what these services noted.
   */
  justSeenFiles: JustSeenFiles;
  interruptedFileMoves: InterruptedFileMoves;
}

/**
 * Needs the document services complete in its second argument, since it reads them at once. What
 * is built later, such as shared folders and project packages, is wrapped in functions below and
 * looked up when called.
 */
export function wireVevaviFiles(
  context: StoreContext,
  built: StoreFoundation & AssetFoundationServices & ConversationServices & WorkspaceServices & VevaviDocumentServices,
): VevaviFileServices {
  const { database, services } = context;
  const { vevaviDocuments: documents, vevaviDocumentIdentity: identity, mutateVevavi, sessions, unitOfWork } = built;
  const { artifactVersionReads: versionReads, artifactVersionWrites: versionWrites, assetFabric } = built;
  const host = createVevaviHost(context);
  // A separate object from the one in the document wiring. Both are given nothing but the same
  // database, so they meet in its rows.
  const nodeRevisions = new SQLiteNodeRevisionRepository(database);
  // Passed on under two names, repository and folders, so services that ask for either one work
  // with the same object.
  const repository = new SQLiteVevaviWorkspacePersistenceRepository(database);
  const fileJournals = new VevaviFileJournalService();
  const justSeenFiles = new JustSeenFiles();
  // Made before the shared set because the content keeper inside it needs this same instance.
  const foundFiles = new VevaviFoundFiles({ sessions, versionWrites, host });
  const interruptedFileMoves = new InterruptedFileMoves({ catalog: built.workspaceCatalog, repository });
  // Every service takes from it what it names.
  const deps = {
    documents,
    identity,
    nodeRevisions,
    repository,
    folders: repository,
    fileJournals,
    foundFiles,
    justSeenFiles,
    interruptedFileMoves,
    operations: new SQLiteVevaviOperationRepository(database),
    host,
    unitOfWork,
    mutateVevavi,
    now: context.now,
    keeper: new VevaviContentKeeper({ nodeRevisions, versionReads, versionWrites, assetFabric, foundFiles }),
    materialization: new VevaviNodeRevisionMaterializationService({ versionReads, assetFabric }),
    onNoFiles: (projectId: string, paths: readonly string[]) =>
      built.workspaceNotices.tellOfFiles(projectId, 'notice.noFiles', paths),
    // Tells only of kept files whose content no node revision holds. Of two files where the hash
    // of the first is known and that of the second is not, the notice names just the second path.
    // When all of them are known, or the list is empty, no notice is sent.
    onKept(projectId: string, files: readonly KeptFile[]) {
      const news = files.filter(({ contentHash }) => !nodeRevisions.holdsContent(contentHash)).map(({ path }) => path);
      if (news.length > 0) built.workspaceNotices.tellOfFiles(projectId, 'notice.keptFiles', news);
    },
    sharedFolders: {
      // Asked anew at each call, so the answer is the current one and not that of the moment of
      // wiring.
      workspaceId: () => services.sharedFolders.workspaceId(),
      mayWrite: (projectId: string) => services.sharedFolders.mayWrite(projectId),
    },
    projectPackages: { request: (projectId: string) => services.projectPackageSchedule.request(projectId) },
    // The work may fail after the database is closed, and then there is nothing to report. While
    // it is open, the error is logged and not thrown on, so a folder that cannot be written does
    // not undo the change to the canvas.
    onFailure: (vevaviId: string, error: unknown) => {
      // After the end of the store, the next start writes them.
      if (!database.open) return;
      console.error(`The folder of Vevavi ${vevaviId} is behind; its next change or start tries again`, error);
    },
  };
  // Most services take the shared set whole. The projections also need relations and new ids, and
  // the agent context needs sessions, canvas states and content mutations, so these two extend it.
  return {
    nodeRevisionRepository: nodeRevisions,
    vevaviFileJournal: fileJournals,
    vevaviWorkspacePersistence: new VevaviWorkspacePersistenceService(deps),
    vevaviViewPersistence: new VevaviViewPersistenceService(deps),
    vevaviFileBindings: new VevaviFileBindingService(deps),
    vevaviNodeCurrentRevisions: new VevaviNodeCurrentRevisionService(deps),
    vevaviFileScan: new VevaviFileScanService(deps),
    vevaviOperationProjections: new VevaviOperationProjectionService({
      ...deps,
      relations: built.vevaviRelations,
      createId: context.createId,
    }),
    vevaviOperationRecovery: new VevaviOperationRecoveryService(deps),
    vevaviProvenance: new VevaviProvenanceService(new SQLiteVevaviProvenanceRepository(database)),
    justSeenFiles,
    interruptedFileMoves,
    vevaviAgentContext: new VevaviAgentContextService({
      ...deps,
      sessions,
      states: built.vevaviStateReads,
      contentMutations: built.vevaviNodeContentMutations,
      materialLibrary: {
        resolveAccess: (sessionId, versionId) => services.materialLibrary.resolveAccess(sessionId, versionId),
      },
      // The observations are looked up at the call, when the agent asks about nodes whose
      // execution is still pending.
      resolvePending: (sessionId, nodeIds) =>
        services.piAmbrelExecutionObservations.resolvePendingVevaviExecutions(sessionId, nodeIds),
    }),
  };
}
