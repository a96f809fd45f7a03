import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';

// Each answers the same set when nothing changes, so that views can compare by identity.

export function toggleSetMember(set: ReadonlySet<string>, id: string, present: boolean): ReadonlySet<string> {
  if (set.has(id) === present) return set;
  const next = new Set(set);
  if (present) next.add(id);
  else next.delete(id);
  return next;
}

export function removeSetMember(set: ReadonlySet<string>, id: string): ReadonlySet<string> {
  return toggleSetMember(set, id, false);
}

export function addUnreadSession(set: ReadonlySet<string>, id: string, activeSessionId?: string): ReadonlySet<string> {
  return id === activeSessionId ? set : toggleSetMember(set, id, true);
}

/** Runs bound to a card, direct generations among them, show at their card and keep no conversation busy. */
const isConversationWork = (run: AgentRun) => run.status === 'running' && !run.vevaviNodeId;

/**
 * Conversations with work in progress. Only the open one carries its `runs`; the others are known by their status, which
 * keeps a mark but does not set one.
 */
export function reconcileBusySessions(
  set: ReadonlySet<string>,
  sessions: (SessionSummary & { runs?: AgentRun[] })[],
): ReadonlySet<string> {
  const busy = sessions.filter(({ id, status, runs }) =>
    runs ? runs.some(isConversationWork) : set.has(id) && status === 'running',
  );
  const next = new Set(busy.map(({ id }) => id));
  return next.size === set.size && [...next].every((id) => set.has(id)) ? set : next;
}

/** Whether a run that was at work can now be resumed, as after a crash. */
export function wasInterrupted(previous: readonly AgentRun[] = [], runs: readonly AgentRun[] = []): boolean {
  const working = new Set(previous.filter(({ status }) => status === 'running').map(({ id }) => id));
  return runs.some(({ id, status }) => status === 'queued' && working.has(id));
}

/**
 * The snapshot after a crash, when nobody is at work. Whether a run can be resumed says the next runtime, which takes a
 * while to start.
 */
export function withStoppedRuns(snapshot: AppSnapshot | undefined): AppSnapshot | undefined {
  const { activeSession } = snapshot ?? {};
  if (!snapshot || !activeSession?.runs.some(({ status }) => status === 'running')) return snapshot;
  const runs = activeSession.runs.map((run) =>
    run.status === 'running' ? { ...run, status: 'queued' as const } : run,
  );
  return { ...snapshot, activeSession: { ...activeSession, runs } };
}

/** Whether a run of this card has failed between the two. */
export function hasFailedAnew(nodeId: string, { before, now }: { before?: AppSnapshot; now?: AppSnapshot }): boolean {
  const failedRuns = (snapshot?: AppSnapshot) =>
    (snapshot?.activeSession?.runs ?? []).filter((run) => run.vevaviNodeId === nodeId && run.status === 'failed');
  const known = new Set(failedRuns(before).map(({ id }) => id));
  return failedRuns(now).some(({ id }) => !known.has(id));
}

/** What waits for the user: a question of an agent or at a card, or a task that may go on after a restart. */
export type WaitingState = 'waiting' | 'paused';

export const isWaitingStatus = (status: SessionSummary['status']): boolean =>
  status === 'paused' || status === 'waiting_approval';

export const libraryAgentId = 'material-library-agent';

/** The canvases or projects in which one waits. */
export function waitingStates(
  sessions: readonly SessionSummary[],
  place: 'vevaviId' | 'projectId',
): ReadonlyMap<string, WaitingState> {
  const placesWith = (state: WaitingState, isWanted: (session: SessionSummary) => boolean) =>
    sessions.filter(isWanted).map((session) => [session[place], state] as const);
  // Where both are, the question counts.
  return new Map([
    ...placesWith('paused', ({ status }) => status === 'paused'),
    ...placesWith('waiting', ({ status, asksAtCard }) => status === 'waiting_approval' || asksAtCard === true),
  ]);
}

export function newlyCompletedSessionIds(
  previousStatuses: ReadonlyMap<string, string>,
  sessions: SessionSummary[],
  activeSessionId?: string,
): string[] {
  return sessions
    .filter(({ id, status }) => {
      const previous = previousStatuses.get(id);
      return status === 'completed' && previous !== undefined && previous !== 'completed' && id !== activeSessionId;
    })
    .map(({ id }) => id);
}
