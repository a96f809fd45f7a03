/*
 * Builds the services that read and change the canvas document, and the host through which they
 * reach the rest of the store. One repository, one identity service, one pair of history helpers
 * and one mutation coordinator are made first and shared, so the services work on the same
 * document and the same undo stacks. Services that are wired later, such as the file bindings, are
 * reached through the services record at the time of a call. Because of that, nothing here may
 * call the host while the wiring still runs.
 */
import { stateOfPicture } from '../../platform/picture-state.js';
import { readMediaSize } from '../../platform/read-media-size.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import { VevaviDocumentIdentityService } from '../modules/vevavi/application/vevavi-document-identity-service.js';
import { VevaviGeometryMeasurementService } from '../modules/vevavi/application/vevavi-geometry-measurement-service.js';
import { VevaviGroupingService } from '../modules/vevavi/application/vevavi-grouping-service.js';
import { VevaviHistoryStacks } from '../modules/vevavi/application/vevavi-history-stacks.js';
import {
  createVevaviMutationCoordinator,
  type MutateVevavi,
} from '../modules/vevavi/application/vevavi-mutation-coordinator.js';
import { VevaviNodeContentMutationService } from '../modules/vevavi/application/vevavi-node-content-mutation-service.js';
import { VevaviNodeCreationService } from '../modules/vevavi/application/vevavi-node-creation-service.js';
import { VevaviNodeGeometryMutationService } from '../modules/vevavi/application/vevavi-node-geometry-mutation-service.js';
import { VevaviNodePlacementService } from '../modules/vevavi/application/vevavi-node-placement-service.js';
import { VevaviNodeSplitService } from '../modules/vevavi/application/vevavi-node-split-service.js';
import { VevaviNodeTrashService } from '../modules/vevavi/application/vevavi-node-trash-service.js';
import { VevaviQuickAlignService } from '../modules/vevavi/application/vevavi-quick-align-service.js';
import { VevaviRelationService } from '../modules/vevavi/application/vevavi-relation-service.js';
import { VevaviRevisionService } from '../modules/vevavi/application/vevavi-revision-service.js';
import { VevaviStateReadService } from '../modules/vevavi/application/vevavi-state-read-service.js';
import { VevaviStepEffects } from '../modules/vevavi/application/vevavi-step-effects.js';
import { VevaviTrashRestoreService } from '../modules/vevavi/application/vevavi-trash-restore-service.js';
import type { ImportedAsset, VevaviDocumentHost } from '../modules/vevavi/ports/vevavi-document-host.js';
import type { VevaviDocumentRepository } from '../modules/vevavi/ports/vevavi-document-repository.js';
import { SQLiteNodeRevisionRepository } from '../modules/vevavi/sqlite/sqlite-node-revision-repository.js';
import { SQLiteVevaviDocumentRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-document-repository.js';
import { SQLiteVevaviHistoryReadRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-history-read-repository.js';
import { SQLiteVevaviHistoryRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-history-repository.js';
import { SQLiteVevaviStateReadRepository } from '../modules/vevavi/sqlite/sqlite-vevavi-state-read-repository.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import { createVevaviHost } from './vevavi-host.js';
import type { WorkspaceServices } from './workspace-wiring.js';

export interface VevaviDocumentServices {
  vevaviDocuments: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  vevaviDocumentIdentity: VevaviDocumentIdentityService;
  vevaviRevisions: VevaviRevisionService;
  vevaviStateReads: VevaviStateReadService;
  vevaviNodeCreations: VevaviNodeCreationService;
  vevaviNodeContentMutations: VevaviNodeContentMutationService;
  vevaviNodeSplits: VevaviNodeSplitService;
  vevaviNodeTrash: VevaviNodeTrashService;
  vevaviTrashRestore: VevaviTrashRestoreService;
  vevaviRelations: VevaviRelationService;
  vevaviGrouping: VevaviGroupingService;
  vevaviGeometryMeasurements: VevaviGeometryMeasurementService;
  vevaviNodePlacement: VevaviNodePlacementService;
  vevaviNodeGeometryMutations: VevaviNodeGeometryMutationService;
  vevaviQuickAlign: VevaviQuickAlignService;
}

/**
 * Takes what is already built from its second argument, and what does not exist yet from the
 * services of the context. The order inside matters too: step effects need the host, the history
 * stacks need the step effects, and the coordinator needs the stacks.
 */
export function wireVevaviDocuments(
  context: StoreContext,
  built: StoreFoundation & AssetFoundationServices & ConversationServices & WorkspaceServices,
): VevaviDocumentServices {
  const { database, clock, now, createId, services } = context;
  const { workspaceCatalog: catalog, unitOfWork, domainEvents, sessions } = built;
  const documents = new SQLiteVevaviDocumentRepository(database);
  // This one instance goes to the services below and is also returned. The store publishes it as
  // vevaviDocumentIdentity, the name by which the host looks it up.
  const identity = new VevaviDocumentIdentityService({ catalog, documents, createId });
  const host = createDocumentHost(context);
  const history = new SQLiteVevaviHistoryRepository(database);
  const nodeRevisions = new SQLiteNodeRevisionRepository(database);
  const stepEffects = new VevaviStepEffects({ history, nodeRevisions, now, host });
  const historyStacks = new VevaviHistoryStacks({ history, stepEffects, clock, createId });
  // The way to change a document that the services share. It is given the repository, the unit of
  // work, the events and the history stacks together, and the same function is returned for
  // wirings that come later. A second coordinator would need these same stacks, or its steps would
  // be missing from this history.
  const mutateVevavi = createVevaviMutationCoordinator({
    documents,
    unitOfWork,
    domainEvents,
    historyStacks,
    catalog,
    clock,
    createEventId: createId,
    host,
  });
  // Every service takes from it what it names.
  const deps = {
    documents,
    mutateVevavi,
    identity,
    host,
    unitOfWork,
    sessions,
    now,
    createId,
    history,
    historyStacks,
    stepEffects,
    stateReads: new SQLiteVevaviStateReadRepository(database),
    historyReads: new SQLiteVevaviHistoryReadRepository(database),
    nodeRevisions,
  };
  // Held in a variable because placement and alignment must get the very instance that is
  // returned. Sizes are reported to that one, and another instance would not have received them.
  const measurements = new VevaviGeometryMeasurementService(deps);
  const geometryMutations = new VevaviNodeGeometryMutationService(deps);
  // Scan and project files are wrapped in functions since the file services are wired after this
  // and take the result of this function as input. Reading services.vevaviFileScan right here
  // would find nothing.
  const states = new VevaviStateReadService({
    ...deps,
    files: { scan: (vevaviId) => services.vevaviFileScan.scan(vevaviId) },
    projectFiles: {
      projectFilesForVersions: (sessionId, versionIds) =>
        services.projectArtifactDeliveryService.projectFilesForVersions(sessionId, versionIds),
    },
  });
  // Placement and quick alignment get short lists of their own, because they work on services made
  // above instead of on the shared dependencies alone.
  return {
    vevaviDocuments: documents,
    mutateVevavi,
    vevaviDocumentIdentity: identity,
    vevaviRevisions: new VevaviRevisionService(deps),
    vevaviStateReads: states,
    vevaviNodeCreations: new VevaviNodeCreationService(deps),
    vevaviNodeContentMutations: new VevaviNodeContentMutationService(deps),
    vevaviNodeSplits: new VevaviNodeSplitService(deps),
    vevaviNodeTrash: new VevaviNodeTrashService(deps),
    vevaviTrashRestore: new VevaviTrashRestoreService(deps),
    vevaviRelations: new VevaviRelationService(deps),
    vevaviGrouping: new VevaviGroupingService(deps),
    vevaviGeometryMeasurements: measurements,
    vevaviNodePlacement: new VevaviNodePlacementService({ identity, documents, measurements }),
    vevaviNodeGeometryMutations: geometryMutations,
    vevaviQuickAlign: new VevaviQuickAlignService({
      identity,
      states,
      measurements,
      geometryMutations,
      copy: host.copy,
    }),
  };
}

/**
 * Extends the common host with what the document services need beyond it: binding files to nodes,
 * importing assets and the texts that go with them. The members look their service up when called,
 * like those of the common host.
 */
function createDocumentHost(context: StoreContext): VevaviDocumentHost {
  const { services } = context;
  // Shared by the ways to import below, so a file from the disk carries the same provider whether
  // it lands on the canvas or in the library.
  const localImport = { provider: 'local.import' };
  // Spread first, so a member below would win over a common one of the same name.
  return {
    ...createVevaviHost(context),
    bindTextNodeFile: (input) => services.vevaviFileBindings.bindText(input),
    // The origin depends on the run: with an agentRunId the text counts as the agent's, without
    // one as the user's. It stands after the spread, so an origin within the input cannot replace
    // it.
    bindInstructionFile: (input) =>
      services.vevaviFileBindings.bindText({
        ...input,
        origin: input.agentRunId ? 'agent' : 'user',
      }),
    insertImportedNodes: (input) =>
      services.vevaviFileBindings.insertNodes({ ...input, origin: 'import', recipe: localImport }),
    // The version is taken out of the input and goes into the recipe instead, so the binding does
    // not receive it as a field of its own.
    bindArtifactVersionFile: ({ version, ...input }) =>
      services.vevaviFileBindings.bind({
        ...input,
        origin: 'import',
        recipe: { restoredArtifactVersion: version },
      }),
    // The item stays in the input and is also asked for its version. An item without an asset
    // reference gives a recipe whose revision is undefined.
    bindMaterialFile: (input) =>
      services.vevaviFileBindings.bind({
        ...input,
        origin: 'import',
        recipe: { projectedMaterialRevision: input.item.assetRef?.versionId },
      }),

    // Only the width decides. An asset with a width is returned as it is, without opening its
    // file; a missing width or 0 has the file read. A picture of 3000 by 2000 that comes without a
    // size leaves here with both sides. When nothing can be read, a width of 0 stays 0 and is
    // dropped later by importedItem.
    withMediaSize: (asset) => (asset.width ? asset : { ...asset, ...readMediaSize(asset.kind, asset.localPath) }),
    listTogether: (work) => services.assetFabric.writeTogether(work),
    // Records the import under its node, with the nodes it came from added to the provider in the
    // metadata.
    recordImportedArtifact: ({ sessionId, nodeId, asset, sourceNodeIds }) =>
      services.artifactVersionRecording.record({
        sessionId,
        vevaviNodeId: nodeId,
        item: importedItem(asset),
        // Chosen a moment ago. Without it the copy for the card fails, and the import with that.
        isFileSeen: true,
        metadata: { ...localImport, sourceNodeIds },
      }),
    // The asset id serves as the family and the version is fixed at 1. Importing the same file
    // again under a new id therefore starts another family instead of adding version 2 to the
    // first.
    ingestImportedAsset: (sessionId, asset) =>
      services.artifactAssetIngest.ingestArtifactVersion({
        sessionId,
        familyId: asset.id,
        version: 1,
        item: importedItem(asset),
        metadata: localImport,
      }),
    manageLibraryImport: (asset) => services.managedAssetImports.copy(asset),
    markVersionUsed: (sessionId, versionId) => services.assetFabric.markVersionUsed(sessionId, versionId),

    localAssetsCopiedNotice: (count) => services.conversationCopy('asset.localCopied', { count }),
    localFileDescription: () => services.workspaceCopy('asset.localFileDescription'),
    restoredVersionDescription: () => services.workspaceCopy('asset.restoredVersionDescription'),
    splitDescription: (title) => services.workspaceCopy('asset.splitDescription', { title }),
  };
}

/** Callers send more with an asset than its item may keep, and 0 for a side that could not be measured. */
function importedItem(asset: ImportedAsset): ArtifactItem {
  // Picks the fields by name, so extra ones from the caller do not reach the stored item. A 0, an
  // undefined value or an empty hash spreads nothing: width 3000 with height 0 gives an item with
  // a width and no height key. The state of the picture comes last and would win over an earlier
  // field of the same name.
  const { id, name, kind, localPath, size, width, height, contentHash } = asset;
  return {
    id,
    name,
    kind,
    localPath,
    size,
    ...(width && { width }),
    ...(height && { height }),
    ...(contentHash && { contentHash }),
    ...stateOfPicture(kind, localPath),
  };
}
