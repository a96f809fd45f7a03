import type { OpenOrder } from '../../../shared/contracts/application.js';
import { fetchPaidResult } from '../../app/replica/fetch-paid-result.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { WindowParts } from './window-parts.js';

/** Frees the card, or the canvas, for another order of the same. */
export async function giveUpPaidResult(replica: WorkspaceReplica, { id }: OpenOrder): Promise<void> {
  const sessionId = replica.getState().snapshot?.activeSession?.id;
  if (sessionId) await replica.invoke({ type: 'vevavi.giveUpPaidResult', sessionId, orderId: id });
}

/** Opens the canvas, and gets all that was paid for there and has not arrived. */
export async function fetchPaidResults(
  { replica, navigation }: Pick<WindowParts, 'replica' | 'navigation'>,
  vevaviId: string,
): Promise<void> {
  await navigation.selectVevavi(vevaviId);
  const open = replica.getState().snapshot?.activeSession;
  if (open?.vevaviId !== vevaviId) return;
  const paid = open.openOrders?.filter(({ state }) => state === 'fetchable') ?? [];
  await Promise.all(paid.map((order) => fetchPaidResult(replica, order)));
}
