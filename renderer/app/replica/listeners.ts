/** Functions that are called when a store has changed. */
export class Listeners {
  readonly #all = new Set<() => void>();

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#all.add(listener);
    return () => void this.#all.delete(listener);
  };

  readonly tell = (): void => {
    // One that hears of it may end, or begin to listen.
    for (const listener of [...this.#all]) listener();
  };
}
