import type { ProjectShellRun } from '../../../shared/contracts/workspace.js';
import type { ProjectShellRunOutcome, ProjectShellRunStart, ProjectWorkspace } from './project-workspace.js';

export interface ProjectWorkspaceReadRepository {
  findBySessionId(sessionId: string): ProjectWorkspace | undefined;
  findByProjectId(projectId: string): ProjectWorkspace | undefined;
}

/** What is recorded outlives its conversation and its project. */
export interface ProjectShellRunRepository {
  create(run: ProjectShellRunStart & { startedAt: string }): void;
  /** False, and nothing changes, unless the command is running. */
  finish(runId: string, outcome: ProjectShellRunOutcome & { finishedAt: string }): boolean;
  /** The latest first. */
  list(sessionId: string, limit: number): ProjectShellRun[];
}
