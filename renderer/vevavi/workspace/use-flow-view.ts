/*
 * Joins the hooks of the canvas into the one props object that the graph view takes. Cards, lines
 * and selection are read from the shared state, and handlers from several hooks are spread into
 * the result. Where more than one hook needs the same event, a handler written out here passes it
 * on to them in turn. The small hooks further down only run effects: they reset the view state for
 * another canvas and keep selection and focus on cards that are in sight.
 */
import type { AriaLabelConfig } from '@xyflow/react';
import { useCallback, useEffect, useLayoutEffect, useMemo } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { hear } from '../../app/ui/hear.js';
import { openNode } from '../artifact/artifact-actions.js';
import type { VevaviFlowViewProps } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { seenCards } from '../flow/fit-cards.js';
import { useAgentWorkView } from '../flow/use-agent-work-view.js';
import { useKeyMoves } from '../flow/use-key-moves.js';
import { useNodeConnections } from '../flow/use-node-connections.js';
import { useNodeDrag } from '../flow/use-node-drag.js';
import { usePanAtEdge } from '../flow/use-pan-at-edge.js';
import { useWayToResults } from '../flow/way-to-results.js';
import { vevaviNodeTypes } from '../node/creative-node.js';
import { useNodeProjection } from '../projection/use-node-projection.js';
import { nodeElement } from '../rules/node-element.js';
import { lookForFiles } from './arriving-files.js';
import { useOrderedResults } from './ordered-results.js';
import { useKeptWords } from './use-kept-words.js';
import { useLeftCards } from './use-left-cards.js';
import { noMenu } from './use-menu-dismissal.js';
import { useNodeSizeReports } from './use-node-size-reports.js';
import { useVevaviKeys } from './use-vevavi-keys.js';
import { useVevaviSelection } from './use-vevavi-selection.js';
import { useVevaviViewport } from './use-vevavi-viewport.js';
import { otherVevaviState } from './view-state.js';

/** Turns what the user does on the canvas into view state and commands. */
export function useFlowView(context: VevaviContext): VevaviFlowViewProps {
  const { t } = useLocale();
  const vevaviId = useActiveVevavi(({ id }) => id);
  const nodes = useActiveVevavi((vevavi) => vevavi.nodes);
  const edges = useActiveVevavi((vevavi) => vevavi.edges);
  const selectedNodeIds = useVevaviView((state) => state.selectedNodeIds);
  const selectedEdgeIds = useVevaviView((state) => state.selectedEdgeIds);
  const interactionMode = useVevaviView((state) => state.interactionMode);
  // Its layout effect runs before the ordinary effects of the hooks below, so on a change of
  // canvas the selection and focus effects find the view state already switched.
  useVevaviChange(context, vevaviId);
  useKeptWords(context);
  useLeftCards(context);
  useHiddenNodesLeaveSelection(context, nodes);
  useFocusAtSelection(context, selectedNodeIds);
  useOutsideFiles(context);
  useAgentWorkView(context);
  useWayToResults(context);
  useOrderedResults(context);

  const open = useCallback((node: VevaviNode, plays?: boolean) => openNode(context, node, { plays }), [context]);
  // `onMoveStart` is taken out here, as `onNodesChange` is below, to be called from a handler that
  // does more. The projection needs `persistedViewport`, so this hook has to come before it.
  const { onMoveStart, ...viewport } = useVevaviViewport(context);
  const projectedNodes = useNodeProjection(context, viewport.persistedViewport);
  const { onNodesChange, ...selection } = useVevaviSelection(context, open);
  const drag = useNodeDrag(context, usePanAtEdge(context));
  const moveByKeys = useKeyMoves(context);
  const connections = useNodeConnections(context);
  const reportSizes = useNodeSizeReports(context);
  const consumeSpace = useVevaviKeys(context, open);
  // The same object is kept from one render to the next until the language function changes.
  const ariaLabelConfig = useMemo(() => flowAriaLabels(t), [t]);

  // Later keys win over earlier ones, so the two handlers written out at the end have to stay
  // below the spreads.
  return {
    vevaviId,
    projectedNodes,
    vevaviNodes: nodes,
    vevaviEdges: edges,
    selectedNodeIds,
    selectedEdgeIds,
    viewportTransitionMs: 180,
    nodeTypes: vevaviNodeTypes,
    ariaLabelConfig,
    ...(interactionMode === 'select'
      ? { selectionOnDrag: true, panOnDrag: middleButton, nodesDraggable: true }
      : // The hand moves the view, wherever it takes hold.
        { selectionOnDrag: false, panOnDrag: true, nodesDraggable: false }),
    ...viewport,
    ...selection,
    ...drag,
    ...connections,
    onMoveStart() {
      consumeSpace();
      context.view.update(noMenu);
      onMoveStart();
    },
    // One list of changes serves three hooks: the selection takes it first, then the moves by
    // keys, then the reports of sizes.
    onNodesChange(changes) {
      onNodesChange(changes);
      moveByKeys(changes);
      reportSizes(changes);
    },
  };
}

