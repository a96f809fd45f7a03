/*
 * Puts trashed cards back on the canvas with their files, groups, places and stacking, in one
 * mutation. Ids are checked and file moves planned before it starts, so a refusal there comes
 * before the write. The write step then depends on its order: files move, rows return, names and
 * artifacts follow, groups are settled and refitted, cards are raised, and last the graph is read
 * again to work out the changes to answer. The active and trashed cards read at the start serve
 * throughout as the state before.
 */
import { existsSync } from 'node:fs';
import { posix } from 'node:path';
import { vevaviFileKind } from '../../../../platform/vevavi-file-kind.js';
import { projectRelativePath, resolveVevaviPath, withForwardSlashes } from '../../../project-folder/project-paths.js';
import type { SessionRepository } from '../../conversation/session-repository.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository, VevaviTrashRestoreNode } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { layOnTop } from './lay-on-top.js';
import { refitVevaviGroups } from './refit-vevavi-groups.js';
import { renameNodeFile } from './rename-node-file.js';
import { planRestoredFiles, type RestoredFiles } from './restored-files.js';
import { restoredPositions } from './restored-positions.js';
import { inTheirPlaces, readVevaviGraph, shownEdgeChanges } from './shown-edge-changes.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

/**
 * The whole object is also handed to renameNodeFile and refitVevaviGroups, so narrowing a field
 * here can break those two as well.
 */
export interface VevaviTrashRestoreServiceDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  nodeRevisions: Pick<NodeRevisionRepository, 'attachArtifactItem' | 'restoreWorkspaceLocator'>;
  sessions: Pick<SessionRepository, 'findLatestVevaviSessionId'>;
  host: Pick<
    VevaviHost,
    | 'getVevaviId'
    | 'vevaviWorkspace'
    | 'getProjectWorkspace'
    | 'createProjectFileArtifactCandidate'
    | 'recordArtifactVersion'
    | 'measuredVevaviNodeSizes'
    | 'seenVevaviPart'
    | 'copy'
  >;
}

/** Where the versions of restored media are listed: the latest conversation, and the folder of its project. */
interface ArtifactOwner {
  sessionId: string;
  cwdId: string;
  projectRoot: string;
  vevaviRoot: string;
}

/** Brings cards back from the trash, with their files. */
export class VevaviTrashRestoreService {
  readonly #deps: VevaviTrashRestoreServiceDependencies;

  constructor(deps: VevaviTrashRestoreServiceDependencies) {
    this.#deps = deps;
  }

