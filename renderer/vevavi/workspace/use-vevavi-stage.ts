/*
 * Joins the canvas's hooks into one set of props for the graph view, and returns them with the
 * context and the menu. One context object is made once and refilled in each render before the
 * other hooks get it, so memoized handlers can stay as they are and still read the newest values.
 * User events reach those handlers, which change the view state or send commands. Effects reset
 * the view state for another canvas and take removed nodes out of the selection.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { openNode } from '../artifact/artifact-actions.js';
import { GeometryQueue } from '../context/geometry-queue.js';
import type { FlowControl, ProjectedNode, VevaviFlowViewProps } from '../context/projected-node.js';
import type { ShownConversation } from '../context/shown-conversation.js';
import type { VevaviContext, VevaviStageProps } from '../context/vevavi-context.js';
import type { WindowParts } from '../context/window-parts.js';
import { useGeometryEditing } from '../flow/geometry-changes.js';
import { useAgentNodeReveal } from '../flow/use-agent-node-reveal.js';
import { useKeyMoves } from '../flow/use-key-moves.js';
import { useNodeConnections } from '../flow/use-node-connections.js';
import { useNodeDrag } from '../flow/use-node-drag.js';
import { vevaviNodeTypes } from '../node/creative-node.js';
import { useManualGeneration } from '../projection/use-manual-generation.js';
import { useNodeProjection } from '../projection/use-node-projection.js';
import { flowAriaLabels } from './flow-aria-labels.js';
import { vevaviContextMenu } from './node-menu.js';
import { useMenuDismissal } from './use-menu-dismissal.js';
import { useNodeSizeReports } from './use-node-size-reports.js';
import { useOutsideFiles } from './use-outside-files.js';
import { useVevaviKeys } from './use-vevavi-keys.js';
import { useVevaviSelection } from './use-vevavi-selection.js';
import { useVevaviViewport } from './use-vevavi-viewport.js';
import { dragOverVevavi, dropOnVevavi } from './vevavi-drops.js';
import { otherVevaviState } from './view-state.js';

/** When there are more cards, a canvas without a stored view opens on its last ones. */
const firstShownCards = 4;

/** Turns what the user does on the canvas into view state and commands. */
export function useVevaviStage(parts: WindowParts, conversation: ShownConversation | undefined): VevaviStageProps {
  const context = useVevaviContext(parts, conversation);
  const { view, geometryQueue } = context;
  const { state } = view;
  useVevaviChange(context);
  useRemovedNodesLeaveSelection(context);
  useMenuDismissal(context);
  useOutsideFiles(context);
  useAgentNodeReveal(context);

  // The selection handlers are memoized on this function; a new one in each render would rebuild
  // them each time.
  const open = useCallback((node: VevaviNode) => void openNode(context, node), [context]);
  const geometry = useGeometryEditing(geometryQueue);
  const projectedNodes = useNodeProjection(context, geometry);
  const { onMoveStart, ...viewport } = useVevaviViewport(context);
  const { onNodesChange, ...selection } = useVevaviSelection(context, open);
  const drag = useNodeDrag(context, geometry);
  const moveByKeys = useKeyMoves(context, geometry);
  const connections = useNodeConnections(context);
  const reportSizes = useNodeSizeReports(context);
  const consumeSpace = useVevaviKeys(context, open);
  const ariaLabelConfig = useMemo(() => flowAriaLabels(context.t), [context.t]);

  const flowView: VevaviFlowViewProps = {
    vevaviId: conversation?.vevaviId ?? '',
    projectedNodes,
    vevaviNodes: conversation?.nodes ?? [],
    vevaviEdges: conversation?.edges ?? [],
    selectedNodeIds: state.selectedNodeIds,
    selectedEdgeIds: state.selectedEdgeIds,
    initialFocusNodeIds: lastCards(projectedNodes),
    viewportTransitionMs: 180,
    nodeTypes: vevaviNodeTypes,
    ariaLabelConfig,
    ...(state.interactionMode === 'select'
      ? { selectionOnDrag: true, panOnDrag: middleButton }
      : { selectionOnDrag: false, panOnDrag: true }),
    ...viewport,
    ...selection,
    ...drag,
    ...connections,
    onMoveStart(event, movedViewport) {
      consumeSpace();
      // Marks the viewport as moving. Left out, a viewport stored by another window could be
      // restored in the middle of the user's move.
      onMoveStart(event, movedViewport);
    },
    onNodesChange(changes) {
      onNodesChange(changes);
      moveByKeys(changes);
      reportSizes(changes);
    },
    onDragOver: dragOverVevavi,
    onDrop: (event) => void dropOnVevavi(context, event),
    onFlowControl: (control) => setFlow(context, control),
  };
  return { context, flowView, menu: vevaviContextMenu(context) };
}

