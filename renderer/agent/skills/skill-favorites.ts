import { useState } from 'react';
import { pageStorage } from '../../app/bridge/page-storage.js';

const storageKey = 'ambrel.skill-favorites.v1';

/** The names of the skills that the user likes best. Anything else that lies in the storage counts as none. */
export const skillFavorites = {
  read(): ReadonlySet<string> {
    const stored = pageStorage.readJson(storageKey);
    const names = Array.isArray(stored) ? stored : [];
    return new Set(names.filter((name): name is string => typeof name === 'string' && name.trim() !== ''));
  },

  write(names: ReadonlySet<string>): void {
    pageStorage.writeJson(storageKey, [...names].sort());
  },
};

/** The favourite skills are read once, and written with every change. */
export function useSkillFavorites(): [favorites: ReadonlySet<string>, toggle: (name: string) => void] {
  const [favorites, setFavorites] = useState(() => skillFavorites.read());
  const toggle = (name: string) => {
    const next = new Set(favorites);
    if (!next.delete(name)) next.add(name);
    skillFavorites.write(next);
    setFavorites(next);
  };
  return [favorites, toggle];
}
