/** Long enough for who opened a canvas to ask for its files. */
const memoryMs = 500;

/**
 * How large files were a moment ago. Opening a canvas compares its folder with its cards, and then asks for the files of all
 * of them: to look at thousands of files twice takes longer than everything else that is asked.
 */
export class JustSeenFiles {
  readonly #sizes = new Map<string, number>();

  note(path: string, size: number): void {
    if (this.#sizes.size === 0) setTimeout(() => this.#sizes.clear(), memoryMs).unref();
    this.#sizes.set(path, size);
  }

  /** Call it when files may have moved. */
  forget(): void {
    this.#sizes.clear();
  }

  sizeOf(path: string): number | undefined {
    return this.#sizes.get(path);
  }
}
