import type { ProjectFolder, ProjectShellRun } from '../../../shared/contracts/workspace.js';

/** A project as the services that work in its folder see it. */
export interface ProjectWorkspace {
  id: string;
  name: string;
  folder?: ProjectFolder;
}

export type ProjectShellRunStart = Pick<
  ProjectShellRun,
  'id' | 'sessionId' | 'projectId' | 'command' | 'cwdId' | 'cwdLabel' | 'access'
>;

export interface ProjectShellRunOutcome {
  status: Exclude<ProjectShellRun['status'], 'running'>;
  /** Absent when the command gave none, as when it was cancelled. */
  exitCode?: number;
  output: string;
}

/** Where a canvas lives in the folder of its project. */
export interface VevaviWorkspace {
  vevaviId: string;
  projectId: string;
  projectName: string;
  projectRoot: string;
  vevaviTitle: string;
  /** The path of the canvas in the project folder, with `/` between its segments. */
  directory: string;
  /** The directory as an absolute path. */
  vevaviRoot: string;
}

/** Options of passes over many projects, such as those at the start. */
export interface MaintenanceOptions {
  /** Only this project. */
  projectId?: string;
  /** Hears of each project that failed, while the others go on. */
  onFailure?: (failure: { projectId?: string; vevaviId?: string; error: unknown }) => void;
}
