import type {
  AppSnapshot,
  ConversationSessionDelta,
  RevisionedDelta,
  WorkspaceCatalogDelta,
  WorkspaceCatalogSnapshot,
} from '../contracts/application.js';
import { layOver } from './lay-over.js';
import { placeDelta, type StreamGap, StreamGapError } from './revisioned-delta.js';

export class WorkspaceCatalogDeltaGapError extends StreamGapError {
  constructor(gap: StreamGap) {
    super('Workspace catalog', gap);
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
  const catalog = nextCatalog({
    name: 'Workspace catalog',
    GapError: WorkspaceCatalogDeltaGapError,
    positionOf: (value) => [value.workspaceCatalogStreamId, value.workspaceCatalogRevision],
    current: snapshot,
    delta,
  });
  return catalog ? replaceWorkspaceCatalog(snapshot, catalog) : snapshot;
}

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
  const summary = canvases.find(isActive) ?? archivedVevavies?.find(isActive);
  return active && summary ? { ...next, activeVevavi: layOver(active, summary) } : next;
}

export function applyConversationSessionDelta(snapshot: AppSnapshot, delta: ConversationSessionDelta): AppSnapshot {
  const catalog = nextCatalog({
    name: 'Conversation Session',
    GapError: ConversationSessionDeltaGapError,
    positionOf: (value) => [value.conversationSessionStreamId, value.conversationSessionRevision],
    current: snapshot,
    delta,
  });
  if (!catalog) return snapshot;
  const next = { ...snapshot, ...catalog };
  const active = snapshot.activeSession;
  const summary = catalog.sessions.find(({ id }) => id === active?.id);
  return active && summary ? { ...next, activeSession: layOver(active, summary) } : next;
}

interface CatalogStep<C> {
  name: string;
  GapError: new (gap: StreamGap) => StreamGapError;
  positionOf(catalog: C): [streamId: string, revision: number];
  current: C;
  delta: RevisionedDelta<{ type: 'replace'; value: C }>;
}

/** The catalog that the delta brings; nothing when the receiver has it already. */
function nextCatalog<C>({ name, GapError, positionOf, current, delta }: CatalogStep<C>): C | undefined {
  const { streamId, fromRevision, toRevision, changes } = delta;
  if (!Number.isSafeInteger(fromRevision) || toRevision !== fromRevision + 1) {
    throw new Error(`${name} delta revision must advance by exactly one`);
  }
  const place = placeDelta(...positionOf(current), delta);
  if (place === 'applied') return undefined;
  if (place !== 'next') throw new GapError(place);
  const [change] = changes;
  if (changes.length !== 1 || change.type !== 'replace') {
    throw new Error(`${name} delta must contain exactly one replacement`);
  }
  const [nextStreamId, nextRevision] = positionOf(change.value);
  if (nextStreamId !== streamId || nextRevision !== toRevision) {
    throw new Error(`${name} replacement does not match the delta identity`);
  }
  return change.value;
}
