import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type {
  ApprovalMode,
  SessionScope,
  SessionStatus,
  SessionSummary,
  TimelineMessage,
} from '../../../shared/contracts/workspace.js';
import type { SessionTitleState } from './session-records.js';

/** What a conversation hands on to one that is opened from it. */
export interface SessionNavigationRecord {
  id: string;
  projectId: string;
  vevaviId: string;
  scope: SessionScope;
  forkedFromSessionId?: string;
  openedFromSessionId?: string;
  boundNodeId?: string;
  modelId?: string;
  thinkingLevel?: ThinkingLevel;
  agentDefinitionId: string;
  agentDefinitionVersion: string;
}

export interface SessionInsert extends SessionNavigationRecord {
  title: string;
  titleState: SessionTitleState;
  goal: string;
  timestamp: string;
}

export type CopyableMessage = Omit<TimelineMessage, 'id' | 'references'>;

/**
 * The rows of conversations. Every operation joins the caller's transaction; those that answer a boolean tell whether
 * there was such a row in the state that they expect.
 */
export interface SessionRepository {
  vevaviProjectId(vevaviId: string): string | undefined;
  projectExists(projectId: string): boolean;
  sourceExists(sessionId: string): boolean;
  sourceBelongsToVevavi(sessionId: string, vevaviId: string): boolean;
  insertVevavi(input: { id: string; projectId: string; title: string; timestamp: string }): void;
  /** Nodes in the trash do not count. */
  activeNodeExists(vevaviId: string, nodeId: string): boolean;
  insert(record: SessionInsert): void;
  touchProjectAndVevavi(projectId: string, vevaviId: string, timestamp: string): void;
  /** Oldest first; nothing when the source is no conversation of this canvas. */
  copyableMessages(sourceSessionId: string, vevaviId: string): CopyableMessage[] | undefined;

  /** Sets the model. Without a thinking level a stored one is removed. */
  setModel(input: { sessionId: string; modelId: string; thinkingLevel?: ThinkingLevel; timestamp: string }): boolean;
  getApprovalMode(sessionId: string): ApprovalMode | undefined;
  /** Whether an agent works in it, waits its turn or waits for the user. */
  hasLivePiRun(sessionId: string): boolean;
  /** `smart` also takes back what the user has always allowed. */
  setApprovalMode(sessionId: string, mode: ApprovalMode, timestamp: string): boolean;
  /** Touches its canvas too. */
  touch(sessionId: string, timestamp: string, status?: SessionStatus): void;
  getGoal(sessionId: string): string | undefined;
  setGoal(sessionId: string, goal: string, timestamp: string): void;
  getTitleState(sessionId: string): SessionTitleState | undefined;
  setProvisionalTitle(sessionId: string, title: string, timestamp: string): boolean;
  /** Leaves the time of the last change alone, which run completion has just set. */
  settleProvisionalTitle(sessionId: string, title: string): boolean;
  getAgentDefinition(
    sessionId: string,
  ): { scope: SessionScope; agentDefinitionId: string; agentDefinitionVersion: string } | undefined;
  /** Changes nothing unless the definition is still the one that is given as the current one. */
  replaceAgentDefinition(input: {
    sessionId: string;
    currentId: string;
    currentVersion: string;
    nextId: string;
    nextVersion: string;
    timestamp: string;
  }): boolean;

  findNavigationRecord(sessionId: string): SessionNavigationRecord | undefined;
  /** The conversation of the whole canvas that changed last. */
  findLatestVevaviSessionId(vevaviId: string): string | undefined;
  /** All conversations of the canvas, also those about nodes, the oldest first. */
  listForVevavi(vevaviId: string): SessionSummary[];
}
