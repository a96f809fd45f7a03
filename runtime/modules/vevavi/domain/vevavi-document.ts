/*
 * Wraps one canvas state and turns wishes into frozen plans. An operation passes a rule from the
 * sibling modules to #plan, along with a test of whether the result changes anything. #plan
 * compares revisions, runs the rule on the state and adds the revision that writing would lead to.
 * Because the state is not updated, a second call on the same document starts again from the same
 * revision and does not see the first plan.
 */
import type { VevaviNodeMove, VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import {
  type AggregateRevision,
  assertAggregateRevision,
  nextAggregateRevision,
} from '../../../kernel/aggregate-revision.js';
import { importSubgraph } from './validate-vevavi-subgraph.js';
import * as content from './vevavi-content-rules.js';
import { readVevaviDocument, type StoredVevaviDocument, type VevaviDocumentState } from './vevavi-document-state.js';
import * as groups from './vevavi-group-rules.js';
import * as nodes from './vevavi-node-rules.js';
import * as relations from './vevavi-relation-rules.js';

export type { VevaviNodeContentChange, VevaviNodeDataChange, VevaviNodeUpdate } from './vevavi-content-rules.js';
export type { VevaviDocumentNode } from './vevavi-document-state.js';
export type { VevaviGroupAssignment, VevaviGroupCreation } from './vevavi-group-rules.js';
export type { NewVevaviNode } from './vevavi-node-rules.js';

/** What to write, and the revision that writing it produces: the same as before when nothing changes. */
export type VevaviMutationPlan<F = unknown> = Readonly<
  { vevaviId: string; fromRevision: AggregateRevision; toRevision: AggregateRevision } & F
>;

/**
 * One canvas as a caller has just read it. Each operation checks a wish against it and answers with a plan, or refuses;
 * the document itself never changes. It is built for a single change and then dropped.
 *
 * `expectedRevision` is the one that the wish was made at, when that is not the one just read.
 */
export class VevaviDocument {
  /**
   * Filled by readVevaviDocument, so the rules may rely on unique ids and finite positions without
   * checking stored nodes again.
   */
  readonly #state: VevaviDocumentState;

  private constructor(state: VevaviDocumentState) {
    this.#state = state;
  }

  static rehydrate(stored: StoredVevaviDocument): VevaviDocument {
    return new VevaviDocument(readVevaviDocument(stored));
  }

  createNodes(created: readonly nodes.NewVevaviNode[], expectedRevision?: number) {
    // An empty list gives a plan whose toRevision equals fromRevision, which tells the caller that
    // there is nothing to write.
    return this.#plan(
      expectedRevision,
      (state) => nodes.createNodes(state, created),
      (plan) => plan.nodes.length > 0,
    );
  }

  trashNodes(nodeIds: readonly string[], expectedRevision?: number) {
    // Judged by the nodes that change, not by those targeted: trashing what is already in the
    // trash keeps the revision.
    return this.#plan(
      expectedRevision,
      (state) => nodes.trashNodes(state, nodeIds),
      (plan) => plan.changedNodeIds.length > 0,
    );
  }

  restoreNodes(nodeIds: readonly string[], expectedRevision?: number) {
    return this.#plan(
      expectedRevision,
      (state) => nodes.restoreNodes(state, nodeIds),
      (plan) => plan.nodeIds.length > 0,
    );
  }

  selectNodeRevision(nodeId: string, revisionId: string, expectedRevision?: number) {
    return this.#plan(
      expectedRevision,
      (state) => nodes.selectNodeRevision(state, nodeId, revisionId),
      (plan) => plan.changed,
    );
  }

  /** Plans what no rule decides: undo and redo, and what others have done to files. */
  revise(expectedRevision?: number) {
    // The rule adds no fields and no test is passed, so the plan moves the revision on whatever
    // the state holds.
    return this.#plan(expectedRevision, () => ({}));
  }

  moveNodes(moves: readonly VevaviNodeMove[], expectedRevision?: number) {
    return this.#plan(expectedRevision, (state) => nodes.moveNodes(state, moves), hasChanges);
  }

  resizeNode(resize: nodes.VevaviNodeResize, expectedRevision?: number) {
    return this.#plan(expectedRevision, (state) => nodes.resizeNode(state, resize), hasChanges);
  }

  /** Sizes that pages have measured. Also without a change of them, frames around the nodes may have to grow. */
  measureNodes(sizes: readonly nodes.VevaviNodeResize[], expectedRevision?: number) {
    // No test is passed, so the revision moves on even when the list of changes comes back empty.
    return this.#plan(expectedRevision, (state) => nodes.measureNodes(state, sizes));
  }

  updateNodeMetadata(
    updates: readonly content.VevaviNodeUpdate[],
    origin: 'user' | 'agent' = 'user',
    expectedRevision?: number,
  ) {
    return this.#plan(expectedRevision, (state) => content.updateNodeMetadata(state, updates, origin), hasChanges);
  }

  updateDraftIntent(nodeId: string, intent: content.VevaviDraftContent, expectedRevision?: number) {
    // A rule that finds the intent unchanged must leave change undefined; an empty object would
    // count as a change.
    return this.#plan(
      expectedRevision,
      (state) => content.updateDraftIntent(state, nodeId, intent),
      (plan) => plan.change !== undefined,
    );
  }

  materializeText(nodeId: string, text: content.VevaviTextContent, expectedRevision?: number) {
    // Writing text counts as a change without comparing it with what the node held before.
    return this.#plan(expectedRevision, (state) => content.materializeText(state, nodeId, text));
  }

  setNodeResizeMode(nodeId: string, mode: 'preserve' | 'free', expectedRevision?: number) {
    return this.#plan(expectedRevision, (state) => content.setNodeResizeMode(state, nodeId, mode), hasChanges);
  }

  connectRelations(wanted: readonly VevaviRelation[], expectedRevision?: number) {
    return this.#plan(
      expectedRevision,
      (state) => relations.connectRelations(state, wanted),
      (plan) => plan.additions.length > 0,
    );
  }

  disconnectRelations(unwanted: readonly VevaviRelation[], expectedRevision?: number) {
    return this.#plan(
      expectedRevision,
      (state) => relations.disconnectRelations(state, unwanted),
      (plan) => plan.removals.length > 0,
    );
  }

  orderSources(target: string, sources: readonly string[], expectedRevision?: number) {
    // An empty ordered list is the rule's way of saying that the order already stands.
    return this.#plan(
      expectedRevision,
      (state) => relations.orderSources(state, target, sources),
      (plan) => plan.ordered.length > 0,
    );
  }

  assignNodeGroups(assignments: readonly groups.VevaviGroupAssignment[], expectedRevision?: number) {
    return this.#plan(expectedRevision, (state) => groups.assignNodeGroups(state, assignments), hasChanges);
  }

  dropNodeIntoGroup(drop: groups.VevaviGroupDrop, expectedRevision?: number) {
    // Any one of three things is enough: a node changes its group, the dropped node moves, or
    // others move along. Affected groups alone do not count, since they are listed even when
    // nothing changes.
    return this.#plan(
      expectedRevision,
      (state) => groups.dropNodeIntoGroup(state, drop),
      (plan) => plan.groupChanges.length > 0 || plan.positionChanged || plan.moves.length > 0,
    );
  }

  setGroupsCollapsed(updates: readonly groups.VevaviGroupCollapse[], expectedRevision?: number) {
    return this.#plan(expectedRevision, (state) => groups.setGroupsCollapsed(state, updates), hasChanges);
  }

  createGroup(group: groups.VevaviGroupCreation & { id: string }, expectedRevision?: number) {
    return this.#plan(expectedRevision, (state) => groups.createGroup(state, group));
  }

  ungroupGroups(groupIds: readonly string[], expectedRevision?: number) {
    // A group that exists but has no members still moves the revision on, because dissolving it is
    // itself the change.
    return this.#plan(expectedRevision, (state) => groups.ungroupGroups(state, groupIds));
  }

  importSubgraph(
    imported: readonly nodes.NewVevaviNode[],
    importedRelations: readonly VevaviRelation[],
    expectedRevision?: number,
  ) {
    return this.#plan(expectedRevision, (state) => importSubgraph(state, imported, importedRelations));
  }

  /** A stale revision is refused before anything else: whatever else seems wrong may only be out of date. */
  #plan<F extends object>(
    expectedRevision: number | undefined,
    rule: (state: VevaviDocumentState) => F,
    changesDocument: (fields: F) => boolean = () => true,
  ): VevaviMutationPlan<F> {
    const { id: vevaviId, revision: fromRevision } = this.#state;
    // Without an expected revision, the document's own is compared with itself and passes. The ??
    // matters: an expected 0 is a real revision and must not fall back.
    assertAggregateRevision(fromRevision, expectedRevision ?? fromRevision);
    // A rule refuses by throwing, which leaves no plan at all instead of a partial one.
    const fields = rule(this.#state);
    // At revision 5, a plan with changes leads to 6 and one without stays at 5.
    const toRevision = changesDocument(fields) ? nextAggregateRevision(fromRevision) : fromRevision;
    // Freezing comes after the test above and reaches the plan's fields and the entries of its
    // lists. Objects deeper down, such as the data within a change, stay open.
    for (const field of Object.values(fields)) freezeField(field);
    // The fields are spread last and would overwrite the three names before them, so no rule may
    // return a field with one of those names.
    return Object.freeze({ vevaviId, fromRevision, toRevision, ...fields });
  }
}

/**
 * Shared by the operations whose rule answers with a list called changes, in which unchanged items
 * are already left out.
 */
const hasChanges = (fields: { changes: readonly unknown[] }) => fields.changes.length > 0;

function freezeField(field: unknown): void {
  // Entries are frozen first, then the list itself. A plain value such as a flag passes through
  // Object.freeze untouched.
  if (Array.isArray(field)) for (const entry of field) Object.freeze(entry);
  Object.freeze(field);
}
