import { Listeners } from '../../app/replica/listeners.js';
import type { VevaviViewState, VevaviViewStore } from '../context/vevavi-view.js';
import { initialViewState, nextViewState } from './view-state.js';

/** How the user looks at the canvas. Once, in the main window, which gives it to all its parts. */
export function vevaviViewStore(initial: VevaviViewState = initialViewState): VevaviViewStore {
  let state = initial;
  const { subscribe, tell } = new Listeners();
  const update: VevaviViewStore['update'] = (change) => {
    const next = nextViewState(state, typeof change === 'function' ? change(state) : change);
    if (next === state) return;
    state = next;
    tell();
  };
  return {
    getState: () => state,
    subscribe,
    update,
    selectNodes: (selectedNodeIds, selectionOrigin) =>
      update({ selectedNodeIds, selectedEdgeIds: [], selectionOrigin }),
  };
}
