import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../shared/values/message-of.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import {
  AmbrelProviderRecoveryAttentionError,
  parseAmbrelProviderExecutionInput,
} from '../../providers/parse-ambrel-provider-execution-input.js';
import type { ProviderExecution, ProviderExecutionPhase } from '../../providers/provider-execution.js';
import { providerRecoveryNeedsAttention } from './provider-recovery-attention.js';
import {
  createRecoveredAmbrelDelivery,
  providerRecoveryLeaseMs,
  type RecoveredDeliveryParts,
} from './recovered-ambrel-delivery.js';

export interface ProviderReconciliationParts extends RecoveredDeliveryParts {
  /** Tells whether there is a catalog of models: until then, nobody knows which one judges images now. */
  hasModelCatalog(): boolean;
  publishRuns(sessionId: string): void;
  publishCatalog(): void;
}

export interface ProviderReconciliation {
  /** Goes over all orders, for a caller that lets one pass end before the next. Never fails for a single order. */
  reconcileProviderExecutions(): Promise<void>;
  /** Ends the work on a run that the user has stopped. Gives when nobody works on it any more, if somebody did. */
  cancelProviderRecovery(runId: string): Promise<void> | undefined;
}

interface Attempt {
  controller: AbortController;
  settled: Promise<void>;
}

const recoverablePhases: ReadonlySet<ProviderExecutionPhase> = new Set([
  'submitted',
  'polling',
  'remote_succeeded',
  'staging',
  'staged',
  'finalizing',
]);

/** Ends the orders of pictures that a crash has cut off: what is stored is delivered, everything else is left to the user. */
export function createProviderReconciliation(parts: ProviderReconciliationParts): ProviderReconciliation {
  const { journal } = parts;
  const owner = `provider-recovery-${process.pid}-${randomUUID()}`;
  const attempts = new Map<string, Attempt>();
  const recoverOrder = createOrderRecovery(parts, owner);

  async function attempt(record: ProviderExecution): Promise<boolean> {
    const { id, runId } = record;
    if (!journal.claimLease(id, owner, providerRecoveryLeaseMs)) return false;
    const controller = new AbortController();
    let settle = () => {};
    const settled = new Promise<void>((resolve) => {
      settle = resolve;
    });
    attempts.set(runId, { controller, settled });
    try {
      return await recoverOrder(record, controller.signal);
    } catch (error) {
      // The other orders are looked after all the same.
      console.error(`[Agent Runtime] The outcome of order ${id} could not be written down`, error);
      return true;
    } finally {
      journal.releaseLease(id, owner);
      attempts.delete(runId);
      settle();
    }
  }

  async function reconcileProviderExecutions(): Promise<void> {
    const { submissionUnknownIds, releasedLeaseCount } = journal.recoverInterruptedExecutions();
    const changedSessions = new Set<string>();
    for (const record of journal.listUnsettled()) {
      if (!isPictureOrder(record) || !['query', 'reconcile'].includes(journal.nextAction(record.id))) continue;
      if (await attempt(record)) changedSessions.add(record.sessionId);
    }
    if (submissionUnknownIds.length > 0 || releasedLeaseCount > 0) {
      for (const { sessionId } of journal.listUnsettled()) changedSessions.add(sessionId);
    }
    if (changedSessions.size === 0) return;
    for (const sessionId of changedSessions) parts.publishRuns(sessionId);
    parts.publishCatalog();
  }

  return {
    reconcileProviderExecutions,
    cancelProviderRecovery(runId) {
      const attempt = attempts.get(runId);
      attempt?.controller.abort(new Error(parts.conversationCopy('durable.agentStopped')));
      return attempt?.settled;
    },
  };
}

/** The most failures: with a pass every 15 seconds an hour. What has not gone by then stays until somebody looks. */
const mostFailures = 240;

function isPictureOrder({ provider, capability }: ProviderExecution): boolean {
  return provider === 'ambrel' && capability === 'image.generate';
}

/** Gives whether anything has changed. */
function createOrderRecovery(parts: ProviderReconciliationParts, owner: string) {
  const { journal, toolCalls, toolCallReads, conversationCopy } = parts;
  const { requirePinnedAmbrelRecoveryRoutes, materializeRecoveredAmbrelExecution } =
    createRecoveredAmbrelDelivery(parts);
  /** How often the delivery of each order has failed in this process. */
  const failures = new Map<string, number>();
  const isCancelled = ({ agentToolCallId }: ProviderExecution) =>
    toolCallReads.get(agentToolCallId)?.status === 'cancelled';

  async function carryOn(record: ProviderExecution, signal: AbortSignal): Promise<void> {
    if (journal.nextAction(record.id) !== 'query') return materializeRecoveredAmbrelExecution(record, owner, signal);
    requirePinnedAmbrelRecoveryRoutes(record, parseAmbrelProviderExecutionInput(record.input));
    toolCalls.markAgentToolCallProviderRecovery(
      record.agentToolCallId,
      45,
      conversationCopy('recovery.legacyAttention'),
    );
    throw new AmbrelProviderRecoveryAttentionError(
      'Legacy OpenAPI Provider execution cannot be queried automatically with a user API key',
    );
  }

  return async (record: ProviderExecution, signal: AbortSignal): Promise<boolean> => {
    if (isCancelled(record)) {
      journal.markCancelled(record.id, owner, conversationCopy('recovery.cancelledBackground'));
      return true;
    }
    // The routes are those of the model that the catalog names, which is not known before its first refresh.
    if (!parts.hasModelCatalog()) return false;
    try {
      await carryOn(record, signal);
      return true;
    } catch (error) {
      // The model may have taken longer to look than the lease lasts.
      const current = journal.claimLease(record.id, owner, providerRecoveryLeaseMs);
      if (!current || !recoverablePhases.has(current.phase)) return true;
      if (signal.aborted && isCancelled(record)) {
        journal.markCancelled(record.id, owner, conversationCopy('recovery.cancelledVerification'));
        return true;
      }
      const failureCount = (failures.get(record.id) ?? 0) + 1;
      failures.set(record.id, failureCount);
      if (!providerRecoveryNeedsAttention(error) && failureCount < mostFailures) {
        // The next pass tries again: a time-out, or a drive that is not connected.
        if (failureCount === 1) {
          console.warn(`[Agent Runtime] The paid pictures of order ${record.id} could not be delivered yet`, error);
        }
        return false;
      }
      leaveToUser(parts, record, owner, error);
      return true;
    }
  };
}

function leaveToUser(
  { journal, toolCalls, runUpdates, timeline, conversationCopy }: ProviderReconciliationParts,
  { id, sessionId, runId, agentToolCallId }: ProviderExecution,
  owner: string,
  error: unknown,
): void {
  const reason = messageOf(error, 'Artifact recovery failed');
  const message = normalizeAgentToolBatchError(reason);
  const detail = conversationCopy('recovery.remoteNeedsAttention');
  journal.markNeedsAttention({ id, owner, code: 'artifact_reconcile_failed', message });
  toolCalls.failAgentToolCall(agentToolCallId, detail);
  runUpdates.update(runId, { status: 'failed', progress: 100, detail });
  const content = conversationCopy('ambrel.recoveryNeedsAttention');
  timeline.addMessage({ sessionId, role: 'assistant', kind: 'message', content });
}
