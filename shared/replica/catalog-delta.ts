/*
 * Applies revisioned changes to the workspace catalog and to the conversation session list. Both
 * kinds of delta first pass through one shared check, which yields the change to apply, nothing
 * for a repeat, or an error. The lists are then rebuilt and the revision moves on in the same new
 * snapshot. The open document or session is held apart from its list entry, so the fresh entry is
 * also laid over it to keep the two in agreement.
 */
import type {
  AppSnapshot,
  ConversationSessionDelta,
  RevisionedDelta,
  WorkspaceCatalogDelta,
  WorkspaceCatalogSnapshot,
} from '../contracts/application.js';
import { layOver } from './lay-over.js';
import { applyListChange } from './list-change.js';
import { placeDelta, type StreamGap, StreamGapError } from './revisioned-delta.js';

export class WorkspaceCatalogDeltaGapError extends StreamGapError {
  constructor(gap: StreamGap) {
    super('Workspace catalog', gap);
    // Error instances are otherwise named "Error", which would hide in logs which stream has the
    // gap.
    this.name = 'WorkspaceCatalogDeltaGapError';
  }
}

export class ConversationSessionDeltaGapError extends StreamGapError {
  constructor(gap: StreamGap) {
    super('Conversation Session', gap);
    this.name = 'ConversationSessionDeltaGapError';
  }
}

export function applyWorkspaceCatalogDelta(snapshot: AppSnapshot, delta: WorkspaceCatalogDelta): AppSnapshot {
  const change = nextChange({
    name: 'Workspace catalog',
    GapError: WorkspaceCatalogDeltaGapError,
    streamId: snapshot.workspaceCatalogStreamId,
    revision: snapshot.workspaceCatalogRevision,
    delta,
  });
  if (!change) return snapshot;
  // Goes through the full replacement so that the open document is refreshed in the same way. A
  // list whose change is empty stays the same object.
  return replaceWorkspaceCatalog(snapshot, {
    workspaceCatalogStreamId: delta.streamId,
    workspaceCatalogRevision: delta.toRevision,
    projects: applyListChange(snapshot.projects, change.projects),
    canvases: applyListChange(snapshot.canvases, change.canvases),
    archivedVevavies: applyListChange(snapshot.archivedVevavies, change.archivedVevavies),
  });
}

/**
 * Takes the stream id and revision as given, without comparing them to the held ones, so a full
 * catalog can start a new stream from which later deltas continue.
 */
export function replaceWorkspaceCatalog(snapshot: AppSnapshot, catalog: WorkspaceCatalogSnapshot): AppSnapshot {
  const { workspaceCatalogStreamId, workspaceCatalogRevision, projects, canvases, archivedVevavies } = catalog;
  const next = {
    ...snapshot,
    workspaceCatalogStreamId,
    workspaceCatalogRevision,
    projects,
    canvases,
    archivedVevavies,
  };
  const active = snapshot.activeVevavi;
  const isActive = ({ id }: { id: string }) => id === active?.id;
  // An open document may be in either list. If it is in neither, it stays as it was.
  const summary = canvases.find(isActive) ?? archivedVevavies?.find(isActive);
  return active && summary ? { ...next, activeVevavi: layOver(active, summary) } : next;
}

export function applyConversationSessionDelta(snapshot: AppSnapshot, delta: ConversationSessionDelta): AppSnapshot {
  const change = nextChange({
    name: 'Conversation Session',
    GapError: ConversationSessionDeltaGapError,
    streamId: snapshot.conversationSessionStreamId,
    revision: snapshot.conversationSessionRevision,
    delta,
  });
  if (!change) return snapshot;
  const sessions = applyListChange(snapshot.sessions, change.sessions);
  // The stream id need not be written: a change gets this far only when the delta's stream equals
  // the held one.
  const next = { ...snapshot, conversationSessionRevision: delta.toRevision, sessions };
  const active = snapshot.activeSession;
  const summary = sessions.find(({ id }) => id === active?.id);
  // Members that the list entry does not have, or has as undefined, keep their value in the open
  // session.
  return active && summary ? { ...next, activeSession: layOver(active, summary) } : next;
}

interface CatalogStep<Change> {
  name: string;
  /**
   * The class itself is passed in, so the shared check can throw the error that belongs to the
   * stream.
   */
  GapError: new (gap: StreamGap) => StreamGapError;
  /** Where the receiver stands. */
  streamId: string;
  revision: number;
  delta: RevisionedDelta<Change>;
}

/** What the delta changes in the lists; nothing when the receiver has it already. */
function nextChange<Change extends { type: 'entries' }>(step: CatalogStep<Change>): Change | undefined {
  const { name, GapError, streamId, revision, delta } = step;
  const { fromRevision, toRevision, changes } = delta;
  // Comes before placing, so a malformed delta raises a plain error and is not mistaken for a
  // stale copy.
  if (!Number.isSafeInteger(fromRevision) || toRevision !== fromRevision + 1) {
    throw new Error(`${name} delta revision must advance by exactly one`);
  }
  // At revision 4 of the same stream, 3 to 4 is applied already, 4 to 5 is next, and 5 to 6 or 2
  // to 3 is a gap. Another stream id is a gap whatever the numbers.
  const place = placeDelta(streamId, revision, delta);
  if (place === 'applied') return undefined;
  if (place !== 'next') throw new GapError(place);
  const [change] = changes;
  // The length is tested first, so an empty array throws this error before the type of a missing
  // change is read.
  if (changes.length !== 1 || change.type !== 'entries') {
    throw new Error(`${name} delta must contain exactly one change of entries`);
  }
  return change;
}
