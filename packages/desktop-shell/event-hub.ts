/** Listeners by event. Subscribing gives the function that ends the subscription. */
export class EventHub<Events extends { [Name in keyof Events]: unknown[] }> {
  readonly #listeners: { [Name in keyof Events]?: Set<{ hear(...details: Events[Name]): void }> } = {};

  on<Name extends keyof Events>(event: Name, hear: (...details: Events[Name]) => void): () => void {
    const entry = { hear }; // a listener may subscribe twice
    const entries = this.#listeners[event] ?? new Set();
    this.#listeners[event] = entries.add(entry);
    return () => void entries.delete(entry);
  }

  emit<Name extends keyof Events>(event: Name, ...details: Events[Name]): void {
    for (const { hear } of [...(this.#listeners[event] ?? [])]) hear(...details);
  }
}
