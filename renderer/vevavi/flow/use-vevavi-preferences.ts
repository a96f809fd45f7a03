/*
 * Keeps the background and the open aids of each canvas, in the state of the component and in the
 * page storage. What is stored is read and sanitized once, when the hook mounts. From then on the
 * state leads, and every change writes the whole record back.
 */
import { useCallback, useState } from 'react';
import { isRecord } from '../../../shared/values/is-record.js';
import { pageStorage } from '../../app/bridge/page-storage.js';

export interface VevaviPreferences {
  background: 'dots' | 'lines' | 'plain';
  minimapOpen: boolean;
  navigatorOpen: boolean;
}

const storageKey = 'ambrel.vevavi-preferences.v1';
const mostVevavies = 500;
const longestId = 200;
const defaultPreferences: VevaviPreferences = { background: 'dots', minimapOpen: false, navigatorOpen: false };

type Fields = Readonly<Record<string, unknown>>;

/**
 * The preferences by canvas id. What other versions or people wrote into the storage is read as far as it makes sense.
 */
export function vevaviPreferencesSanitizer(stored: unknown): Record<string, VevaviPreferences> {
  if (!isRecord(stored)) return {};
  // The cut comes before the check, so unusable entries count towards the 500 as well.
  const entries = Object.entries(stored)
    .slice(0, mostVevavies)
    .flatMap(([id, entry]) =>
      id && id.length <= longestId && isRecord(entry) ? [[id, preferencesOf(entry)] as const] : [],
    );
  return Object.fromEntries(entries);
}

function preferencesOf({ background, minimapOpen, navigatorOpen }: Fields): VevaviPreferences {
  const isKnown = background === 'lines' || background === 'plain';
  return {
    background: isKnown ? background : defaultPreferences.background,
    minimapOpen: minimapOpen === true,
    navigatorOpen: navigatorOpen === true,
  };
}

/** Which aids of a canvas are open. At most one is: both lie in the same corner. */
export function useVevaviPreferences(vevaviId = ''): {
  preferences: VevaviPreferences;
  setPreferences(change: Partial<VevaviPreferences>): void;
} {
  const [all, setAll] = useState(() => vevaviPreferencesSanitizer(pageStorage.readJson(storageKey)));
  const stored = all[vevaviId] ?? defaultPreferences;
  const setPreferences = useCallback(
    (change: Partial<VevaviPreferences>) =>
      setAll((current) => {
        // Later spreads win: the change goes over what the canvas has, and that over the defaults.
        const next = { ...current, [vevaviId]: { ...defaultPreferences, ...current[vevaviId], ...change } };
        pageStorage.writeJson(storageKey, next);
        return next;
      }),
    [vevaviId],
  );
  // The minimap wins. With `minimapOpen: true` kept, a change to `{ navigatorOpen: true }` stores
  // both as true, yet the navigator is answered as closed until a change also closes the minimap.
  return { preferences: { ...stored, navigatorOpen: stored.navigatorOpen && !stored.minimapOpen }, setPreferences };
}
