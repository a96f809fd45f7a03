import type { AgentActivity } from '../contracts/agent-execution.js';
import { inCreationOrder, insertInCreationOrder, replaceInCreationOrder } from './creation-order.js';
import { layOver } from './lay-over.js';

const modelRequestPrefix = 'system:model-request:';

/** Retries, credential refreshes and failures of a run's model request share one id, so they show as one entry. */
export function modelRequestActivityId(runId: string): string {
  return `${modelRequestPrefix}${runId}`;
}

const recoveryPrefix = 'system:runtime-recovery:';

/** What a start has found of a run that the last process left unfinished. */
export function recoveryActivityId(runId: string): string {
  return `${recoveryPrefix}${runId}`;
}

/** Says that a run waits to be resumed, which is true only as long as the run does. */
export function isWaitingNotice({ id, status }: AgentActivity): boolean {
  return status === 'completed' && id.startsWith(recoveryPrefix);
}

/** A tool call without a result whose run goes on without it, or is over. */
export function endedActivity(call: AgentActivity): AgentActivity {
  return { ...call, status: 'failed', error: { category: 'cancelled', source: 'tool' } };
}

/** A durable activity does not follow the last one that the receiver has. */
export class AgentActivityDeltaGapError extends Error {
  readonly sessionId: string;
  readonly expectedCursor: number;
  readonly receivedPreviousCursor: number;

  constructor(sessionId: string, expectedCursor: number, receivedPreviousCursor: number) {
    super(
      `Agent Activity cursor gap: Session ${sessionId} expected ${expectedCursor}, received ${receivedPreviousCursor}`,
    );
    this.name = 'AgentActivityDeltaGapError';
    this.sessionId = sessionId;
    this.expectedCursor = expectedCursor;
    this.receivedPreviousCursor = receivedPreviousCursor;
  }
}

/** The list with the activity in it; the same list when the activity tells nothing new. */
export function upsertAgentActivity(activities: readonly AgentActivity[], activity: AgentActivity): AgentActivity[] {
  // Lists are never changed in place, so handing out the same one is safe.
  const list = activities as AgentActivity[];
  const place = list.findIndex(({ id }) => id === activity.id);
  const stored = list[place];
  if (!stored) return insertInCreationOrder(list, activity);
  const merged = mergeActivities(stored, activity);
  const next = merged === stored ? list : replaceInCreationOrder(list, place, merged);
  return isModelRequest(activity) ? next : inCreationOrder(next);
}

/** Merges activities: like one upsert for each additional one, but sorted once. */
export function mergeAgentActivity(
  primary: readonly AgentActivity[],
  additional: readonly AgentActivity[],
): AgentActivity[] {
  const merged = [...primary];
  const places = new Map(merged.map(({ id }, place) => [id, place]));
  let needsOrder = false;
  for (const activity of additional) {
    const place = places.get(activity.id);
    if (place === undefined) places.set(activity.id, merged.push(activity) - 1);
    else merged[place] = mergeActivities(merged[place]!, activity);
    needsOrder ||= place === undefined || !isModelRequest(activity);
  }
  return needsOrder ? inCreationOrder(merged) : merged;
}

function isModelRequest({ id }: AgentActivity): boolean {
  return id.startsWith(modelRequestPrefix);
}

function mergeActivities(stored: AgentActivity, incoming: AgentActivity): AgentActivity {
  const { createdAt } = stored;
  const isStale = isLater(stored.updatedAt, incoming.updatedAt);
  // A later retry may start a failed request again, so the newer notice wins whole.
  if (isModelRequest(stored)) return isStale ? stored : { ...incoming, createdAt };
  const merged = layOver(stored, {
    ...incoming,
    createdAt,
    updatedAt: isStale ? stored.updatedAt : incoming.updatedAt,
    // Updates overtake each other: a finished activity never runs again.
    status: incoming.status === 'running' ? stored.status : incoming.status,
  });
  if (merged.status === 'running' || merged.phase === undefined) return merged;
  const { phase, ...settled } = merged;
  return settled;
}

/** Whether `time` is a time, and `other` is none or an earlier one. */
function isLater(time: string, other: string): boolean {
  return !Number.isNaN(Date.parse(time)) && !(Date.parse(other) >= Date.parse(time));
}
