import { useEffect, useRef, useState } from 'react';
import { useActiveSession, useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { hear } from '../../app/ui/hear.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { type AgentWork, agentWorkSince, nothingSeen } from './agent-work.js';
import { AgentWorkView } from './agent-work-view.js';
import { seenCards } from './fit-cards.js';

/** The agent changes one card after the other; the view moves once for all of them. */
const quietMs = 120;

/** Shows what the agent does to whoever sees no other cards, and never leaves the user before an empty part. */
export function useAgentWorkView(context: VevaviContext): void {
  const { sessionId, runId, isAtCard } = useActiveSession(({ id, runs }) => {
    const run = runs.find(({ kernel, status }) => kernel === 'pi' && (status === 'queued' || status === 'running'));
    return { sessionId: id, runId: run?.id, isAtCard: run?.vevaviNodeId !== undefined };
  });
  const nodes = useActiveVevavi((vevavi) => vevavi.nodes);
  const activeAgentNodeIds = useWorkspace(({ snapshot }) => snapshot?.activeAgentNodeIds);
  const seen = useRef(nothingSeen);
  const [view] = useState(() => new AgentWorkView());
  const waiting = useRef<{ work: AgentWork[]; cancel(): void }>({ work: [], cancel: () => {} });
  const orderedWith = useRef<string[]>([]);
  const arranged = useRef(new Set<string>());
  const lastMove = useRef(Promise.resolve());

  useEffect(() => {
    const leave = ({ target }: Event) => {
      if (target instanceof Node && context.stage.current?.contains(target)) view.leave();
    };
    // A hand that moves where there are cards is on its way to one of them.
    const pointermove = (event: Event) => {
      const { flow, stage } = context;
      if (view.mayFollow && flow && stage.current && seenCards(flow, stage.current).length) leave(event);
    };
    // All that one does begins with a press, a key, or something that is carried in from elsewhere.
    return hear(window, { pointermove, pointerdown: leave, keydown: leave, dragenter: leave }, { capture: true });
  }, [context, view]);

  useEffect(() => {
    // For another conversation everything collected so far is void.
    void sessionId;
    const { current } = waiting;
    return () => {
      current.cancel();
      current.work = [];
      view.forget();
    };
  }, [sessionId, view]);

  useEffect(() => {
    const { isAtWork: wasAtWork } = seen.current;
    const next = agentWorkSince(seen.current, {
      sessionId,
      runId,
      isAtCard,
      nodes,
      activeAgentNodeIds: activeAgentNodeIds ?? [],
    });
    seen.current = next.seen;
    if (!next.work) return;
    const { flow } = context;
    const { isNewTask } = next.work;
    if (isNewTask) arranged.current = new Set();
    for (const id of next.work.arranged) arranged.current.add(id);
    context.view.update({ arrangedNodeIds: runId ? undefined : [...arranged.current] });
    const { selectedNodeIds, selectionOrigin } = context.view.getState();
    if (isNewTask) orderedWith.current = selectedNodeIds;
    // What the user has selected since the message is still in their hand when they only answer.
    const isHandFree = selectionOrigin === 'agent' || selectedNodeIds.every((id) => orderedWith.current.includes(id));
    if ((isNewTask || !wasAtWork) && isHandFree && flow) view.begin(flow, isNewTask);
    const { current } = waiting;
    current.work.push(next.work);
    current.cancel();
    current.cancel = afterQuiet(() => {
      const work = current.work.splice(0);
      lastMove.current = lastMove.current.then(async () => {
        const { flow, stage } = context;
        const { selectedNodeIds, selectionOrigin } = context.view.getState();
        const isOrdered = (id: string) => orderedWith.current.includes(id);
        // The view of a new card of the user's own is where they have made it.
        const isOwn = (id: string) => selectionOrigin !== 'agent' && selectedNodeIds.includes(id) && !isOrdered(id);
        const all = together(work, (id) => flow?.getNode(id) !== undefined && !isOwn(id));
        const isHeld = stage.current?.matches(':active');
        if (flow && stage.current && !isHeld) await view.show(flow, stage.current, all);
      });
    });
  }, [sessionId, runId, isAtCard, nodes, activeAgentNodeIds, context, view]);
}

function together(work: AgentWork[], counts: (nodeId: string) => boolean): AgentWork {
  const all = (member: 'added' | 'rewritten' | 'filled' | 'arranged') => [
    ...new Set(work.flatMap((part) => part[member]).filter(counts)),
  ];
  return {
    added: all('added'),
    rewritten: all('rewritten'),
    filled: all('filled'),
    arranged: all('arranged'),
    hasRemoved: work.some(({ hasRemoved }) => hasRemoved),
    isNewTask: work.some(({ isNewTask }) => isNewTask),
  };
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
