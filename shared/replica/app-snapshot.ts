/*
 * Computes the next application snapshot from the previous one and a message, without mutating
 * either. State deltas are dispatched by domain to the function that knows that part, while agent
 * activity events are merged here because they follow a sequence cursor of their own. Both paths
 * hand back the very same snapshot object in cases where nothing changes, so callers can compare
 * by identity. A delta that does not continue the held state ends in a gap error, and the snapshot
 * passed in stays usable.
 */
import type {
  ActiveWorkspaceSnapshot,
  AppSnapshot,
  AppSnapshotDelta,
  ConversationSessionSnapshot,
  WorkspaceCatalogSnapshot,
} from '../contracts/application.js';
import type { AgentActivityRuntimeEvent } from '../contracts/runtime-messages.js';
import { applyAgentRunDelta, applyConversationTimelineDelta } from './active-session-delta.js';
import { applyActiveWorkspaceDelta, replaceActiveWorkspace } from './active-workspace-delta.js';
import { AgentActivityDeltaGapError, upsertAgentActivity } from './agent-activity.js';
import { applyConversationSessionDelta, applyWorkspaceCatalogDelta, replaceWorkspaceCatalog } from './catalog-delta.js';
import { layOver } from './lay-over.js';
import { applyVevaviDocumentDelta } from './vevavi-document-delta.js';

// Receivers tell apart here what makes their copy stale.
export { AgentRunDeltaGapError, ConversationTimelineDeltaGapError } from './active-session-delta.js';
export { ActiveWorkspaceDeltaConflictError, ActiveWorkspaceDeltaGapError } from './active-workspace-delta.js';
export { AgentActivityDeltaGapError } from './agent-activity.js';
export { ConversationSessionDeltaGapError, WorkspaceCatalogDeltaGapError } from './catalog-delta.js';
export type { StreamGap } from './revisioned-delta.js';
export { VevaviDocumentDeltaGapError } from './vevavi-document-delta.js';

/** The whole state that a window shows. The runtime knows the components later and passes none at first. */
export function composeAppSnapshot<C extends object>(parts: {
  catalog: WorkspaceCatalogSnapshot;
  conversation: ConversationSessionSnapshot;
  active: ActiveWorkspaceSnapshot;
  runtime: Pick<AppSnapshot, 'providers'>;
  components: C;
}): Omit<AppSnapshot, 'componentUpdates' | 'featuredSkills'> & C {
  // Later spreads win when two parts share a member name, so the components come last and override
  // the rest.
  return { ...parts.catalog, ...parts.conversation, ...parts.active, ...parts.runtime, ...parts.components };
}

/** The snapshot after the delta; the same object when the delta changes nothing. */
export function applyAppSnapshotDelta(snapshot: AppSnapshot, delta: AppSnapshotDelta): AppSnapshot {
  switch (delta.domain) {
    case 'workspace.catalog':
      return replaceWorkspaceCatalog(snapshot, delta.value);
    case 'workspace.catalog.delta':
      return applyWorkspaceCatalogDelta(snapshot, delta.value);
    case 'workspace.active':
      return replaceActiveWorkspace(snapshot, delta.value);
    case 'workspace.active.delta':
      return applyActiveWorkspaceDelta(snapshot, delta.value);
    case 'conversation.sessions.delta':
      return applyConversationSessionDelta(snapshot, delta.value);
    case 'conversation.timeline.delta':
      return applyConversationTimelineDelta(snapshot, delta.value);
    case 'agent.runs.delta':
      return applyAgentRunDelta(snapshot, delta.value);
    case 'vevavi.document': {
      const activeVevavi = applyVevaviDocumentDelta(snapshot.activeVevavi, delta.value);
      // The document delta works on the active document alone, so its identity decides here
      // whether the whole snapshot must be a new object.
      return activeVevavi === snapshot.activeVevavi ? snapshot : { ...snapshot, activeVevavi };
    }
    case 'runtime.providers':
      return layOver(snapshot, delta.value);
    case 'runtime.components': {
      // Only these two members are picked, so anything else in the value stays out of the
      // snapshot. One that is undefined keeps its former value, because layOver skips it.
      const { componentUpdates, featuredSkills } = delta.value;
      return layOver(snapshot, { componentUpdates, featuredSkills });
    }
    default:
      // A newer runtime may know more domains than this page; what the page has stays valid.
      delta satisfies never;
      return snapshot;
  }
}

/** Merges what an agent does into the active conversation. Only durable records carry a sequence and leave no gap. */
export function applyAgentActivityEvent(snapshot: AppSnapshot, event: AgentActivityRuntimeEvent): AppSnapshot {
  const { sessionId, runId, sequence, previousSequence } = event;
  // The run id of the event is spread last and wins over one inside the activity.
  const activity = { ...event.activity, runId };
  const session = snapshot.activeSession;
  const isActive = session?.id === sessionId;
  // Without a sequence the event is merged but the cursor stays where it is, so the next durable
  // event still continues from the last durable one.
  if (sequence === undefined) {
    if (!isActive) return snapshot;
    const agentActivity = upsertAgentActivity(session.agentActivity, activity);
    return agentActivity === session.agentActivity
      ? snapshot
      : { ...snapshot, activeSession: { ...session, agentActivity } };
  }
  // Checked before the session is compared, so a malformed cursor throws even for a conversation
  // that is not open. Equal numbers are refused too, since a record must move the cursor forward.
  if (!isCursor(sequence) || !isCursor(previousSequence) || previousSequence >= sequence) {
    throw new Error('Agent Activity durable cursor is invalid');
  }
  if (!isActive) return snapshot;
  const cursor = session.agentActivityCursor ?? 0;
  // A repeat needs both an old sequence and an activity that is present. With an old sequence but
  // no such activity, the next check throws, because previousSequence is then below the cursor.
  const isKnown = sequence <= cursor && session.agentActivity.some(({ id }) => id === activity.id);
  if (isKnown) return snapshot;
  // Sequences may skip numbers, so the link to the previous one is what counts. At cursor 5, an
  // event with previous 5 and sequence 8 is accepted and moves the cursor to 8; one with previous
  // 6 and sequence 7 is a gap.
  if (previousSequence !== cursor) throw new AgentActivityDeltaGapError(sessionId, cursor, previousSequence);
  const agentActivity = upsertAgentActivity(session.agentActivity, activity);
  return { ...snapshot, activeSession: { ...session, agentActivity, agentActivityCursor: sequence } };
}

/**
 * Undefined, NaN, fractions and integers too large to be exact all fail here, so the comparisons
 * that follow work on exact numbers.
 */
function isCursor(value: number | undefined): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}
