import type { SessionActivationResult } from './session-records.js';

export interface SessionActivationRecord extends SessionActivationResult {
  /** False for a conversation about a node. */
  isVevaviSession: boolean;
  agentDefinitionId: string;
}

/** What the user works on, which outlives a restart; the catalog of the workspace keeps it. */
export interface SessionSelection {
  getMetadata(key: string): string | undefined;
  setMetadata(key: string, value: string): void;
  /** Nothing for a session whose canvas is archived. */
  getSessionActivation(sessionId: string): SessionActivationRecord | undefined;
  /** The preferred session if it suits, else the one used last. Nothing for an archived canvas. */
  getVevaviActivation(
    vevaviId: string,
    preferredSessionId?: string,
  ): { projectId: string; sessionId?: string } | undefined;
}

/** The keys of the selection. An empty value, as after the last canvas was archived, selects nothing. */
export const activeProjectKey = 'active_project_id';
export const activeVevaviKey = 'active_vevavi_id';
export const activeSessionKey = 'active_session_id';

/** The key under which a project remembers the canvas that was open there last. */
export function activeVevaviKeyOf(projectId: string): string {
  return `active_vevavi_for_project:${projectId}`;
}

/** The key under which a canvas remembers the conversation that was active there last. */
export function activeSessionKeyOf(vevaviId: string): string {
  return `active_session_for_vevavi:${vevaviId}`;
}
