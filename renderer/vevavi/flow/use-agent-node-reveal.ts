/*
 * Collects the cards that the agent adds or puts in order and, once the changes pause, moves the
 * view for all of them together. An effect compares the newest state with the one remembered in a
 * ref, gathers what it finds in a second ref and starts a wait. When that wait ends, the move
 * joins a chain of promises, so it begins only after the one before it has ended.
 */
import { useEffect, useRef, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useActiveSession, useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import { afterFrames } from '../../app/ui/use-focus-scheduler.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { FollowedAgentCards } from './followed-agent-cards.js';
import { nothingToReveal, pendingAgentNodeReveal } from './pending-agent-node-reveal.js';

/** The agent adds cards one after the other; the view moves once for all of them. */
const quietMs = 120;

/** Brings cards that the agent adds out of sight into view, and stays with them when it puts them in order. */
export function useAgentNodeReveal(context: VevaviContext): void {
  const sessionId = useActiveSession(({ id }) => id);
  const nodes = useActiveVevavi((vevavi) => vevavi.nodes);
  const activeAgentNodeIds = useWorkspace(({ snapshot }) => snapshot?.activeAgentNodeIds);
  const reveal = useRef(nothingToReveal);
  const [followed] = useState(() => new FollowedAgentCards());
  const waiting = useRef({ added: new Map<string, VevaviNode>(), arranged: false, cancel: () => {} });
  const lastMove = useRef(Promise.resolve());

  useEffect(() => {
    // For another conversation everything collected so far is void.
    void sessionId;
    // This object is changed in place and never replaced, so the cleanup and a waiting move work
    // on the same collection.
    const { current } = waiting;
    return () => {
      current.cancel();
      current.added.clear();
      followed.forget();
    };
  }, [sessionId, followed]);

  useEffect(() => {
    const { state, nodeIds } = pendingAgentNodeReveal(reveal.current, {
      sessionId,
      nodeIds: nodes.map(({ id }) => id),
      activeAgentNodeIds: activeAgentNodeIds ?? [],
    });
    reveal.current = state;
    // The call stands first so that it gets the cards on each run, also while no agent card is
    // active.
    const arranged = followed.haveBeenArranged(nodes) && Boolean(activeAgentNodeIds?.length);
    if (!nodeIds.length && !arranged) return;

    const { current } = waiting;
    const revealed = new Set(nodeIds);
    for (const node of nodes) if (revealed.has(node.id)) current.added.set(node.id, node);
    current.arranged ||= arranged;
    const move = async () => {
      const { flow, stage } = context;
      if (!flow || !stage.current) return;
      const added = [...current.added.values()];
      const wereArranged = current.arranged;
      // Emptied before the first await: what arrives during the move is kept for the next one.
      current.added.clear();
      current.arranged = false;
      if (added.length) await followed.showAdded(flow, stage.current, added);
      if (wereArranged) await followed.showArranged(flow);
    };
    // Findings at 0, 80 and 160 ms lead to one move, two frames after 280 ms.
    current.cancel();
    current.cancel = afterQuiet(() => {
      lastMove.current = lastMove.current.then(move);
    });
  }, [sessionId, nodes, activeAgentNodeIds, context, followed]);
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
