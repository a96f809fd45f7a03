import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { mergeAgentActivity } from '../../../shared/replica/agent-activity.js';

/** A fresh snapshot never takes back activity that the window has already shown. */
export function mergeBootstrapSnapshot(previous: AppSnapshot | undefined, next: AppSnapshot): AppSnapshot {
  const shown = previous?.activeSession;
  const fresh = next.activeSession;
  if (!shown || !fresh || shown.id !== fresh.id) return next;
  return {
    ...next,
    activeSession: {
      ...fresh,
      agentActivityCursor: Math.max(shown.agentActivityCursor ?? 0, fresh.agentActivityCursor ?? 0),
      agentActivity: mergeAgentActivity(
        fresh.agentActivity,
        shown.agentActivity.filter((activity) => !isCondensed(activity)),
      ),
    },
  };
}

/** The transcript tells of it under a name of its own. */
const isCondensed = ({ lifecycle }: AgentActivity): boolean => lifecycle?.kind === 'compaction.completed';
