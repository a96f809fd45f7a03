import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ConversationSessionSnapshot, WorkspaceCatalogSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary, TimelineMessage } from '../../../shared/contracts/workspace.js';

/** The projects and canvases, in the order in which pages list them. */
export type WorkspaceCatalog = Pick<WorkspaceCatalogSnapshot, 'projects' | 'canvases' | 'archivedVevavies'>;

export interface WorkspaceCatalogProjectionRepository {
  load(): WorkspaceCatalog;
}

export interface ConversationSessionProjectionRepository {
  /** The conversations of canvases that are not archived, the last one changed first. */
  listActive(): ConversationSessionSnapshot['sessions'];
}

export interface ActiveSessionReadRepository {
  /** `nodeCount` has every card that is not in the trash, groups and the cards of agent work too. */
  findSession(sessionId: string): { summary: SessionSummary; timelineRevision: number } | undefined;
  hasStandingApproval(sessionId: string): boolean;
  /** The messages in the order in which they were stored. */
  listMessages(sessionId: string): TimelineMessage[];
  /** The latest 20, the newest first. */
  listRuns(sessionId: string): Omit<AgentRun, 'steps'>[];
}