/**
 * Mouse buttons count from 0, so 1 is the middle one. The left button stays free to draw a
 * selection. Out here, the array is the same at each render.
 */
const middleButton = [1];

/** Another canvas starts without anything that belonged to the one before. */
function useVevaviChange(context: VevaviContext, vevaviId: string): void {
  // A layout effect, so that the browser does not paint the new canvas with the state of the old
  // one.
  useLayoutEffect(() => {
    context.view.update((state) => {
      // The viewport kept in the view state goes before the one from the snapshot. A zoom of 0.756
      // gives 76 percent; with neither viewport, `zoomPercent` is undefined.
      const viewport = state.viewports.get(vevaviId) ?? context.snapshot?.activeVevavi?.vevaviView.viewport;
      return { ...otherVevaviState(state), zoomPercent: viewport && Math.round(viewport.zoom * 100) };
    });
  }, [context, vevaviId]);
}

/** Delete must not take what nobody sees. */
function useHiddenNodesLeaveSelection(context: VevaviContext, nodes: VevaviNode[]): void {
  useEffect(() => {
    if (!context.view.getState().selectedNodeIds.length) return;
    const folded = new Set(nodes.filter(({ kind, data }) => kind === 'group' && data.collapsed).map(({ id }) => id));
    // A folded group stays selectable itself, only its cards drop out: with the group g and its
    // cards a and b selected, folding g leaves g. Ids that are no longer among the nodes drop out
    // as well.
    const seen = new Set(nodes.filter(({ groupId = '' }) => !folded.has(groupId)).map(({ id }) => id));
    context.view.update(({ selectedNodeIds, selectionOrigin }) => {
      const left = selectedNodeIds.filter((id) => seen.has(id));
      // The filter can only remove, so an equal length means that nothing has changed, and the
      // empty object leaves the state as it is.
      return left.length < selectedNodeIds.length ? { selectedNodeIds: left, selectionOrigin } : {};
    });
  }, [context, nodes]);
}

/**
 * A tool that makes a new card selects that, and the focus would stay at the old one. The next press of the space bar, with
 * which one moves the view, would select the old one again.
 */
function useFocusAtSelection(context: VevaviContext, selectedNodeIds: string[]): void {
  useEffect(() => {
    if (!selectedNodeIds.length) return;
    // By then the graph view has drawn what is selected.
    return afterFrames(2, () => {
      // Read only now, as the focus may have moved during the two frames. The selector tests the
      // focused element itself: a field inside a card does not match, so nobody loses the focus
      // while typing.
      const { activeElement } = document;
      const { flow, stage } = context;
      if (!activeElement?.matches('.react-flow__node:not(.selected)') || !flow || !stage.current) return;
      const [seen] = seenCards(flow, stage.current, selectedNodeIds);
      // The first selected card in sight takes the focus, without the browser scrolling to it. If
      // none is in sight, the old card just loses it.
      if (seen) nodeElement(seen)?.focus({ preventScroll: true });
      else (activeElement as HTMLElement).blur();
    });
  }, [context, selectedNodeIds]);
}

/**
 * The keys are the directions that the graph view reports when a card is moved by keys.
 */
const directions = {
  left: 'vevaviFlow.direction.left',
  right: 'vevaviFlow.direction.right',
  up: 'vevaviFlow.direction.up',
  down: 'vevaviFlow.direction.down',
} as const;

/** What the graph view tells screen readers. */
function flowAriaLabels(t: Translate): Partial<AriaLabelConfig> {
  // The message about a move is a function, because direction and position are known only when it
  // happens. The others are translated once, when this object is made.
  return {
    'node.a11yDescription.default': t('vevaviFlow.nodeDescriptionKeyboard'),
    'node.a11yDescription.keyboardDisabled': t('vevaviFlow.nodeDescription'),
    'node.a11yDescription.ariaLiveMessage': ({ direction, x, y }) =>
      t('vevaviFlow.moved', { direction: t(directions[direction as keyof typeof directions]), x, y }),
    'edge.a11yDescription.default': t('vevaviFlow.edgeDescription'),
  };
}

function useOutsideFiles(context: VevaviContext): void {
  // Looks for files whenever the window gets the focus, without waiting for the result. What
  // `hear` returns is the cleanup of the effect.
  useEffect(() => {
    const focus = () => void lookForFiles(context);
    return hear(window, { focus });
  }, [context]);
}
