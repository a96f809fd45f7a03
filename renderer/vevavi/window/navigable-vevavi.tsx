import type { ReactNode } from 'react';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { SelectionReferenceHandle } from '../flow/selection-reference-handle.js';
import { connectNodes } from '../flow/use-node-connections.js';
import { useVevaviPreferences, type VevaviPreferences } from '../flow/use-vevavi-preferences.js';
import { VevaviFlowView } from '../flow/vevavi-flow-view.js';
import { fitView, focusNode, zoomIn, zoomOut } from '../navigation/node-navigation.js';
import { VevaviMinimap } from '../navigation/vevavi-minimap.js';
import { VevaviNavigator } from '../navigation/vevavi-navigator.js';
import { VevaviStart } from '../navigation/vevavi-start.js';
import { VevaviViewControls } from '../navigation/vevavi-view-controls.js';
import { SelectedCardBars } from '../projection/selected-card-bars.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { beginNode } from '../workspace/begin-node.js';
import { useFlowView } from '../workspace/use-flow-view.js';
import { revealProjectFolder } from '../workspace/vevavi-edits.js';

type ChangePreferences = (change: Partial<VevaviPreferences>) => void;

/** The graph view with the aids for finding one's way. */
export function NavigableVevavi({ context }: { context: VevaviContext }): ReactNode {
  const vevaviId = useActiveVevavi(({ id }) => id);
  const directory = useActiveVevavi((vevavi) => vevavi.directory);
  const isEmpty = useActiveVevavi(({ nodes }) => !nodes.length);
  const { preferences, setPreferences } = useVevaviPreferences(vevaviId);
  return (
    <>
      <Flow context={context} preferences={preferences} onPreferences={setPreferences} />
      {isEmpty && (
        <VevaviStart
          directory={directory}
          onCreateNode={(kind) => void beginNode(context, kind)}
          onRevealFolder={() => void revealProjectFolder(context)}
        />
      )}
      <ViewControls context={context} preferences={preferences} onPreferences={setPreferences} />
    </>
  );
}

interface Aids {
  context: VevaviContext;
  preferences: VevaviPreferences;
  onPreferences: ChangePreferences;
}

function Flow({ context, preferences, onPreferences }: Aids): ReactNode {
  const flowView = useFlowView(context);
  const { vevaviNodes: nodes, selectedNodeIds } = flowView;
  const rubberBandActive = useVevaviView((state) => state.rubberBandActive);
  const focus = (nodeId: string) => focusNode(context, nodeId);
  return (
    <VevaviFlowView key={flowView.vevaviId} {...flowView}>
      <SelectedCardBars context={context} />
      {preferences.minimapOpen && (
        <VevaviMinimap
          nodeCount={nodes.length}
          selectedNodeIds={selectedNodeIds}
          onFocusNode={focus}
          onClose={() => onPreferences({ minimapOpen: false, navigatorOpen: false })}
        />
      )}
      {preferences.navigatorOpen && (
        <VevaviNavigator
          nodes={nodes}
          selectedNodeIds={selectedNodeIds}
          onFocusNode={focus}
          onClose={() => onPreferences({ navigatorOpen: false })}
        />
      )}
      {!rubberBandActive && selectedNodeIds.length > 1 && (
        <SelectionHandle context={context} selectedNodeIds={selectedNodeIds} />
      )}
    </VevaviFlowView>
  );
}

function ViewControls({ context, preferences: { navigatorOpen, minimapOpen }, onPreferences }: Aids): ReactNode {
  const zoomPercent = useVevaviView((state) => state.zoomPercent);
  return (
    <VevaviViewControls
      zoomPercent={zoomPercent}
      navigatorOpen={navigatorOpen}
      minimapOpen={minimapOpen}
      onZoomIn={() => zoomIn(context)}
      onZoomOut={() => zoomOut(context)}
      onFitView={() => fitView(context)}
      onToggleNavigator={() => onPreferences({ navigatorOpen: !navigatorOpen, minimapOpen: false })}
      onToggleMinimap={() => onPreferences({ minimapOpen: !minimapOpen, navigatorOpen: false })}
    />
  );
}

function SelectionHandle({
  context,
  selectedNodeIds,
}: {
  context: VevaviContext;
  selectedNodeIds: string[];
}): ReactNode {
  const { view } = context;
  return (
    <SelectionReferenceHandle
      selectedNodeIds={selectedNodeIds}
      onUseSelection={(nodeIds, clientPoint) => {
        const sourceNodeIds = withGroupMembers(nodeIds, context.conversation?.nodes ?? []);
        if (sourceNodeIds.length) view.update({ createNodeRequest: { clientPoint, sourceNodeIds } });
      }}
      onConnectSelection={(nodeIds, targetNodeId) => void connectNodes(context, nodeIds, targetNodeId)}
      onDragTargetChange={(selectionHandleTargetId) => view.update({ selectionHandleTargetId })}
    />
  );
}