  /**
   * All of them or none. A group comes back alone, unless its members are named too. Undo does not take away again what has
   * come back by itself.
   */
  restore(
    sessionOrVevaviId: string,
    nodeIds: readonly string[],
    { isByItself = false } = {},
  ): { restoredNodeIds: string[] } {
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    // An id named twice must count once: for ['a', 'a'] the trash yields one row, and the length
    // check below would otherwise compare 1 with 2 and throw.
    const requestedIds = [...new Set(nodeIds)];
    if (requestedIds.length === 0) return { restoredNodeIds: [] };
    const trashed = documents.listTrashRestoreNodes(vevaviId, requestedIds);
    // A single id that is not in the trash refuses the whole request, before any file or row is
    // written.
    if (trashed.length < requestedIds.length) throw new Error('Some Nodes are not in Trash or do not exist');
    const workspace = host.vevaviWorkspace(vevaviId);
    const files = this.#planFiles(vevaviId, workspace, trashed);
    // Read before the write, so it lacks the returning cards. Placement, grouping and the
    // comparison of shown edges rely on that.
    const active = documents.listActiveDocumentNodes(vevaviId);
    const { plan } = mutateVevavi({
      vevaviId,
      read: () => ({ nodes: [...active, ...trashed] }),
      plan: (document) => document.restoreNodes(requestedIds),
      reason: isByItself
        ? undefined
        : (plan) => host.copy('vevavi.reason.restoreTrashNodes', { count: plan.nodeIds.length }),
      write: (_plan, { moveFiles }) => {
        // Files come first, since #listFiles records a medium only if its file exists at its
        // place.
        moveFiles(files.moves);
        const places = restoredPositions(active, trashed, host.seenVevaviPart(vevaviId));
        // Positions must hold an entry for each trashed card. The data goes back as it lay in the
        // trash; later steps may still change it.
        documents.restoreNodes(
          vevaviId,
          trashed.map(({ id, data }) => ({ id, ...places.positions.get(id)!, data })),
        );
        // New names exist only where #planFiles had a workspace, hence the assertion. Renaming
        // precedes #listFiles, which reads the rows again and takes locator, title and path from
        // the file name it finds there.
        for (const [nodeId, name] of files.newNames) renameNodeFile(this.#deps, workspace!, nodeId, name);
        if (workspace) this.#listFiles(workspace, requestedIds);
        // Despite its name, leftGroupIds holds ids of cards: those that got a place outside their
        // group and must leave it.
        const groupIds = this.#joinGroups(vevaviId, active, trashed, places.leftGroupIds);
        const restoredGroupIds = trashed.filter(isGroup).map(({ id }) => id);
        const { changedNodeIds } = refitVevaviGroups(this.#deps, vevaviId, groupIds, {
          nodeIds: [...restoredGroupIds, ...places.movedInGroupIds],
        });
        // Others may have been laid there since.
        const raisedIds = layOnTop(documents, vevaviId, { nodeIds: requestedIds, before: trashed });
        // Read after the last write, so that the answer includes refitted groups and raised cards.
        const restored = readVevaviGraph(documents, vevaviId);
        // Both sides share the same edge rows. What differs between them is therefore due to the
        // cards that came back.
        const before = { nodes: active, edges: restored.edges };
        const upserts = changedVevaviNodeUpserts(documents, vevaviId, [
          ...requestedIds,
          ...groupIds,
          ...changedNodeIds,
          ...raisedIds,
        ]);
        return [...inTheirPlaces(upserts, before, restored), ...shownEdgeChanges(before, restored)];
      },
    });
    return { restoredNodeIds: [...plan.nodeIds] };
  }

