import { materialLibraryAgentDefinition } from '../../../shared/agents/agent-definitions.js';
import type { SessionActivationResult } from './session-records.js';
import {
  activeProjectKey,
  activeSessionKey,
  activeSessionKeyOf,
  activeVevaviKey,
  activeVevaviKeyOf,
  type SessionSelection,
} from './session-selection.js';

/** Writes the active selection. It joins the caller's transaction, so that a selection never outlives a failed change. */
export class SessionActivationService {
  readonly #selection: SessionSelection;
  readonly #beforeOpening: (projectId: string) => void;
  readonly #afterOpening: (sessionId: string) => void;

  constructor(
    selection: SessionSelection,
    {
      beforeOpening = () => {},
      afterOpening = () => {},
    }: {
      /** May bring the project up to date before the user sees a canvas of it. */
      beforeOpening?: (projectId: string) => void;
      /** Hears which conversation the user has before them. */
      afterOpening?: (sessionId: string) => void;
    } = {},
  ) {
    this.#selection = selection;
    this.#beforeOpening = beforeOpening;
    this.#afterOpening = afterOpening;
  }

  activateSession(sessionId: string): SessionActivationResult {
    const session = this.#selection.getSessionActivation(sessionId);
    if (!session) throw new Error('Conversation does not exist or its Vevavi is archived');
    const { vevaviId, projectId } = session;
    this.#selection.setMetadata(activeSessionKey, sessionId);
    this.#selection.setMetadata(activeVevaviKey, vevaviId);
    this.#selection.setMetadata(activeVevaviKeyOf(projectId), vevaviId);
    // The canvas returns to this one after an excursion to a node or to the material library.
    if (session.isVevaviSession && session.agentDefinitionId !== materialLibraryAgentDefinition.id) {
      this.#selection.setMetadata(activeSessionKeyOf(vevaviId), sessionId);
    }
    this.#selection.setMetadata(activeProjectKey, projectId);
    this.#afterOpening(sessionId);
    return { sessionId, vevaviId, projectId };
  }

  /** Called when the user comes back to the window. Meanwhile the folder of the project may have come from elsewhere. */
  bringActiveProjectUpToDate(): void {
    const projectId = this.#selection.getMetadata(activeProjectKey);
    if (projectId) this.#beforeOpening(projectId);
    const sessionId = this.#selection.getMetadata(activeSessionKey);
    if (sessionId) this.#afterOpening(sessionId);
  }

  activateVevavi(vevaviId: string): SessionActivationResult {
    const projectId = this.#selection.getVevaviActivation(vevaviId)?.projectId;
    if (projectId !== undefined) this.#beforeOpening(projectId);
    const rememberedSessionId = this.#selection.getMetadata(activeSessionKeyOf(vevaviId));
    const vevavi = this.#selection.getVevaviActivation(vevaviId, rememberedSessionId);
    if (!vevavi) throw new Error('Vevavi does not exist or is archived');
    if (!vevavi.sessionId) throw new Error('The current Vevavi has no available conversation');
    return this.activateSession(vevavi.sessionId);
  }
}