/**
 * Button 1 pans in select mode, where a plain drag draws the rubber band. Declared outside the
 * hook, it is the same array in each render.
 */
const middleButton = [1];

/** None when all of them are to be shown. */
function lastCards(nodes: ProjectedNode[]): string[] | undefined {
  if (nodes.length <= firstShownCards) return undefined;
  // Hidden cards count for the limit above but are not returned: ten visible cards give the ids of
  // the last four, six with three hidden give the three visible ones.
  const visible = nodes.filter(({ hidden }) => !hidden);
  return visible.slice(-firstShownCards).map(({ id }) => id);
}

type Writable<Record> = { -readonly [Key in keyof Record]: Record[Key] };

function setFlow(context: Writable<VevaviContext>, control: FlowControl | undefined): void {
  context.flow = control;
}

function useVevaviContext(parts: WindowParts, conversation: ShownConversation | undefined): VevaviContext {
  const { locale, t } = useLocale();
  const errorMessage = useErrorMessage();
  const stage = useRef<HTMLElement>(null);
  const { state, view, library, agent, actions } = parts;
  const { invoke, snapshot, activeSessionId, setError } = state;
  const [geometryQueue] = useState(() => new GeometryQueue({ invoke }));
  // The object keeps its identity, so an effect or memo that depends on it alone does not run
  // again when a field changes. What must react to a change has to name the value too, as the
  // effects below do with vevaviId and nodes.
  const [context] = useState(() => ({}) as Writable<VevaviContext>);
  // Written while drawing, because what is drawn with it has to see this render's values already.
  Object.assign(context, {
    snapshot,
    conversation,
    activeSessionId,
    view,
    stage,
    geometryQueue,
    invoke,
    agent,
    library,
    locale,
    t,
    errorMessage,
    setError,
    openMembership: actions.openMembership,
    refreshSnapshot: () => invoke({ type: 'bootstrap' }),
  } satisfies Omit<VevaviContext, 'flow' | 'respondApproval'>);
  // Comes after the assignment because the hook is given the filled context. Neither this field
  // nor flow is part of that assignment, so the flow that the graph view has set survives each
  // refill.
  context.respondApproval = useManualGeneration(context);
  return context;
}

/** Another canvas starts without anything that belonged to the one before. */
function useVevaviChange(context: VevaviContext): void {
  const vevaviId = context.conversation?.vevaviId;
  // A layout effect, so the reset is drawn before the browser paints the new canvas. It also runs
  // on mount.
  useLayoutEffect(() => {
    void vevaviId;
    context.view.update(otherVevaviState);
  }, [context, vevaviId]);
}

function useRemovedNodesLeaveSelection(context: VevaviContext): void {
  const nodes = context.conversation?.nodes;
  useEffect(() => {
    const present = new Set(nodes?.map(({ id }) => id));
    context.view.update(({ selectedNodeIds }) => {
      // With b gone from the canvas, [a, b, c] becomes [a, c]. Without a conversation the set is
      // empty, and the whole selection goes.
      const left = selectedNodeIds.filter((id) => present.has(id));
      return left.length < selectedNodeIds.length ? { selectedNodeIds: left } : {};
    });
  }, [context, nodes]);
}
