import type { VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import type { DomainEventCollector } from '../../../kernel/domain-event.js';
import type { FilesystemCheckpoint } from '../../../kernel/filesystem-checkpoint.js';
import { VevaviDocument, type VevaviMutationPlan } from '../domain/vevavi-document.js';
import type { VevaviMutationHost } from '../ports/vevavi-document-host.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { publishVevaviChange } from './publish-vevavi-change.js';
import { refitVevaviGroups } from './refit-vevavi-groups.js';
import { planRestoredFiles } from './restored-files.js';
import { applyVevaviPlan } from './run-vevavi-change.js';
import { type MoveVevaviFiles, runVevaviFileChange } from './run-vevavi-file-change.js';
import { shownEdgeChanges } from './shown-edge-changes.js';
import type { VevaviCommitDeps } from './vevavi-document-delta-commit.js';
import { vevaviNodeUpserts } from './vevavi-node-upserts.js';

export interface VevaviNodeTrashServiceDependencies extends VevaviCommitDeps {
  filesystemCheckpoint: FilesystemCheckpoint;
  host: VevaviMutationHost &
    Pick<
      VevaviHost,
      | 'getVevaviId'
      | 'vevaviWorkspace'
      | 'reconcileRestoredVevaviOperations'
      | 'measuredVevaviNodeSizes'
      | 'clearMeasuredNodeGeometry'
    >;
}

/** Takes cards off the canvas. Their rows and files are kept, so that they can come back. */
export class VevaviNodeTrashService {
  readonly #deps: VevaviNodeTrashServiceDependencies;

  constructor(deps: VevaviNodeTrashServiceDependencies) {
    this.#deps = deps;
  }

  /** A group takes its members along, and the answer names them too. */
  remove(
    sessionOrVevaviId: string,
    nodeIds: readonly string[],
    beforeCommit?: (result: { removedNodeIds: string[] }) => void,
  ): { removedNodeIds: string[] } {
    const { host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    if (nodeIds.length === 0) {
      const result = { removedNodeIds: [] };
      beforeCommit?.(result);
      return result;
    }
    const { result, delta } = runVevaviFileChange(this.#deps, (events, moveFiles) => {
      const { removedNodeIds, delta } = this.#trash(vevaviId, nodeIds, events, moveFiles);
      const result = { removedNodeIds };
      beforeCommit?.(result);
      return { result, delta };
    });
    host.clearMeasuredNodeGeometry(vevaviId, result.removedNodeIds);
    if (delta) publishVevaviChange(host, delta);
    else host.persistVevaviWorkspace(vevaviId);
    return result;
  }

  /** Without a delta when all of them were in the trash already. */
  #trash(
    vevaviId: string,
    nodeIds: readonly string[],
    events: DomainEventCollector,
    moveFiles: MoveVevaviFiles,
  ): { removedNodeIds: string[]; delta?: VevaviDocumentDelta } {
    const { documents, clock, host } = this.#deps;
    const active = documents.listActiveDocumentNodes(vevaviId);
    const alreadyTrashed = documents.findDocumentNodes(vevaviId, nodeIds).filter(({ trashedAt }) => trashedAt);
    const plan = VevaviDocument.rehydrate({
      id: vevaviId,
      revision: documents.getDocumentRevision(vevaviId),
      nodes: [...active, ...alreadyTrashed],
    }).trashNodes(nodeIds);
    const removedNodeIds = [...plan.targetNodeIds];
    const changedIds = new Set(plan.changedNodeIds);
    if (changedIds.size === 0) return { removedNodeIds };

    const trashPaths = this.#moveFiles(plan, moveFiles);
    const write = () => {
      const trashedAt = clock.now().toISOString();
      const trashed = plan.changedNodeIds.map((id) => ({ id, trashPath: trashPaths.get(id) }));
      documents.markNodesTrashed(vevaviId, trashed, trashedAt);
      host.reconcileRestoredVevaviOperations(vevaviId);
      const leftGroups = active.flatMap(({ id, groupId }) =>
        changedIds.has(id) && groupId && !changedIds.has(groupId) ? groupId : [],
      );
      const { changedNodeIds } = refitVevaviGroups(this.#deps, vevaviId, leftGroups);
      const edges = documents.listDocumentEdges(vevaviId);
      const remaining = active.filter(({ id }) => !changedIds.has(id));
      return [
        { type: 'nodes.trashed' as const, nodeIds: [...plan.changedNodeIds], trashedAt },
        ...vevaviNodeUpserts(documents, vevaviId, changedNodeIds),
        ...shownEdgeChanges({ nodes: active, edges }, { nodes: remaining, edges }),
      ];
    };
    const reason = host.copy('vevavi.reason.trashNodes', { count: changedIds.size });
    return { removedNodeIds, delta: applyVevaviPlan(this.#deps, events, { plan, reason, write }) };
  }

  /** Answers where the files are now, relative to the project, by node id. */
  #moveFiles(
    { vevaviId, toRevision, changedNodeIds }: VevaviMutationPlan<{ changedNodeIds: readonly string[] }>,
    moveFiles: MoveVevaviFiles,
  ): ReadonlyMap<string, string> {
    const { documents, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    if (!workspace) return new Map();
    // As when undo goes back to a time before these cards: no file of theirs stays on the canvas.
    const { moves, trashPaths } = planRestoredFiles(workspace, documents.listTrashNodes(vevaviId, changedNodeIds), []);
    moveFiles({ projectRoot: workspace.projectRoot, vevaviId, toRevision }, moves);
    return trashPaths;
  }
}
