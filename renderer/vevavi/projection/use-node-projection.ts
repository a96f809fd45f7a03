import { useMemo, useState, useSyncExternalStore } from 'react';
import type { AgentRun, OrderState } from '../../../shared/contracts/agent-execution.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveSession, useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import type { CardResize } from '../node/content-card.js';
import { turnBefore } from '../rules/agent-turns.js';
import { runAheadOf } from '../rules/direct-generation-runs.js';
import { withGeometryChanges } from '../rules/geometry-changes.js';
import { conversationRun } from './node-bars.js';
import { resizeNode } from './node-callbacks.js';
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
  const offlineNodeIds = useActiveSession(({ runs }) => nodesOfRuns(runs, ({ order }) => order?.is === 'outOfReach'));
  const view = useVevaviView((state) => ({
    selectedNodeIds: state.selectedNodeIds,
    rubberBandActive: state.rubberBandActive,
    groupDropPreview: state.groupDropPreview,
    selectionHandleTargetId: state.selectionHandleTargetId,
    recentlyRestoredNodeId: state.recentlyRestoredNodeId,
  }));
  const changes = useSyncExternalStore(context.geometry.subscribe, context.geometry.getState);
  const all = useMemo(() => withGeometryChanges(stored, changes), [stored, changes]);
  const nodes = useCardsInViewFirst(vevaviId, all, firstViewport);
  const [onResize] = useState(() => (resize: CardResize) => resizeNode(context, resize));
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
          offlineNodeIds,
          locale,
          view,
          onResize,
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
      offlineNodeIds,
      locale,
      view,
      onResize,
      known,
    ],
  );
}

const underWay: ReadonlySet<OrderState['is']> = new Set(['ordered', 'atWork', 'outOfReach', 'uncertain']);

function nodesOfRuns(runs: readonly AgentRun[], isMeant: (run: AgentRun) => boolean): string[] {
  return runs.filter(isMeant).flatMap(({ vevaviNodeId }) => vevaviNodeId ?? []);
}
