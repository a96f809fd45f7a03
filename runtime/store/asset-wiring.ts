/*
 * Builds the services that take files into the library, deliver them into projects and put them on
 * a canvas. The objects that several results need are made first and shared: the ingest service,
 * the delivery repository and service, the library queries, the item index and the host. Work that
 * lives in plain functions is bound here to its dependencies, so that callers pass no more than
 * what changes from call to call. Two lookups go through the services of the context and are made
 * at the time of the call, not while wiring.
 */
import { vevaviSelectionFootnoteToken } from '../../shared/vevavi/vevavi-reference.js';
import { ArtifactVersionRestoreService } from '../modules/artifact-delivery/artifact-version-restore-service.js';
import { keepEditedFiles } from '../modules/artifact-delivery/keep-edited-files.js';
import { MaterialLibraryService } from '../modules/artifact-delivery/material-library-service.js';
import { MaterialProjectionService } from '../modules/artifact-delivery/material-projection-service.js';
import { PiArtifactCollectionDeliveryService } from '../modules/artifact-delivery/pi-artifact-collection-delivery-service.js';
import { ProjectArtifactDeliveryService } from '../modules/artifact-delivery/project-artifact-delivery-service.js';
import { repairProjectFiles } from '../modules/artifact-delivery/repair-project-files.js';
import { SQLiteProjectArtifactDeliveryRepository } from '../modules/artifact-delivery/sqlite-project-artifact-delivery-repository.js';
import { ArtifactAssetIngestService } from '../modules/assets/artifact-asset-ingest-service.js';
import { ArtifactLibraryQueryService } from '../modules/assets/artifact-library-query-service.js';
import { ArtifactVersionRecordingService } from '../modules/assets/artifact-version-recording-service.js';
import { deleteForgottenFiles } from '../modules/assets/delete-forgotten-files.js';
import { listEarlyItems } from '../modules/assets/early-items.js';
import { recoverPersonalLibrary } from '../modules/assets/personal-library-recovery.js';
import { RuntimeAssetAccessService } from '../modules/assets/runtime-asset-access-service.js';
import { SQLiteArtifactLibraryReadRepository } from '../modules/assets/sqlite-artifact-library-read-repository.js';
import { SQLiteRuntimeAssetAccessRepository } from '../modules/assets/sqlite-runtime-asset-access-repository.js';
import { VevaviItemIndex } from '../modules/assets/vevavi-item-index.js';
import { SQLiteCardCopies } from '../modules/workspace/sqlite-card-copies.js';
import type { EditedFile } from '../project-folder/project-assets.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import type { VevaviFileServices } from './vevavi-file-wiring.js';
import { createVevaviHost } from './vevavi-host.js';
import type { WorkspaceServices } from './workspace-wiring.js';

export interface AssetServices {
  vevaviItems: VevaviItemIndex;
  artifactLibraryQueries: ArtifactLibraryQueryService;
  runtimeAssetAccess: RuntimeAssetAccessService;
  artifactAssetIngest: ArtifactAssetIngestService;
  artifactVersionRecording: ArtifactVersionRecordingService;
  projectArtifactDeliveryService: ProjectArtifactDeliveryService;
  listEarlyItems(): void;
  /** Runs after the start, on which it would weigh, and before a project is removed. */
  repairProjectFiles(signal: AbortSignal, onlyProjectId?: string): Promise<void>;
  /** Runs after that. */
  deleteForgottenFiles(signal: AbortSignal): Promise<void>;
  /**
   * Takes the edited files of one project with the root they lie under. It returns nothing and is
   * not a promise, so a caller learns of a failure by an exception.
   */
  keepEditedFiles(project: { projectId: string; projectRoot: string }, files: readonly EditedFile[]): void;
  materialLibrary: MaterialLibraryService;
  cardCopies: SQLiteCardCopies;
  /** Called after a damaged database was set aside, with its path. */
  recoverPersonalLibrary(sessionId: string, damagedDatabase: string): void;
  materialProjections: MaterialProjectionService;
  artifactVersionRestore: ArtifactVersionRestoreService;
  piArtifactCollectionDelivery: PiArtifactCollectionDeliveryService;
}

