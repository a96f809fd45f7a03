import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import type { GeometryChanges } from '../rules/geometry-changes.js';

export interface CardMove {
  from: GeometryChanges;
  to: GeometryChanges;
}

/**
 * The moves that were made in this window. It knows where undo and redo will put their cards, and need not wait for the
 * runtime to show it.
 */
export class OwnMoves {
  readonly #history: () => readonly VevaviHistoryEntry[];
  /** The moves by the entry of the history that makes them. */
  #moves: ReadonlyMap<string, CardMove> = new Map();

  /** `history` answers the newest changes first. */
  constructor(history: () => readonly VevaviHistoryEntry[]) {
    this.#history = history;
  }

  /** What the next step will do, where that is known. */
  next(direction: VevaviHistoryEntry['direction']): CardMove | undefined {
    return this.#moves.get(this.#history().find((entry) => entry.direction === direction)?.id ?? '');
  }

  /** Makes the move, which the newest entry then takes back. */
  async make({ from, to }: CardMove, send: () => Promise<void>): Promise<void> {
    const before = this.#history()[0]?.id;
    await send();
    const entry = this.#history()[0]?.id;
    // The runtime may have refused it, and an earlier one may have been answered meanwhile.
    if (!entry || entry === before || this.#moves.has(entry)) return;
    const present = new Set(this.#history().map(({ id }) => id));
    const kept = [...this.#moves].filter(([id]) => present.has(id));
    this.#moves = new Map([...kept, [entry, { from: to, to: from }]]);
  }
}
