import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isDirectGenerationRun, isUnderWay } from '../rules/direct-generation-runs.js';

/**
 * Stops what was ordered at cards since this time and is still being made. The cards keep their words, and offer what was paid
 * for before it could be stopped.
 */
export async function takeBackOrders(context: VevaviContext, since = '', most?: number): Promise<boolean> {
  const { agent, snapshot, t } = context;
  const isOpen = (run: AgentRun) => isUnderWay(run) && isDirectGenerationRun(run) && run.createdAt >= since;
  // The newest run stands first.
  const orders = snapshot?.activeSession?.runs.filter(isOpen).slice(0, most) ?? [];
  if (orders.length === 0) return false;
  await Promise.all(orders.map(({ id }) => agent.cancelRun(id)));
  tellUnseenWork(context, t('directGeneration.stopped'));
  return true;
}
