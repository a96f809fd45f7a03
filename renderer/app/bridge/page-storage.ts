import { parseJson } from '../../../shared/values/parse-json.js';

/**
 * The local storage that all windows share. It holds preferences only, so a full or forbidden storage costs the page
 * its memory of them and nothing else.
 */
export const pageStorage = {
  read(key: string): string | undefined {
    try {
      return localStorage.getItem(key) ?? undefined;
    } catch {
      return undefined;
    }
  },

  /** What `writeJson` has stored. Other versions and people write there too, so it can be anything. */
  readJson(key: string): unknown {
    return parseJson(this.read(key) ?? 'null');
  },

  writeJson(key: string, value: unknown): void {
    this.write(key, JSON.stringify(value));
  },

  /** Answers whether the value was stored. */
  write(key: string, value: string): boolean {
    try {
      localStorage.setItem(key, value);
      return true;
    } catch {
      return false;
    }
  },

  /** Tells of changes that other windows make; a window never hears of its own. */
  follow(key: string, listener: (value: string | undefined) => void): () => void {
    const onStorage = (event: StorageEvent) => {
      // A null key: the whole storage was cleared.
      if (event.key === key || event.key === null) listener(event.newValue ?? undefined);
    };
    window.addEventListener('storage', onStorage);
    return () => window.removeEventListener('storage', onStorage);
  },
};
