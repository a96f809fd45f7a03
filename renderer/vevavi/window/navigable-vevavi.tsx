/*
 * Puts the flow view of the active canvas together with the map, the search, the view controls
 * and, on an empty canvas, the start screen. Which aids are open is kept in the preferences of
 * that canvas. Flow and the controls are given the same changeAids, so opening or closing an aid
 * from either place runs through one rule about the map and the search. Nodes and selection for
 * the aids come from useFlowView.
 */
import { type ReactNode, useRef } from 'react';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { RequestedLine, SelectionReferenceHandle } from '../flow/selection-reference-handle.js';
import { useVevaviPreferences, type VevaviPreferences } from '../flow/use-vevavi-preferences.js';
import { VevaviFlowView } from '../flow/vevavi-flow-view.js';
import { focusNode } from '../navigation/node-navigation.js';
import { VevaviMinimap } from '../navigation/vevavi-minimap.js';
import { VevaviNavigator } from '../navigation/vevavi-navigator.js';
import { VevaviStart } from '../navigation/vevavi-start.js';
import { type VevaviAids, VevaviViewControls } from '../navigation/vevavi-view-controls.js';
import { SelectedCardBars } from '../projection/selected-card-bars.js';
import { beginNode } from '../workspace/begin-node.js';
import { useFlowView } from '../workspace/use-flow-view.js';
import { revealProjectFolder } from '../workspace/vevavi-edits.js';

/** The graph view with the aids for finding one's way. */
export function NavigableVevavi({ context }: { context: VevaviContext }): ReactNode {
  const vevaviId = useActiveVevavi(({ id }) => id);
  const directory = useActiveVevavi((vevavi) => vevavi.directory);
  // The start screen is added beside the flow view and does not replace it, so the view stays
  // mounted when the first card appears.
  const isEmpty = useActiveVevavi(({ nodes }) => !nodes.length);
  const { preferences, changeAids } = useAids(vevaviId);
  return (
    <>
      <Flow context={context} preferences={preferences} onPreferences={changeAids} />
      {isEmpty && (
        <VevaviStart
          directory={directory}
          onCreateNode={(kind) => void beginNode(context, kind)}
          onRevealFolder={() => void revealProjectFolder(context)}
        />
      )}
      <VevaviViewControls context={context} preferences={preferences} onPreferences={changeAids} />
    </>
  );
}

/** The search opens where the map lies. That comes back after it. */
function useAids(vevaviId: string | undefined) {
  const { preferences, setPreferences } = useVevaviPreferences(vevaviId);
  // Holds the id of the canvas whose map was covered, not a flag: after a switch to another canvas
  // the ids differ, and no map opens there that was not open before. As a ref it is remembered
  // without causing a draw.
  const coveredMapOf = useRef<string>(undefined);
  const changeAids = (change: Partial<VevaviPreferences>) => {
    const { minimapOpen, navigatorOpen } = preferences;
    // Opening the search with no map open clears the memory of an earlier one.
    if (change.navigatorOpen) coveredMapOf.current = minimapOpen ? vevaviId : undefined;
    // With the map open on canvas 'a', opening the search stores 'a'. Closing it there turns {
    // navigatorOpen: false } into { navigatorOpen: false, minimapOpen: true }.
    const isMapBack = navigatorOpen && !change.navigatorOpen && coveredMapOf.current === vevaviId;
    setPreferences(isMapBack ? { ...change, minimapOpen: true } : change);
  };
  return { preferences, changeAids };
}

function Flow({ context, preferences, onPreferences }: VevaviAids): ReactNode {
  // The canvas id is also the key of the view below, so another canvas mounts a fresh view and
  // takes over no inner state from the last one.
  const flowView = useFlowView(context);
  const { vevaviNodes: nodes, selectedNodeIds } = flowView;
  // While the rubber band is being drawn the selection is still changing, so the handle for
  // several cards waits until it is done.
  const rubberBandActive = useVevaviView((state) => state.rubberBandActive);
  return (
    <VevaviFlowView key={flowView.vevaviId} {...flowView}>
      <SelectedCardBars context={context} />
      {preferences.minimapOpen && (
        <VevaviMinimap
          nodeCount={nodes.length}
          selectedNodeIds={selectedNodeIds}
          onClose={() => onPreferences({ minimapOpen: false, navigatorOpen: false })}
        />
      )}
      {preferences.navigatorOpen && (
        <VevaviNavigator
          nodes={nodes}
          selectedNodeIds={selectedNodeIds}
          onFocusNode={(nodeId) => focusNode(context, nodeId)}
          onClose={() => onPreferences({ navigatorOpen: false })}
        />
      )}
      {!rubberBandActive && selectedNodeIds.length > 1 && (
        <SelectionReferenceHandle context={context} selectedNodeIds={selectedNodeIds} />
      )}
      <RequestedLine />
    </VevaviFlowView>
  );
}
