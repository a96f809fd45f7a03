/*
 * Keeps a short list of session ids for each canvas in the page storage. `read` drops whatever
 * does not have the expected form, and `remember` returns a new map and stores the same one, so
 * the caller must keep the result and pass it in the next time.
 */
import { isRecord } from '../../../shared/values/is-record.js';
import { pageStorage } from '../../app/bridge/page-storage.js';

/** The conversations of each canvas with the library's agent, the newest first. */
export type MaterialLibrarySessions = Readonly<Record<string, readonly string[]>>;

const storageKey = 'ambrel-material-library-agent-sessions';
const longestId = 240;
const mostSessions = 40;

/** Remembers the library's conversations, so that one counts as such before the list of conversations says so. */
export const materialLibrarySessionStore = {
  read(): MaterialLibrarySessions {
    const stored = pageStorage.readJson(storageKey);
    if (!isRecord(stored)) return {};
    // Without the version and its `canvases`, the record itself is taken as the map.
    const sessions = stored.version === 1 && isRecord(stored.canvases) ? stored.canvases : stored;
    return Object.fromEntries(
      Object.entries(sessions)
        .filter(([vevaviId]) => isId(vevaviId))
        .map(([vevaviId, ids]) => [vevaviId, Array.isArray(ids) ? firstSessions(ids.filter(isId)) : []] as const)
        .filter(([, ids]) => ids.length > 0),
    );
  },

  remember(sessions: MaterialLibrarySessions, vevaviId: string, sessionId: string): MaterialLibrarySessions {
    const isValid = isId(vevaviId) && isId(sessionId);
    const remembered = isValid
      ? { ...sessions, [vevaviId]: firstSessions([sessionId, ...(sessions[vevaviId] ?? [])]) }
      : sessions;
    pageStorage.writeJson(storageKey, { version: 1, canvases: remembered });
    return remembered;
  },
};

/**
 * A set keeps the first of equal ids, so a session used again moves to the front: b before [a, b]
 * gives [b, a].
 */
const firstSessions = (ids: readonly string[]) => [...new Set(ids)].slice(0, mostSessions);

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= longestId;
