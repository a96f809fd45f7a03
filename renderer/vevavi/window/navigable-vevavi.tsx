import type { ReactNode } from 'react';
import type { VevaviContext, VevaviStageProps } from '../context/vevavi-context.js';
import { SelectionReferenceHandle } from '../flow/selection-reference-handle.js';
import { connectNodes } from '../flow/use-node-connections.js';
import { useVevaviPreferences } from '../flow/use-vevavi-preferences.js';
import { VevaviFlowView } from '../flow/vevavi-flow-view.js';
import { fitView, focusNode, zoomIn, zoomOut } from '../navigation/node-navigation.js';
import { VevaviMinimap } from '../navigation/vevavi-minimap.js';
import { VevaviNavigator } from '../navigation/vevavi-navigator.js';
import { VevaviStart } from '../navigation/vevavi-start.js';
import { VevaviViewControls } from '../navigation/vevavi-view-controls.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { beginNode } from '../workspace/begin-node.js';
import { revealProjectFolder } from '../workspace/vevavi-edits.js';

/** The graph view with the aids for finding one's way. */
export function NavigableVevavi({ context, flowView }: Omit<VevaviStageProps, 'menu'>): ReactNode {
  const { view, conversation } = context;
  const { selectedNodeIds, rubberBandActive, zoomPercent } = view.state;
  const { preferences, setPreferences } = useVevaviPreferences(conversation?.vevaviId);
  const { navigatorOpen, minimapOpen } = preferences;
  const nodes = conversation?.nodes ?? [];
  const focus = (nodeId: string) => focusNode(context, nodeId);
  return (
    <>
      <VevaviFlowView key={flowView.vevaviId} {...flowView}>
        {minimapOpen && (
          <VevaviMinimap
            nodeCount={nodes.length}
            selectedNodeIds={selectedNodeIds}
            onFocusNode={focus}
            onClose={() => setPreferences({ minimapOpen: false, navigatorOpen: false })}
          />
        )}
        {navigatorOpen && (
          <VevaviNavigator
            nodes={nodes}
            selectedNodeIds={selectedNodeIds}
            onFocusNode={focus}
            onClose={() => setPreferences({ navigatorOpen: false })}
          />
        )}
        {!rubberBandActive && selectedNodeIds.length > 1 && <SelectionHandle context={context} />}
      </VevaviFlowView>
      {conversation && !nodes.length && (
        <VevaviStart
          directory={context.snapshot?.activeVevavi?.directory}
          onCreateNode={(kind) => void beginNode(context, kind)}
          onRevealFolder={() => void revealProjectFolder(context)}
        />
      )}
      <VevaviViewControls
        zoomPercent={zoomPercent}
        navigatorOpen={navigatorOpen}
        minimapOpen={minimapOpen}
        onZoomIn={() => zoomIn(context)}
        onZoomOut={() => zoomOut(context)}
        onFitView={() => fitView(context)}
        onToggleNavigator={() => setPreferences({ navigatorOpen: !navigatorOpen, minimapOpen: false })}
        onToggleMinimap={() => setPreferences({ minimapOpen: !minimapOpen, navigatorOpen: false })}
      />
    </>
  );
}

function SelectionHandle({ context }: { context: VevaviContext }): ReactNode {
  const { view } = context;
  return (
    <SelectionReferenceHandle
      selectedNodeIds={view.state.selectedNodeIds}
      onUseSelection={(nodeIds, clientPoint) => {
        const sourceNodeIds = withGroupMembers(nodeIds, context.conversation?.nodes ?? []);
        if (sourceNodeIds.length) view.update({ createNodeRequest: { clientPoint, sourceNodeIds } });
      }}
      onConnectSelection={(nodeIds, targetNodeId) => void connectNodes(context, nodeIds, targetNodeId)}
      onDragTargetChange={(selectionHandleTargetId) => view.update({ selectionHandleTargetId })}
    />
  );
}
