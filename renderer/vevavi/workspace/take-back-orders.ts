import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isDirectGenerationRun, isUnderWay } from '../rules/direct-generation-runs.js';
import { isTextGenerationNode } from '../rules/generation-nodes.js';

/** What was ordered at cards and is still being made, the newest first. */
export function openOrders({ conversation, snapshot }: VevaviContext): AgentRun[] {
  const textCards = new Set(conversation?.nodes.filter(isTextGenerationNode).map(({ id }) => id));
  const isOrder = (run: AgentRun) => isDirectGenerationRun(run) || textCards.has(run.vevaviNodeId ?? '');
  return snapshot?.activeSession?.runs.filter((run) => isUnderWay(run) && isOrder(run)) ?? [];
}

/** The cards keep their words, and they or the conversation offer what was paid for before it could be stopped. */
export async function takeBackOrders(context: VevaviContext, orders: readonly AgentRun[]): Promise<void> {
  if (orders.length === 0) return;
  // Until everything has ended that was at work, seconds may pass.
  tellUnseenWork(context, context.t('directGeneration.stopped'));
  await Promise.all(orders.map(({ id }) => context.agent.cancelRun(id)));
}
