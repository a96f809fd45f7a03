/*
 * Switches the active conversation when the user enters and leaves the material library. `enter`
 * notes the ordinary conversation to return to and then turns to one of the library's own, which
 * `#open` activates or creates. `leave` goes back to the noted one, so it does nothing on a canvas
 * that was not entered before. Library conversations are recognised by their agent in the snapshot
 * and by ids kept in page storage. The return ids live in memory only.
 */
import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { pageStorage } from '../../app/bridge/page-storage.js';
import type { Wording } from '../../app/errors/use-wording.js';
import { isWaitingStatus, libraryAgentId } from '../../app/replica/session-sets.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';

/** The library has an agent with conversations of its own. Whoever leaves it finds the conversation from before. */
export class LibraryConversations {
  readonly #replica: WorkspaceReplica;
  readonly #wording: Pick<Wording, 't'>;
  /**
   * Read once; afterwards this copy is changed and written out whole.
   */
  #remembered = materialLibrarySessionStore.read();
  /** The conversation to go back to when the library closes, by canvas. */
  readonly #returnIds = new Map<string, string>();

  constructor(replica: WorkspaceReplica, wording: Pick<Wording, 't'>) {
    this.#replica = replica;
    this.#wording = wording;
  }

  remember(vevaviId: string, sessionId: string): void {
    this.#remembered = materialLibrarySessionStore.remember(this.#remembered, vevaviId, sessionId);
  }

  /** The library's conversations on the open canvas. */
  ids({ activeVevaviId, sessions }: Pick<AppSnapshot, 'activeVevaviId' | 'sessions'>): ReadonlySet<string> {
    if (!activeVevaviId) return new Set();
    const listed = sessions.filter(
      ({ vevaviId, agentDefinition }) => vevaviId === activeVevaviId && agentDefinition.id === libraryAgentId,
    );
    // Remembered ids are not compared with the list and may name conversations that are gone, so
    // use the result to test membership.
    return new Set([...(this.#remembered[activeVevaviId] ?? []), ...listed.map(({ id }) => id)]);
  }

  /** Gives the conversation that is open then. Nothing when none could be opened, which the user has been told. */
  async enter(snapshot: AppSnapshot, vevaviId: string): Promise<string | undefined> {
    const { activeSessionId } = this.#replica;
    // These ids belong to the canvas active in the snapshot, while the rest goes by `vevaviId`, so
    // the two have to agree.
    const libraryIds = this.ids(snapshot);
    const isLibrary = ({ id }: SessionSummary) => libraryIds.has(id);
    // Conversations bound to a node are left out, both as a place to return to and as one to open.
    const ofVevavi = snapshot.sessions.filter((session) => session.vevaviId === vevaviId && !session.boundNodeId);
    const activeId = activeSessionId.current;
    // An ordinary active conversation replaces the noted one. From inside the library the earlier
    // note is kept, and the newest ordinary conversation steps in only when there is none.
    if (activeId !== undefined && !libraryIds.has(activeId)) this.#returnIds.set(vevaviId, activeId);
    else if (!this.#returnIds.has(vevaviId)) {
      const latest = latestOf(ofVevavi.filter((session) => !isLibrary(session)));
      if (latest) this.#returnIds.set(vevaviId, latest.id);
    }
    const ofLibrary = ofVevavi.filter(isLibrary);
    // Nobody would find the question of another one.
    const known = latestOf(ofLibrary.filter(({ status }) => isWaitingStatus(status))) ?? latestOf(ofLibrary);
    const sessionId = known?.id === activeId ? activeId : await this.#open(snapshot, vevaviId, known);
    if (sessionId === undefined) return undefined;
    // Reached only with an open conversation, so a failed command leaves both the storage and the
    // active id as they were.
    this.remember(vevaviId, sessionId);
    activeSessionId.current = sessionId;
    return sessionId;
  }

  async leave(snapshot: AppSnapshot): Promise<void> {
    const { activeSessionId, invoke } = this.#replica;
    const { activeVevaviId } = snapshot;
    const sessionId = activeVevaviId && this.#returnIds.get(activeVevaviId);
    // The noted conversation may have been removed or bound to a node since, so it is looked up
    // again.
    const isThere = snapshot.sessions.some(
      ({ id, vevaviId, boundNodeId }) => id === sessionId && vevaviId === activeVevaviId && !boundNodeId,
    );
    if (!sessionId || !isThere || sessionId === activeSessionId.current) return;
    // Set before the command is awaited, so whatever reads the active id meanwhile already sees
    // the conversation returned to.
    activeSessionId.current = sessionId;
    await invoke({ type: 'session.setActive', sessionId });
  }

  async #open(snapshot: AppSnapshot, vevaviId: string, known?: SessionSummary): Promise<string | undefined> {
    const { invoke } = this.#replica;
    // A failed command gives undefined, which makes `enter` stop.
    if (known) return (await invoke({ type: 'session.setActive', sessionId: known.id }))?.sessionId;
    const { model, models } = snapshot.providers.tovin;
    const created = await invoke({
      type: 'session.create',
      vevaviId,
      title: this.#wording.t('material.agentTitle'),
      agentDefinitionId: libraryAgentId,
      model: resolveTovinAgentModel(snapshot.activeSession?.modelId, model, models),
    });
    return created?.sessionId;
  }
}

/** The first of several that changed at the same time. */
function latestOf(sessions: readonly SessionSummary[]): SessionSummary | undefined {
  // Sorts a copy, so the snapshot's list keeps its order. An empty list gives undefined.
  return sessions.toSorted((one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt))[0];
}

/** The conversations of each canvas with the library's agent, the newest first. */
type MaterialLibrarySessions = Readonly<Record<string, readonly string[]>>;

const storageKey = 'ambrel-material-library-agent-sessions';
/**
 * Longer ids are ignored, both when reading and when remembering.
 */
const longestId = 240;
const mostSessions = 40;

/** Remembers the library's conversations, so that one counts as such before the list of conversations says so. */
const materialLibrarySessionStore = {
  read(): MaterialLibrarySessions {
    const stored = pageStorage.readJson(storageKey);
    if (!isRecord(stored)) return {};
    // Takes the wrapped form with a version as well as a bare record of canvases. A wrapper with
    // another version falls to the second case and reads as empty, since its `version` and
    // `canvases` are not lists.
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
    // The latest goes to the front: remembering b in [a, b] gives [b, a]. In a full list, a new id
    // pushes out the last.
    const remembered = isValid
      ? { ...sessions, [vevaviId]: firstSessions([sessionId, ...(sessions[vevaviId] ?? [])]) }
      : sessions;
    // Written even when an id was not valid, then with the sessions unchanged.
    pageStorage.writeJson(storageKey, { version: 1, canvases: remembered });
    return remembered;
  },
};

/**
 * Duplicates go before the cut, so they take no places from other ids. The first of equal ids
 * stays.
 */
const firstSessions = (ids: readonly string[]) => [...new Set(ids)].slice(0, mostSessions);

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= longestId;
