/*
 * Carries out the edits of a canvas by translating each command into a call of a service. Four
 * functions each build a table of actions for one area, and these are merged into the one table
 * behind the handler. An action picks the fields its service needs, calls it, and answers with the
 * ids of the cards or groups concerned, or with nothing where no id is of use. The actions hold no
 * state of their own: what a canvas contains lives in the services, and a failing service makes
 * the command fail.
 */
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import type { VevaviNodeData } from '../../shared/contracts/vevavi.js';
import type { WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import type { ExecutePiRun } from '../agent/engine/execute-pi-run.js';
import type { VevaviResizeInput } from '../modules/vevavi/application/vevavi-node-geometry-mutation-service.js';
import type { Services } from '../store/store-services.js';
import { type CommandActions, createCommandHandler, publishAfter } from './command-handler.js';
import { regenerateVevaviNode } from './regenerate-vevavi-node.js';

/**
 * Regenerating a card gets this whole object, the run executor and the default model included. The
 * other actions work with `services` alone.
 */
export interface VevaviCommandDependencies {
  executePiRun: ExecutePiRun;
  defaultModelId: string;
  notifyWorkspaceSnapshot(): void;
  services: Services<
    | 'vevaviDocumentIdentity'
    | 'vevaviStateReads'
    | 'vevaviNodeCreations'
    | 'vevaviNodeContentMutations'
    | 'vevaviAgentContext'
    | 'vevaviNodeTrash'
    | 'vevaviTrashRestore'
    | 'vevaviFileScan'
    | 'vevaviNodeCurrentRevisions'
    | 'vevaviNodePlacement'
    | 'vevaviNodeSplits'
    | 'vevaviNodeGeometryMutations'
    | 'vevaviGeometryMeasurements'
    | 'vevaviQuickAlign'
    | 'vevaviRelations'
    | 'vevaviGrouping'
    | 'vevaviRevisions'
    | 'vevaviViewPersistence'
    | 'vevaviTransfers'
    | 'vevaviClipboard'
    | 'artifactVersionRestore'
    | 'workspaceCopy'
  >;
}

/**
 * Edits of a canvas. The services tell pages of the document; what they list of canvases and projects is published here:
 * how many cards there are, and which of them changed last.
 */
export function createVevaviCommandHandler(dependencies: VevaviCommandDependencies) {
  // When tables are merged, a later entry silently replaces an earlier one of the same name, so a
  // command belongs in exactly one of the four. All of them are inside `publishAfter`, so an
  // action added to any table is published as well.
  return createCommandHandler(
    publishAfter(dependencies.notifyWorkspaceSnapshot, {
      ...countingActions(dependencies),
      ...nodeActions(dependencies),
      ...geometryActions(dependencies),
      ...groupActions(dependencies),
    }),
  );
}

/** Actions that change how many cards a canvas has. */
function countingActions({ services }: VevaviCommandDependencies) {
  const { vevaviRevisions: revisions, vevaviClipboard, vevaviTransfers } = services;
  return {
    'vevavi.node.create': (command) => ({ nodeIds: [createNode(services, command)] }),
    'vevavi.node.fillText': ({ sessionId, nodeId, text, sourceNodeIds, overRevisionId }) => {
      // The command names a conversation, but the check of the current revision needs the id of
      // the canvas.
      const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
      // The text was meant to replace one particular revision. If the card has moved on since,
      // nothing is written, and the empty list tells the caller so. Without `overRevisionId` there
      // is no such condition, and the text is written in any case.
      if (overRevisionId && !services.vevaviFileScan.isCurrent(vevaviId, nodeId, overRevisionId))
        return { nodeIds: [] };
      services.vevaviAgentContext.fillText(sessionId, { targetNodeId: nodeId, text, sourceNodeIds });
      return { nodeIds: [nodeId] };
    },
    'vevavi.node.remove': ({ sessionId, nodeIds }) => {
      // The answer repeats the ids that were asked for, unlike restoring and splitting, which
      // answer what the service reports.
      services.vevaviNodeTrash.remove(sessionId, nodeIds);
      return { nodeIds };
    },
    'vevavi.node.restore': ({ sessionId, nodeIds }) => ({
      nodeIds: services.vevaviTrashRestore.restore(sessionId, nodeIds).restoredNodeIds,
    }),
    'vevavi.node.splitItems': ({ sessionId, nodeId }) => ({
      nodeIds: services.vevaviNodeSplits.split(sessionId, nodeId).createdNodeIds,
    }),
    'vevavi.undo': ({ sessionId }) => stepAnswer(revisions.restoreLatest(sessionId, 'undo')),
    'vevavi.redo': ({ sessionId }) => stepAnswer(revisions.restoreLatest(sessionId, 'redo')),
    'vevavi.history.restore': ({ sessionId, revisionId, direction }) =>
      stepAnswer(revisions.restoreHistoryRevision(sessionId, revisionId, direction)),
    async 'vevavi.transfer.import'({ sessionId, document }) {
      const { importedNodeIds, missingFileCount } = await vevaviTransfers.importDocument(sessionId, document);
      // The count is there only when files are missing: 0 adds no field at all, while 2 adds
      // `missingFileCount: 2`. Callers can test for its presence.
      return { nodeIds: importedNodeIds, ...(missingFileCount > 0 && { missingFileCount }) };
    },
    'vevavi.fragment.paste': ({ sessionId, clipboardId, placement }) =>
      vevaviClipboard.paste(sessionId, clipboardId, placement),
    'artifact.version.restore': async ({ sessionId, familyId, version }) => ({
      nodeIds: [(await services.artifactVersionRestore.restoreFamilyVersion(sessionId, familyId, version)).nodeId],
    }),
  } satisfies CommandActions;
}

/**
 * Undo, redo and a jump in the history name no cards. `restored` is not passed on, so a step that
 * restored nothing answers `{}`, just like an ordinary one that did.
 */
const stepAnswer = ({ keepsContent }: { restored: boolean; keepsContent?: true }) =>
  keepsContent ? { keepsContent } : {};

/**
 * Actions on cards that exist already, and on the relations between them. Where `void` stands
 * before a call, the result of the service is dropped and the command answers nothing.
 */
function nodeActions(dependencies: VevaviCommandDependencies) {
  const { services } = dependencies;
  return {
    'vevavi.node.update': ({ sessionId, nodeId, sourceNodeIds, isSteppedTo, ...update }) => {
      // The fields are named one by one, so that whatever else the command carries, such as its
      // `type`, stays out of the update.
      const { title, description, prompt, generation } = update;
      const updates = [{ nodeId, title, description, prompt, generation }];
      services.vevaviNodeContentMutations.update({ sessionOrVevaviId: sessionId, updates, isSteppedTo });
      // An empty list is still a list and is passed on as an order without sources. Only a command
      // that leaves the field out keeps the relations as they are.
      if (sourceNodeIds) services.vevaviRelations.order(sessionId, nodeId, sourceNodeIds);
      return { nodeIds: [nodeId] };
    },
    'vevavi.node.leave': ({ nodeId }) => void services.vevaviRevisions.leaveNode(nodeId),
    'vevavi.node.revision.setCurrent': ({ sessionId, nodeId, revisionId }) => {
      services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId });
      return { nodeIds: [nodeId] };
    },
    'vevavi.node.regenerate': async ({ sessionId, nodeId, model }) => {
      // Waiting here lets a failure reject the command, where it would otherwise go unhandled
      // after a successful answer.
      await regenerateVevaviNode(dependencies, { sessionId, nodeId, model });
      return { nodeIds: [nodeId] };
    },
    'vevavi.edge.connect': ({ sessionId, relations }) => void services.vevaviRelations.connect(sessionId, relations),
    'vevavi.edge.disconnect': ({ sessionId, relations }) =>
      void services.vevaviRelations.disconnect(sessionId, relations),
    'vevavi.fragment.copy': ({ sessionId, nodeIds, clipboardId }) => {
      // The caller chooses the clipboard id and names the same one when it pastes the fragment or
      // asks for its files.
      services.vevaviClipboard.copy(sessionId, nodeIds, clipboardId);
      return { nodeIds };
    },
  } satisfies CommandActions;
}

