import type { Clock } from '../../../kernel/clock.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type {
  VevaviHistoryDirection,
  VevaviHistoryRepository,
  VevaviHistorySnapshot,
} from '../ports/vevavi-history-repository.js';

const entriesPerDirection = 30;

export interface VevaviHistoryStacksDependencies {
  documents: Pick<VevaviDocumentRepository, 'readView'>;
  history: VevaviHistoryRepository;
  clock: Clock;
  createId: () => string;
}

/**
 * Each canvas has two stacks of whole states: an undo entry holds the state before its change, a redo entry the state
 * after it.
 */
export class VevaviHistoryStacks {
  readonly #deps: VevaviHistoryStacksDependencies;

  constructor(deps: VevaviHistoryStacksDependencies) {
    this.#deps = deps;
  }

  snapshot(vevaviId: string): VevaviHistorySnapshot {
    return { view: this.#deps.documents.readView(vevaviId), ...this.#deps.history.captureSnapshot(vevaviId) };
  }

  /** Called before a change writes anything, in its transaction. */
  record(vevaviId: string, reason: string, rewrittenTexts?: VevaviHistorySnapshot['rewrittenTexts']): void {
    this.#deps.history.clearRedo(vevaviId);
    this.push(vevaviId, 'undo', reason, { ...this.snapshot(vevaviId), rewrittenTexts });
  }

  push(vevaviId: string, direction: VevaviHistoryDirection, reason: string, snapshot: VevaviHistorySnapshot): void {
    const { history, clock, createId } = this.#deps;
    history.insert({
      id: createId(),
      vevaviId,
      direction,
      reason,
      snapshotJson: JSON.stringify(snapshot),
      nodeCount: snapshot.nodes.length,
      edgeCount: snapshot.edges.length,
      createdAt: clock.now().toISOString(),
    });
    history.prune(vevaviId, direction, entriesPerDirection);
  }
}
