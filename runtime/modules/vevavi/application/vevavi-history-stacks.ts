import type { Clock } from '../../../kernel/clock.js';
import { isEmptyDifference, type VevaviHistoryDifference } from '../domain/vevavi-history-difference.js';
import type { VevaviHistoryDirection, VevaviHistoryRepository } from '../ports/vevavi-history-repository.js';

const entriesPerDirection = 30;

export interface VevaviHistoryStacksDependencies {
  history: Pick<VevaviHistoryRepository, 'watch' | 'clearRedo' | 'insert' | 'prune'>;
  clock: Clock;
  createId: () => string;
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
  record<T>(vevaviId: string, reason: string, change: () => T): { result: T; isRecorded: boolean } {
    const { history } = this.#deps;
    const { result, difference } = history.watch(vevaviId, change);
    const isRecorded = !isEmptyDifference(difference);
    if (isRecorded) {
      history.clearRedo(vevaviId);
      this.push(vevaviId, 'undo', reason, difference);
    }
    return { result, isRecorded };
  }

  push(vevaviId: string, direction: VevaviHistoryDirection, reason: string, step: VevaviHistoryDifference): void {
    const { history, clock, createId } = this.#deps;
    history.insert({ id: createId(), vevaviId, direction, reason, step, createdAt: clock.now().toISOString() });
    history.prune(vevaviId, direction, entriesPerDirection);
  }
}
