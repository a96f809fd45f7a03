import type { ActiveSession, AppSnapshot } from '../../../shared/contracts/application.js';
import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';

/** The open conversation with what lies on its canvas. Its id is the `sessionId` of every canvas command. */
export type ShownConversation = ActiveSession &
  Pick<ActiveVevavi, 'nodes' | 'trash' | 'edges' | 'vevaviView' | 'vevaviHistory'>;

export function shownConversation(snapshot: AppSnapshot | undefined): ShownConversation | undefined {
  const { activeSession: session, activeVevavi: vevavi } = snapshot ?? {};
  if (!session || !vevavi) return undefined;
  const { nodes, trash, edges, vevaviView, vevaviHistory } = vevavi;
  return { ...session, nodes, trash, edges, vevaviView, vevaviHistory };
}

/** The conversations of a canvas that the agent panel lists: those of the library while it is open, else all others. */
export function vevaviSessionsByMembership(input: {
  sessions: SessionSummary[];
  vevaviId: string;
  libraryOpen: boolean;
  librarySessionIds: ReadonlySet<string>;
}): SessionSummary[] {
  return input.sessions.filter(
    ({ id, vevaviId, boundNodeId }) =>
      vevaviId === input.vevaviId && !boundNodeId && input.librarySessionIds.has(id) === input.libraryOpen,
  );
}