  /** Files come back as with undo: one whose name is taken gets another, and a card comes also without its file. */
  #planFiles(
    vevaviId: string,
    workspace: VevaviWorkspace | undefined,
    trashed: readonly VevaviTrashRestoreNode[],
  ): Pick<RestoredFiles, 'moves' | 'newNames'> {
    // Without a file among the cards no project folder is needed, so such cards can come back even
    // where there is none.
    if (!trashed.some(({ filePath }) => filePath)) return { moves: [], newNames: new Map() };
    if (!workspace) throw new Error('Project working directory is unavailable, so Node files cannot be restored');
    // Names that cards on the canvas hold count as taken even if their files are missing, so that
    // two cards do not end up with one file.
    const others = this.#deps.documents.listCardFileNames(vevaviId);
    return planRestoredFiles(
      workspace,
      trashed,
      trashed.map(({ id, filePath }) => ({ id, filePath })),
      others.map(({ filePath }) => filePath),
    );
  }

  /**
   * Answers the groups that have other members now. Nobody could group a card that belongs to a group in the trash,
   * and nobody would see one in a group that is closed.
   */
  #joinGroups(
    vevaviId: string,
    active: readonly VevaviDocumentNode[],
    restored: readonly VevaviDocumentNode[],
    leftGroupIds: readonly string[],
  ): string[] {
    const { documents } = this.#deps;
    // Groups that return in the same request count as present, so a group and its members restored
    // together stay together.
    const groups = new Map([...active, ...restored].filter(isGroup).map((node) => [node.id, node]));
    const isOrphan = ({ id, groupId }: VevaviDocumentNode) => !groups.has(groupId!) || leftGroupIds.includes(id);
    const members = restored.filter(({ groupId }) => groupId);
    const orphans = members.filter(isOrphan);
    // Orphans lose their membership in the row itself. A groupId left behind would still point to
    // a group they are not in.
    documents.updateNodeGroups(
      vevaviId,
      orphans.map(({ id }) => ({ nodeId: id, groupId: null })),
    );
    // A set, because several members of one group should open it once. Groups that return without
    // a member are not in it and stay closed if they were.
    const joined = new Set(members.filter((node) => !isOrphan(node)).map(({ groupId }) => groupId!));
    for (const groupId of joined) {
      const { data } = groups.get(groupId)!;
      if (data.collapsed) documents.updateNodeData(vevaviId, groupId, { ...data, collapsed: false });
    }
    // Restored groups are answered even if no member came with them, because they need fitting
    // too. The set drops those that are also in joined.
    return [...new Set([...restored.filter(isGroup).map(({ id }) => id), ...joined])];
  }

  /**
   * Answers nothing if there is no conversation yet or its project has no folder. Media then still
   * come back, only without being listed.
   */
  #artifactOwner({ vevaviId, projectRoot, vevaviRoot }: VevaviWorkspace): ArtifactOwner | undefined {
    const { sessions, host } = this.#deps;
    const sessionId = sessions.findLatestVevaviSessionId(vevaviId);
    const cwdId = sessionId && host.getProjectWorkspace(sessionId).folder?.id;
    return sessionId && cwdId ? { sessionId, cwdId, projectRoot, vevaviRoot } : undefined;
  }

  /** A medium that was never listed as an artifact becomes one: cards show media by their items. */
  #listFiles(workspace: VevaviWorkspace, nodeIds: readonly string[]): void {
    const { documents, nodeRevisions } = this.#deps;
    const { vevaviId } = workspace;
    const owner = this.#artifactOwner(workspace);
    for (const { id, filePath, currentRevisionId, data } of documents.findDocumentNodes(vevaviId, nodeIds)) {
      if (!filePath) continue;
      // Done ahead of the checks below, because the revision needs the present file name for texts
      // and listed media too, not only for newly listed ones.
      if (currentRevisionId) nodeRevisions.restoreWorkspaceLocator(currentRevisionId, filePath);
      // Files of the kind 'file' are not media and are passed over like cards that have items. Of
      // sky.PNG and c.md, both without items, only the picture is recorded.
      const isListed = data.items?.length || vevaviFileKind(filePath) === 'file';
      if (!owner || isListed || !existsSync(resolveVevaviPath(workspace.vevaviRoot, filePath))) continue;
      const item = this.#recordArtifact(owner, id, filePath);
      if (currentRevisionId) nodeRevisions.attachArtifactItem(currentRevisionId, item.id);
      // The title becomes the file name: a card "a" whose picture is sky.PNG is called sky.PNG
      // afterwards.
      documents.updateNodeData(vevaviId, id, { ...data, title: item.name, items: [item] });
    }
  }

  #recordArtifact({ sessionId, cwdId, projectRoot, vevaviRoot }: ArtifactOwner, nodeId: string, filePath: string) {
    const { host } = this.#deps;
    // The card holds a path within the canvas folder, the artifact needs one within the project:
    // sky.PNG becomes Vevavies/Canvas/sky.PNG in the tests. Slashes are turned before the name is
    // taken, as posix.basename does not split at backslashes.
    const item = host.createProjectFileArtifactCandidate(sessionId, {
      cwdId,
      projectRelativePath: projectRelativePath(projectRoot, resolveVevaviPath(vevaviRoot, filePath)),
      kind: vevaviFileKind(filePath),
      name: posix.basename(withForwardSlashes(filePath)),
    });
    // The recorded item is answered, not the candidate: its id is what the caller attaches to the
    // revision and puts on the card.
    return host.recordArtifactVersion({
      sessionId,
      vevaviNodeId: nodeId,
      item,
      metadata: { provider: 'workspace.restore' },
    });
  }
}

const isGroup = ({ kind }: VevaviDocumentNode) => kind === 'group';
