import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { endOfMoved, entriesOfEach, returnPrefix } from '../../../../shared/vevavi/history-entries.js';
import type { Clock } from '../../../kernel/clock.js';
import { addRelation, isReachable, relationsBySource } from '../domain/relation-graph.js';
import {
  addsOnly,
  changedParts,
  isEmptyDifference,
  isFilledBy,
  neededParts,
  type VevaviHistoryDifference,
} from '../domain/vevavi-history-difference.js';
import type {
  VevaviHistoryAuthor,
  VevaviHistoryDirection,
  VevaviHistoryRepository,
} from '../ports/vevavi-history-repository.js';
import { stepBefore } from './step-before.js';
import { historyAuthor, isDifference, isUnseenStep, orderOf, prefixOfOrder } from './vevavi-history-step.js';
import type { VevaviStepEffects } from './vevavi-step-effects.js';

export interface VevaviHistoryStacksDependencies {
  history: Pick<
    VevaviHistoryRepository,
    | 'watch'
    | 'clearRedo'
    | 'readRows'
    | 'listFrom'
    | 'deleteById'
    | 'findById'
    | 'findLatest'
    | 'replaceStep'
    | 'insert'
    | 'listIds'
  >;
  stepEffects: Pick<VevaviStepEffects, 'readTouched' | 'take' | 'isSeen' | 'earlierMedia'>;
  clock: Clock;
  createId: () => string;
}

export interface RecordedChange {
  /** What the list of changes shows. Without one it has no entry. */
  reason?: string;
  /** The id of the entry that several changes share. */
  undoneWith?: string;
  /** Whether it goes with its cards where the newest entry has made these, and the user has not left them since. */
  isFirstEntry?: boolean;
  isByAgent?: boolean;
  /** See `VevaviChangeSteps`. */
  comesByItself?: boolean;
  orderedAt?: string;
}

/**
 * Each canvas has two stacks, and an entry holds what its change has touched: for undo as it was before the change, for
 * redo as it was after it.
 */
export class VevaviHistoryStacks {
  readonly #deps: VevaviHistoryStacksDependencies;
  #isAgentAtWork = false;
  #agentOrderedAt?: string;
  /** The cards that the user has made last, as long as they have neither left them nor done anything else. */
  readonly #beingMade = new Set<string>();

  constructor(deps: VevaviHistoryStacksDependencies) {
    this.#deps = deps;
  }

