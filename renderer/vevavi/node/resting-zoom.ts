/**
 * The zoom at which the view rests, for cards to choose pictures that are sharp at it. While the view moves, nobody could
 * tell, and to load others would hold up the very move.
 */
class RestingZoom {
  #zoom = 1;
  #isLeft = false;
  readonly #listeners = new Set<() => void>();

  get current(): number {
    return this.#zoom;
  }

  /** Whether the view is on its way to another zoom. */
  get isLeft(): boolean {
    return this.#isLeft;
  }

  leave(): void {
    this.#isLeft = true;
  }

  /** The graph view tells it. */
  set(zoom: number): void {
    if (zoom === this.#zoom && !this.#isLeft) return;
    this.#zoom = zoom;
    this.#isLeft = false;
    for (const listener of this.#listeners) listener();
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }
}

export const restingZoom = new RestingZoom();
