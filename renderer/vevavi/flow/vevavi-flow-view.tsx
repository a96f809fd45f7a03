import '@xyflow/react/dist/base.css';
import './flow.css';
import {
  type NodeChangeset,
  ReactFlow,
  SelectionMode,
  useKeyPress,
  type ViewportHelperFunctionOptions,
} from '@xyflow/react';
import {
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { hear } from '../../app/ui/hear.js';
import { prefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';
import type { DrawnEdge, FlowControl, ProjectedNode, VevaviFlowViewProps } from '../context/projected-node.js';
import { collapsedGroupProxyEdges } from '../rules/collapsed-group-proxy-edges.js';
import { useDragEnds } from '../rules/drag-ends.js';
import { nodeTitle } from '../rules/node-title.js';
import { DotGrid } from './dot-grid.js';
import { drawnEdges, groundLevels } from './drawn-edges.js';
import { FarCards } from './far/far-cards.js';
import { type DrawnCards, withPaintedCards, withPaintedEdges } from './far/far-view.js';
import { RelationLine } from './relation-line.js';
import { stageElement } from './stage-elements.js';
import { useAppliedViewport } from './use-applied-viewport.js';
import { nodeDragThreshold, useDragStarts } from './use-drag-starts.js';
import { usePinchZoom } from './use-pinch-zoom.js';
import { useStableHandlers } from './use-stable-handlers.js';
import { isLargeVevavi, useViewNodes } from './use-view-nodes.js';
import { useFirstZoomMarks, ZoomSteps } from './zoom-steps.js';

/** Keys that turn a drag over cards into a rubber band instead of moving them. */
export const primaryModifierKeys = ['Meta', 'Control'];
/** Keys with which a click adds to the selection or takes from it. */
export const selectionModifierKeys = ['Meta', 'Control', 'Shift'];

/** One canvas as a graph. Whoever shows another canvas creates another view. */
export function VevaviFlowView({
  vevaviId,
  projectedNodes,
  vevaviNodes,
  vevaviEdges,
  selectedNodeIds,
  selectedEdgeIds,
  persistedViewport,
  viewportTransitionMs,
  onViewportApplied,
  onViewportPersistenceSuppressed,
  onViewportSeen,
  onViewportLeft,
  onNodesChange,
  onFlowControl,
  children,
  ...flow
}: VevaviFlowViewProps): ReactNode {
  const view = useRef<HTMLDivElement>(null);
  usePinchZoom(view);
  useDragStarts();
  useDragEnds();
  // Heard where the graph view hears it.
  const isSpaceHeld = useKeyPress('Space', { target: window });
  const { nodes, relocations, applyChanges } = useViewNodes(projectedNodes, vevaviNodes);
  const isGliding = useIsGliding(relocations);
  const isLarge = isLargeVevavi(vevaviNodes);
  const [drawnCards, setDrawnCards] = useState<DrawnCards>();
  const [pointedNodeId, setPointedNodeId] = useState<string>();
  const zoomMarks = useFirstZoomMarks(persistedViewport);
  const edges = useDrawnEdges({ projectedNodes, vevaviNodes, vevaviEdges, selectedNodeIds, selectedEdgeIds });
  const onInit = useAppliedViewport({
    persistedViewport,
    viewportTransitionMs,
    onViewportApplied,
    onViewportPersistenceSuppressed,
    onViewportSeen,
    onViewportLeft,
    onFlowControl,
    hasCards: vevaviNodes.length > 0,
  });
  const keptNodeIds = useRef<ReadonlySet<string>>(new Set());
  const handlers = useStableHandlers({
    ...flow,
    // A rubber band that is drawn with Shift adds to what is selected.
    onPointerDownCapture({ shiftKey, target }: PointerEvent) {
      const isBand = shiftKey && (target as Element).matches('.react-flow__pane');
      keptNodeIds.current = new Set(isBand ? selectedNodeIds : []);
    },
    onPointerUp() {
      keptNodeIds.current = new Set();
    },
    // The ground between cards that a rubber band has taken drags them all, and is ground for a click.
    onClick(event: MouseEvent<HTMLDivElement>) {
      if ((event.target as Element).matches('.react-flow__nodesselection-rect')) flow.onPaneClick?.(event);
    },
    onInit: (control: FlowControl) => onInit(calmControl(control)),
    onNodesChange(changes: NodeChangeset<ProjectedNode>) {
      for (const change of changes.getByType('select')) {
        if (!change.selected && keptNodeIds.current.has(change.id)) changes.remove(change);
      }
      applyChanges(changes);
      onNodesChange(changes);
    },
  });
  return (
    <ReactFlow<ProjectedNode, DrawnEdge>
      ref={view}
      minZoom={0.05}
      maxZoom={3}
      panOnScroll
      // The canvas goes exactly as far as the fingers.
      panOnScrollSpeed={1}
      // It would begin as soon as anything comes close to the edge.
      autoPanOnNodeDrag={false}
      autoPanOnSelection={false}
      autoPanOnConnect={false}
      zoomOnScroll={false}
      zoomOnPinch
      zoomOnDoubleClick={false}
      // It would lift what is selected, and edges in groups above cards, where they take the presses.
      zIndexMode="manual"
      selectionMode={SelectionMode.Partial}
      selectionKeyCode={primaryModifierKeys}
      multiSelectionKeyCode={selectionModifierKeys}
      deleteKeyCode={null}
      edgesReconnectable={false}
      connectOnClick={false}
      connectionRadius={32}
      nodeDragThreshold={nodeDragThreshold}
      onlyRenderVisibleElements={isLarge}
      defaultViewport={persistedViewport}
      proOptions={{ hideAttribution: true }}
      {...zoomMarks}
      {...flow}
      {...handlers}
      className={`vevavi-flow ${isGliding ? 'is-gliding' : ''} ${flow.selectionOnDrag ? 'selects-on-drag' : ''} ${isSpaceHeld ? 'is-held' : ''}`}
      nodes={drawnCards ? withPaintedCards(nodes, drawnCards, pointedNodeId) : nodes}
      edges={drawnCards ? withPaintedEdges(edges) : edges}
      edgeTypes={edgeTypes}
    >
      {ground}
      {isLarge && (
        <FarCards
          isPainting={drawnCards !== undefined}
          edges={edges}
          onDrawnChange={setDrawnCards}
          onPointedNodeChange={setPointedNodeId}
        />
      )}
      {children}
    </ReactFlow>
  );
}

const edgeTypes = { default: RelationLine };

const ground = (
  <>
    <DotGrid />
    <ZoomSteps />
    <ListenWhenSeen />
  </>
);

function useDrawnEdges(input: {
  projectedNodes: ProjectedNode[];
  vevaviNodes: VevaviNode[];
  vevaviEdges: VevaviEdge[];
  selectedNodeIds: string[];
  selectedEdgeIds: string[];
}): DrawnEdge[] {
  const { projectedNodes, vevaviNodes, vevaviEdges, selectedNodeIds, selectedEdgeIds } = input;
  const { t } = useLocale();
  // It only keeps equal edges the same, so it does no harm when a drawing is given up.
  const [last] = useState((): { edges: DrawnEdge[] } => ({ edges: [] }));
  const displayEdges = useMemo(() => collapsedGroupProxyEdges(vevaviNodes, vevaviEdges), [vevaviNodes, vevaviEdges]);
  const titles = useMemo(() => new Map(vevaviNodes.map((node) => [node.id, nodeTitle(node, t)])), [vevaviNodes, t]);
  const levels = useMemo(() => groundLevels(projectedNodes), [projectedNodes]);
  return useMemo(() => {
    last.edges = drawnEdges(displayEdges, selectedNodeIds, selectedEdgeIds, {
      previous: last.edges,
      titleOf: (nodeId) => titles.get(nodeId) ?? '',
      levels,
    });
    return last.edges;
  }, [displayEdges, selectedNodeIds, selectedEdgeIds, titles, levels, last]);
}

/**
 * The view glides straight to another place unless the user has asked the system for less motion, and stops under their hand.
 * On the graph view's own way it would go back and come closer again, also where it only moves aside.
 */
function calmControl(control: FlowControl): FlowControl {
  const calm = async <Options extends ViewportHelperFunctionOptions>(
    move: (options?: Options) => Promise<boolean>,
    options?: Options,
  ) => {
    if (!options?.duration || prefersReducedMotion()) return move(options && { ...options, duration: 0 });
    const stop = () => void control.setViewport(control.getViewport());
    const stopHearing = hear(stageElement(), { pointerdown: stop, dragenter: stop }, { capture: true });
    return move({ ...options, interpolate: 'linear' }).finally(stopHearing);
  };
  return {
    ...control,
    fitView: (options) => calm(control.fitView, options),
    setViewport: (viewport, options) => calm((calmed) => control.setViewport(viewport, calmed), options),
    zoomIn: (options) => calm(control.zoomIn, options),
    zoomOut: (options) => calm(control.zoomOut, options),
  };
}

/**
 * Lets the canvas hear the wheel as soon as it is seen. React attaches the listeners of a large drawing only after painting it,
 * unless the drawing itself asks for another one.
 */
function ListenWhenSeen(): ReactNode {
  const [, setIsDrawn] = useState(false);
  useLayoutEffect(() => setIsDrawn(true), []);
  return null;
}

/** A glide is over by then: this is longer than `--glide` in the style sheet. */
const glideMs = 260;

/** Whether cards are on their way to places that they were given elsewhere. */
function useIsGliding(relocations: number): boolean {
  const [arrived, setArrived] = useState(relocations);
  useEffect(() => {
    const timer = setTimeout(() => setArrived(relocations), glideMs);
    return () => clearTimeout(timer);
  }, [relocations]);
  return arrived !== relocations;
}
