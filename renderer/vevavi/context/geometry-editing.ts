import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { Listeners } from '../../app/replica/listeners.js';
import type { Store } from '../../app/replica/use-slice.js';
import type { InvokeCommand } from '../../app/replica/workspace-state.js';
import { type GeometryChanges, mergedGeometryChanges } from '../rules/geometry-changes.js';

/** Shows moves and resizes at once, and sends them one after the other, in the order of the gestures that made them. */
export class GeometryEditing implements Store<GeometryChanges> {
  readonly #invoke: InvokeCommand;
  readonly #listeners = new Listeners();
  /** One entry for each gesture: a card may be moved again before the first answer is there. */
  #held: readonly GeometryChanges[] = [];
  #changes: GeometryChanges = new Map();
  #tail: Promise<void> = Promise.resolve();

  constructor(dependencies: { invoke: InvokeCommand }) {
    this.#invoke = dependencies.invoke;
  }

  /** What the user has done and the runtime has not yet answered. */
  readonly getState = (): GeometryChanges => this.#changes;

  readonly subscribe = this.#listeners.subscribe;

  /** Shows the changes at once. Answers how to end that. */
  hold(changes: GeometryChanges): () => void {
    this.#show([...this.#held, changes]);
    return () => this.#show(this.#held.filter((gesture) => gesture !== changes));
  }

  /**
   * Shows the changes until the commands are answered. By then the canvas holds them, or the runtime has refused them: the
   * cards go back, and the window says why. A command that fails does not hold up the next.
   */
  async send(commands: PageCommand[], changes: GeometryChanges): Promise<void> {
    const release = this.hold(changes);
    this.#tail = this.#tail.then(async () => {
      for (const command of commands) await this.#invoke(command);
    });
    await this.#tail;
    release();
  }

  /** What must not overtake a move waits for this: undo, redo, quick align and delete. */
  settled(): Promise<void> {
    return this.#tail;
  }

  #show(held: readonly GeometryChanges[]): void {
    this.#held = held;
    this.#changes = mergedGeometryChanges(held);
    this.#listeners.tell();
  }
}
