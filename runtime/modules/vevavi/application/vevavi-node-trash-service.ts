/*
 * Moves cards to the trash without deleting their rows. remove() hands the mutation a document
 * with the active nodes and the named ones that are in the trash already, and the plan decides
 * which are targets and which really change. #write then moves the files, marks the rows, recounts
 * the groups that lost members and answers the changes to publish. The files go first, because
 * their new paths are stored with the mark.
 */
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { countGroupMembers } from './refit-vevavi-groups.js';
import { planRestoredFiles } from './restored-files.js';
import { shownEdgeChanges } from './shown-edge-changes.js';
import type { MutateVevavi, VevaviChangeContext } from './vevavi-mutation-coordinator.js';

export interface VevaviNodeTrashServiceDependencies {
  documents: VevaviDocumentRepository;
  unitOfWork: UnitOfWork;
  mutateVevavi: MutateVevavi;
  now: () => string;
  host: Pick<
    VevaviHost,
    | 'getVevaviId'
    | 'vevaviWorkspace'
    | 'reconcileRestoredVevaviOperations'
    | 'measuredVevaviNodeSizes'
    | 'clearMeasuredNodeGeometry'
    | 'copy'
  >;
}

/** Takes cards off the canvas. Their rows and files are kept, so that they can come back. */
export class VevaviNodeTrashService {
  readonly #deps: VevaviNodeTrashServiceDependencies;

  constructor(deps: VevaviNodeTrashServiceDependencies) {
    this.#deps = deps;
  }

  /** A group takes its members along, and the answer names them too, as well as those that were in the trash already. */
  remove(sessionOrVevaviId: string, nodeIds: readonly string[]): { removedNodeIds: string[] } {
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    // Nothing named means no mutation at all, so no undo entry or change arises.
    if (nodeIds.length === 0) return { removedNodeIds: [] };
    const { plan } = mutateVevavi({
      vevaviId,
      read: () => {
        // The filter leaves out named nodes that are still active, as these are in the active list
        // and would otherwise appear twice.
        const alreadyTrashed = documents.findDocumentNodes(vevaviId, nodeIds).filter(({ trashedAt }) => trashedAt);
        return { nodes: [...documents.listActiveDocumentNodes(vevaviId), ...alreadyTrashed] };
      },
      plan: (document) => document.trashNodes(nodeIds),
      // The count is that of the nodes that change, so members taken along with a group are
      // counted and nodes already in the trash are not.
      reason: ({ changedNodeIds }) => host.copy('vevavi.reason.trashNodes', { count: changedNodeIds.length }),
      write: ({ changedNodeIds }, context) => this.#write(vevaviId, changedNodeIds, context),
    });
    return { removedNodeIds: [...plan.targetNodeIds] };
  }

  #write(vevaviId: string, trashedNodeIds: readonly string[], { before, moveFiles }: VevaviChangeContext) {
    const { documents, unitOfWork, now, host } = this.#deps;
    const trashPaths = this.#moveFiles(vevaviId, trashedNodeIds, moveFiles);
    const trashedAt = now();
    // A node whose files were not moved has no entry in the map; its trashPath is then undefined,
    // and it is marked all the same.
    const trashed = trashedNodeIds.map((id) => ({ id, trashPath: trashPaths.get(id) }));
    documents.markNodesTrashed(vevaviId, trashed, trashedAt);
    host.reconcileRestoredVevaviOperations(vevaviId);

    // What was read before the change can include nodes from the trash. They were not on the
    // canvas, so they must not count as shown there.
    const active = before.nodes.filter((node) => !node.trashedAt);
    const trashedIds = new Set(trashedNodeIds);
    // Finds groups that stay but lose a member. Trashing a and b of group g gives g twice, which
    // the Set below reduces to one; a group that goes along needs no new count.
    const leftGroups = active.flatMap(({ id, groupId }) =>
      trashedIds.has(id) && groupId && !trashedIds.has(groupId) ? groupId : [],
    );
    const countedIds = countGroupMembers(documents, vevaviId, [...new Set(leftGroups)]);
    unitOfWork.afterCommit(
      () => host.clearMeasuredNodeGeometry(vevaviId, trashedNodeIds),
      (error) => console.error(`Vevavi ${vevaviId} keeps the measured sizes of Nodes in the trash`, error),
    );
    const edges = documents.listDocumentEdges(vevaviId);
    const remaining = active.filter(({ id }) => !trashedIds.has(id));
    // The edge rows are the same on both sides. The difference comes from the nodes alone: an edge
    // is no longer shown once one of its ends is gone.
    return [
      { type: 'nodes.trashed' as const, nodeIds: [...trashedNodeIds], trashedAt },
      ...changedVevaviNodeUpserts(documents, vevaviId, countedIds),
      ...shownEdgeChanges({ nodes: active, edges }, { nodes: remaining, edges }),
    ];
  }

  /** Answers where the files are now, relative to the project, by node id. */
  #moveFiles(
    vevaviId: string,
    nodeIds: readonly string[],
    moveFiles: VevaviChangeContext['moveFiles'],
  ): ReadonlyMap<string, string> {
    const { documents, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    // Without a workspace there are no files to move, and the cards are still marked as trashed,
    // only without paths.
    if (!workspace) return new Map();
    // Files are planned as when undo goes back to a time before these cards: none of them stays on the canvas.
    const { moves, trashPaths } = planRestoredFiles(workspace, documents.listTrashNodes(vevaviId, nodeIds), []);
    moveFiles(moves);
    return trashPaths;
  }
}
