import type { ThinkingLevel } from './foundation.js';
import type { FeaturedSkillSummary, PiSkillSummary, SkillPackageStatus } from './skills.js';

export interface WorkspaceCapabilities {
  sessionId: string;
  projectId: string;
  shell: ProjectShellSnapshot;
  skills: PiSkillSummary[];
  featuredSkills: FeaturedSkillSummary[];
  skillPackage: SkillPackageStatus;
  models: {
    provider: string;
    role: 'agent' | 'visual';
    model: string;
    purpose: string;
    configured: true;
    inputModalities: string[];
    outputModalities: string[];
    toolUse: boolean;
    catalogVerified: boolean;
  }[];
  tools: {
    capability: string;
    name: string;
    description: string;
    category: string;
    provider: string;
    approval: 'none' | 'user' | 'conditional';
    enabled: boolean;
    /** What this machine lacks for it. */
    unavailableReason?: string;
  }[];
}

export interface ProjectShellSnapshot {
  locations: ProjectShellLocation[];
  /** The newest first. */
  runs: ProjectShellRun[];
  activeRunId?: string;
}

/** A folder in which commands of a conversation may run. */
export interface ProjectShellLocation {
  id: string;
  label: string;
  kind: 'session' | 'project';
  displayPath: string;
}

export interface ProjectShellRun {
  id: string;
  sessionId: string;
  projectId: string;
  command: string;
  cwdId: string;
  cwdLabel: string;
  access: 'read' | 'write';
  status: 'running' | 'completed' | 'failed' | 'cancelled' | 'timed_out';
  exitCode?: number;
  output: string;
  startedAt: string;
  finishedAt?: string;
}

export interface ProjectSummary {
  id: string;
  name: string;
  createdAt: string;
  updatedAt: string;
  vevaviCount: number;
  sessionCount: number;
  /** The canvas that was open there last. It may be archived or deleted. */
  openVevaviId?: string;
  folder?: ProjectFolder;
}

export interface ProjectFolder {
  id: string;
  name: string;
  path: string;
  addedAt: string;
  /** The application has made it among its own data, for a project without a chosen folder. */
  isManaged?: true;
}

export type SessionStatus = 'ready' | 'running' | 'waiting_approval' | 'completed';

export interface SessionSummary {
  id: string;
  vevaviId: string;
  projectId: string;
  scope: 'vevavi' | 'node';
  title: string;
  goal: string;
  /** `paused`: its task goes on once the user lets it. Only lists tell. */
  status: SessionStatus | 'paused';
  /** An order at a card waits for a yes. Such orders do not count for `status`. Only lists tell. */
  asksAtCard?: true;
  forkedFromSessionId?: string;
  openedFromSessionId?: string;
  boundNodeId?: string;
  modelId?: string;
  thinkingLevel?: ThinkingLevel;
  agentDefinition: { id: string; version: string };
  approvalMode: 'smart' | 'allow_all';
  updatedAt: string;
  nodeCount: number;
}

export interface TimelineMessage {
  id: string;
  role: 'user' | 'assistant' | 'system';
  kind: 'message' | 'event' | 'approval';
  content: string;
  references?: { nodeId: string; marker: string; title: string }[];
  createdAt: string;
}

export type SessionScope = SessionSummary['scope'];
export type ApprovalMode = SessionSummary['approvalMode'];
export type MessageReference = NonNullable<TimelineMessage['references']>[number];

export interface ProjectFolderInput {
  path: string;
  name: string;
}
