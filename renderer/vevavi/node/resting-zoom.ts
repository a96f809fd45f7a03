/**
 * The zoom at which the view rests, for cards to choose pictures that are sharp at it. While the view moves, nobody could
 * tell, and to load others would hold up the very move.
 */
class RestingZoom {
  #zoom = 1;
  readonly #listeners = new Set<() => void>();

  get current(): number {
    return this.#zoom;
  }

  /** The graph view tells it. */
  set(zoom: number): void {
    if (zoom === this.#zoom) return;
    this.#zoom = zoom;
    for (const listener of this.#listeners) listener();
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }
}

export const restingZoom = new RestingZoom();
