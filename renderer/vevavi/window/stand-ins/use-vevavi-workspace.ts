/*
 * Hands the parts of the window on to the stage as its context, together with a geometry queue and
 * a ref to the stage element. Nodes and edges come straight from the shown conversation, while the
 * list of projected nodes stays empty and the callbacks of the flow do nothing.
 */
import { useRef, useState } from 'react';
import { useErrorMessage } from '../../../app/errors/use-error-message.js';
import { useLocale } from '../../../app/locale/locale-provider.js';
import { GeometryQueue } from '../../context/geometry-queue.js';
import type { ShownConversation } from '../../context/shown-conversation.js';
import type { VevaviStageProps } from '../../context/vevavi-context.js';
import type { WindowParts } from '../../context/window-parts.js';

/** Holds the place of `vevavi/workspace/use-vevavi-workspace.ts`: an empty canvas. */
export function useVevaviWorkspace(parts: WindowParts, conversation: ShownConversation): VevaviStageProps {
  const { locale, t } = useLocale();
  const errorMessage = useErrorMessage();
  const stage = useRef<HTMLElement>(null);
  const { state, view, library, agent, actions } = parts;
  const { invoke, snapshot, activeSessionId, setError } = state;
  // Made in the initializer of a state, so the same queue lasts through all renders.
  const [geometryQueue] = useState(() => new GeometryQueue({ invoke }));
  return {
    context: {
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
      respondApproval: agent.respondApproval,
      // Asks for the whole state again, by the `bootstrap` request.
      refreshSnapshot: () => invoke({ type: 'bootstrap' }),
    },
    flowView: {
      vevaviId: conversation.vevaviId,
      projectedNodes: [],
      vevaviNodes: conversation.nodes,
      vevaviEdges: conversation.edges,
      selectedNodeIds: [],
      selectedEdgeIds: [],
      viewportTransitionMs: 0,
      // The flow expects these callbacks, so they exist although nothing is recorded.
      onViewportApplied() {},
      onViewportPersistenceSuppressed() {},
      onNodesChange() {},
      onFlowControl() {},
    },
  };
}
