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
    | 'listFromRow'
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
}

/**
 * Each canvas has two stacks, and an entry holds what its change has touched: for undo as it was before the change, for
 * redo as it was after it.
 */
export class VevaviHistoryStacks {
  readonly #deps: VevaviHistoryStacksDependencies;
  #isAgentAtWork = false;

  constructor(deps: VevaviHistoryStacksDependencies) {
    this.#deps = deps;
  }

  /** What is recorded meanwhile, the agent has done. */
  asAgent<T>(change: () => T): T {
    const before = this.#isAgentAtWork;
    this.#isAgentAtWork = true;
    try {
      return change();
    } finally {
      this.#isAgentAtWork = before;
    }
  }

  /** Carries out a change so that it can be undone. One that leaves every row as it was has no entry. */
  record<T>(
    vevaviId: string,
    { reason, undoneWith, isFirstEntry, isByAgent = this.#isAgentAtWork, comesByItself = isByAgent }: RecordedChange,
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
        this.insertRevision(vevaviId, 'undo', { id, reason, step: difference, author: isByAgent ? 'agent' : 'user' });
      }
    }
    return { result, isRecorded };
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
    for (const { id, step } of history.listFromRow(vevaviId, 'redo', 0)) {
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
      ...entry
    }: { author: VevaviHistoryAuthor; id?: string; reason: string; step: VevaviHistoryDifference },
  ): void {
    const { history, clock } = this.#deps;
    history.insert({ id, vevaviId, direction, ...entry, createdAt: clock.now().toISOString() });
    history.prune(vevaviId, direction, { idPrefix: agentPrefix, author, retain: entriesOfEach });
  }
}