  /** What is recorded meanwhile, the agent has done. */
  asAgent<T>(change: () => T, orderedAt?: string): T {
    const before = [this.#isAgentAtWork, this.#agentOrderedAt] as const;
    [this.#isAgentAtWork, this.#agentOrderedAt] = [true, orderedAt];
    try {
      return change();
    } finally {
      [this.#isAgentAtWork, this.#agentOrderedAt] = before;
    }
  }

  /** What the user enters at the card from now on is a step of its own. */
  leave(nodeId: string): void {
    this.#beingMade.delete(nodeId);
  }

  /** Carries out a change so that it can be undone. One that leaves every row as it was has no entry. */
  record<T>(
    vevaviId: string,
    {
      reason,
      undoneWith,
      isFirstEntry,
      isByAgent = this.#isAgentAtWork,
      comesByItself = isByAgent,
      orderedAt = this.#agentOrderedAt,
    }: RecordedChange,
    change: () => T,
  ): { result: T; isRecorded: boolean } {
    const { history } = this.#deps;
    const { result, difference } = history.watch(vevaviId, change);
    const isRecorded = !isEmptyDifference(difference);
    if (isRecorded) {
      this.#followFilledCards(vevaviId, difference);
      if (comesByItself) {
        if (orderedAt !== undefined) this.#dropRedoBefore(vevaviId, orderedAt);
        this.#dropOutdatedRedo(vevaviId, reason === undefined ? undefined : difference);
      } else history.clearRedo(vevaviId);
      if (reason === undefined) return { result, isRecorded };
      const shared = undoneWith === undefined ? undefined : history.findById(vevaviId, 'undo', undoneWith);
      // What is only added depends on nothing that was done since the entry.
      if (shared && isDifference(shared.step) && addsOnly(difference)) {
        const { addedNodeIds, addedEdgeIds } = shared.step;
        history.replaceStep(shared.id, {
          ...shared.step,
          addedNodeIds: [...addedNodeIds, ...difference.addedNodeIds],
          addedEdgeIds: [...addedEdgeIds, ...difference.addedEdgeIds],
        });
      } else if (!isFirstEntry || !this.#isOfNewCards(vevaviId, difference)) {
        const id = shared ? undefined : undoneWith;
        const step = this.#stepByOrder(vevaviId, difference, orderedAt);
        const isReturn = difference.nodes.some(({ trashedAt }) => trashedAt !== undefined);
        const idPrefix = isByAgent ? prefixOfOrder(orderedAt) : isReturn ? returnPrefix : '';
        this.insertRevision(vevaviId, 'undo', { id, idPrefix, reason, ...step });
        if (!isByAgent) for (const nodeId of difference.addedNodeIds) this.#beingMade.add(nodeId);
      }
    }
    return { result, isRecorded };
  }

  /**
   * A draft may move a little when it gets its content, which undo leaves there. So what was done to the draft leads to places
   * beside that one, and its settings to just that.
   */
  #followFilledCards(vevaviId: string, step: VevaviHistoryDifference): void {
    const { history, stepEffects } = this.#deps;
    const filled = step.nodes.filter((node) => isFilledBy(step, node));
    if (filled.length === 0) return;
    const present = history.readRows(vevaviId, { nodeIds: filled.map(({ id }) => id), edgeIds: [] });
    const { next } = stepEffects.take(vevaviId, { id: '', step: { ...step, nodes: filled } }, present);
    const offsets = new Map(
      filled.flatMap(({ id, x, y }) => {
        const left = next.nodes.get(id);
        return left && (left.x !== x || left.y !== y) ? [[id, { x: left.x - x, y: left.y - y }] as const] : [];
      }),
    );
    if (offsets.size === 0) return;
    for (const entry of [...history.listFrom(vevaviId, 'undo'), ...history.listFrom(vevaviId, 'redo')]) {
      const { id: entryId, step: other } = entry;
      if (!isDifference(other) || !other.nodes.some(({ id }) => offsets.has(id))) continue;
      const nodes = other.nodes.map((node) => {
        const offset = node.currentRevisionId ? undefined : offsets.get(node.id);
        return offset ? { ...node, x: node.x + offset.x, y: node.y + offset.y } : node;
      });
      history.replaceStep(entryId, { ...other, nodes });
    }
  }

  /** What was ordered belongs below the steps that came after its order, as far as these leave it as it is. */
  #stepByOrder(
    vevaviId: string,
    difference: VevaviHistoryDifference,
    orderedAt: string | undefined,
  ): { step: VevaviHistoryDifference; orderedAt?: string } {
    if (orderedAt === undefined) return { step: difference };
    const { history } = this.#deps;
    const { nodes, addedNodeIds, addedEdgeIds } = difference;
    const nodeIds = [...nodes.map(({ id }) => id), ...addedNodeIds];
    const since = history.listFrom(vevaviId, 'undo', { createdAt: orderedAt }).toReversed();
    const connected = since.flatMap(({ step }) => (isDifference(step) ? step.addedEdgeIds : []));
    const arrived = history.readRows(vevaviId, { nodeIds, edgeIds: [...addedEdgeIds, ...connected] });
    let step = difference;
    for (const later of since) {
      const before = isDifference(later.step) && stepBefore(later.step, step, arrived);
      // Entries of the same time go together, so that no step gets between them.
      if (!before) return this.#stepByOrder(vevaviId, difference, later.createdAt);
      step = before;
    }
    return { step, orderedAt };
  }

  #isOfNewCards(vevaviId: string, { nodes, addedNodeIds }: VevaviHistoryDifference): boolean {
    const newest = this.#deps.history.findLatest(vevaviId, 'undo')?.step;
    if (!newest || !isDifference(newest) || addedNodeIds.length > 0) return false;
    return nodes.every(({ id }) => newest.addedNodeIds.includes(id) && this.#beingMade.has(id));
  }

  /** An order is work of the user like any other: what they had undone before it, they have left behind. */
  #dropRedoBefore(vevaviId: string, orderedAt: string): void {
    const { history } = this.#deps;
    for (const { id, createdAt } of history.listFrom(vevaviId, 'redo')) {
      if (createdAt < orderedAt) history.deleteById(id);
    }
  }

