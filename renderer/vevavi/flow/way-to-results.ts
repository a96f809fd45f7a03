import { useEffect } from 'react';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { conversationRuns } from '../../agent/references/run-classification.js';
import { useWorkspace } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { cardsInView, focusSelection, goAfter, showCards } from './fit-cards.js';

/** The view goes to the cards within this time, if the user has left it to the agent. */
const followedMs = 600;

/** Lets the conversation lead to what the agent has made while the user was at work elsewhere. */
export function useWayToResults(context: VevaviContext): void {
  const nodeIds = useWorkspace(({ snapshot }) => (snapshot ? resultsOf(snapshot) : []));
  useEffect(() => {
    const { view } = context;
    view.update({ unseenResults: undefined });
    if (!nodeIds.length) return undefined;
    const show = () => {
      view.update({ unseenResults: undefined });
      view.selectNodes(nodeIds, 'agent');
      // The next key is for what is shown.
      void goAfter(context, () => showCards(context, nodeIds)).then(() => focusSelection(context));
    };
    const timer = setTimeout(() => {
      if (!isAnyInView(context, nodeIds)) view.update({ unseenResults: { nodeIds, show } });
    }, followedMs);
    return () => clearTimeout(timer);
  }, [context, nodeIds]);
}

/** Nobody needs a way to what they see. */
export function forgetSeenResults(context: VevaviContext): void {
  const { unseenResults } = context.view.getState();
  if (unseenResults && isAnyInView(context, unseenResults.nodeIds)) context.view.update({ unseenResults: undefined });
}

function isAnyInView({ flow, stage }: VevaviContext, nodeIds: readonly string[]): boolean {
  return Boolean(flow && stage.current && cardsInView(flow, stage.current, nodeIds).length);
}

/** What the last task of the conversation has made or written, once it is over. */
function resultsOf({ activeSession, activeVevavi }: AppSnapshot): string[] {
  const runs = conversationRuns(activeSession?.runs ?? []).filter(({ kernel }) => kernel === 'pi');
  const [last] = runs.sort((one, other) => other.createdAt.localeCompare(one.createdAt));
  if (!last || !['completed', 'failed', 'cancelled'].includes(last.status)) return [];
  const isResult = (revision: { agentRunId?: string }) => revision.agentRunId === last.id;
  return (activeVevavi?.nodes ?? []).filter(({ file }) => file?.revisions.some(isResult)).map(({ id }) => id);
}
