import type { VevaviViewState, VevaviViewStore } from '../context/vevavi-view.js';
import { initialViewState, nextViewState } from './view-state.js';

/** How the user looks at the canvas. Once, in the main window, which gives it to all its parts. */
export function vevaviViewStore(initial: VevaviViewState = initialViewState): VevaviViewStore {
  let state = initial;
  const listeners = new Set<() => void>();
  const update: VevaviViewStore['update'] = (change) => {
    const next = nextViewState(state, typeof change === 'function' ? change(state) : change);
    if (next === state) return;
    state = next;
    for (const listener of [...listeners]) listener();
  };
  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    update,
    selectNodes: (selectedNodeIds) => update({ selectedNodeIds, selectedEdgeIds: [] }),
  };
}
