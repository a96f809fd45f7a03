/*
 * Keeps the view state in a closure that is up to date at once, and in React state that makes the
 * window draw. Several updates in one event therefore build on each other without waiting for a
 * render.
 */
import { useMemo, useState } from 'react';
import type { VevaviViewState, VevaviViewStore } from '../context/vevavi-view.js';
import { initialViewState, nextViewState } from './view-state.js';

/** How the user looks at the canvas. Once, in the main window, which hands it on. */
export function useVevaviView(): VevaviViewStore {
  const [state, setState] = useState(initialViewState);
  const [store] = useState(() => viewStore(setState));
  return useMemo(() => ({ ...store, state }), [store, state]);
}

function viewStore(publish: (state: VevaviViewState) => void): Omit<VevaviViewStore, 'state'> {
  let newest = initialViewState;
  const update: VevaviViewStore['update'] = (change) => {
    const next = nextViewState(newest, typeof change === 'function' ? change(newest) : change);
    // The same object back means that nothing has changed, and nothing is published.
    if (next === newest) return;
    newest = next;
    publish(next);
  };
  return {
    current: () => newest,
    update,
    selectNodes: (selectedNodeIds) => update({ selectedNodeIds, selectedEdgeIds: [] }),
  };
}
