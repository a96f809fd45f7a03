import { pageStorage } from '../../app/bridge/page-storage.js';

const storageKey = 'ambrel.skill-favorites.v1';

/** The names of the skills that the user likes best. Anything else that lies in the storage counts as none. */
export const skillFavorites = {
  read(): ReadonlySet<string> {
    try {
      const stored: unknown = JSON.parse(pageStorage.read(storageKey) ?? '[]');
      const names = Array.isArray(stored) ? stored : [];
      return new Set(names.filter((name): name is string => typeof name === 'string' && name.trim() !== ''));
    } catch {
      return new Set();
    }
  },

  write(names: ReadonlySet<string>): void {
    pageStorage.write(storageKey, JSON.stringify([...names].sort()));
  },
};
