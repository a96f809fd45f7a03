import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { AgentActivity } from '../../../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import {
  mergeAgentActivity,
  modelRequestActivityId,
  recoveryActivityId,
} from '../../../../shared/replica/agent-activity.js';
import type { AgentActivityEvent, AgentActivityEventRepository } from '../ports/agent-activity-event-repository.js';
import { RecentEntries } from './recent-entries.js';

export interface DurableActivityInput {
  sessionId: string;
  runId: string;
  /** Names the moment within its run, so that telling of it again changes nothing. */
  idempotencyKey: string;
  activity: AgentActivity;
}

export interface AgentActivityEventDependencies {
  events: AgentActivityEventRepository;
  copy: ConversationCopy;
  now: () => string;
}

interface SessionLog {
  cursor: number;
  lastEventId?: string;
  activities: readonly AgentActivity[];
}

const emptyLog: SessionLog = { cursor: 0, activities: [] };
const maxActivityBytes = 512 * 1024;

/**
 * The log of what happens to runs apart from their messages and tool calls: approvals, retries, recoveries. Each moment
 * is stored before pages hear of it, so that a page that was away can catch up.
 */
export class AgentActivityEventService {
  readonly #dependencies: AgentActivityEventDependencies;
  /** The logs of the conversations that are open, as they were last read: pages ask for them all the time. */
  readonly #logs = new RecentEntries<SessionLog>(8);

  constructor(dependencies: AgentActivityEventDependencies) {
    this.#dependencies = dependencies;
  }

  record({ sessionId, runId, idempotencyKey, activity }: DurableActivityInput): AgentActivityEvent {
    const { events, now } = this.#dependencies;
    if (!sessionId || !runId || !idempotencyKey) throw new Error('Activity Event is missing a stable identity');
    const activityJson = JSON.stringify(activity);
    if (Buffer.byteLength(activityJson) > maxActivityBytes) {
      throw new Error('Activity Event exceeds the persistence size limit');
    }
    const eventId = sha256Hex(`${runId}\0${idempotencyKey}`);
    events.append({ eventId, sessionId, runId, activityId: activity.id, activityJson, createdAt: now() });
    // What is stored decides, whether it was written now or before.
    const stored = events.findByEventId(eventId);
    if (!stored) throw new Error('Activity Event Session or Run identity does not match');
    const { event } = stored;
    if (event.sessionId !== sessionId || event.runId !== runId || stored.activityJson !== activityJson) {
      throw new Error('Activity Event idempotency key is bound to different content');
    }
    return event;
  }

  /** The activity of the conversation after the given sequence, the oldest first. */
  listSession(sessionId: string, afterSequence = 0): AgentActivityEvent[] {
    return this.#dependencies.events.listSession(sessionId, Math.max(Math.floor(afterSequence), 0));
  }

  /** What a page shows: the activities of the transcript, and the log laid over them up to the cursor. */
  projectSession(
    sessionId: string,
    base: readonly AgentActivity[] = [],
  ): { cursor: number; activities: AgentActivity[] } {
    const { cursor, activities } = this.#readLog(sessionId);
    return { cursor, activities: mergeAgentActivity(base, activities) };
  }

  #readLog(sessionId: string): SessionLog {
    let log = this.#logs.get(sessionId) ?? emptyLog;
    let events = this.listSession(sessionId, log.cursor - 1);
    if (events[0]?.eventId === log.lastEventId) {
      events = events.slice(1);
    } else if (log !== emptyLog) {
      // The last known event is gone: the transaction that wrote it was rolled back.
      log = emptyLog;
      events = this.listSession(sessionId);
    }
    const last = events.at(-1);
    if (!last) return log;
    const activities = [...log.activities, ...events.flatMap(shownActivity)];
    const nextLog = { cursor: last.sequence, lastEventId: last.eventId, activities };
    this.#logs.set(sessionId, nextLog);
    return nextLog;
  }

  /** Tells of the runs that the start of the application has left waiting or failed. */
  recordStartupRecoveryActivities(): AgentActivityEvent[] {
    const { events, copy } = this.#dependencies;
    const details = recoveryDetails.map((key) => copy(key));
    return events.listRunsWithDetail(details).map(({ runId, sessionId, status, detail, updatedAt }) => {
      this.#endModelRequest({ runId, sessionId, updatedAt });
      return this.record({
        sessionId,
        runId,
        idempotencyKey: `startup-recovery:${status}:${updatedAt}`,
        activity: {
          id: recoveryActivityId(runId),
          kind: 'system',
          status: status === 'failed' ? 'failed' : 'completed',
          content: detail,
          createdAt: updatedAt,
          updatedAt,
        },
      });
    });
  }

  /** The last process was asking the model again when it ended. Nobody does now. */
  #endModelRequest({ runId, sessionId, updatedAt }: { runId: string; sessionId: string; updatedAt: string }): void {
    const id = modelRequestActivityId(runId);
    const last = this.#readLog(sessionId).activities.findLast((activity) => activity.id === id);
    if (last?.status !== 'running') return;
    this.record({
      sessionId,
      runId,
      idempotencyKey: `startup-recovery:model-request:${updatedAt}`,
      activity: {
        id,
        kind: 'system',
        status: 'failed',
        error: { category: 'network_unavailable', source: 'system' },
        createdAt: updatedAt,
        updatedAt,
      },
    });
  }
}

const recoveryDetails = [
  'recovery.waitingAfterRestart',
  'recovery.piWaitingAfterRestart',
  'recovery.toolInterruptedNoCheckpoint',
  'recovery.writeNeedsConfirmation',
] as const;

type LifecycleKind = NonNullable<AgentActivity['lifecycle']>['kind'];

/** Kinds that all tell of the one request to the model, so they share its entry. */
const modelRequestKinds: ReadonlySet<LifecycleKind | undefined> = new Set<LifecycleKind>([
  'gateway.credentialRefresh',
  'gateway.retry',
  'autoRetry.started',
  'autoRetry.completed',
]);

function shownActivity({ runId, activity }: AgentActivityEvent): AgentActivity[] {
  // Older versions stopped a run after a number of retries. Nothing does any more, so the notice would mislead.
  const isOldRetryLimit =
    activity.id === `system:run-budget:${runId}` && /automatic-retry limit|自动重试上限/i.test(activity.content ?? '');
  if (isOldRetryLimit) return [];
  const id = modelRequestKinds.has(activity.lifecycle?.kind) ? modelRequestActivityId(runId) : activity.id;
  return [{ ...activity, id, runId }];
}
