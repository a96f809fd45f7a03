import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { RevisionedDelta } from '../../../shared/contracts/application.js';
import { defineRevisionedDelta } from './revisioned-delta.js';

/**
 * Numbers the states of something that pages keep a copy of, from 0 on. Nothing of it is stored: a new process begins new
 * streams, and no page can take one of them for the old one.
 */
export class RevisionStream {
  readonly id: string;
  #revision = 0;
  /** The digest of the last state, whose text may have megabytes. */
  #digest?: string;

  constructor(id: string, name: string) {
    this.id = id.trim();
    if (!this.id) throw new Error(`${name} cannot be empty`);
  }

  get revision(): number {
    return this.#revision;
  }

  /** Takes in the present state. True when it is another one than the last; the first has none before it. */
  advance(state: unknown): boolean {
    const digest = sha256Hex(JSON.stringify(state));
    const isChanged = this.#digest !== undefined && this.#digest !== digest;
    this.#digest = digest;
    if (isChanged) this.step();
    return isChanged;
  }

  /** The next revision, when the owner itself knows that the state is another one. */
  step(): void {
    this.#revision += 1;
  }

  /** What leads pages to the present revision from the one before. */
  delta<Change>(change: Change): RevisionedDelta<Change> {
    return defineRevisionedDelta<[Change]>({
      streamId: this.id,
      fromRevision: this.#revision - 1,
      toRevision: this.#revision,
      changes: [change],
    });
  }
}