export function wireAssets(
  context: StoreContext,
  built: StoreFoundation &
    AssetFoundationServices &
    ConversationServices &
    WorkspaceServices &
    VevaviDocumentServices &
    VevaviFileServices,
): AssetServices {
  const { database, now, services } = context;
  const { assetFabric, artifactVerifications, artifactVersionWrites: versionWrites, safeAssetLabel } = built;
  // Four services share this host: project delivery, material projection, version restore and
  // collection delivery.
  const host = createVevaviHost(context);
  // Shared by the returned ingest field, the recording of versions and the listing of early items,
  // so that all three take files in through the same asset fabric and with the same wording.
  const assetIngest = new ArtifactAssetIngestService(assetFabric, built.conversationCopy);
  // Deliveries, the repair of project files and the keeping of edited files all use this
  // repository. Whoever changes what it stores has to look at all three.
  const repository = new SQLiteProjectArtifactDeliveryRepository({ database, now });
  const deliveries = new ProjectArtifactDeliveryService({
    repository,
    projectWorkspaces: built.projectWorkspaceQueries,
    assetFabric,
    unitOfWork: built.unitOfWork,
    safeAssetLabel,
    conversationCopy: built.conversationCopy,
    host,
  });
  // The restore of a version looks into the same library that callers query.
  const library = new ArtifactLibraryQueryService(new SQLiteArtifactLibraryReadRepository(database));
  // Returned to callers and also given to the repository for asset access, so both ask one index.
  const vevaviItems = new VevaviItemIndex(database);
  return {
    vevaviItems,
    artifactLibraryQueries: library,
    runtimeAssetAccess: new RuntimeAssetAccessService({
      repository: new SQLiteRuntimeAssetAccessRepository(database, vevaviItems),
      assetFabric,
      // Resolved through services at each call. Passing the method itself would read the identity
      // service now and would lose its this.
      resolveVevaviId: (id) => services.vevaviDocumentIdentity.resolveVevaviId(id),
      safeAssetLabel,
      justSeenFiles: built.justSeenFiles,
    }),
    artifactAssetIngest: assetIngest,
    artifactVersionRecording: new ArtifactVersionRecordingService({
      versionWrites,
      artifactVerifications,
      assetIngest,
      assetFabric,
      now,
    }),
    projectArtifactDeliveryService: deliveries,
    // Takes no arguments from the caller. The unit of work goes along with the ingest service, so
    // the listing can group its writes.
    listEarlyItems: () => listEarlyItems(database, { assetIngest, unitOfWork: built.unitOfWork }),
    // The rest arguments carry the signal and, where given, the one project to repair; without a
    // project id the function receives undefined for it. The promise is handed back, so the caller
    // can wait for the end and sees a rejection.
    repairProjectFiles: (...options) => repairProjectFiles({ repository, deliveries }, ...options),
    // All of built is spread in after database, so a member of that name in built would take its
    // place.
    deleteForgottenFiles: (signal) => deleteForgottenFiles({ database, ...built }, signal),
    // The edits are the project and its files, in the order of the interface; the dependencies
    // come before them.
    keepEditedFiles: (...edits) =>
      keepEditedFiles(
        { repository, assetFabric, unitOfWork: built.unitOfWork, conversationCopy: built.conversationCopy },
        ...edits,
      ),
    cardCopies: new SQLiteCardCopies(database),
    materialLibrary: new MaterialLibraryService({
      assetFabric,
      managedAssetImports: built.managedAssetImports,
      safeAssetLabel,
    }),
    // The lost arguments are the session id and then the path of the damaged database. Both are
    // strings, so the compiler would not notice if they were swapped.
    recoverPersonalLibrary: (...lost) => recoverPersonalLibrary(built, ...lost),
    materialProjections: new MaterialProjectionService({
      assetFabric,
      safeAssetLabel,
      createId: context.createId,
      unitOfWork: built.unitOfWork,
      documents: built.vevaviDocuments,
      creations: built.vevaviNodeCreations,
      provenance: built.vevaviProvenance,
      projectFiles: deliveries,
      host,
    }),
    artifactVersionRestore: new ArtifactVersionRestoreService({
      library,
      documents: built.vevaviDocuments,
      creations: built.vevaviNodeCreations,
      host,
    }),
    piArtifactCollectionDelivery: new PiArtifactCollectionDeliveryService({
      documents: built.vevaviDocuments,
      mutateVevavi: built.mutateVevavi,
      unitOfWork: built.unitOfWork,
      trashRestore: built.vevaviTrashRestore,
      revisions: built.vevaviRevisions,
      relations: built.vevaviRelations,
      files: built.vevaviFileBindings,
      timeline: built.conversationTimeline,
      projectFiles: deliveries,
      host,
      // Asks whether a draft could be filled from these sources before they are delivered to it.
      // The method returns nothing and drops the answer of validateNodeWork, so a refusal can
      // reach the caller as an exception alone.
      assertDraftTakes(vevaviId, targetNodeId, sourceNodeIds) {
        // Each token follows from the place in the list, counted from 0: for the sources a and b,
        // a gets the token of index 0 and b that of index 1. The order of the ids therefore
        // matters, and an id given twice gets two tokens. An empty list gives no references.
        const references = sourceNodeIds.map((nodeId, index) => ({
          nodeId,
          token: vevaviSelectionFootnoteToken(index),
        }));
        // Goes through services at the time of the call, like the identity lookup above.
        services.vevaviAgentContext.validateNodeWork(vevaviId, { targetNodeId, action: 'fill', references });
      },
    }),
  };
}
