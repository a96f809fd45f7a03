import { useEffect, useRef } from 'react';
import { afterFrames } from '../../app/ui/use-focus-scheduler.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { fitCards, isInView } from './fit-cards.js';
import { nothingToReveal, pendingAgentNodeReveal } from './pending-agent-node-reveal.js';

/** The agent adds cards one after the other; the view moves once for all of them. */
const quietMs = 120;
const fitMs = 240;

/** Brings cards that the agent adds out of sight into view. */
export function useAgentNodeReveal(context: VevaviContext): void {
  const { conversation, snapshot } = context;
  const sessionId = conversation?.id;
  const nodes = conversation?.nodes;
  const activeAgentNodeIds = snapshot?.activeAgentNodeIds;
  const reveal = useRef(nothingToReveal);
  const collected = useRef({ nodeIds: new Set<string>(), cancel: () => {} });

  useEffect(() => {
    // For another conversation everything collected so far is void.
    void sessionId;
    const { current } = collected;
    return () => {
      current.cancel();
      current.nodeIds.clear();
    };
  }, [sessionId]);

  useEffect(() => {
    const { state, nodeIds } = pendingAgentNodeReveal(reveal.current, {
      sessionId,
      nodeIds: nodes?.map(({ id }) => id) ?? [],
      activeAgentNodeIds: activeAgentNodeIds ?? [],
    });
    reveal.current = state;
    if (!nodeIds.length) return;
    const { current } = collected;
    for (const id of nodeIds) current.nodeIds.add(id);
    current.cancel();
    current.cancel = afterQuiet(() => {
      bringIntoView(context, [...current.nodeIds]);
      current.nodeIds.clear();
    });
  }, [context, sessionId, nodes, activeAgentNodeIds]);
}

function afterQuiet(run: () => void): () => void {
  let cancelFrames = () => {};
  const timer = setTimeout(() => {
    // Until then the graph view has drawn them.
    cancelFrames = afterFrames(2, run);
  }, quietMs);
  return () => {
    clearTimeout(timer);
    cancelFrames();
  };
}

function bringIntoView({ flow, stage }: VevaviContext, nodeIds: string[]): void {
  const { current } = stage;
  if (!flow || !current || nodeIds.every((id) => isInView(flow, current, id))) return;
  void fitCards(flow, nodeIds, { minZoom: 0.05, maxZoom: flow.getZoom(), duration: fitMs });
}
