/*
 * Makes, dissolves, fills, drops into and folds groups, and fits their frames. The public changes
 * share one path: `#change` resolves the canvas and hands the mutation a plan made on the
 * document, a reason for undo, and a `write` that carries the plan out and answers what pages are
 * to hear. Within `write` the order matters, since members are stored before frames are fitted or
 * counted, and layers are compared with how things lay before. `resizeGroupsToMembers` alone stays
 * outside this path and works within the change of its caller.
 */
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import type { PersistedWorkspaceCopyKey } from '../../../../shared/copy/persisted-workspace-copy.js';
import type {
  VevaviDocument,
  VevaviGroupAssignment,
  VevaviGroupCreation,
  VevaviMutationPlan,
} from '../domain/vevavi-document.js';
import type { VevaviGroupCollapse, VevaviGroupDrop } from '../domain/vevavi-group-rules.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { layOnTop } from './lay-on-top.js';
import { countGroupMembers, refitVevaviGroups } from './refit-vevavi-groups.js';
import { vevaviGeometryChanges } from './vevavi-geometry-changes.js';
import type { MutateVevavi, VevaviChangeContext } from './vevavi-mutation-coordinator.js';

export interface VevaviGroupingServiceDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  createId: () => string;
  host: Pick<VevaviHost, 'getVevaviId' | 'measuredVevaviNodeSizes' | 'copy'>;
}

/**
 * The three parts of one change. What `plan` returns is passed on to the other two, so neither has
 * to work out again what is to be done. `reason` names a text by its key, which `#change` looks
 * up.
 */
interface GroupingSteps<Plan> {
  plan: (document: VevaviDocument) => Plan;
  reason: (plan: Plan) => PersistedWorkspaceCopyKey;
  /** Answers what pages are to hear. */
  write: (plan: Plan, context: VevaviChangeContext) => VevaviChange[];
}

/** Which cards belong together, and the frames that are drawn around them. */
export class VevaviGroupingService {
  readonly #deps: VevaviGroupingServiceDependencies;

  constructor(deps: VevaviGroupingServiceDependencies) {
    this.#deps = deps;
  }

