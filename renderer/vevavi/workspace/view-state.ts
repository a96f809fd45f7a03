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

/** What another canvas starts with. How the user moves over it, the orders of references and the views are kept. */
export const otherVevaviState: Partial<VevaviViewState> = {
  selectedNodeIds: nothing,
  selectedEdgeIds: nothing,
  rubberBandActive: false,
  rubberBandSelectionKey: undefined,
  renamingGroupId: undefined,
  groupDropPreview: undefined,
  selectionHandleTargetId: undefined,
  contextMenu: undefined,
  createNodeRequest: undefined,
  trashOpen: false,
  trashLoading: false,
  placedNodeIds: undefined,
  unseenWork: undefined,
  preview: undefined,
  shortcutsOpen: false,
  referenceGeneration: null,
  // Their source card is gone.
  cameraAngle: null,
  vevaviMask: null,
};

/** The state after a change; the same object when nothing is different. */
export function nextViewState(state: VevaviViewState, change: Partial<VevaviViewState>): VevaviViewState {
  const next = { ...state, ...change };
  // Each belongs to one selection and ends with it.
  const { selectedNodeIds, rubberBandSelectionKey, dismissedBarNodeId, openTool } = next;
  if (rubberBandSelectionKey !== selectionKey(selectedNodeIds)) next.rubberBandSelectionKey = undefined;
  if (selectedNodeIds.length !== 1 || selectedNodeIds[0] !== dismissedBarNodeId) next.dismissedBarNodeId = undefined;
  if (selectedNodeIds.length !== 1 || selectedNodeIds[0] !== openTool?.nodeId) next.openTool = undefined;
  if (selectedNodeIds !== state.selectedNodeIds && !('selectionOrigin' in change)) next.selectionOrigin = undefined;
  const names = Object.keys(next) as (keyof VevaviViewState)[];
  return names.every((name) => next[name] === state[name]) ? state : next;
}