  /**
   * What comes by itself leaves all steps to redo but for those that touch the same, those that build on these, and those that
   * would change nothing any more. A change without an entry leaves its cards to them.
   */
  #dropOutdatedRedo(vevaviId: string, change: VevaviHistoryDifference | undefined): void {
    const { history, stepEffects } = this.#deps;
    const entries = history.listFrom(vevaviId, 'redo');
    if (entries.length === 0) return;
    const changed = new Set(change && changedParts(change));
    const { edges } = history.readRows(vevaviId, { nodeIds: [], edgeIds: change?.addedEdgeIds ?? [] });
    const connectsKnownCards = [...edges.values()].some(({ target }) => !change?.addedNodeIds.includes(target));
    const relations = connectsKnownCards ? [...history.readRows(vevaviId).edges.values()] : [];
    let present = stepEffects.readTouched(vevaviId, entries);
    for (const entry of entries) {
      const { id, step } = entry;
      if (isUnseenStep(step)) continue;
      // Earlier releases stored the whole canvas, which every change touches.
      const isTouched = isDifference(step)
        ? (connectsKnownCards && isRefused([...relations, ...present.edges.values()], step.edges)) ||
          neededParts(step, present).some((part) => changed.has(part))
        : change;
      const taken = stepEffects.take(vevaviId, entry, present);
      if (!isTouched && (stepEffects.earlierMedia(vevaviId, entry).length > 0 || stepEffects.isSeen(vevaviId, taken))) {
        present = taken.next;
        continue;
      }
      history.deleteById(id);
      if (isTouched && isDifference(step)) for (const part of changedParts(step)) changed.add(part);
    }
  }

  insertRevision(
    vevaviId: string,
    direction: VevaviHistoryDirection,
    {
      idPrefix,
      madeAt,
      id = `${idPrefix}${this.#deps.createId()}${madeAt === undefined ? '' : endOfMoved(madeAt)}`,
      orderedAt,
      ...entry
    }: {
      idPrefix: string;
      /** Set for what undo or redo has taken from the other stack. */
      madeAt?: string;
      id?: string;
      reason: string;
      step: VevaviHistoryDifference;
      orderedAt?: string;
    },
  ): void {
    const { history, clock } = this.#deps;
    const time = orderedAt ? { createdAt: orderedAt, isEarlier: true } : { createdAt: clock.now().toISOString() };
    const author = historyAuthor(id);
    history.insert({ id, vevaviId, direction, ...entry, ...time });
    if (author === 'user') this.#beingMade.clear();
    this.#dropOldest(vevaviId, direction, author);
  }

  /**
   * What the agent does must not use up what the user can take back. What it has done for one order stays or goes as a whole,
   * since undo takes it back together.
   */
  #dropOldest(vevaviId: string, direction: VevaviHistoryDirection, author: VevaviHistoryAuthor): void {
    const { history } = this.#deps;
    const ids = history.listIds(vevaviId, direction).filter((id) => historyAuthor(id) === author);
    const orders = new Set(ids.slice(0, entriesOfEach).map(orderOf));
    for (const id of ids.slice(entriesOfEach)) {
      const order = orderOf(id);
      if (!order || !orders.has(order)) history.deleteById(id);
    }
  }
}

/** Whether one of them is there already, or would lead back to where it comes from. */
function isRefused(relations: readonly VevaviRelation[], added: readonly VevaviRelation[]): boolean {
  const bySource = relationsBySource(relations);
  const isThere = ({ source, target }: VevaviRelation) =>
    bySource.get(source)?.some((relation) => relation.target === target);
  if (added.some(isThere)) return true;
  for (const relation of added) addRelation(bySource, relation);
  return added.some(({ source, target }) => isReachable(target, source, bySource));
}
