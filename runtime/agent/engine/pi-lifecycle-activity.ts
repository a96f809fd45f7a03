/*
 * Publishes what happens to a run outside the answers of its model: retries, refreshed
 * credentials, failures, used-up limits and quarantine. The notices go through `publish`, which
 * adds the times and hands them to the lifecycle publisher or, without one, to `notify`. Gateway
 * and failure notices share one activity id per run, so a later one continues the same activity.
 * `settleModelRequest` looks up that activity by its id and closes it, so it has to come after the
 * gateway notices of the run.
 */
import { randomUUID } from 'node:crypto';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { modelRequestActivityId } from '../../../shared/replica/agent-activity.js';
import type { GatewayStreamTransition } from '../../gateway/pi-gateway-stream.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { ModelInvocationError } from './model-invocation-error.js';
import type { PiRunBudgetExceededError } from './pi-run-budget.js';
import type { PiRunOutcome } from './pi-run-segment.js';

/**
 * The times are left out because `publish` sets them, and `kind` may be missing because `publish`
 * falls back to `system`.
 */
type Notice = Omit<AgentActivity, 'kind' | 'createdAt' | 'updatedAt'> & { kind?: AgentActivity['kind'] };

/** How the way to the model goes on after a fault. */
export function publishGatewayTransition(context: PiRunContext, transition: GatewayStreamTransition): void {
  const id = modelRequestActivityId(context.runId);
  const notice = gatewayNotice(transition, context.services.conversationCopy);
  if (notice) publish(context, `gateway:${transition.kind}`, { id, ...notice });
}

function gatewayNotice(transition: GatewayStreamTransition, copy: ConversationCopy): Omit<Notice, 'id'> | undefined {
  switch (transition.kind) {
    case 'retry': {
      const { attempt, delayMs } = transition;
      const lifecycle = { kind: 'gateway.retry', attempt, delayMs } as const;
      // `running` leaves the notice open until a recovery, a failure or `settleModelRequest` ends
      // it.
      return { status: 'running', content: copy('agent.gateway.retry', { attempt }), lifecycle };
    }
    case 'credential_refresh': {
      const lifecycle = { kind: 'gateway.credentialRefresh' } as const;
      return { status: 'running', content: copy('agent.gateway.credentialRefresh'), lifecycle };
    }
    case 'recovered': {
      const lifecycle = { kind: 'autoRetry.completed' } as const;
      return { status: 'completed', content: copy('agent.activity.autoRetryCompleted'), lifecycle };
    }
    case 'stopped':
      // `publishFailure` tells of it when the run ends.
      return undefined;
  }
}

/** Why a run has failed, for everybody who reads the conversation later. Its transcript has no answer to tell it. */
export function publishFailure(context: PiRunContext, error: unknown): void {
  // The id is that of the gateway notices, so the failure takes the place of a retry still shown
  // as running. A `ModelInvocationError` brings its own failure, which can be undefined, and other
  // errors are translated here.
  publish(context, 'run:failed', {
    id: modelRequestActivityId(context.runId),
    kind: 'assistant',
    status: 'failed',
    error: error instanceof ModelInvocationError ? error.failure : presentAgentError(error, 'system'),
  });
}

/** Ends a notice that the model is asked again: nobody asks any more once the agent has ended its work. */
export function settleModelRequest(context: PiRunContext, outcome: PiRunOutcome): void {
  const { runId, sessionId, services } = context;
  const id = modelRequestActivityId(runId);
  const last = services.agentActivityEvents.projectSession(sessionId).activities.find((activity) => activity.id === id);
  // Without an activity there was no trouble to report, and a completed one has already been
  // settled. Going on would announce a recovery that did not happen, or announce it twice.
  if (!last || last.status === 'completed') return;
  // A completed run means the model did answer, so the notice ends as recovered even if its last
  // status was `failed`. In any other outcome only a running notice is closed, as cancelled, and a
  // failed one keeps its reason.
  if (outcome === 'completed') {
    publishGatewayTransition(context, { kind: 'recovered' });
  } else if (last.status === 'running') {
    publish(context, 'run:stopped', { id, status: 'failed', error: { category: 'cancelled', source: 'system' } });
  }
}

export function publishBudgetStop(context: PiRunContext, { code, limits }: PiRunBudgetExceededError): void {
  const { conversationCopy: copy } = context.services;
  // The model's failed answer tells of its retries.
  if (code === 'auto_retries') return;
  // With `auto_retries` ruled out above, the three remaining codes are exactly the keys of this
  // object, so the lookup by `code` finds a text.
  const contents = {
    duration: copy('agent.runBudget.duration'),
    turns: copy('agent.runBudget.turns', { limit: limits.maxTurns }),
    tool_calls: copy('agent.runBudget.toolCalls', { limit: limits.maxToolCalls }),
  };
  // Too many turns or tool calls are marked as a possible loop. Running out of time is not, since
  // a long task can do that without repeating itself.
  publish(context, `run-budget:${code}`, {
    id: `system:run-budget:${context.runId}`,
    status: 'failed',
    content: contents[code],
    error: {
      category: 'timeout',
      source: 'system',
      ...(code !== 'duration' && { detail: { code: 'agent_possible_loop' } }),
    },
  });
}

/**
 * The id differs from that of the model request, so `settleModelRequest` does not touch this
 * notice.
 */
export function publishQuarantine(context: PiRunContext): void {
  publish(context, 'session-cleanup:quarantined', {
    id: `system:session-cleanup:${context.runId}`,
    status: 'failed',
    content: context.services.conversationCopy('agent.cleanup.quarantined'),
  });
}

/** A run may meet the same trouble again, also after a restart, so each notice has a key of its own. */
function publish(context: PiRunContext, occasion: string, notice: Notice): void {
  const { sessionId, runId, notify, publishLifecycleActivity } = context;
  const now = new Date().toISOString();
  // The order of the spread matters: a `kind` in the notice replaces `system`, while the times
  // come last.
  const activity: AgentActivity = { kind: 'system', ...notice, createdAt: now, updatedAt: now };
  const idempotencyKey = `${occasion}:${randomUUID()}`;
  // Only the lifecycle publisher receives the key. `notify` gets the bare activity.
  if (publishLifecycleActivity) publishLifecycleActivity({ sessionId, runId, idempotencyKey, activity });
  else notify({ type: 'agent.activity', sessionId, runId, activity });
}