  createGroup(sessionOrVevaviId: string, creation: VevaviGroupCreation): { groupId: string; memberNodeIds: string[] } {
    const { documents, createId, host } = this.#deps;
    // Made before planning, because the plan, the members and the answer all have to name the same
    // group.
    const groupId = createId();
    // The standard text stands in for a missing description only; an empty one is kept.
    const description = creation.description ?? host.copy('vevavi.groupDescription');
    const { memberNodeIds } = this.#change(sessionOrVevaviId, {
      plan: (document) => document.createGroup({ ...creation, description, id: groupId }),
      reason: () => 'vevavi.reason.createGroup',
      write: ({ vevaviId, group, memberNodeIds }) => {
        // The group has to be there before cards can name it as theirs, and both before the frame
        // can be drawn around them.
        documents.insertNode({ ...group, vevaviId });
        documents.updateNodeGroups(
          vevaviId,
          memberNodeIds.map((nodeId) => ({ nodeId, groupId })),
        );
        // The planned frame says where an empty group goes; around members it is drawn anew.
        const { changedNodeIds } = refitVevaviGroups(this.#deps, vevaviId, [groupId], {
          nodeIds: memberNodeIds,
          arePlaced: true,
        });
        // Includes `changedNodeIds`, as fitting the frame may write to other nodes, which pages
        // would not hear of otherwise.
        return changedVevaviNodeUpserts(documents, vevaviId, [groupId, ...memberNodeIds, ...changedNodeIds]);
      },
    });
    return { groupId, memberNodeIds: [...memberNodeIds] };
  }

  /** Members stay where they are. */
  ungroup(
    sessionOrVevaviId: string,
    groupIds: readonly string[],
  ): { removedGroupIds: string[]; memberNodeIds: string[] } {
    const { documents } = this.#deps;
    const plan = this.#change(sessionOrVevaviId, {
      plan: (document) => document.ungroupGroups(groupIds),
      reason: () => 'vevavi.reason.ungroup',
      write: ({ vevaviId, groupIds, memberNodeIds }) => {
        // Members are let go first, so none of them names a group that has been deleted.
        documents.updateNodeGroups(
          vevaviId,
          memberNodeIds.map((nodeId) => ({ nodeId, groupId: null })),
        );
        for (const groupId of groupIds) documents.deleteNodeRelations(vevaviId, groupId);
        // Counts on the plan naming each group once: an id given twice would be deleted once and
        // look like a failure. Throwing here keeps pages from being told of a removal that did not
        // happen.
        if (documents.deleteNodes(vevaviId, groupIds) !== groupIds.length) {
          throw new Error('Vevavi Group deletion was not committed completely');
        }
        return [
          ...changedVevaviNodeUpserts(documents, vevaviId, memberNodeIds),
          { type: 'nodes.removed', nodeIds: [...groupIds] },
        ];
      },
    });
    return { removedGroupIds: [...plan.groupIds], memberNodeIds: [...plan.memberNodeIds] };
  }

  /** `removedEmptyGroupIds` is always empty: a group stays on the canvas when its last member leaves. */
  setGroups(
    sessionOrVevaviId: string,
    assignments: readonly VevaviGroupAssignment[],
  ): { updatedNodeIds: string[]; resizedGroupIds: string[]; removedEmptyGroupIds: string[] } {
    const { documents } = this.#deps;
    // Known only once the frames have been fitted, so `write` fills it in. It stays empty when
    // there is nothing to write.
    let resizedGroupIds: string[] = [];
    const { changes } = this.#change(sessionOrVevaviId, {
      plan: (document) => document.assignNodeGroups(assignments),
      reason: () => 'vevavi.reason.groupMembers',
      write: ({ vevaviId, changes, affectedGroupIds }) => {
        documents.updateNodeGroups(vevaviId, changes);
        // Takes in the groups that were left as well as those that were joined, going by the
        // plan's `affectedGroupIds`. It runs after the new membership is stored.
        const refit = refitVevaviGroups(this.#deps, vevaviId, affectedGroupIds, { nodeIds: changes.map(idOfNode) });
        resizedGroupIds = refit.resizedGroupIds;
        return changedVevaviNodeUpserts(documents, vevaviId, [...changes.map(idOfNode), ...refit.changedNodeIds]);
      },
    });
    return { updatedNodeIds: changes.map(idOfNode), resizedGroupIds, removedEmptyGroupIds: [] };
  }

  /** Nodes let go of on the canvas. The frames of their groups stay as they are. */
  dropNode(sessionOrVevaviId: string, drop: VevaviGroupDrop): { nodeId: string; groupId: string | null } {
    const { documents } = this.#deps;
    const { nodeId, groupId } = this.#change(sessionOrVevaviId, {
      plan: (document) => document.dropNodeIntoGroup(drop),
      // A drop that changes no membership is a plain move and is named so in the undo history. One
      // card changing its group is enough for the other reason, even if more were merely dragged
      // along.
      reason: ({ groupChanges }) =>
        groupChanges.length > 0 ? 'vevavi.reason.dropGroupMembers' : 'vevavi.reason.moveNode',
      write: ({ vevaviId, nodeId, x, y, groupChanges, moves, affectedGroupIds }, { before }) => {
        // Covers the dropped node and what was dragged with it, so that one undo takes back the
        // whole gesture.
        documents.updateNodePositions(vevaviId, [{ nodeId, x, y }, ...moves]);
        documents.updateNodeGroups(vevaviId, groupChanges);
        const movedIds = moves.map(idOfNode);
        // Counts the members anew without fitting the frames, unlike `setGroups`: a card dropped
        // near the edge must not stretch the group.
        const countedIds = countGroupMembers(documents, vevaviId, affectedGroupIds);
        // Needs the nodes as they were before the drop, because the repository holds the new
        // places by now.
        const raisedIds = layOnTop(documents, vevaviId, { nodeIds: [nodeId, ...movedIds], before: before.nodes });
        // Nodes that were only moved or raised are published by their geometry. The dropped node,
        // those that changed groups and the groups with a new count have other data to tell and
        // are sent whole.
        return [
          ...vevaviGeometryChanges(documents, vevaviId, [...movedIds, ...raisedIds]),
          ...changedVevaviNodeUpserts(documents, vevaviId, [nodeId, ...groupChanges.map(idOfNode), ...countedIds]),
        ];
      },
    });
    return { nodeId, groupId };
  }

  /**
   * What has come to lie where the members of an opened group are shown stays there, under the members and in sight. What lay on
   * the collapsed one stays on top.
   */
  setCollapsed(sessionOrVevaviId: string, updates: readonly VevaviGroupCollapse[]): { updatedGroupIds: string[] } {
    const { documents } = this.#deps;
    const { changes } = this.#change(sessionOrVevaviId, {
      plan: (document) => document.setGroupsCollapsed(updates),
      reason: () => 'vevavi.reason.groupCollapsed',
      write: ({ vevaviId, changes }) => {
        const groupIds = changes.map(({ groupId }) => groupId);
        // Read before the batch is written, and used twice: as the data to build on, and as the
        // earlier state that `layOnTop` compares with.
        const before = documents.findDocumentNodes(vevaviId, groupIds);
        const collapsed = new Map(changes.map((change) => [change.groupId, change.collapsed]));
        // Spreads the old data so that the title, size and the rest survive; just the two named
        // fields are replaced.
        documents.updateNodeDataBatch(
          vevaviId,
          before.map(({ id, data }) => ({
            nodeId: id,
            data: { ...data, collapsed: collapsed.get(id), openLayer: undefined },
          })),
        );
        // Groups being folded are left out, as they bring no members into sight. With one group
        // folded and another opened, only the opened one and its members are raised.
        const openedIds = groupIds.filter((groupId) => !collapsed.get(groupId));
        const shownIds = documents.listActiveGroupMembers(vevaviId, openedIds).map(({ id }) => id);
        const raisedIds = layOnTop(documents, vevaviId, { nodeIds: [...openedIds, ...shownIds], before });
        // Sends all changed groups, folded ones too, along with whatever was raised.
        return changedVevaviNodeUpserts(documents, vevaviId, [...groupIds, ...raisedIds]);
      },
    });
    return { updatedGroupIds: changes.map(({ groupId }) => groupId) };
  }

  /**
   * Fits groups for other services, after they have changed members, places or sizes: joins their change, whose delta
   * has to tell of everything that moved. Answers the groups that were written to; frames grow, and never shrink.
   */
  resizeGroupsToMembers(sessionOrVevaviId: string, groupIds: readonly string[], nodeIds = groupIds): string[] {
    // Goes past `#change` on purpose: it plans nothing, gives no undo reason and publishes
    // nothing. `nodeIds` tells the refit which nodes have changed, and is the groups themselves if
    // the caller names none.
    const vevaviId = this.#deps.host.getVevaviId(sessionOrVevaviId);
    return refitVevaviGroups(this.#deps, vevaviId, groupIds, { nodeIds }).resizedGroupIds;
  }

  /**
   * Session ids are resolved here once, so plans and writes deal with vevavi ids only. `reason` is
   * taken out of the steps and wrapped, because the mutation expects the text and not its key. The
   * plan is returned for the methods to build their answers from.
   */
  #change<Plan extends VevaviMutationPlan>(sessionOrVevaviId: string, { reason, ...steps }: GroupingSteps<Plan>): Plan {
    const { mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    return mutateVevavi({ ...steps, vevaviId, reason: (plan) => host.copy(reason(plan)) }).plan;
  }
}

const idOfNode = ({ nodeId }: { nodeId: string }) => nodeId;
