import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { libraryAgentId, type WaitingState, waitingStates } from '../../app/replica/session-sets.js';

/** `completed`: finished, and nobody has looked yet. */
export type VevaviTaskState = WaitingState | 'running' | 'completed' | 'idle';

export interface ListedVevavi {
  vevavi: AppSnapshot['canvases'][number];
  state: VevaviTaskState;
}

/** The conversations with the library's agent on the open canvas: what they wait for is answered in the library. */
export function openLibrarySessions({
  sessions,
  activeVevaviId,
}: {
  sessions: SessionSummary[];
  activeVevaviId?: string;
}): SessionSummary[] {
  return sessions.filter(
    ({ vevaviId, agentDefinition }) => vevaviId === activeVevaviId && agentDefinition.id === libraryAgentId,
  );
}

/** What the user has not seen yet comes first, and who waits for them elsewhere; otherwise the order of the catalog holds. */
export function listedVevavies(input: {
  canvases: AppSnapshot['canvases'];
  sessions: SessionSummary[];
  busySessionIds: ReadonlySet<string>;
  unreadSessionIds: ReadonlySet<string>;
  activeVevaviId?: string;
}): ListedVevavi[] {
  const sessionIds = new Set(input.sessions.map(({ id }) => id));
  const inLibrary = new Set(openLibrarySessions(input));
  const ofCanvases = input.sessions.filter((session) => !inLibrary.has(session));
  const waiting = waitingStates(ofCanvases, 'vevaviId');
  const listed = input.canvases.map((vevavi) => {
    // Any conversation of the canvas, because nobody would look for the others.
    const waitingState = waiting.get(vevavi.id);
    if (waitingState) return { vevavi, state: waitingState };
    const id = vevavi.currentTaskSessionId;
    const known = id !== undefined && sessionIds.has(id);
    if (known && input.busySessionIds.has(id)) return { vevavi, state: 'running' as const };
    if (known && input.unreadSessionIds.has(id)) return { vevavi, state: 'completed' as const };
    return { vevavi, state: 'idle' as const };
  });
  const isNew = ({ state, vevavi }: ListedVevavi) =>
    state === 'completed' || (waiting.has(vevavi.id) && vevavi.id !== input.activeVevaviId);
  return [...listed.filter(isNew), ...listed.filter((entry) => !isNew(entry))];
}
