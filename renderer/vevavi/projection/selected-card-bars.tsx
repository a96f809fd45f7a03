/*
 * Gathers canvas, session, providers, balance and view into one scene and hands it to `nodeBars`,
 * whose result `CardBars` draws. Nothing is drawn unless exactly one card is selected, the canvas
 * holds it and the graph view knows it.
 */
import { useNodesStore } from '@xyflow/react';
import type { ReactNode } from 'react';
import { useActiveSession, useActiveVevavi, useProviders, useWorkspace } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { CardBars } from '../node/card-bars.js';
import { nodeBars, viewForBars } from './node-bars.js';

/** The bars of the one selected card. They lie beside the cards, none of which is drawn when they change. */
export function SelectedCardBars({ context }: { context: VevaviContext }): ReactNode {
  const { nodes, edges } = useActiveVevavi((vevavi) => ({ nodes: vevavi.nodes, edges: vevavi.edges }));
  const session = useActiveSession(({ id, runs, openOrders, modelId }) => ({ id, runs, openOrders, modelId }));
  const providers = useProviders();
  const balance = useWorkspace(({ authSnapshot }) => authSnapshot.account?.powerBalanceAmount ?? undefined);
  const activeAgentNodeIds = useWorkspace(({ snapshot }) => snapshot?.activeAgentNodeIds);
  const view = useVevaviView(viewForBars);
  const [nodeId = '', ...others] = view.selectedNodeIds;
  // A selected card can be on the canvas before the graph view has it; this subscription draws the
  // bars once it is there.
  const isDrawn = useNodesStore(({ nodeLookup }) => nodeLookup.has(nodeId));
  const node = isDrawn && !others.length && nodes.find(({ id }) => id === nodeId);
  if (!node) return null;
  const scene = { ...session, sessionId: session.id, nodes, edges, providers, activeAgentNodeIds, balance, view };
  // The key gives another card a fresh CardBars, so no local state is carried over.
  return <CardBars key={nodeId} node={node} bars={nodeBars({ context, scene, node })} />;
}
