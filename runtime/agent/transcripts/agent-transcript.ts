import type { TranscriptEntry } from '../../../packages/agent-loop/index.js';
import type { AgentActivity, AgentToolCall } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { endedActivity } from '../../../shared/replica/agent-activity.js';
import { RecentEntries } from '../../modules/agent-execution/application/recent-entries.js';
import { isActiveAgentStatus } from '../../modules/agent-execution/domain/agent-run.js';
import { resolvePiSessionTranscript } from '../../modules/conversation/session-storage.js';
import { readStoredFailure } from '../../modules/durable-task/durable-task-errors.js';
import type { Services } from '../../store/store-services.js';
import { toolActivityId } from './activity-identity.js';
import { presentToolResult } from './tool-result-presentation.js';
import { TranscriptProjection } from './transcript-projection.js';
import { TranscriptReading } from './transcript-reading.js';

/** The readings of the conversations that were open last. */
const readings = new RecentEntries<TranscriptReading>(8);

/** The activities of the active branch, the oldest first; none while there is no file. Lines that are damaged are left out. */
export function loadAgentTranscriptFile(path: string, locale: AppLocale): AgentActivity[] {
  const key = `${locale} ${path}`;
  const reading = readings.get(key) ?? new TranscriptReading(path, locale);
  readings.set(key, reading);
  return reading.activities();
}

export function agentTranscriptFromEntries(entries: readonly TranscriptEntry[], locale: AppLocale): AgentActivity[] {
  const projection = new TranscriptProjection(locale);
  for (const entry of entries) projection.add(entry);
  return projection.activities();
}

/** What agents have said and done in a conversation. */
export function conversationTranscriptActivities(
  sessionId: string,
  {
    services,
    agentDataRoot,
  }: {
    services: Services<'sessionTranscripts' | 'sessions' | 'agentToolCallReads' | 'getAppLocale'>;
    agentDataRoot: string;
  },
): AgentActivity[] {
  const { transcriptPath } = resolvePiSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
  const activities = loadAgentTranscriptFile(transcriptPath, services.getAppLocale());
  const mayRun = (activity: AgentActivity) => activity.status === 'running';
  // A call that was stopped has no result in the transcript; only the run can tell that none will come.
  if (!activities.some(mayRun)) return activities;
  const present = services.sessions.hasLivePiRun(sessionId)
    ? showEndOf(services.agentToolCallReads.listOfQueuedRuns(sessionId))
    : endedActivity;
  return activities.map((activity) => (mayRun(activity) ? present(activity) : activity));
}

/** The transcript hears of calls that have ended without their run only when that is resumed. */
function showEndOf(calls: readonly AgentToolCall[]) {
  return (activity: AgentActivity): AgentActivity => {
    const call = calls.find(({ toolCallId }) => toolActivityId(toolCallId) === activity.id);
    if (!call || isActiveAgentStatus(call.status)) return activity;
    const { status, error, detail = '', updatedAt } = call;
    const { error: text, reason } = readStoredFailure(error ?? detail);
    const { toolName } = activity;
    const end = presentToolResult({ toolName, isError: status !== 'completed', text, error: reason });
    return { ...activity, ...end, updatedAt };
  };
}
