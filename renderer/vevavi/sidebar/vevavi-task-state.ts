import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';

/** `completed`: finished, and nobody has looked yet. */
export type VevaviTaskState = 'running' | 'completed' | 'idle';

export interface ListedVevavi {
  vevavi: AppSnapshot['canvases'][number];
  state: VevaviTaskState;
}

/** What the user has not seen yet comes first; otherwise the order of the catalog holds. */
export function listedVevavies(input: {
  canvases: AppSnapshot['canvases'];
  sessions: SessionSummary[];
  busySessionIds: ReadonlySet<string>;
  unreadSessionIds: ReadonlySet<string>;
}): ListedVevavi[] {
  const sessionIds = new Set(input.sessions.map(({ id }) => id));
  const listed = input.canvases.map((vevavi) => {
    const id = vevavi.currentTaskSessionId;
    const known = id !== undefined && sessionIds.has(id);
    if (known && input.busySessionIds.has(id)) return { vevavi, state: 'running' as const };
    if (known && input.unreadSessionIds.has(id)) return { vevavi, state: 'completed' as const };
    return { vevavi, state: 'idle' as const };
  });
  const isNew = ({ state }: ListedVevavi) => state === 'completed';
  return [...listed.filter(isNew), ...listed.filter((entry) => !isNew(entry))];
}
