interface Identified {
  id: string;
}

/**
 * Where each entry of a list stands. It is handed on from a list to the one that replaces it: a canvas of thousands of
 * nodes changes node by node, and must not be searched or indexed anew each time.
 */
const knownPlaces = new WeakMap<readonly Identified[], Map<string, number>>();

/** A list while a delta changes it: copied at the first change only, so that an untouched list stays the same object. */
export class ListDraft<T extends Identified> {
  /** What was taken out leaves a hole until the end, so that the places of the others hold. */
  #entries: (T | undefined)[];
  #places: Map<string, number> | undefined;
  #isCopy = false;
  #hasHoles = false;
  /** The entry before which each new one belongs that does not come last. */
  readonly #successors = new Map<string, string>();

  constructor(entries: T[]) {
    this.#entries = entries;
    this.#places = knownPlaces.get(entries);
    // From here on the places follow the draft.
    knownPlaces.delete(entries);
  }

  find(id: string): T | undefined {
    const place = this.#placesById().get(id);
    return place === undefined ? undefined : this.#entries[place];
  }

  /** Replaces the entry with the same id where it stands, or adds a new one: before another, or at the end. */
  put(entry: T, beforeId?: string): void {
    const places = this.#placesById();
    const known = places.get(entry.id);
    const place = known ?? this.#entries.length;
    places.set(entry.id, place);
    this.#set(place, entry);
    if (known === undefined && beforeId !== undefined) this.#successors.set(entry.id, beforeId);
  }

  remove(id: string): void {
    const place = this.#placesById().get(id);
    if (place !== undefined) this.#removeAt(place, id);
  }

  /** Takes out and returns what matches. */
  take(matches: (entry: T) => boolean): T[] {
    const taken: T[] = [];
    for (const [place, entry] of this.#entries.entries()) {
      if (!entry || !matches(entry)) continue;
      taken.push(entry);
      this.#removeAt(place, entry.id);
    }
    return taken;
  }

  /** The finished list; the draft must not be used after it. */
  finish(): T[] {
    const entries = (this.#hasHoles ? this.#entries.filter(Boolean) : this.#entries) as T[];
    if (this.#successors.size > 0) return this.#inOrder(entries);
    if (this.#places && !this.#hasHoles) knownPlaces.set(entries, this.#places);
    return entries;
  }

  #inOrder(entries: readonly T[]): T[] {
    const predecessors = new Map<string, T[]>();
    const others = entries.filter((entry) => {
      const successor = this.#successors.get(entry.id);
      if (successor === undefined || this.#successors.has(successor) || !this.find(successor)) return true;
      const siblings = predecessors.get(successor);
      if (siblings) siblings.push(entry);
      else predecessors.set(successor, [entry]);
      return false;
    });
    return others.flatMap((entry) => [...(predecessors.get(entry.id) ?? []), entry]);
  }

  #removeAt(place: number, id: string): void {
    this.#set(place, undefined);
    this.#places?.delete(id);
    this.#hasHoles = true;
  }

  #set(place: number, entry: T | undefined): void {
    if (this.#entries[place] === entry) return;
    if (!this.#isCopy) this.#entries = this.#entries.slice();
    this.#isCopy = true;
    this.#entries[place] = entry;
  }

  #placesById(): Map<string, number> {
    if (!this.#places) {
      this.#places = new Map();
      for (const [place, entry] of this.#entries.entries()) if (entry) this.#places.set(entry.id, place);
    }
    return this.#places;
  }
}
