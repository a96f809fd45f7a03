import { useMemo } from 'react';
import { useActiveSession, useWorkspace } from '../../app/replica/use-workspace.js';
import { isDirectGenerationRun } from '../../vevavi/rules/direct-generation-runs.js';
import { conversationActivities, conversationRuns } from '../references/run-classification.js';
import { type TimelineItem, timelineItems } from '../timeline/timeline-items.js';
import { type OpenRuns, openRuns } from './open-runs.js';

const nothing: never[] = [];

/** What the open conversation is in the middle of; a new one that is being written has not begun anything. */
export function useOpenRuns(drafting: boolean): OpenRuns {
  const runs = useActiveSession((session) => session.runs);
  return useMemo(() => {
    if (drafting) return openRuns(nothing);
    const own = openRuns(conversationRuns(runs));
    // The agent of a card asks here as well, because its bar has no room for a question.
    const { approvalRun, interactionRun } = openRuns(runs.filter((run) => !isDirectGenerationRun(run)));
    return {
      ...own,
      approvalRun: own.approvalRun ?? approvalRun,
      interactionRun: own.interactionRun ?? interactionRun,
    };
  }, [drafting, runs]);
}

/** What was said and done. It changes with every word that the agent writes: whoever asks is drawn as often. */
export function useTimeline(drafting: boolean, openRuns: OpenRuns): TimelineItem[] {
  const id = useActiveSession((session) => session.id);
  const messages = useActiveSession((session) => session.messages);
  const agentActivity = useActiveSession((session) => session.agentActivity);
  const runs = useActiveSession((session) => session.runs);
  const transientActivity = useWorkspace(({ transientAgentFailures }) => transientAgentFailures.get(id));
  const isPaused = openRuns.activeRun?.status === 'queued';
  const pendingSince = (openRuns.activeRun ?? openRuns.approvalRun ?? openRuns.interactionRun)?.createdAt;
  return useMemo(() => {
    if (drafting) return nothing;
    const activities = conversationActivities(agentActivity, runs);
    return timelineItems({ messages, activities, runs, transientActivity, pendingSince, isPaused });
  }, [drafting, messages, agentActivity, runs, transientActivity, isPaused, pendingSince]);
}
