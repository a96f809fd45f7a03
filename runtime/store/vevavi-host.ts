/*
 * Gives the canvas services one record of functions through which they call each other without
 * importing each other. A call goes from the record to the service that does the work, and its
 * result comes back unchanged except where it is dropped on purpose. The record keeps no state, so
 * each wiring function can make its own and still reach the same services.
 */
import type { VevaviHost } from '../modules/vevavi/ports/vevavi-host.js';
import type { StoreContext } from './store-context.js';

/**
 * How the services on the canvas reach one another. One record serves them all, since each names the members that it
 * calls. The services are looked up at the call, so one may be built after those that need it.
 */
export function createVevaviHost({ options, services }: StoreContext): VevaviHost {
  // The members close over the services object itself and read from it at each call. The store
  // must therefore fill in this same object and not replace it. A member called before its service
  // has been set fails with a type error.
  return {
    getVevaviId: (id) => services.vevaviDocumentIdentity.resolveVevaviId(id),
    validateNodeIds: (id, nodeIds) => services.vevaviDocumentIdentity.validateNodeIds(id, nodeIds),
    expandGroupNodeIds: (id, nodeIds) => services.vevaviDocumentIdentity.expandGroupNodeIds(id, nodeIds),
    resolveSemanticSourceNodeIds: (id, nodeIds) =>
      services.vevaviDocumentIdentity.resolveSemanticSourceNodeIds(id, nodeIds),
    insertNode: (node) => services.vevaviDocumentIdentity.insertNode(node),
    insertEdge: (id, source, target) => services.vevaviDocumentIdentity.insertEdge(id, source, target),

    vevaviWorkspace: (id) => services.vevaviWorkspacePersistence.get(id),
    // Requests a write of the folder. Code that needs the files at once has to call flush on the
    // same service afterwards, as the whole-project test does before it copies a folder.
    persistVevaviWorkspace: (id) => services.vevaviWorkspacePersistence.requestPersist(id),
    // The listener is optional. Without one the delta is dropped and the change itself goes on.
    publishVevaviDocumentDelta: (delta) => options.onVevaviDocumentDelta?.(delta),

    // Passes its arguments on as they come, here and in the placement members below, so their
    // number and order are decided by the service alone.
    resizeGroupsToMembers: (...input) => services.vevaviGrouping.resizeGroupsToMembers(...input),
    measuredVevaviNodeSizes: (id, nodes) => services.vevaviGeometryMeasurements.sizesFor(id, nodes),
    clearMeasuredNodeGeometry: (id, nodeIds) => services.vevaviGeometryMeasurements.clearMany(id, nodeIds),
    nextVevaviNodePosition: (...input) => services.vevaviNodePlacement.next(...input),
    nextVevaviNodePositions: (...input) => services.vevaviNodePlacement.nextForEach(...input),
    vevaviPlacesAtHand: (...input) => services.vevaviNodePlacement.atHand(...input),
    seenVevaviPart: (vevaviId) => services.vevaviNodePlacement.seenPart(vevaviId),
    nextVevaviPlacesTogether: (...input) => services.vevaviNodePlacement.nextTogether(...input),
    vevaviPlaceOfCopies: (...input) => services.vevaviNodePlacement.forCopies(...input),
    nextPlaceForTool: (...input) => services.vevaviNodePlacement.nextForTool(...input),
    nextResultPositions: (...input) => services.vevaviNodePlacement.nextForResults(...input),

    // The caller holds the journal and hands it back, either to commit it or to roll it back. The
    // host does not remember which journals are open.
    commitVevaviFileJournal: (journal) => services.vevaviFileJournal.commit(journal),
    rollbackVevaviFileJournal: (journal) => services.vevaviFileJournal.rollback(journal),

    findNodeText: (id, nodeId, revisionId) => services.vevaviNodeCurrentRevisions.findText(id, nodeId, revisionId),
    rebuildNodeText: (...text) => services.vevaviNodeCurrentRevisions.rebuildText(...text),
    // Packs the arguments into the one object that setCurrent takes. The result is dropped, so the
    // caller gets nothing to wait for or to read.
    showNodeRevision: (sessionId, nodeId, revisionId, undoneTitle) =>
      void services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId, undoneTitle }),
    keepNodeContent: (id, nodeId, file) => services.vevaviNodeCurrentRevisions.keepContent(id, nodeId, file),

    reconcileRestoredVevaviOperations: (id) => services.vevaviOperationRecovery.reconcile(id),
    updateAgentToolCallVevaviNode: (stepId) =>
      services.vevaviOperationProjections.updateAgentToolCallVevaviNode(stepId),

    recordArtifactVersion: (recording) => services.artifactVersionRecording.record(recording),
    followArtifactFiles: (moves) => services.artifactVersionWrites.followFiles(moves),
    createProjectFileArtifactCandidate: (sessionId, file) =>
      services.projectArtifactDeliveryService.createProjectFileArtifactCandidate(sessionId, file),
    projectFileForVersion: (sessionId, versionId) =>
      services.projectArtifactDeliveryService.projectFileForVersion(sessionId, versionId),
    getProjectWorkspace: (sessionId) => services.projectWorkspaceQueries.get(sessionId),

    addSystemEvent: (sessionId, content) => services.conversationTimeline.addSystemEvent(sessionId, content),
    // Texts are fetched when a step needs them, so a change of language takes effect without
    // wiring the services again.
    copy: (key, values) => services.workspaceCopy(key, values),
  };
}
