import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { isAgentsEntry, maskPrefix } from '../../../shared/vevavi/history-entries.js';
import { conversationRuns } from '../../agent/references/run-classification.js';
import { isAgentsQuestion, isAsking, orderedAt } from '../../app/replica/order-times.js';
import { lastPageWorkAt } from '../../app/replica/page-steps.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isDirectGenerationRun, isUnderWay } from '../rules/direct-generation-runs.js';
import { isTextGenerationNode } from '../rules/generation-nodes.js';
import { nodeDraft } from '../rules/node-content.js';

type Shown = Pick<VevaviContext, 'conversation' | 'snapshot'>;

/** What was ordered at cards and is still being made, the newest first. */
export function openOrders({ conversation, snapshot }: Shown): AgentRun[] {
  const textCards = new Set(conversation?.nodes.filter(isTextGenerationNode).map(({ id }) => id));
  const isOrder = (run: AgentRun) => isDirectGenerationRun(run) || textCards.has(run.vevaviNodeId ?? '');
  return snapshot?.activeSession?.runs.filter((run) => isUnderWay(run) && isOrder(run)) ?? [];
}

/** What the agent does for a message. */
const askedOf = ({ snapshot }: Shown): AgentRun[] =>
  conversationRuns(snapshot?.activeSession?.runs ?? []).filter((run) => isUnderWay(run) && !isAgentsQuestion(run));

/** The agent's question that goes with the last change: it is about the cards, or the mask, that this has brought. */
export function questionOfLastChange(shown: Shown): AgentRun | undefined {
  const change = shown.conversation?.vevaviHistory.entries.find(({ direction }) => direction === 'undo');
  const isAbout = (run: AgentRun) =>
    isMadeWithMask(shown, run) || (change && isAgentsEntry(change.id) && change.createdAt > run.createdAt);
  return shown.snapshot?.activeSession?.runs.find((run) => isAgentsQuestion(run) && isAbout(run));
}

export const lastOrderOf = (shown: Shown): AgentRun | undefined =>
  [...openOrders(shown), ...askedOf(shown)].sort((one, other) => (orderedAt(one) < orderedAt(other) ? 1 : -1))[0];

/** A paid tool makes a card and orders its picture with one press. Who orders it again takes back that order alone. */
export function isMadeWithCard({ conversation, snapshot }: Shown, { vevaviNodeId, createdAt }: AgentRun): boolean {
  const card = conversation?.nodes.find(({ id }) => id === vevaviNodeId);
  const orders = snapshot?.activeSession?.runs.filter((run) => run.vevaviNodeId === vevaviNodeId);
  const change = conversation?.vevaviHistory.entries.find(({ direction }) => direction === 'undo');
  const isFirst = orders?.length === 1 && !(change && change.createdAt > createdAt);
  return isFirst && card !== undefined && nodeDraft(card)?.apiTool !== undefined;
}

/** Whoever has painted a mask has put it on the canvas and ordered the picture with one press. */
export function isMadeWithMask({ conversation, snapshot }: Shown, { id }: AgentRun): boolean {
  const change = conversation?.vevaviHistory.entries.find(({ direction }) => direction === 'undo');
  if (!change?.id.startsWith(maskPrefix)) return false;
  return snapshot?.activeSession?.runs.findLast(({ createdAt }) => createdAt >= change.createdAt)?.id === id;
}

export function lastOrderedAt(shown: Shown): string | undefined {
  const order = lastOrderOf(shown);
  return order && orderedAt(order);
}

/** An order, another name for the canvas or words at a card are work like any other: what was undone before, nobody redoes. */
export function hasGoneOnSince(shown: Shown): boolean {
  const undone = shown.conversation?.vevaviHistory.entries.find(({ direction }) => direction === 'redo');
  const others = [lastOrderedAt(shown), lastPageWorkAt(shown.snapshot)];
  return undone !== undefined && others.some((time) => time !== undefined && time > undone.createdAt);
}

/** The cards keep their words, and they or the conversation offer what was paid for before it could be stopped. */
export async function takeBackOrders(context: VevaviContext, orders: readonly AgentRun[]): Promise<void> {
  // Until everything has ended that was at work, seconds may pass. What waits for a yes has ordered nothing yet.
  if (!orders.every(isAsking)) tellStopped(context);
  await Promise.all(orders.map(({ id }) => context.agent.cancelRun(id)));
}

export const tellStopped = (context: VevaviContext): void =>
  tellUnseenWork(context, context.t('directGeneration.stopped'));
