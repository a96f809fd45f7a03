import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';

/**
 * `pending`: there is none yet. `provisional`: taken from the first prompt, until the agent proposes a better one.
 * `settled`: stays.
 */
export type SessionTitleState = 'pending' | 'provisional' | 'settled';

/** What became the active selection. */
export interface SessionActivationResult {
  sessionId: string;
  vevaviId: string;
  projectId: string;
}

export interface SessionCreationOptions {
  forkedFromSessionId?: string;
  /** The conversation of the canvas from which one about a node was opened. */
  openedFromSessionId?: string;
  /** Makes it a conversation about this node. */
  boundNodeId?: string;
  modelId?: string;
  thinkingLevel?: ThinkingLevel;
  /** Absent: the default agent of the conversation's scope. */
  agentDefinitionId?: string;
  /** Absent: the latest. */
  agentDefinitionVersion?: string;
  /** A conversation of the same canvas. */
  copyMessagesFrom?: string;
  /** False leaves the active selection alone. */
  activate?: boolean;
}

/**
 * What a conversation begins with. Without `vevaviId` it gets a canvas of its own, without `projectId` in the active
 * project.
 */
export interface SessionCreationInput {
  title?: string;
  projectId?: string;
  vevaviId?: string;
  /** The new session's id, when something is already stored under it. */
  preferredId?: string;
  options?: SessionCreationOptions;
}

export interface SessionForkInput {
  sourceSessionId: string;
  /** The transcript of the new session lies there already. */
  sessionId?: string;
  title?: string;
  modelId?: string;
}

export interface StoredTimelineMessage {
  sessionId: string;
  message: TimelineMessage;
}
