import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isDirectGenerationRun, isUnderWay } from '../rules/direct-generation-runs.js';
import { isTextGenerationNode } from '../rules/generation-nodes.js';

/**
 * Stops what was ordered at cards since this time and is still being made. The cards keep their words, and offer what was paid
 * for before it could be stopped.
 */
export async function takeBackOrders(context: VevaviContext, since = '', most?: number): Promise<boolean> {
  const { agent, conversation, snapshot, t } = context;
  const textCards = new Set(conversation?.nodes.filter(isTextGenerationNode).map(({ id }) => id));
  const isOrder = (run: AgentRun) => isDirectGenerationRun(run) || textCards.has(run.vevaviNodeId ?? '');
  // The newest run stands first.
  const runs = snapshot?.activeSession?.runs.filter((run) => isUnderWay(run) && run.createdAt >= since) ?? [];
  const orders = runs.filter(isOrder).slice(0, most);
  if (orders.length === 0) return false;
  // Until everything has ended that was at work, seconds may pass.
  tellUnseenWork(context, t('directGeneration.stopped'));
  await Promise.all(orders.map(({ id }) => agent.cancelRun(id)));
  return true;
}
