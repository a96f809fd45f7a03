import { useEffect } from 'react';
import type { AgentActivity, AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { NodeRevision, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { conversationRuns } from '../../agent/references/run-classification.js';
import { useActiveSession } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { isUnderWay } from '../rules/direct-generation-runs.js';
import { coveredShare, onCanvas, placeOf } from '../rules/rectangles.js';
import { withoutGroupMembers } from '../rules/reference-nodes.js';
import { cardsInView, focusSelection, showCards, shownFor } from './fit-cards.js';

/** The view goes to the cards within this time, if the user has left it to the agent. */
export const followedMs = 600;

/**
 * Lets the conversation lead to the cards of which it tells, and offers that for what its last task has made out of sight, and
 * for cards that the agent has moved away.
 */
export function useWayToResults(context: VevaviContext): void {
  const calledNodeIds = useVevaviView((state) => state.calledNodeIds);
  useEffect(() => {
    if (!calledNodeIds) return;
    context.view.update({ calledNodeIds: undefined });
    context.library.hideMaterialLibrary();
    leadTo(context, calledNodeIds);
  }, [context, calledNodeIds]);

  const endedRunId = useActiveSession(({ runs }) => {
    const [last] = conversationRuns(runs);
    return last && hasEndedHere(last) ? last.id : undefined;
  });
  useEffect(() => {
    context.view.update({ unseenResults: undefined });
    if (endedRunId === undefined) return undefined;
    const timer = setTimeout(() => offerWay(context, endedRunId), followedMs);
    return () => clearTimeout(timer);
  }, [context, endedRunId]);
}

/** What has ended since this window is open. Nobody waits for anything older. */
export const hasEndedHere = (run: AgentRun): boolean =>
  Date.parse(run.updatedAt) > performance.timeOrigin && !isUnderWay(run);

/** What the user has not seen yet of what each task has made. */
const leftToSee = new Map<string, string[]>();

function offerWay(context: VevaviContext, runId: string): void {
  const { view } = context;
  const made = cardsMadeBy(context, runId).map(({ id }) => id);
  // Cards that only made room for results are not what the user looks for.
  const all = made.length > 0 ? made : [...(view.getState().arrangedNodeIds ?? [])];
  const nodeIds = leftToSee.get(runId) ?? all;
  const show = () => {
    leftToSee.set(runId, []);
    view.update({ unseenResults: undefined });
    if (made.length > 0) leadTo(context, made);
    // Whoever has had the canvas put in order wants to see it, and has no further use for all of it at once.
    else void showCards(context, nodeIds);
  };
  forgetSeenResults(context, { runId, nodeIds, show });
}

/** Nobody needs a way to what they have seen. */
export function forgetSeenResults(context: VevaviContext, results = context.view.getState().unseenResults): void {
  const { flow, stage, view } = context;
  if (!results || !flow || !stage.current) return;
  const { current } = stage;
  const nodeIds = results.nodeIds.filter((id) => cardsInView(flow, current, shownFor(flow, [id])).length === 0);
  leftToSee.set(results.runId, nodeIds);
  view.update({ unseenResults: nodeIds.length > 0 ? { ...results, nodeIds } : undefined });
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

/** What a task or an order has made or written. */
export function cardsMadeBy({ conversation }: VevaviContext, runId: string): VevaviNode[] {
  const { nodes = [], agentActivity = [] } = conversation ?? {};
  const drafts = agentActivity.flatMap((activity) => (activity.runId === runId ? (draftMadeIn(activity) ?? []) : []));
  const isResult = (revision: NodeRevision) => revision.agentRunId === runId;
  return nodes.filter(({ id, file }) => drafts.includes(id) || file?.revisions.some(isResult));
}

/** Drafts have no versions that name the task. */
function draftMadeIn({ output }: AgentActivity): string | undefined {
  const answer = output?.includes('"draft"') ? parseJson(output) : undefined;
  return isRecord(answer) && answer.status === 'created' && typeof answer.nodeId === 'string'
    ? answer.nodeId
    : undefined;
}
