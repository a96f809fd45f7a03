/*
 * Keeps the selected session, canvas and project of a snapshot, with their stream id and revision,
 * in step with a stream of deltas. A delta is checked for form, then placed against the stored
 * stream and revision: a repeat must match what is stored, the next one is applied, and the rest
 * throw a gap error. One kind of change replaces the whole part, the other only the node lists of
 * the agent. Each result is a new object; the given snapshot is not changed.
 */
import type { ActiveWorkspaceDelta, ActiveWorkspaceSnapshot, AppSnapshot } from '../contracts/application.js';
import { haveSameJson } from './lay-over.js';
import { advancesByOne, isId, placeDelta, type StreamGap, StreamGapError } from './revisioned-delta.js';

export class ActiveWorkspaceDeltaGapError extends StreamGapError {
  constructor(gap: StreamGap) {
    super('Active Workspace', gap);
    this.name = 'ActiveWorkspaceDeltaGapError';
  }
}

/** The receiver has this revision already, but with other content. */
export class ActiveWorkspaceDeltaConflictError extends ActiveWorkspaceDeltaGapError {
  readonly streamId: string;
  readonly revision: number;

  constructor(streamId: string, revision: number) {
    // Nothing is missing between the two sides, so expected and received are equal. Extending the
    // gap error lets a handler of gaps catch conflicts too.
    super({
      expectedStreamId: streamId,
      receivedStreamId: streamId,
      expectedRevision: revision,
      receivedRevision: revision,
    });
    this.name = 'ActiveWorkspaceDeltaConflictError';
    // The parent's constructor has set a message about a gap, which would mislead here.
    this.message = `Active Workspace delta revision ${revision} is bound to a different change`;
    this.streamId = streamId;
    this.revision = revision;
  }
}

/**
 * Decides what is compared, cleared and copied. The type check rejects names that are not members,
 * but does not notice a member left out, so a new one has to be added here by hand.
 */
const memberNames = [
  'activeWorkspaceStreamId',
  'activeWorkspaceRevision',
  'activeSessionId',
  'activeVevaviId',
  'activeProjectId',
  'activeAgentNodeIds',
  'waitingNodeIds',
  'activeVevavi',
  'activeSession',
] as const satisfies readonly (keyof ActiveWorkspaceSnapshot)[];

/** The part of the snapshot, in a fixed order and without absent members: equal parts have equal JSON texts. */
function activeWorkspaceOf(snapshot: ActiveWorkspaceSnapshot): ActiveWorkspaceSnapshot {
  const present = memberNames.filter((name) => snapshot[name] !== undefined);
  return Object.fromEntries(present.map((name) => [name, snapshot[name]])) as unknown as ActiveWorkspaceSnapshot;
}

/** Takes the whole part from the value: what is absent there becomes absent here. */
export function replaceActiveWorkspace(snapshot: AppSnapshot, value: ActiveWorkspaceSnapshot): AppSnapshot {
  const rest: Partial<AppSnapshot> = { ...snapshot };
  // Deletes from the shallow copy only. Without this, a value that has no session would leave the
  // old session in the result.
  for (const name of memberNames) delete rest[name];
  return { ...rest, ...activeWorkspaceOf(value) } as AppSnapshot;
}

export function applyActiveWorkspaceDelta(snapshot: AppSnapshot, delta: ActiveWorkspaceDelta): AppSnapshot {
  const { streamId, toRevision, changes } = delta;
  if (!isId(streamId) || !advancesByOne(delta)) {
    throw new Error('Active Workspace delta identity or revision is invalid');
  }
  if (changes.length !== 1) throw new Error('Active Workspace delta must contain exactly one change');
  const [change] = changes;
  const place = placeDelta(snapshot.activeWorkspaceStreamId, snapshot.activeWorkspaceRevision, delta);
  // Reached when the delta's revision is already here: the same content is a harmless repeat,
  // other content means that both sides disagree.
  if (place === 'applied') {
    if (isApplied(snapshot, change)) return snapshot;
    throw new ActiveWorkspaceDeltaConflictError(streamId, toRevision);
  }
  if (place !== 'next') throw new ActiveWorkspaceDeltaGapError(place);
  if (change.type === 'replace') {
    const { value } = change;
    // The value brings its own stream and revision, which become the stored ones. A delta from 3
    // to 4 must therefore carry revision 4, or the next delta would be placed wrongly.
    if (value.activeWorkspaceStreamId !== streamId || value.activeWorkspaceRevision !== toRevision) {
      throw new Error('Active Workspace replacement does not match the delta identity');
    }
    assertConsistentSelection(value);
    return replaceActiveWorkspace(snapshot, value);
  }
  const { activeSessionId, activeVevaviId, activeAgentNodeIds, waitingNodeIds } = change;
  // Node ids mean something only within one session and canvas, so the change must name the two
  // that are selected now.
  const isCurrent = activeSessionId === snapshot.activeSessionId && activeVevaviId === snapshot.activeVevaviId;
  if (!isCurrent || !isId(activeSessionId) || !isId(activeVevaviId) || !areDistinctIds(activeAgentNodeIds)) {
    throw new Error('Active Workspace Agent Node replacement does not match the current selection');
  }
  // Taken out first, so that a change without waiting nodes clears the old ones and leaves the
  // member absent, not undefined.
  const { waitingNodeIds: _before, ...rest } = snapshot;
  return {
    ...rest,
    activeWorkspaceRevision: toRevision,
    activeAgentNodeIds: [...activeAgentNodeIds],
    ...(waitingNodeIds && { waitingNodeIds }),
  };
}

function isApplied(snapshot: AppSnapshot, change: ActiveWorkspaceDelta['changes'][0]): boolean {
  if (change.type === 'replace') return haveSameJson(activeWorkspaceOf(snapshot), activeWorkspaceOf(change.value));
  return (
    change.activeSessionId === snapshot.activeSessionId &&
    change.activeVevaviId === snapshot.activeVevaviId &&
    haveSameJson(change.activeAgentNodeIds, snapshot.activeAgentNodeIds ?? []) &&
    haveSameJson(change.waitingNodeIds ?? [], snapshot.waitingNodeIds ?? [])
  );
}

/** Session, canvas and project are selected together and belong together, or nothing is selected at all. */
function assertConsistentSelection(value: ActiveWorkspaceSnapshot): void {
  const { activeSessionId, activeVevaviId, activeProjectId, activeSession, activeVevavi } = value;
  const { activeAgentNodeIds = [] } = value;
  const ids = [activeSessionId, activeVevaviId, activeProjectId];
  // No id is truthy, yet each must be undefined to pass as empty: any other falsy id counts as a
  // leftover and throws.
  if (!ids.some(Boolean)) {
    const isEmpty = [...ids, activeSession, activeVevavi].every((member) => member === undefined);
    if (isEmpty && activeAgentNodeIds.length === 0) return;
    throw new Error('Active Workspace empty replacement contains residual selection state');
  }
  const isConsistent =
    ids.every(isId) &&
    activeSession?.id === activeSessionId &&
    activeVevavi?.id === activeVevaviId &&
    activeSession?.vevaviId === activeVevaviId &&
    activeSession?.projectId === activeProjectId &&
    activeVevavi?.projectId === activeProjectId &&
    areDistinctIds(activeAgentNodeIds);
  if (!isConsistent) throw new Error('Active Workspace replacement selection identity is invalid');
}

/**
 * A repeated id shrinks the set: two times "b" gives size 1 against length 2.
 */
function areDistinctIds(ids: readonly string[]): boolean {
  return ids.every(isId) && new Set(ids).size === ids.length;
}
