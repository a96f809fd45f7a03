import type { VevaviViewState } from '../context/vevavi-view.js';
import { selectionKey } from '../rules/effective-selection.js';

/** One list for every canvas: with another one all cards would be projected once more. */
const nothing: string[] = [];

export const initialViewState: VevaviViewState = {
  selectedNodeIds: nothing,
  selectedEdgeIds: nothing,
  interactionMode: 'select',
  rubberBandActive: false,
  cardsDragged: false,
  raisedNodeIds: nothing,
  viewports: new Map(),
  trashOpen: false,
  trashLoading: false,
  arrivingFiles: 0,
  newSessionsBeside: {},
  shortcutsOpen: false,
  referenceGeneration: null,
  cameraAngle: null,
  vevaviMask: null,
};

/** What another canvas starts with: nothing that belonged to the one before, but for work and files that are under way. */
export function otherVevaviState(state: VevaviViewState): VevaviViewState {
  const { interactionMode, viewports, arrivingFiles, workedForNodeId, newSessionsBeside } = state;
  const forgotten = Object.fromEntries(Object.keys(state).map((name) => [name, undefined]));
  const kept = { interactionMode, viewports, arrivingFiles, workedForNodeId, newSessionsBeside };
  return { ...forgotten, ...initialViewState, ...kept };
}

/** The state after a change; the same object when nothing is different. */
export function nextViewState(state: VevaviViewState, change: Partial<VevaviViewState>): VevaviViewState {
  const next = { ...state, ...change };
  // Each belongs to one selection and ends with it.
  const { selectedNodeIds, rubberBandSelectionKey, dismissedBarNodeId, openTool } = next;
  if (rubberBandSelectionKey !== selectionKey(selectedNodeIds)) next.rubberBandSelectionKey = undefined;
  if (selectedNodeIds.length !== 1 || selectedNodeIds[0] !== dismissedBarNodeId) next.dismissedBarNodeId = undefined;
  if (selectedNodeIds.length !== 1 || selectedNodeIds[0] !== openTool?.nodeId) next.openTool = undefined;
  if (selectedNodeIds !== state.selectedNodeIds) {
    if (!('selectionOrigin' in change)) next.selectionOrigin = undefined;
  }
  const isSameSelection = selectionKey(selectedNodeIds) === selectionKey(state.selectedNodeIds);
  if (!isSameSelection && !('promptCalledAt' in change)) next.promptCalledAt = undefined;
  const names = Object.keys(next) as (keyof VevaviViewState)[];
  return names.every((name) => next[name] === state[name]) ? state : next;
}
