import type { Clock } from '../../../kernel/clock.js';
import { addsOnly, isEmptyDifference, type VevaviHistoryDifference } from '../domain/vevavi-history-difference.js';
import type { VevaviHistoryDirection, VevaviHistoryRepository } from '../ports/vevavi-history-repository.js';
import { isDifference } from './vevavi-history-step.js';

const entriesPerDirection = 30;

export interface VevaviHistoryStacksDependencies {
  history: Pick<VevaviHistoryRepository, 'watch' | 'clearRedo' | 'findById' | 'replaceStep' | 'insert' | 'prune'>;
  clock: Clock;
  createId: () => string;
}

export interface RecordedChange {
  /** What the list of changes shows. */
  reason: string;
  /** The id of the entry that several changes share. */
  undoneWith?: string;
}

/**
 * Each canvas has two stacks, and an entry holds what its change has touched: for undo as it was before the change, for
 * redo as it was after it.
 */
export class VevaviHistoryStacks {
  readonly #deps: VevaviHistoryStacksDependencies;

  constructor(deps: VevaviHistoryStacksDependencies) {
    this.#deps = deps;
  }

  /** Carries out a change so that it can be undone. One that leaves every row as it was has no entry. */
  record<T>(
    vevaviId: string,
    { reason, undoneWith }: RecordedChange,
    change: () => T,
  ): { result: T; isRecorded: boolean } {
    const { history, createId } = this.#deps;
    const { result, difference } = history.watch(vevaviId, change);
    const isRecorded = !isEmptyDifference(difference);
    if (isRecorded) {
      history.clearRedo(vevaviId);
      const shared = undoneWith === undefined ? undefined : history.findById(vevaviId, 'undo', undoneWith);
      // What is only added depends on nothing that was done since the entry.
      if (shared && isDifference(shared.step) && addsOnly(difference)) {
        const { addedNodeIds, addedEdgeIds } = shared.step;
        history.replaceStep(shared.id, {
          ...shared.step,
          addedNodeIds: [...addedNodeIds, ...difference.addedNodeIds],
          addedEdgeIds: [...addedEdgeIds, ...difference.addedEdgeIds],
        });
      } else {
        const id = shared ? createId() : undoneWith;
        this.insertRevision(vevaviId, 'undo', { id, reason, step: difference });
      }
    }
    return { result, isRecorded };
  }

  insertRevision(
    vevaviId: string,
    direction: VevaviHistoryDirection,
    { id = this.#deps.createId(), ...entry }: { id?: string; reason: string; step: VevaviHistoryDifference },
  ): void {
    const { history, clock } = this.#deps;
    history.insert({ id, vevaviId, direction, ...entry, createdAt: clock.now().toISOString() });
    history.prune(vevaviId, direction, entriesPerDirection);
  }
}
