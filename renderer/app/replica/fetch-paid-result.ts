import type { OpenOrder } from '../../../shared/contracts/application.js';
import type { WorkspaceReplica } from './workspace-state.js';

/** Gets what an order of the open canvas has made. It is paid for, so nobody is asked. */
export async function fetchPaidResult(replica: WorkspaceReplica, { id, targetNodeId }: OpenOrder): Promise<void> {
  const sessionId = replica.getState().snapshot?.activeSession?.id;
  if (!sessionId) return;
  await replica.invoke(
    { type: 'vevavi.fetchPaidResult', sessionId, orderId: id },
    targetNodeId === undefined ? {} : { failureTarget: { kind: 'card', nodeId: targetNodeId } },
  );
}