/**
 * Places and sizes. An automatic layout answers the cards that were moved, which may differ from
 * those asked for. It gets a scope only when the command has a list: a missing list sets no limit,
 * while an empty one still limits the layout to the cards named, which are none.
 */
function geometryActions({ services }: VevaviCommandDependencies) {
  const { vevaviQuickAlign, vevaviNodeGeometryMutations: geometry } = services;
  // Cards and groups share this action, because a group is resized by its node id just as a card
  // is.
  const resize = (input: { sessionId: string } & Omit<VevaviResizeInput, 'sessionOrVevaviId'>) => {
    const { sessionId, nodeId, width, height, position, showsAllText } = input;
    geometry.resize({ sessionOrVevaviId: sessionId, nodeId, width, height, position, showsAllText });
    return { nodeIds: [nodeId] };
  };
  return {
    'vevavi.nodes.move': ({ sessionId, positions, takenFrom, expectedRevision }) => {
      // Both `takenFrom` and `expectedRevision` are handed on as they came. Nothing is compared
      // here, so a conflict has to surface as an error of the service.
      geometry.move({ sessionOrVevaviId: sessionId, positions, takenFrom, expectedRevision });
      return { nodeIds: positions.map(idOfNode) };
    },
    'vevavi.moveNode': ({ sessionId, nodeId, position, expectedRevision }) => {
      // One card is moved as a list of one, with the fields of its position beside its id. That
      // way both commands go through the same `move`.
      const positions = [{ nodeId, ...position }];
      geometry.move({ sessionOrVevaviId: sessionId, positions, expectedRevision });
      return { nodeIds: [nodeId] };
    },
    'vevavi.autoLayout': ({ sessionId, nodeIds }) => ({
      nodeIds: vevaviQuickAlign.quickAlign(sessionId, nodeIds && { scope: 'nodes', nodeIds }).movedNodeIds,
    }),
    'vevavi.node.resize': resize,
    'vevavi.group.resize': resize,
    'vevavi.node.resizeMode.set': ({ sessionId, nodeId, mode }) => {
      geometry.setResizeMode(sessionId, nodeId, mode);
      return { nodeIds: [nodeId] };
    },
    'vevavi.nodeGeometry.report': ({ sessionId, measurements }) => {
      services.vevaviGeometryMeasurements.report(sessionId, measurements);
      // The ids follow the order of the measurements, and a card measured twice appears twice.
      return { nodeIds: measurements.map(idOfNode) };
    },
    'vevavi.sight.report': ({ sessionId, ...sight }) => void services.vevaviNodePlacement.see(sessionId, sight),
    'vevavi.viewport.persist': ({ sessionId, viewport }) =>
      void services.vevaviViewPersistence.persistViewport(sessionId, viewport),
  } satisfies CommandActions;
}

