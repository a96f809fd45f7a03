import type { Clock } from '../../../kernel/clock.js';
import {
  addsOnly,
  changedParts,
  isEmptyDifference,
  neededParts,
  type VevaviHistoryDifference,
} from '../domain/vevavi-history-difference.js';
import type {
  VevaviHistoryAuthor,
  VevaviHistoryDirection,
  VevaviHistoryRepository,
} from '../ports/vevavi-history-repository.js';
import { stepBefore } from './step-before.js';
import { isDifference } from './vevavi-history-step.js';

/** How many entries each direction and author has: what the agent does must not use up what the user can take back. */
const entriesOfEach = 30;
/** The lists of entries are cut without reading them, since each may be as large as the canvas. So their ids tell the author. */
const agentPrefix = 'agent:';

export const historyAuthor = (entryId: string): VevaviHistoryAuthor =>
  entryId.startsWith(agentPrefix) ? 'agent' : 'user';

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
    | 'prune'
  >;
  clock: Clock;
  createId: () => string;
}

export interface RecordedChange {
  /** What the list of changes shows. */
  reason: string;
  /** The id of the entry that several changes share. */
  undoneWith?: string;
  /** Whether it goes with its cards where the newest entry has made these. */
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
    const { history, createId } = this.#deps;
    const { result, difference } = history.watch(vevaviId, change);
    const isRecorded = !isEmptyDifference(difference);
    if (isRecorded) {
      if (comesByItself) this.#dropTouchedRedo(vevaviId, difference);
      else history.clearRedo(vevaviId);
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
        const id = shared ? createId() : undoneWith;
        const step = this.#stepByOrder(vevaviId, difference, orderedAt);
        this.insertRevision(vevaviId, 'undo', { id, reason, ...step, author: isByAgent ? 'agent' : 'user' });
      }
    }
    return { result, isRecorded };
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
    const arrived = history.readRows(vevaviId, { nodeIds, edgeIds: addedEdgeIds });
    let step = difference;
    for (const later of history.listFrom(vevaviId, 'undo', { createdAt: orderedAt }).toReversed()) {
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
    return nodes.every(({ id }) => newest.addedNodeIds.includes(id));
  }

  /** What comes by itself leaves all steps to redo but for those that touch the same, and those that build on these. */
  #dropTouchedRedo(vevaviId: string, change: VevaviHistoryDifference): void {
    const { history } = this.#deps;
    const changed = new Set(changedParts(change));
    for (const { id, step } of history.listFrom(vevaviId, 'redo')) {
      // Earlier releases stored the whole canvas, which every change touches.
      if (isDifference(step) && !neededParts(step).some((part) => changed.has(part))) continue;
      history.deleteById(id);
      if (isDifference(step)) for (const part of changedParts(step)) changed.add(part);
    }
  }

  insertRevision(
    vevaviId: string,
    direction: VevaviHistoryDirection,
    {
      author,
      id = `${author === 'agent' ? agentPrefix : ''}${this.#deps.createId()}`,
      orderedAt,
      ...entry
    }: { author: VevaviHistoryAuthor; id?: string; reason: string; step: VevaviHistoryDifference; orderedAt?: string },
  ): void {
    const { history, clock } = this.#deps;
    const time = orderedAt ? { createdAt: orderedAt, isEarlier: true } : { createdAt: clock.now().toISOString() };
    history.insert({ id, vevaviId, direction, ...entry, ...time });
    history.prune(vevaviId, direction, { idPrefix: agentPrefix, author, retain: entriesOfEach });
  }
}
