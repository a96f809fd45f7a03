import { useEffect, useRef } from 'react';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { coveredShare, onCanvas, placeOf } from '../rules/rectangles.js';
import { withoutGroupMembers } from '../rules/reference-nodes.js';
import { focusSelection, showCards, shownFor } from './fit-cards.js';

/** The view goes to the cards within this time, if the user has left it to the agent. */
const followedMs = 600;

/**
 * Lets the conversation lead to the cards of which it tells, and offers that for what was made out of sight, by the agent or
 * for an order at a card, and for cards that the agent has moved away.
 */
export function useWayToResults(context: VevaviContext): void {
  const calledNodeIds = useVevaviView((state) => state.calledNodeIds);
  useEffect(() => {
    if (!calledNodeIds) return;
    context.view.update({ calledNodeIds: undefined });
    context.library.hideMaterialLibrary();
    leadTo(context, calledNodeIds);
  }, [context, calledNodeIds]);

  const results = useWorkspace(({ snapshot }) => (snapshot ? resultsOf(snapshot) : []));
  const arrangedNodeIds = useVevaviView((state) => state.arrangedNodeIds);
  const arrangedForResults = useRef<readonly string[]>(undefined);
  useEffect(() => {
    const { view } = context;
    view.update({ unseenResults: undefined });
    // Cards that only made room for results are not what the user looks for, also when undo has taken these away.
    if (results.length > 0) arrangedForResults.current = arrangedNodeIds;
    const arranged = arrangedNodeIds === arrangedForResults.current ? [] : (arrangedNodeIds ?? []);
    const nodeIds = results.length > 0 ? results : [...arranged];
    if (!nodeIds.length) return undefined;
    const show = () => {
      view.update({ unseenResults: undefined });
      if (results.length > 0) leadTo(context, nodeIds);
      // Whoever has had the canvas put in order wants to see it, and has no further use for all of it at once.
      else void showCards(context, nodeIds);
    };
    const timer = setTimeout(() => {
      if (!areInView(context, nodeIds)) view.update({ unseenResults: { nodeIds, show } });
    }, followedMs);
    return () => clearTimeout(timer);
  }, [context, results, arrangedNodeIds]);
}

/** Marks the cards that the user has asked to see, and goes there. */
export function leadTo(context: VevaviContext, nodeIds: string[]): void {
  const { conversation, flow, view } = context;
  const named = withoutGroupMembers(nodeIds, conversation?.nodes);
  // What lies in a folded group is not to be seen, and must not go with the next press of a key.
  view.selectNodes(flow ? [...new Set(shownFor(flow, named))] : named);
  // The next key is for what is shown.
  void showCards(context, nodeIds).then(() => focusSelection(context));
}

/** Nobody needs a way to what they see. */
export function forgetSeenResults(context: VevaviContext): void {
  const { unseenResults } = context.view.getState();
  if (unseenResults && areInView(context, unseenResults.nodeIds)) context.view.update({ unseenResults: undefined });
}

/** Whether the user sees most of them, and more than an edge of each of these. */
const areInView = (context: VevaviContext, nodeIds: readonly string[]) =>
  recognisedCards(context, nodeIds).length * 2 > nodeIds.length;

/** The cards of which the user sees more than an edge. */
export function recognisedCards({ flow, stage: { current } }: VevaviContext, nodeIds: readonly string[]): string[] {
  if (!flow || !current) return [];
  const { clientWidth: width, clientHeight: height } = current;
  const view = onCanvas({ x: 0, y: 0, width, height }, flow.getViewport());
  return shownFor(flow, [...nodeIds]).filter((id) => {
    const node = flow.getInternalNode(id);
    const card = node && placeOf(node);
    return card && Math.max(coveredShare(card, view), coveredShare(view, card)) > 0.6;
  });
}

/** What the last task has made or written, once it is over. */
function resultsOf({ activeSession, activeVevavi }: AppSnapshot): string[] {
  const runs = activeSession?.runs.filter(({ kernel }) => kernel === 'pi') ?? [];
  const [last] = runs.sort((one, other) => other.createdAt.localeCompare(one.createdAt));
  if (!last || !['completed', 'failed', 'cancelled'].includes(last.status)) return [];
  const isResult = (revision: { agentRunId?: string }) => revision.agentRunId === last.id;
  return (activeVevavi?.nodes ?? []).filter(({ file }) => file?.revisions.some(isResult)).map(({ id }) => id);
}
