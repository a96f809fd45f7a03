/*
 * Translates the phase of paid executions in the journal into a state of their tool call and,
 * where the call owns its run, of the run too. A table maps phases to a status, a notice and, for
 * work still running, a progress. The function looks up the call, skips what needs no change, and
 * then either marks the work as running or ends it. Calls of durable tasks take a narrower path,
 * as their run is not touched here.
 */
import type {
  ConversationCopy,
  PersistedConversationCopyKey,
} from '../../../shared/copy/persisted-conversation-copy.js';
import type { ProviderExecution, ProviderExecutionPhase } from '../../providers/provider-execution.js';
import type { AgentRunUpdateService } from '../agent-execution/application/agent-run-update-service.js';
import type { AgentToolCallLifecycleService } from '../agent-execution/application/agent-tool-call-lifecycle-service.js';
import type { AgentToolCallReadRepository } from '../agent-execution/ports/agent-tool-call-repository.js';
import type { ConversationTimelineService } from '../conversation/conversation-timeline-service.js';
import { isPageCommandCall } from '../durable-task/durable-task-binding.js';

export interface ProviderRecoveryServices {
  toolCalls: Pick<
    AgentToolCallLifecycleService,
    'completeAgentToolCall' | 'failAgentToolCall' | 'markAgentToolCallProviderRecovery'
  >;
  toolCallReads: Pick<AgentToolCallReadRepository, 'get'>;
  runUpdates: Pick<AgentRunUpdateService, 'update'>;
}

type Recovery =
  | { status: 'completed' | 'failed'; notice: PersistedConversationCopyKey }
  | { status: 'running'; progress: number; notice: PersistedConversationCopyKey };

const uncertain = { status: 'failed', notice: 'recovery.providerUncertain' } as const;
const attention = { status: 'failed', notice: 'recovery.providerAttention' } as const;
const submission = { status: 'running', progress: 45, notice: 'recovery.providerSubmission' } as const;
const delivery = { status: 'running', progress: 92, notice: 'recovery.providerDelivery' } as const;

/**
 * A phase without an entry, such as `failed` or `cancelled`, gives `undefined`, and the loop
 * passes over it.
 */
const recoveries: Partial<Record<ProviderExecutionPhase, Recovery>> = {
  committed: { status: 'completed', notice: 'recovery.providerCompleted' },
  submission_unknown: uncertain,
  needs_attention: attention,
  submitted: submission,
  polling: submission,
  remote_succeeded: delivery,
  staging: delivery,
  staged: delivery,
  finalizing: delivery,
};

/**
 * The search for uncertain orders uses this set as well, to tell whether a call still waits for
 * its order.
 */
export const settledStatuses: ReadonlySet<string> = new Set(['completed', 'failed', 'cancelled']);

/**
 * Tells tool calls and runs after a restart what has become of the paid work that they wait for. A call that has ended keeps
 * its end: old entries of the journal must not revive it. The runs of durable tasks are recovered with their task.
 */
export function projectProviderExecutionRecoveryStates(
  executions: readonly ProviderExecution[],
  {
    toolCalls,
    toolCallReads,
    runUpdates,
    timeline,
  }: ProviderRecoveryServices & { timeline: Pick<ConversationTimelineService, 'addSystemEvent'> },
  copy: ConversationCopy,
): void {
  for (const { agentToolCallId, sessionId, phase, result, capability } of executions) {
    const call = toolCallReads.get(agentToolCallId);
    const recovery = recoveries[phase];
    if (!call || !recovery || settledStatuses.has(call.status)) continue;
    const detail = copy(recovery.notice);
    // For a call of a durable task, `submitted` changes nothing, while `needs_attention` fails the
    // call but leaves its run alone.
    const ownsRun = call.executionOwner !== 'durable_task';
    // The task asks the service what has become of it.
    if (phase === 'submission_unknown' && !ownsRun) continue;
    if (recovery.status === 'running') {
      if (!ownsRun) continue;
      // A `staged` execution, for example, puts both call and run at 92 with the delivery notice,
      // and neither is ended.
      toolCalls.markAgentToolCallProviderRecovery(call.id, recovery.progress, detail);
      runUpdates.update(call.runId, { status: 'running', progress: recovery.progress, detail });
      continue;
    }
    // Only `committed` leads to `completed`, so the result is handed on for no other phase.
    if (recovery.status === 'completed') toolCalls.completeAgentToolCall(call.id, result);
    else toolCalls.failAgentToolCall(call.id, detail);
    // Cards say so themselves; the agent cannot until somebody resumes it.
    const isOfAgent = !isPageCommandCall({ toolCallId: call.toolCallId, capability });
    if (phase === 'submission_unknown' && isOfAgent) timeline.addSystemEvent(sessionId, detail);
    // The progress goes to 100 for a failed run as well as for a completed one; the status alone
    // tells them apart.
    if (ownsRun) runUpdates.update(call.runId, { status: recovery.status, progress: 100, detail });
  }
}
