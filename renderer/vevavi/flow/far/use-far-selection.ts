import { useEffect } from 'react';
import { type FlowStores, placedIn, vevaviArea } from './placed-cards.js';

/** A rubber band of the graph view selects elements only; this one also takes the painted cards inside it. */
export function useFarSelection(stores: FlowStores, isFar: boolean): void {
  useEffect(() => {
    if (!isFar) return;
    return stores.selectionStore.subscribe(({ userSelectionRect: now }, { userSelectionRect: before }) => {
      if (now || !before?.width || !before.height) return;
      const selected = placedIn(stores, vevaviArea(stores, before));
      stores.optionsStore.getState().addSelectedNodes(selected.map(({ node }) => node.id));
    });
  }, [stores, isFar]);
}
