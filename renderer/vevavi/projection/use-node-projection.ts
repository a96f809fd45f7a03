import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { AgentRun, OrderState } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveSession, useActiveVevavi, useProviders, useWorkspace } from '../../app/replica/use-workspace.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { turnBefore } from '../rules/agent-turns.js';
import {
  type DirectGenerationRunNodes,
  directGenerationRunNodes,
  runAheadOf,
} from '../rules/direct-generation-runs.js';
import { withGeometryChanges } from '../rules/geometry-changes.js';
import { conversationRun, type NodeBars, nodeBars } from './node-bars.js';
import { createNodeCallbacks, createSharedNodeCallbacks, type NodeCallbacks } from './node-callbacks.js';
import { type KnownProjections, projectNodes } from './project-nodes.js';
import { useCardsInViewFirst } from './use-cards-in-view-first.js';

/** The cards of the open canvas as the graph view gets them, with what the user is doing to them. */
export function useNodeProjection(context: VevaviContext, firstViewport?: VevaviViewport): ProjectedNode[] {
  const { locale } = useLocale();
  const { vevaviId, stored } = useActiveVevavi((vevavi) => ({ vevaviId: vevavi.id, stored: vevavi.nodes }));
  const sessionId = useActiveSession((session) => session.id);
  const activeAgentNodeIds = useWorkspace(({ snapshot }) => snapshot?.activeAgentNodeIds);
  const waitingNodeIds = useActiveSession(({ runs }) => {
    const asking = nodesOfRuns(runs, ({ status }) => status === 'waiting_approval');
    if (conversationRun(runs)?.status !== 'waiting_approval') return asking;
    // With the agent, all cards wait that it works on, unless a run of their own goes on.
    const running = nodesOfRuns(runs, ({ status }) => status === 'running');
    return [...asking, ...(activeAgentNodeIds ?? []).filter((id) => !running.includes(id))];
  });
  // After a restart orders go on without their runs.
  const orderingNodeIds = useActiveSession(({ runs }) =>
    nodesOfRuns(runs, ({ status, order }) => status === 'queued' && order !== undefined && underWay.has(order.is)),
  );
  const queuedNodeIds = useActiveSession(({ runs }) =>
    nodesOfRuns(runs, (run) => (runAheadOf(run, runs) ?? turnBefore(run, runs)) !== undefined),
  );
  const view = useVevaviView((state) => ({
    selectedNodeIds: state.selectedNodeIds,
    renamingGroupId: state.renamingGroupId,
    groupDropPreview: state.groupDropPreview,
    selectionHandleTargetId: state.selectionHandleTargetId,
    recentlyRestoredNodeId: state.recentlyRestoredNodeId,
  }));
  const changes = useSyncExternalStore(context.geometry.subscribe, context.geometry.getState);
  const all = useMemo(() => withGeometryChanges(stored, changes), [stored, changes]);
  const nodes = useCardsInViewFirst(vevaviId, all, firstViewport);
  const [sharedCallbacks] = useState(() => createSharedNodeCallbacks(context));
  const callbacks = useNodeCallbacks(context, stored);
  const bars = useSelectedNodeBars(context, callbacks);
  // It only keeps equal objects the same, so it does no harm when a drawing is given up.
  const [known] = useState((): KnownProjections => ({}));
  return useMemo(
    () =>
      projectNodes(
        {
          nodes,
          sessionId,
          activeAgentNodeIds: [...(activeAgentNodeIds ?? []), ...orderingNodeIds],
          waitingNodeIds,
          queuedNodeIds,
          locale,
          view,
          sharedCallbacks,
          callbacks,
          bars,
        },
        known,
      ),
    [
      nodes,
      sessionId,
      activeAgentNodeIds,
      orderingNodeIds,
      waitingNodeIds,
      queuedNodeIds,
      locale,
      view,
      sharedCallbacks,
      callbacks,
      bars,
      known,
    ],
  );
}

const underWay: ReadonlySet<OrderState['is']> = new Set(['ordered', 'atWork', 'outOfReach', 'uncertain']);

function nodesOfRuns(runs: readonly AgentRun[], isMeant: (run: AgentRun) => boolean): string[] {
  return runs.filter(isMeant).flatMap(({ vevaviNodeId }) => vevaviNodeId ?? []);
}

/** A card keeps its record until it leaves the canvas, and then also loses the order of its references. */
function useNodeCallbacks(context: VevaviContext, nodes: VevaviNode[]): (nodeId: string) => NodeCallbacks {
  const [records] = useState(() => new Map<string, NodeCallbacks>());
  useEffect(() => {
    // Each card has one by now, so that only more records than cards can mean that a card has left.
    if (records.size <= nodes.length) return;
    const present = new Set(nodes.map(({ id }) => id));
    for (const id of records.keys()) if (!present.has(id)) records.delete(id);
  }, [records, nodes]);
  return useMemo(
    () => (nodeId) => {
      const record = records.get(nodeId) ?? createNodeCallbacks(context, nodeId);
      records.set(nodeId, record);
      return record;
    },
    [context, records],
  );
}

function useSelectedNodeBars(
  context: VevaviContext,
  callbacks: (nodeId: string) => NodeCallbacks,
): NodeBars | undefined {
  const runNodes = useDirectGenerationRunNodes();
  const { nodes, edges } = useActiveVevavi((vevavi) => ({ nodes: vevavi.nodes, edges: vevavi.edges }));
  const { sessionId, runs, openOrders, modelId } = useActiveSession((session) => ({
    sessionId: session.id,
    runs: session.runs,
    openOrders: session.openOrders,
    modelId: session.modelId,
  }));
  const providers = useProviders();
  const balance = useWorkspace(({ authSnapshot }) => authSnapshot.account?.powerBalanceAmount ?? undefined);
  const activeAgentNodeIds = useWorkspace(({ snapshot }) => snapshot?.activeAgentNodeIds);
  const view = useVevaviView((state) => ({
    selectedNodeIds: state.selectedNodeIds,
    rubberBandActive: state.rubberBandActive,
    rubberBandSelectionKey: state.rubberBandSelectionKey,
    preview: state.preview,
    referenceGeneration: state.referenceGeneration,
    dismissedBarNodeId: state.dismissedBarNodeId,
    dismissedImageToolDraftId: state.dismissedImageToolDraftId,
    openTool: state.openTool,
  }));
  return useMemo(() => {
    const [nodeId] = view.selectedNodeIds.length === 1 ? view.selectedNodeIds : [];
    const node = nodes.find(({ id }) => id === nodeId);
    const scene = { sessionId, nodes, edges, runs, openOrders, modelId, providers, activeAgentNodeIds, balance, view };
    return node && nodeBars({ context, scene, node, callbacks: callbacks(node.id), runNodes });
  }, [
    context,
    callbacks,
    sessionId,
    nodes,
    edges,
    runs,
    openOrders,
    modelId,
    providers,
    activeAgentNodeIds,
    balance,
    view,
    runNodes,
  ]);
}

const noRunNodes: DirectGenerationRunNodes = new Map();

/** Which card each paid generation of the open conversation fills. What was known of a run stays known. */
function useDirectGenerationRunNodes(): DirectGenerationRunNodes {
  const open = useActiveSession(({ id, runs }) => ({ id, runs }));
  const [known, setKnown] = useState(() => ({ open, runNodes: directGenerationRunNodes(open.runs, noRunNodes) }));
  if (known.open === open) return known.runNodes;
  const runNodes = directGenerationRunNodes(open.runs, known.open.id === open.id ? known.runNodes : noRunNodes);
  setKnown({ open, runNodes });
  return runNodes;
}
