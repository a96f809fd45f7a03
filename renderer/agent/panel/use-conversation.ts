/*
 * Turns the raw session into what the panel draws: the open runs, the activities and the merged
 * timeline items. Runs are sorted out first, because the timeline needs to know whether one of
 * them is pending.
 */
import { useMemo } from 'react';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { conversationActivities, conversationRuns } from '../references/run-classification.js';
import { type TimelineItem, timelineItems } from '../timeline/timeline-items.js';
import type { AgentWorkspaceProps } from './agent-workspace-props.js';
import { type OpenRuns, openRuns } from './open-runs.js';

export interface Conversation extends OpenRuns {
  items: TimelineItem[];
  activities: AgentActivity[];
}

/** What the panel shows of a conversation; a new one that is being written has nothing to show. */
export function useConversation(
  { session, transientActivity }: Pick<AgentWorkspaceProps, 'session' | 'transientActivity'>,
  drafting: boolean,
): Conversation {
  const { messages, agentActivity, runs } = session;
  return useMemo(() => {
    // No run keys are set here, so a draft reads as having no open run.
    if (drafting) return { items: [], activities: [] };
    const open = openRuns(conversationRuns(runs));
    const activities = conversationActivities(agentActivity, runs);
    // One open run of the three kinds is enough; the timeline learns that something is pending,
    // not which.
    const runPending = Boolean(open.activeRun ?? open.approvalRun ?? open.interactionRun);
    const items = timelineItems({ messages, activities, transientActivity, runPending });
    return { ...open, items, activities };
  }, [drafting, messages, agentActivity, runs, transientActivity]);
}
