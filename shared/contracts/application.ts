import type { AgentActivity, AgentRun } from './agent-execution.js';
import type { ThinkingLevel } from './foundation.js';
import type { ComponentUpdateSnapshot, FeaturedSkillSummary } from './skills.js';
import type { ActiveVevavi, VevaviSummary } from './vevavi.js';
import type { VevaviDocumentDelta } from './vevavi-document.js';
import type { ProjectSummary, SessionStatus, SessionSummary, TimelineMessage } from './workspace.js';

export interface AppSnapshot {
  workspaceCatalogStreamId: string;
  workspaceCatalogRevision: number;
  projects: ProjectSummary[];
  canvases: (VevaviSummary & {
    currentTaskSessionId?: string;
    currentTaskStatus?: SessionStatus;
    /** What was paid for there and has not arrived, each in the words of its order. It can be fetched for nothing. */
    paidResults?: string[];
  })[];
  archivedVevavies: VevaviSummary[];
  conversationSessionStreamId: string;
  conversationSessionRevision: number;
  sessions: SessionSummary[];
  activeWorkspaceStreamId: string;
  activeWorkspaceRevision: number;
  activeSessionId?: string;
  activeVevaviId?: string;
  activeProjectId?: string;
  activeAgentNodeIds?: string[];
  /** The cards for which the user has to answer a question first, in whatever conversation it stands. */
  waitingNodeIds?: string[];
  activeVevavi?: ActiveVevavi;
  activeSession?: ActiveSession;
  providers: {
    tovin: { configured: true; model: string; models: ModelOption[]; label: string };
    ambrel: { configured: true; label: string };
  };
  componentUpdates: ComponentUpdateSnapshot;
  featuredSkills: FeaturedSkillSummary[];
}

export interface ActiveSession extends SessionSummary {
  timelineRevision: number;
  messages: TimelineMessage[];
  agentActivity: AgentActivity[];
  agentActivityCursor: number;
  agentRunStreamId: string;
  agentRunRevision: number;
  runs: AgentRun[];
  openOrders?: OpenOrder[];
  /** The user has answered a question of this conversation for good. Choosing to be asked takes it back. */
  hasStandingApproval?: true;
}

/** A paid order, for the canvas of the conversation, that has brought nothing yet and that nobody works on any more. */
export interface OpenOrder {
  id: string;
  /** Either it can be fetched for nothing, or nobody can say whether it has arrived at the service. */
  state: 'fetchable' | 'uncertain';
  /** The tool call that has ordered it. */
  stepId: string;
  /** The card that it is for. Without one, the result becomes a card of its own. */
  targetNodeId?: string;
}

export interface ModelOption {
  id: string;
  label: string;
  protocol?: 'anthropic-messages' | 'openai-completions';
  contextWindow?: number;
  maxOutputTokens?: number;
  inputModalities?: string[];
  outputModalities?: string[];
  thinking?: {
    defaultLevel: ThinkingLevel;
    supportedLevels: ThinkingLevel[];
    budgets: Partial<Record<ThinkingLevel, number>>;
  };
}

export interface RevisionedDelta<C> {
  streamId: string;
  fromRevision: number;
  toRevision: number;
  changes: [C];
}

export type ProviderStatus = AppSnapshot['providers'];

export type WorkspaceCatalogSnapshot = Pick<
  AppSnapshot,
  'workspaceCatalogStreamId' | 'workspaceCatalogRevision' | 'projects' | 'canvases' | 'archivedVevavies'
>;

export type ConversationSessionSnapshot = Pick<
  AppSnapshot,
  'conversationSessionStreamId' | 'conversationSessionRevision' | 'sessions'
>;

export type ActiveWorkspaceSnapshot = Pick<
  AppSnapshot,
  | 'activeWorkspaceStreamId'
  | 'activeWorkspaceRevision'
  | 'activeSessionId'
  | 'activeVevaviId'
  | 'activeProjectId'
  | 'activeAgentNodeIds'
  | 'waitingNodeIds'
  | 'activeVevavi'
  | 'activeSession'
>;

/** What leads from a list to the next one. All other entries stay as they are, and in their order. */
export interface ListChange<T> {
  removed: string[];
  /** Changed and new entries with their place in the next list, from the first to the last. */
  placed: { index: number; entry: T }[];
}

type ListChanges<Lists> = { [Name in keyof Lists]: Lists[Name] extends (infer T)[] ? ListChange<T> : never };

export type WorkspaceCatalogDelta = RevisionedDelta<
  { type: 'entries' } & ListChanges<Pick<AppSnapshot, 'projects' | 'canvases' | 'archivedVevavies'>>
>;
export type ConversationSessionDelta = RevisionedDelta<
  { type: 'entries' } & ListChanges<Pick<AppSnapshot, 'sessions'>>
>;

export type ActiveWorkspaceDelta = RevisionedDelta<
  | { type: 'replace'; value: ActiveWorkspaceSnapshot }
  | ({
      type: 'agent-nodes.replace';
      activeSessionId: string;
      activeVevaviId: string;
      activeAgentNodeIds: string[];
    } & Pick<AppSnapshot, 'waitingNodeIds'>)
>;

export type ConversationTimelineDelta = RevisionedDelta<{ type: 'append'; message: TimelineMessage }>;
/** What changes while agents work and are answered. */
export type SessionWork = Pick<ActiveSession, 'runs' | 'openOrders' | 'hasStandingApproval'>;
export type AgentRunDelta = RevisionedDelta<{ type: 'replace' } & SessionWork> & {
  sessionId: string;
};

export type AppSnapshotDelta =
  | { domain: 'workspace.catalog'; value: WorkspaceCatalogSnapshot }
  | { domain: 'workspace.catalog.delta'; value: WorkspaceCatalogDelta }
  | { domain: 'workspace.active'; value: ActiveWorkspaceSnapshot }
  | { domain: 'workspace.active.delta'; value: ActiveWorkspaceDelta }
  | { domain: 'conversation.sessions.delta'; value: ConversationSessionDelta }
  | { domain: 'conversation.timeline.delta'; value: ConversationTimelineDelta }
  | { domain: 'agent.runs.delta'; value: AgentRunDelta }
  | { domain: 'vevavi.document'; value: VevaviDocumentDelta }
  | { domain: 'runtime.providers'; value: Pick<AppSnapshot, 'providers'> }
  | { domain: 'runtime.components'; value: Pick<AppSnapshot, 'componentUpdates' | 'featuredSkills'> };
