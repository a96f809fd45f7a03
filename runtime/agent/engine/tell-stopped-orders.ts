import { messageText, type SessionManager } from '../../../packages/agent-loop/index.js';
import { promptBlock, promptJson } from '../../modules/vevavi-agent/prompt-block.js';
import { wishOf } from '../../providers/open-orders.js';
import type { PiRunContext } from '../tools/pi-run-context.js';

type StoppedOrdersContext = Pick<PiRunContext, 'sessionId' | 'vevaviId' | 'nodeWork'> & {
  services: Pick<PiRunContext['services'], 'providerExecutions' | 'agentRuns'>;
};

/**
 * The user can stop an agent while it generates. What the service had taken by then is made and paid for all the same, and the
 * transcript only says that the calls were stopped. So the next agent is told, once, what has become of the orders.
 */
export function tellStoppedOrders(
  { sessionId, vevaviId, nodeWork, services }: StoppedOrdersContext,
  transcript: Pick<SessionManager, 'userMessages' | 'appendSteering'>,
): void {
  if (nodeWork) return;
  const known = transcript.userMessages().map(messageText);
  const orders = services.providerExecutions
    .listLeftOrders(vevaviId)
    .map(({ execution }) => execution)
    .filter(
      ({ runId, ...order }) => order.sessionId === sessionId && services.agentRuns.getStatus(runId) === 'cancelled',
    )
    .map((order) =>
      promptJson({ wish: wishOf(order), args: order.externalExecutionId && ['status', order.externalExecutionId] }),
    )
    .filter((order) => !known.some((text) => text.includes(order)));
  if (orders.length === 0) return;
  transcript.appendSteering({
    role: 'user',
    content: promptBlock('HOST_STOPPED_ORDERS', [note, ...orders]),
    timestamp: Date.now(),
  });
}

const note =
  'When the user stopped you, these generations were ordered already. ambrel_cli with mode "execute" and the args given here puts the result, which is paid for, on its card; without args, nobody knows whether the order has arrived. Nothing else that was stopped then was ordered. Fetch only what the user still wants.';
