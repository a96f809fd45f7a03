import { useState } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { materialItemKey } from './material-library-page.js';

export interface MaterialSelection {
  /** The selected materials, in the order of the page. */
  items: MaterialLibraryItem[];
  has(item: MaterialLibraryItem): boolean;
  /** The one at this place of the page. With `extend`, all between it and the one before are added. */
  select(index: number, extend: boolean): void;
  selectAll(items: readonly MaterialLibraryItem[]): void;
  clear(): void;
}

const nothing: ReadonlySet<string> = new Set();

export function useMaterialSelection(shown: readonly MaterialLibraryItem[]): MaterialSelection {
  const [keys, setKeys] = useState(nothing);
  const [anchorKey, setAnchorKey] = useState<string>();
  const items = keys.size > 0 ? shown.filter((item) => keys.has(materialItemKey(item))) : [];
  // What has left the page must not be selected when it comes back.
  if (items.length < keys.size) setKeys(new Set(items.map(materialItemKey)));

  const toggle = (key: string) => {
    const next = new Set(keys);
    if (!next.delete(key)) next.add(key);
    setKeys(next);
  };
  return {
    items,
    has: (item) => keys.has(materialItemKey(item)),
    select(index, extend) {
      const item = shown[index];
      if (!item) return;
      const key = materialItemKey(item);
      const anchor = extend ? shown.findIndex((other) => materialItemKey(other) === anchorKey) : -1;
      if (anchor >= 0) {
        const between = shown.slice(Math.min(anchor, index), Math.max(anchor, index) + 1);
        setKeys(new Set([...keys, ...between.map(materialItemKey)]));
      } else toggle(key);
      setAnchorKey(key);
    },
    selectAll: (all) => setKeys(new Set(all.map(materialItemKey))),
    clear: () => setKeys(nothing),
  };
}
