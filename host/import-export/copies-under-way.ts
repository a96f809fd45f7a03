/** Files that are on their way in or out. The application ends when they have arrived. */
export class CopiesUnderWay {
  readonly #copies = new Set<Promise<unknown>>();

  get isEmpty(): boolean {
    return this.#copies.size === 0;
  }

  /** Call it once the user has nothing more to answer: nobody could do so when the last window is closed. */
  async finish<Result>(copy: () => Promise<Result>): Promise<Result> {
    const copying = copy();
    this.#copies.add(copying);
    try {
      return await copying;
    } finally {
      this.#copies.delete(copying);
    }
  }

  async settled(): Promise<void> {
    while (!this.isEmpty) await Promise.allSettled(this.#copies);
  }
}