/**
 * Answers name what the command was about: making a group, changing its members and dropping a
 * card answer cards, while removing and collapsing answer groups.
 */
function groupActions({ services: { vevaviGrouping } }: VevaviCommandDependencies) {
  return {
    'vevavi.group.create': ({ sessionId, title, nodeIds, position }) => {
      // A group made by this command is marked as unnamed even though a title comes with it. The
      // answer lists the members and not the id of the new group.
      vevaviGrouping.createGroup(sessionId, { title, nodeIds, position, isUnnamed: true });
      return { nodeIds };
    },
    'vevavi.group.updateMembers': ({ sessionId, assignments }) => {
      vevaviGrouping.setGroups(sessionId, assignments);
      return { nodeIds: assignments.map(idOfNode) };
    },
    'vevavi.group.dropNode': ({ sessionId, nodeId, position, groupId, others }) => {
      vevaviGrouping.dropNode(sessionId, { nodeId, position, groupId, others });
      return { nodeIds: [nodeId] };
    },
    'vevavi.group.remove': ({ sessionId, groupIds }) => {
      vevaviGrouping.ungroup(sessionId, groupIds);
      return { groupIds };
    },
    'vevavi.group.setCollapsed': ({ sessionId, groupId, collapsed }) => {
      // The service takes a list of changes, so the single one is wrapped.
      vevaviGrouping.setCollapsed(sessionId, [{ groupId, collapsed }]);
      return { groupIds: [groupId] };
    },
  } satisfies CommandActions;
}

/**
 * Used only while a command is carried out, when the module has long been loaded. That is why it
 * can stand below the functions that use it.
 */
const idOfNode = ({ nodeId }: { nodeId: string }) => nodeId;

/** Answers the id of the new card. */
function createNode(
  { vevaviNodeCreations, workspaceCopy }: Services<'vevaviNodeCreations' | 'workspaceCopy'>,
  command: RuntimeCommandOf<'vevavi.node.create'>,
): string {
  // The default covers a missing list only, so both ways of creating a card below can count on an
  // array.
  const { sessionId: sessionOrVevaviId, kind, title, sourceNodeIds = [], position } = command;
  if (command.draft) {
    // A draft says with `requestedKind` what it is to become, and its settings come from fields of
    // their own. `kind` and `generation` count only for the finished card further down.
    const { requestedKind, draftGeneration, draftImageTransform, draftApiTool, draftShape } = command;
    // Each optional setting is added only when it is there, so an absent one leaves no key behind
    // instead of an explicit `undefined`.
    return vevaviNodeCreations.addDraft({
      sessionOrVevaviId,
      sourceNodeIds,
      position,
      isByUser: true,
      initial: { title },
      ...(requestedKind && { requestedKind }),
      ...(draftGeneration && { generation: draftGeneration }),
      ...(draftImageTransform && { imageTransform: draftImageTransform }),
      ...(draftApiTool && { apiTool: draftApiTool }),
      ...(draftShape && { shape: draftShape }),
    });
  }
  // Without `draft`, the card is complete from the start and gets its content now.
  const data = instructionData(command, workspaceCopy);
  const place = { position, isByUser: true };
  return vevaviNodeCreations.addNodeWithSources({ sessionOrVevaviId, kind, data, sourceNodeIds, ...place });
}

/**
 * The heading depends on the sources: none gives `NOTE`, one or more give `GENERATION BRIEF`. An
 * empty description is kept, because only `undefined` counts as missing. With a generation of
 * ratio `16:9` and 4 branches, the badge is worded from `16:9` and a count of 4. That wording is
 * stored with the card, so a later change of language does not reach it.
 */
function instructionData(
  { title, description, generation, sourceNodeIds = [] }: RuntimeCommandOf<'vevavi.node.create'>,
  copy: WorkspaceCopy,
): VevaviNodeData {
  return {
    eyebrow: sourceNodeIds.length > 0 ? 'GENERATION BRIEF' : 'NOTE',
    title,
    ...(description !== undefined && { description }),
    ...(generation && {
      badge: copy('vevavi.generationBranches', {
        aspectRatio: generation.aspectRatio,
        count: generation.branchCount,
      }),
      generation,
    }),
    status: 'ready',
  };
}
