import type { PiApprovalService } from '../agent/approvals/pi-approval-service.js';
import { settlesWithin } from '../agent/engine/settle-or-abort.js';
import type { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import type { ProviderReconciliation } from '../modules/provider-recovery/provider-execution-reconciliation.js';
import type { Services } from '../store/store-services.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';

export type RunIdentity = { sessionId: string; runId: string };

/** Everybody who may be at work for a run. */
export interface RunStopping {
  services: Services<'agentRunCancellationService' | 'conversationCopy'>;
  runs: Pick<AgentRunCoordinator, 'cancelAndJoin'>;
  approvals: Pick<PiApprovalService, 'cancelRun'>;
  tasks: Pick<DurableTaskRuntimeCoordinator, 'cancelAgentRunTasks'>;
  /** Stops bringing home the pictures that were ordered before a restart. */
  cancelProviderRecovery: ProviderReconciliation['cancelProviderRecovery'];
  publishState(sessionId: string): void;
  settlementTimeoutMs?: number;
}

/**
 * The record first, so that whatever still works on the run can change nothing. The wait for it is short. False when the run
 * had ended already.
 */
export async function stopRun(
  { services, runs, approvals, tasks, cancelProviderRecovery, publishState, settlementTimeoutMs = 2_500 }: RunStopping,
  { sessionId, runId }: RunIdentity,
): Promise<boolean> {
  approvals.cancelRun(runId);
  const isStopped = services.agentRunCancellationService.cancelAgentRun(runId);
  if (isStopped) publishState(sessionId);
  const endings = [
    runs.cancelAndJoin(runId),
    tasks.cancelAgentRunTasks(runId, services.conversationCopy('durable.agentStopped')),
    cancelProviderRecovery(runId),
  ];
  await settlesWithin(Promise.allSettled(endings), settlementTimeoutMs);
  return isStopped;
}
