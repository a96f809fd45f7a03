import type { AgentActivity, AgentRun } from '../../../shared/contracts/agent-execution.js';
import { isWaitingNotice, recoveryActivityId } from '../../../shared/replica/agent-activity.js';
import { isDirectGenerationRun } from '../../vevavi/rules/direct-generation-runs.js';

/** The runs of the conversation itself. All others show at their card. */
export const conversationRuns = (runs: AgentRun[]): AgentRun[] => runs.filter(isOfConversation);

export const isOfConversation = (run: AgentRun): boolean =>
  run.vevaviNodeId === undefined && !isDirectGenerationRun(run);

/** Old activities name no run: then it is the one that was at work at the time, the youngest of several. */
export function activityRun(activity: AgentActivity, runs: AgentRun[]): AgentRun | undefined {
  if (activity.runId) return runs.find(({ id }) => id === activity.runId);
  const time = Date.parse(activity.createdAt);
  const atWork = runs.filter(
    ({ createdAt, updatedAt }) => Date.parse(createdAt) <= time && time <= Date.parse(updatedAt),
  );
  return atWork.toSorted((one, other) => Date.parse(other.createdAt) - Date.parse(one.createdAt))[0];
}

/** What the conversation shows: not what was done for one card, nor that a run waits which has gone on since. */
export function conversationActivities(recorded: AgentActivity[], runs: AgentRun[]): AgentActivity[] {
  const waiting = new Set(runs.filter(({ status }) => status === 'queued').map(({ id }) => recoveryActivityId(id)));
  const activities = recorded.filter((activity) => !isWaitingNotice(activity) || waiting.has(activity.id));
  const boundRuns = runs.filter(({ vevaviNodeId }) => vevaviNodeId);
  if (!boundRuns.length) return activities;
  const boundIds = new Set(boundRuns.map(({ id }) => id));
  return activities.filter((activity) =>
    activity.runId ? !boundIds.has(activity.runId) : !activityRun(activity, runs)?.vevaviNodeId,
  );
}
