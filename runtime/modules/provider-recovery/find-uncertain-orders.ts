import { type ProviderExecution, providerExecutionAction } from '../../providers/provider-execution.js';
import type { ProviderExecutionJournal } from '../../providers/provider-execution-journal.js';
import type { AgentToolCallReadRepository } from '../agent-execution/ports/agent-tool-call-repository.js';
import { settledStatuses } from './project-provider-executions.js';

/** What the service knows of the key of an order; nothing when it could not say. */
export type OrderByKey = { executionId: string } | 'never placed' | undefined;

export interface UncertainOrderParts {
  journal: Pick<
    ProviderExecutionJournal,
    | 'listUnsettled'
    | 'claimLease'
    | 'releaseLease'
    | 'reconcileUnknownSubmission'
    | 'markNeedsAttention'
    | 'markNeverArrived'
    | 'listMissedTooSoon'
    | 'confirmMissed'
    | 'recordLateArrival'
  >;
  toolCallReads: Pick<AgentToolCallReadRepository, 'get'>;
  askByKey(order: ProviderExecution): Promise<OrderByKey>;
  /** Hears that the state of an order is known now. */
  onFound(): void;
  now?(): number;
}

const leaseMs = 5 * 60_000;
const firstPauseMs = 30_000;
const longestPauseMs = 60 * 60_000;

/**
 * Asks what has become of orders that were sent when the network broke or the user stopped them, and that nobody waits for
 * any more: what has arrived can be fetched from then on. Between the questions about one it waits longer and longer.
 */
export function createUncertainOrderSearch(parts: UncertainOrderParts): () => Promise<void> {
  const { journal, toolCallReads, askByKey, onFound, now = Date.now } = parts;
  const owner = `uncertain-orders-${process.pid}`;
  const pauses = new Map<string, { until: number; ms: number }>();
  const isWaitedFor = ({ agentToolCallId }: ProviderExecution) =>
    !settledStatuses.has(toolCallReads.get(agentToolCallId)?.status ?? 'failed');

  /** Whether it is time to ask for the order, the next time for which is later then. */
  const isDue = (id: string) => {
    const { until = 0, ms = firstPauseMs } = pauses.get(id) ?? {};
    if (now() < until) return false;
    pauses.set(id, { until: now() + ms, ms: Math.min(longestPauseMs, 2 * ms) });
    return true;
  };
  const ask = async (order: ProviderExecution, note: (answer: Exclude<OrderByKey, undefined>) => boolean) => {
    try {
      const answer = await askByKey(order);
      if (answer && note(answer)) onFound();
    } catch (error) {
      console.warn(`[Agent Runtime] Nobody could say yet what has become of the order ${order.id}`, error);
    }
  };

  return async () => {
    for (const order of journal.listUnsettled()) {
      const { id, phase } = order;
      if (isWaitedFor(order)) continue;
      if (isBrokenOff(order) && journal.claimLease(id, owner, leaseMs)) {
        const message = 'The order was broken off; its result can be fetched';
        journal.markNeedsAttention({ id, owner, code: 'provider_query_failed', message });
        onFound();
      }
      if (phase !== 'submission_unknown' || !isDue(id)) continue;
      await ask(order, (answer) => {
        if (!journal.claimLease(id, owner, leaseMs)) return false;
        try {
          noteUncertain(journal, { id, owner, answer });
        } finally {
          journal.releaseLease(id, owner);
        }
        return true;
      });
    }
    for (const order of journal.listMissedTooSoon()) {
      const { id } = order;
      if (!isDue(id)) continue;
      await ask(order, (answer) => {
        if (answer !== 'never placed') return journal.recordLateArrival(id, answer.executionId);
        journal.confirmMissed(id);
        return false;
      });
    }
  };
}

/**
 * Tells an order whose call has ended without a word about it, as when the disk was full. The pictures of
 * image.generate are looked after.
 */
function isBrokenOff(order: ProviderExecution): boolean {
  const action = providerExecutionAction(order);
  return order.capability !== 'image.generate' && (action === 'query' || action === 'reconcile');
}

function noteUncertain(
  journal: UncertainOrderParts['journal'],
  { id, owner, answer }: { id: string; owner: string; answer: Exclude<OrderByKey, undefined> },
): void {
  if (answer === 'never placed') {
    journal.markNeverArrived(id, owner, 'The order has not arrived, and has cost nothing');
    return;
  }
  journal.reconcileUnknownSubmission(id, owner, answer.executionId);
  const message = 'The order had arrived; its result can be fetched';
  journal.markNeedsAttention({ id, owner, code: 'provider_query_failed', message });
}
