import { haveSameJson } from '../../../shared/replica/lay-over.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { writtenOwners } from './written-owners.js';

/** An entry with what decides its place: the greater text first, and among equal ones the smaller `last`. */
export interface ListedEntry<T> {
  /** The canvas or the project whose rows the entry is read from. */
  ownerId: string;
  rank: string;
  last: string | number;
  entry: T;
}

/**
 * A list in which only those entries are read again whose canvas or project was written to. What has not changed stays the
 * same object, as does the whole list.
 */
export class IncrementalList<T extends { id: string }> {
  readonly #written: ReturnType<typeof writtenOwners>;
  readonly #read: (ownerIds?: string) => ListedEntry<T>[];
  /** Up to which write the list is known. */
  #position?: number;
  #listed: readonly ListedEntry<T>[] = [];
  #entries: T[] = [];
  readonly #byOwner = new Map<string, ListedEntry<T>[]>();

  /** `read` gets the ids of the owners as a JSON text, or none to read all. */
  constructor(database: SQLiteConnection, read: (ownerIds?: string) => ListedEntry<T>[]) {
    this.#written = writtenOwners(database);
    this.#read = read;
  }

  /** Reads also the entries of these owners again. */
  get(changedOwnerIds: readonly string[] = []): T[] {
    const { position } = this.#written;
    const isFirst = this.#position === undefined;
    const ownerIds = isFirst ? [] : [...new Set([...this.#written.since(this.#position!), ...changedOwnerIds])];
    if (!isFirst && ownerIds.length === 0) return this.#entries;

    const read = this.#read(isFirst ? undefined : JSON.stringify(ownerIds));
    const listed = isFirst ? read.sort(inOrder) : this.#replace(ownerIds, read);
    const entries = listed === this.#listed ? this.#entries : listed.map(({ entry }) => entry);
    // What is read in a transaction may be taken back, and is read again after it.
    if (position === undefined) return entries;
    this.#position = position;
    this.#listed = listed;
    this.#entries = entries;
    for (const id of ownerIds) this.#byOwner.delete(id);
    for (const one of read) {
      const ofOwner = this.#byOwner.get(one.ownerId);
      if (ofOwner) ofOwner.push(one);
      else this.#byOwner.set(one.ownerId, [one]);
    }
    return entries;
  }

  /** The list with what was read now of these owners, in which `read` gets back what has not changed. */
  #replace(ownerIds: readonly string[], read: ListedEntry<T>[]): readonly ListedEntry<T>[] {
    const outdated = new Map(ownerIds.flatMap((id) => this.#byOwner.get(id) ?? []).map((one) => [one.entry.id, one]));
    const changed: ListedEntry<T>[] = [];
    for (const [place, next] of read.entries()) {
      const known = outdated.get(next.entry.id);
      const isSame = known && inOrder(known, next) === 0 && haveSameJson(known.entry, next.entry);
      if (isSame) {
        read[place] = known;
        outdated.delete(next.entry.id);
      } else changed.push(next);
    }
    if (outdated.size + changed.length === 0) return this.#listed;
    const listed = [...this.#listed];
    for (const one of outdated.values()) listed.splice(placeOf(listed, one), 1);
    for (const one of changed) listed.splice(placeOf(listed, one), 0, one);
    return listed;
  }
}

/** Where the entry stands, or belongs. */
function placeOf(listed: readonly ListedEntry<unknown>[], wanted: ListedEntry<unknown>): number {
  let [from, to] = [0, listed.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (inOrder(listed[middle]!, wanted) < 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

function inOrder(one: ListedEntry<unknown>, other: ListedEntry<unknown>): number {
  if (one.rank !== other.rank) return one.rank > other.rank ? -1 : 1;
  if (one.last === other.last) return 0;
  return one.last < other.last ? -1 : 1;
}
