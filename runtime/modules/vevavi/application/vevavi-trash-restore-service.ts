import { existsSync } from 'node:fs';
import { posix } from 'node:path';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { vevaviFileKind } from '../../../project-folder/asset-file-guards.js';
import {
  projectRelativePath,
  resolveProjectPath,
  resolveVevaviPath,
  withForwardSlashes,
} from '../../../project-folder/project-paths.js';
import type { SessionRepository } from '../../conversation/session-repository.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { NodeRevisionRepository } from '../ports/node-revision-repository.js';
import type { VevaviDocumentRepository, VevaviTrashRestoreNode } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import type { ChangeVevavi } from './change-vevavi.js';
import { refitVevaviGroups } from './refit-vevavi-groups.js';
import { restoredPositions } from './restored-positions.js';
import { shownEdgeChanges } from './shown-edge-changes.js';
import type { VevaviFileMove } from './vevavi-file-moves.js';
import { vevaviNodeUpserts } from './vevavi-node-upserts.js';

export interface VevaviTrashRestoreServiceDependencies {
  documents: VevaviDocumentRepository;
  changeVevavi: ChangeVevavi;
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

  /** All of them or none. A group comes back alone, unless its members are named too. */
  restore(sessionOrVevaviId: string, nodeIds: readonly string[]): { restoredNodeIds: string[] } {
    const { documents, changeVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const requestedIds = [...new Set(nodeIds)];
    if (requestedIds.length === 0) return { restoredNodeIds: [] };
    const trashed = documents.listTrashRestoreNodes(vevaviId, requestedIds);
    if (trashed.length < requestedIds.length) throw new Error('Some Nodes are not in Trash or do not exist');
    const workspace = host.vevaviWorkspace(vevaviId);
    const moves = this.#planMoves(vevaviId, workspace, trashed);
    const active = documents.listActiveDocumentNodes(vevaviId);
    const { plan } = changeVevavi({
      vevaviId,
      read: () => ({ nodes: [...active, ...trashed] }),
      plan: (document) => document.restoreNodes(requestedIds),
      reason: (plan) => host.copy('vevavi.reason.restoreTrashNodes', { count: plan.nodeIds.length }),
      write: (_plan, { moveFiles }) => {
        moveFiles(moves);
        return this.#write(vevaviId, workspace, active, trashed);
      },
    });
    return { restoredNodeIds: [...plan.nodeIds] };
  }

  /** Refuses before the first file moves. */
  #planMoves(
    vevaviId: string,
    workspace: VevaviWorkspace | undefined,
    trashed: readonly VevaviTrashRestoreNode[],
  ): VevaviFileMove[] {
    const withFile = trashed.filter(({ filePath }) => filePath);
    if (withFile.length === 0) return [];
    if (!workspace) throw new Error('Project working directory is unavailable, so Node files cannot be restored');
    const { projectRoot, vevaviRoot } = workspace;
    // A card holds its name also while its file is missing.
    const active = this.#deps.documents.listFileScanNodes(vevaviId);
    const taken = new Set(active.map(({ filePath }) => withForwardSlashes(filePath)));
    return withFile.map(({ id, filePath = '', trashPath }) => {
      if (!trashPath) throw new Error(`Trashed file for Node ${id} is unavailable`);
      const source = resolveProjectPath(projectRoot, trashPath);
      const target = resolveVevaviPath(vevaviRoot, filePath);
      const name = withForwardSlashes(filePath);
      if (!existsSync(source)) throw new Error(`Trashed file for Node ${id} does not exist`);
      if (taken.has(name) || existsSync(target)) {
        throw new Error(`A file already exists at the restore location: ${filePath}`);
      }
      taken.add(name);
      return { source, target };
    });
  }

  #write(
    vevaviId: string,
    workspace: VevaviWorkspace | undefined,
    active: readonly VevaviDocumentNode[],
    trashed: readonly VevaviTrashRestoreNode[],
  ): VevaviChange[] {
    const { documents } = this.#deps;
    const owner = workspace && this.#artifactOwner(workspace);
    const positions = restoredPositions(active, trashed);
    documents.restoreNodes(
      vevaviId,
      trashed.map((node) => ({ id: node.id, ...positions.get(node.id)!, data: this.#restoredData(node, owner) })),
    );
    const groupIds = trashed.flatMap(({ id, kind, groupId }) => (kind === 'group' ? id : (groupId ?? [])));
    const { changedNodeIds } = refitVevaviGroups(this.#deps, vevaviId, groupIds);
    const edges = documents.listDocumentEdges(vevaviId);
    return [
      ...vevaviNodeUpserts(documents, vevaviId, [...trashed.map(({ id }) => id), ...changedNodeIds]),
      ...shownEdgeChanges({ nodes: active, edges }, { nodes: [...active, ...trashed], edges }),
    ];
  }

  #artifactOwner({ vevaviId, projectRoot, vevaviRoot }: VevaviWorkspace): ArtifactOwner | undefined {
    const { sessions, host } = this.#deps;
    const sessionId = sessions.findLatestVevaviSessionId(vevaviId);
    const cwdId = sessionId && host.getProjectWorkspace(sessionId).folder?.id;
    return sessionId && cwdId ? { sessionId, cwdId, projectRoot, vevaviRoot } : undefined;
  }

  /** A medium that was never listed as an artifact becomes one: cards show media by their items. */
  #restoredData(node: VevaviTrashRestoreNode, owner: ArtifactOwner | undefined): VevaviNodeData {
    const { nodeRevisions, host } = this.#deps;
    const { id, filePath, currentRevisionId, data } = node;
    if (!filePath) return data;
    if (currentRevisionId) nodeRevisions.restoreWorkspaceLocator(currentRevisionId, filePath);
    const kind = vevaviFileKind(filePath);
    if (!owner || data.items?.length || kind === 'file') return data;

    const { sessionId, cwdId, projectRoot, vevaviRoot } = owner;
    const candidate = host.createProjectFileArtifactCandidate(sessionId, {
      cwdId,
      projectRelativePath: projectRelativePath(projectRoot, resolveVevaviPath(vevaviRoot, filePath)),
      kind,
      name: posix.basename(withForwardSlashes(filePath)),
    });
    const metadata = { provider: 'workspace.restore' };
    const item = host.recordArtifactVersion({ sessionId, vevaviNodeId: id, item: candidate, metadata });
    if (currentRevisionId) nodeRevisions.attachArtifactItem(currentRevisionId, item.id);
    return { ...data, title: item.name, items: [item] };
  }
}
