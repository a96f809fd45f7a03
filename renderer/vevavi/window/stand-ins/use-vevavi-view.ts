/*
 * Keeps the view state in plain React state; changes are merged into it field by field, and
 * nothing is stored beyond the component.
 */
import { useState } from 'react';
import type { VevaviViewState, VevaviViewStore } from '../../context/vevavi-view.js';

const initialState: VevaviViewState = {
  selectedNodeIds: [],
  selectedEdgeIds: [],
  interactionMode: 'select',
  zoomPercent: 100,
  rubberBandActive: false,
  referenceOrders: new Map(),
  trashOpen: false,
  trashLoading: false,
  shortcutsOpen: false,
  referenceGeneration: null,
  cameraAngle: null,
  vevaviMask: null,
};

/** Holds the place of `vevavi/workspace/use-vevavi-view.ts`. */
export function useVevaviView(): VevaviViewStore {
  const [state, setState] = useState(initialState);
  // Merges into the newest state, so several updates in one event add up.
  const update: VevaviViewStore['update'] = (change) =>
    setState((current) => ({ ...current, ...(typeof change === 'function' ? change(current) : change) }));
  return {
    state,
    current: () => state,
    update,
    // Selecting nodes also clears the selected edges.
    selectNodes: (selectedNodeIds) => update({ selectedNodeIds, selectedEdgeIds: [] }),
  };
}
