/*
 * Applies deltas to the open conversation of a snapshot: one appended timeline message, or a
 * replacement of all its agent runs. Both functions check the form of the delta first, then return
 * the snapshot untouched if another conversation is open, and only then compare revisions. The
 * next revision yields a new snapshot, a repeated one yields the same object, and one out of
 * sequence throws a gap error. Messages and runs count their revisions separately.
 */
import type { AgentRunDelta, AppSnapshot, ConversationTimelineDelta } from '../contracts/application.js';
import type { TimelineMessage } from '../contracts/workspace.js';
import { inCreationOrder, insertInCreationOrder } from './creation-order.js';
import { haveSameJson } from './lay-over.js';
import { advancesByOne, isId, placeDelta, type StreamGap, StreamGapError } from './revisioned-delta.js';

export class ConversationTimelineDeltaGapError extends Error {
  readonly sessionId: string;
  readonly expectedRevision: number;
  readonly receivedRevision: number;

  constructor(sessionId: string, expectedRevision: number, receivedRevision: number) {
    super(
      `Conversation Timeline delta revision gap: Session ${sessionId} expected ${expectedRevision}, received ${receivedRevision}`,
    );
    this.name = 'ConversationTimelineDeltaGapError';
    this.sessionId = sessionId;
    this.expectedRevision = expectedRevision;
    this.receivedRevision = receivedRevision;
  }
}

/**
 * Covers a changed stream as well as a skipped revision. The session goes into the message as a
 * prefix: "Agent Run delta revision gap: Session session expected 3, received 4".
 */
export class AgentRunDeltaGapError extends StreamGapError {
  readonly sessionId: string;

  constructor(gap: StreamGap & { sessionId: string }) {
    super('Agent Run', gap, `Session ${gap.sessionId} `);
    this.name = 'AgentRunDeltaGapError';
    this.sessionId = gap.sessionId;
  }
}

/** Adds a message to the active conversation; deltas of other conversations are not for this snapshot. */
export function applyConversationTimelineDelta(snapshot: AppSnapshot, delta: ConversationTimelineDelta): AppSnapshot {
  const { streamId, fromRevision, toRevision, changes } = delta;
  if (!advancesByOne(delta)) throw new Error('Conversation Timeline delta revision must advance by exactly one');
  const [change] = changes;
  if (changes.length !== 1 || change.type !== 'append') {
    throw new Error('Conversation Timeline delta must contain exactly one append change');
  }
  const session = snapshot.activeSession;
  if (session?.id !== streamId) return snapshot;
  const { message } = change;
  const known = session.messages.find(({ id }) => id === message.id);
  // An id stands for one fixed message. This comes before the revision checks, so a conflicting
  // message is refused even in an old delta.
  if (known && !isSameMessage(known, message)) {
    throw new Error('Conversation Timeline Message identity conflicts with the current snapshot');
  }
  // A repeat needs both the message and its revision: at revision 3, a delta from 1 to 2 is
  // skipped if its message is here, but is a gap below if it is not.
  if (known && session.timelineRevision >= toRevision) return snapshot;
  if (session.timelineRevision !== fromRevision) {
    throw new ConversationTimelineDeltaGapError(streamId, session.timelineRevision, fromRevision);
  }
  // The snapshot may hold the message before its revision arrives; then only the revision moves on
  // and no second copy is added.
  const messages = known ? inCreationOrder(session.messages) : insertInCreationOrder(session.messages, message);
  return { ...snapshot, activeSession: { ...session, timelineRevision: toRevision, messages } };
}

function isSameMessage(left: TimelineMessage, right: TimelineMessage): boolean {
  return (['role', 'kind', 'content', 'createdAt'] as const).every((member) => left[member] === right[member]);
}

/** Replaces the runs of the active conversation; deltas of other conversations are not for this snapshot. */
export function applyAgentRunDelta(snapshot: AppSnapshot, delta: AgentRunDelta): AppSnapshot {
  const { sessionId, toRevision, changes } = delta;
  if (!isId(delta.streamId) || !isId(sessionId) || !advancesByOne(delta)) {
    throw new Error('Agent Run delta identity or revision is invalid');
  }
  const [change] = changes;
  if (changes.length !== 1 || change.type !== 'replace') {
    throw new Error('Agent Run delta must contain exactly one replacement');
  }
  const { runs, openOrders, hasStandingApproval } = change;
  // Runs before the session check, so a mixed list is refused even when its conversation is not
  // open.
  if (runs.some((run) => run.sessionId !== sessionId)) {
    throw new Error('Agent Run replacement contains a Run from another Session');
  }
  const session = snapshot.activeSession;
  if (session?.id !== sessionId) return snapshot;
  const place = placeDelta(session.agentRunStreamId, session.agentRunRevision, delta);
  if (place === 'applied') {
    if (haveSameJson(session.runs, runs)) return snapshot;
    throw new Error('Agent Run delta revision is bound to a different replacement');
  }
  if (place !== 'next') throw new AgentRunDeltaGapError({ ...place, sessionId });
  // Both other members are taken even when undefined, so no value of an earlier revision outlives
  // the replacement.
  const work = { runs: [...runs], openOrders, hasStandingApproval };
  return { ...snapshot, activeSession: { ...session, agentRunRevision: toRevision, ...work } };
}
