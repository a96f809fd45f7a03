/*
 * Turns compactions and automatic retries of the agent loop into activities that can be shown for
 * a run. Each event gives one activity, without times, which the caller has to add. The texts come
 * from the copy for the given locale, while lifecycle keeps the same fact in a form that does not
 * depend on language.
 */
import type { AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { modelRequestActivityId } from '../../../shared/replica/agent-activity.js';

export type LifecycleEvent = Extract<
  AgentSessionEvent,
  { type: 'compaction_start' | 'compaction_end' | 'auto_retry_start' | 'auto_retry_end' }
>;

/** What happens between the answers of the model. */
export function lifecycleActivity(
  event: LifecycleEvent,
  { runId, locale }: { runId: string; locale: AppLocale },
): Omit<AgentActivity, 'createdAt' | 'updatedAt'> {
  // Start and end share one id per run, so both describe the same activity. A second compaction in
  // that run uses the id again.
  const compaction = { id: `compaction:${runId}`, kind: 'system' as const };
  const modelRequest = { id: modelRequestActivityId(runId), kind: 'system' as const };
  // There is no default: a type added to LifecycleEvent without a case leaves a path with no
  // return, which strict type checking rejects.
  switch (event.type) {
    case 'compaction_start':
      return {
        ...compaction,
        status: 'running',
        content: persistedConversationCopy(locale, 'agent.activity.compactionStarted'),
        lifecycle: { kind: 'compaction.started' },
      };
    case 'compaction_end':
      // A missing or empty error message counts as success.
      return { ...compaction, ...(event.errorMessage ? failed(event.errorMessage) : compactionCompleted(locale)) };
    case 'auto_retry_start': {
      // The numbers go into the text and into lifecycle, so a reader of the latter need not parse
      // the former.
      const { attempt, maxAttempts } = event;
      return {
        ...modelRequest,
        status: 'running',
        content: persistedConversationCopy(locale, 'agent.activity.autoRetryStarted', { attempt, maxAttempts }),
        lifecycle: { kind: 'autoRetry.started', attempt, maxAttempts },
      };
    }
    case 'auto_retry_end':
      if (!event.success) return { ...modelRequest, ...failed(event.finalError) };
      return {
        ...modelRequest,
        status: 'completed',
        content: persistedConversationCopy(locale, 'agent.activity.autoRetryCompleted'),
        lifecycle: { kind: 'autoRetry.completed' },
      };
  }
}

/** What a compaction says, live as in a transcript. */
export function compactionCompleted(locale: AppLocale): Pick<AgentActivity, 'status' | 'content' | 'lifecycle'> {
  return {
    status: 'completed',
    content: persistedConversationCopy(locale, 'agent.activity.compactionCompleted'),
    lifecycle: { kind: 'compaction.completed' },
  };
}

/**
 * Gives no content and no lifecycle; what went wrong is only in error.
 */
function failed(error: unknown): Pick<AgentActivity, 'status' | 'error'> {
  return { status: 'failed', error: presentAgentError(error, 'system') };
}
