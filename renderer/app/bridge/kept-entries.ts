import { pageStorage } from './page-storage.js';

/** Beyond that the oldest entries are given up. */
const mostCharacters = 200_000;

/** What users have entered and not sent yet. It outlives the window, whatever closes it. */
export class KeptEntries {
  private readonly storageKey: string;
  /** The one that was changed last is the last. */
  private readonly entries: Map<string, object>;
  private readonly listeners = new Set<() => void>();

  constructor(storageKey: string) {
    this.storageKey = storageKey;
    this.entries = new Map(storedEntries(storageKey));
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  read(key: string): object | undefined {
    return this.entries.get(key);
  }

  change(key: string, changes: object): void {
    const entry = { ...this.entries.get(key), ...changes };
    this.entries.delete(key);
    this.entries.set(key, entry);
    this.store();
  }

  forget(key: string): void {
    if (this.entries.delete(key)) this.store();
  }

  private store(): void {
    let stored = JSON.stringify([...this.entries]);
    for (const oldest of this.entries.keys()) {
      if (stored.length <= mostCharacters || this.entries.size === 1) break;
      this.entries.delete(oldest);
      stored = JSON.stringify([...this.entries]);
    }
    pageStorage.write(this.storageKey, stored);
    for (const listener of [...this.listeners]) listener();
  }
}

function storedEntries(storageKey: string): [key: string, entry: object][] {
  try {
    const stored: unknown = JSON.parse(pageStorage.read(storageKey) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return [];
  }
}
